import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { sealBuild } from '../../scripts/pages/delivery-plugin.ts';
import { APP_CONFIG } from '../../src/platform/app-config.ts';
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

/** Makes the next build of a site: another version, and no script under its old address. */
export function buildNext(site: string, version: string): void {
  const assets = `assets/${version}/`;
  const entries = readdirSync(site, { recursive: true, encoding: 'utf8' });
  for (const file of entries.filter((name) => /\.(js|css|html)$/.test(name)).map((name) => join(site, name))) {
    const text = readFileSync(file, 'utf8')
      .replaceAll(APP_CONFIG.version, version)
      .replace(/assets\/(?=[\w.-]+\.\w+)/g, assets);
    writeFileSync(file, text);
  }
  renameSync(join(site, 'assets'), join(site, 'next'));
  mkdirSync(join(site, 'assets'));
  renameSync(join(site, 'next'), join(site, assets));
  sealBuild(site);
}

/** Once before all browser tests. */
export default function buildPages(): void {
  buildPagesInto(TEST_PAGES);
  clearShelf(TEST_PAGES);
}
