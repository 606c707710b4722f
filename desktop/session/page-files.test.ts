/*
 * Checks which file answers an address, using real folders and a symbolic link in a temporary
 * directory.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { findPageFile } from './page-files.ts';

/**
 * Resolved first, because the temporary directory may itself be a link and the answers are real
 * paths.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'pages-')));
const pages = join(home, 'dist');
for (const folder of ['dist/assets', 'dist-host']) mkdirSync(join(home, folder), { recursive: true });
// `dist-host` begins like `dist`, so comparing prefixes without a separator would let it through.
for (const file of ['dist/index.html', 'dist/assets/a b.js', 'dist-host/main.cjs', 'secret']) {
  writeFileSync(join(home, file), '');
}
symlinkSync(join(home, 'secret'), join(pages, 'link'));
afterAll(() => rmSync(home, { recursive: true }));

// A plain `/../secret` is shortened to `/secret` by the URL parser and becomes a route. An encoded
// slash survives until decoding, and then leads outside.
test.each([
  ['', 'index.html'],
  ['/', 'index.html'],
  ['/assets/a%20b.js?v=1', 'assets/a b.js'],
  ['/customers/42', 'index.html'],
  ['/assets', 'index.html'],
  ['/../secret', 'index.html'],
  ['/assets/gone.js', null],
  ['/..%2fsecret', null],
  ['/assets/%2e%2e%2f%2e%2e%2fsecret', null],
  ['/..%2fdist-host/main.cjs', null],
  ['/link', null],
  ['/index.html%00.js', null],
  ['/%E0%A4%A', null],
])('app://bundle%s is answered with %s', async (path, file) => {
  expect(await findPageFile(pages, `app://bundle${path}`)).toBe(file && join(pages, file));
});
