/*
 * Builds a test page with Vite into a temporary folder before a file's tests, serves that build
 * while they run, and removes it afterwards.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build, type InlineConfig, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll } from 'vitest';
import { sqlitePlugin } from '../../scripts/sqlite-plugin.ts';

/** Builds the folder `name` of tests/pages, and serves it to the tests of one file. */
export function useUnshippedPage(name: string): { url: string } {
  // Returned while still empty and filled in once the server listens, so read `url` inside a test
  // or hook; destructuring it earlier would keep the empty string.
  const site = { url: '' };
  let outDir: string;
  let server: PreviewServer;

  beforeAll(async () => {
    outDir = mkdtempSync(join(tmpdir(), `${name}-page-`));
    // Build and preview share this object, so the server finds its files in the same `outDir`.
    const config: InlineConfig = {
      configFile: false,
      worker: { format: 'es', plugins: () => [sqlitePlugin()] },
      root: join(import.meta.dirname, '../pages', name),
      logLevel: 'error',
      build: { outDir },
      preview: { port: 0 },
    };
    await build(config);
    server = await preview(config);
    site.url = server.resolvedUrls!.local[0]!;
  });
  afterAll(async () => {
    // When the build fails there is no server to close, but the folder still has to go.
    await server?.close();
    rmSync(outDir, { recursive: true });
  });
  return site;
}
