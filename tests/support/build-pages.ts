import { execFileSync } from 'node:child_process';
import { resolve } from 'node:path';

export const TEST_PAGES = resolve('.cache/test-pages');

/** Builds the pages as they ship, once before all browser tests. */
export default function buildPages(): void {
  execFileSync(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--outDir', TEST_PAGES, '-l', 'warn'], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  });
}
