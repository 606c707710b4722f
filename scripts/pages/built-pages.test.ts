/*
 * Serves a temporary folder through the handler for built pages and asks for its files over HTTP,
 * then compares the headers from the code with the README.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { brotliCompressSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { builtPages } from './built-pages.ts';
import { siteHeaders } from './site-headers.ts';

test('pages, scripts and the database engine travel compressed', async () => {
  const root = mkdtempSync(join(tmpdir(), 'pages-'));
  // Long enough to be compressed, as Hono leaves short bodies alone.
  const content = 'till '.repeat(1000);
  for (const name of ['index.html', 'app.js', 'sqlite.wasm']) writeFileSync(join(root, name), content);
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  const server = createServer(builtPages(root)).listen(0, '127.0.0.1');
  onTestFinished(() => {
    server.close();
    rmSync(root, { recursive: true });
  });
  await once(server, 'listening');

  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // "/orders" names no file and gets the start page. Fetch unpacks the body itself, so the text
  // equals the content.
  for (const path of ['/orders', '/app.js', '/sqlite.wasm']) {
    const response = await fetch(address + path);
    expect([response.headers.get('Content-Encoding'), await response.text()], path).toEqual(['gzip', content]);
  }
  // A ready copy beside the file goes out in its place to whoever accepts br.
  writeFileSync(join(root, 'app.js.br'), brotliCompressSync(content));
  const packed = await fetch(`${address}/app.js`, { headers: { 'Accept-Encoding': 'gzip, br' } });
  expect([packed.headers.get('Content-Encoding'), await packed.text()]).toEqual(['br', content]);
});

test('what the README has nginx send is what the pages are tried with', () => {
  const lines = readFileSync('README.md', 'utf8');
  for (const [name, value] of Object.entries(siteHeaders({ consoleOrigins: 'https://console.example.com' }))) {
    expect(lines).toContain(`add_header ${name} "${value}";`);
  }
});
