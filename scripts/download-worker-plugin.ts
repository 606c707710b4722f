import { dirname, resolve } from 'node:path';
import type { Plugin } from 'vite';

const STARTS_IT = /\/services\/sync\/download\/worker\/importer\.ts$/;
const ADDRESS = /new URL\('(\.\/importer-worker\.ts)', import\.meta\.url\)/;

/**
 * A worker is built by itself, with copies of all that it needs. The download's needs mostly what the page has just
 * fetched, so it is built with the page and shares its files.
 */
export function downloadWorkerPlugin(): Plugin {
  return {
    name: 'download-worker',
    apply: 'build',
    // Before the bundler looks for workers.
    enforce: 'pre',
    transform: {
      filter: { id: STARTS_IT },
      handler(code, id) {
        const [, file] = ADDRESS.exec(code) ?? [];
        if (!file) throw new Error(`${id} starts its worker in another way`);
        const worker = this.emitFile({ type: 'chunk', id: resolve(dirname(id), file), name: 'download-worker' });
        return { code: code.replace(ADDRESS, `import.meta.ROLLUP_FILE_URL_${worker}`), map: null };
      },
    },
  };
}
