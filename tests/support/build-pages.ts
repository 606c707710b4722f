import { execFileSync } from 'node:child_process';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { clearShelf } from './made-once.ts';

export const TEST_PAGES = resolve('.cache/test-pages');

/** The one origin that may frame the test pages as the back-office console. */
export const CONSOLE_ORIGIN = 'http://console.localhost';

/** Builds the pages as they ship. */
export function buildPagesInto(folder: string): void {
  execFileSync(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--outDir', folder, '-l', 'warn'], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production', VITE_CONSOLE_ORIGINS: CONSOLE_ORIGIN },
  });
}

/** For a test that changes files: compressed copies of them would hide that. */
export const copyPages = (folder: string): void =>
  cpSync(TEST_PAGES, folder, { recursive: true, filter: (file) => !file.endsWith('.br') });

/** The service worker of another build, with a cache of its own. */
export function nextWorker(folder: string, version: string): void {
  const file = join(folder, 'service-worker.js');
  const worker = readFileSync(file, 'utf8');
  const current = worker.match(/(?<=CACHE_VERSION=`)\w+/)?.[0];
  if (!current) throw new Error('The service worker names its version otherwise');
  writeFileSync(file, worker.replaceAll(current, version));
}

/** Once before all browser tests. */
export default function buildPages(): void {
  buildPagesInto(TEST_PAGES);
  clearShelf(TEST_PAGES);
}
