import { join } from 'node:path';
import { build, type Rolldown } from 'vite';

/** The till's program as one script, so that a page load is one function call with all modules new. */
export async function bundlePage(program = join(import.meta.dirname, 'page.ts')): Promise<string> {
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    // The script has no file whose address it could ask for.
    define: { 'process.env.NODE_ENV': '"production"', 'import.meta.url': '"simulated:page"' },
    build: {
      ssr: program,
      write: false,
      rolldownOptions: { output: { format: 'cjs', codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput;
  return output[0].code;
}
