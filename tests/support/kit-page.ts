/*
 * Builds the kit's page once per `madeOnce`, serves it from a local port and opens it in a browser
 * for the tests of one file. Server and browser last for the whole file, while pages last for one
 * test. What goes wrong on a page is gathered in a shared list, which is checked and emptied after
 * each test.
 */
import { once } from 'node:events';
import { globSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { parse } from 'node:path';
import react from '@vitejs/plugin-react';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, expect } from 'vitest';
import { builtPages } from '../../scripts/pages/built-pages.ts';
import { launchBrowser } from './browser.ts';
import { madeOnce } from './made-once.ts';
import { PATIENCE_MS } from './patience.ts';

/** With all that tests load into it, and with React's warnings, which a build that ships leaves out. */
async function buildKit(outDir: string): Promise<void> {
  // Each file becomes an entry under its bare name, so `tests/pages/kit/x.tsx` is built as `x.js`,
  // where `loadIntoKit` imports it. The strict signatures keep its exports, though nothing in the
  // build imports them.
  const modules = globSync('tests/pages/kit/*').map((file) => [parse(file).name, file]);
  await build({
    configFile: false,
    mode: 'development',
    define: { 'process.env.NODE_ENV': '"development"' },
    logLevel: 'error',
    plugins: [react()],
    css: { modules: { localsConvention: 'camelCaseOnly' } },
    worker: { format: 'es' },
    build: {
      outDir,
      minify: false,
      chunkSizeWarningLimit: Infinity,
      rolldownOptions: {
        input: { kit: 'kit.html', ...Object.fromEntries(modules) },
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: '[name].js' },
      },
    },
  });
}

/** Serves kit.html to the tests of one file. An error on the page fails the test that caused it. */
export function useKitPage() {
  let server: Server;
  let browser: Browser;
  const errors: string[] = [];

  beforeAll(async () => {
    // Port 0 lets the system pick a free one, so the address is known only once the server
    // listens.
    server = createServer(builtPages(await madeOnce('kit', buildKit))).listen(0, '127.0.0.1');
    await once(server, 'listening');
    browser = await launchBrowser();
  });
  afterEach(async () => {
    // `newPage` gives each page a context of its own, so this closes them all. It comes before the
    // check, which throws when there are errors and would leave them open.
    await Promise.all(browser.contexts().map((context) => context.close()));
    // `splice` empties the list as it reads, so one test's errors don't fail the next.
    expect(errors.splice(0)).toEqual([]);
  });
  afterAll(async () => {
    // Either may be unset if the setup failed halfway.
    await browser?.close();
    server?.close();
  });

  return {
    async open(query: string, { width = 1366, height = 900 } = {}): Promise<Page> {
      const page = await browser.newPage({ viewport: { width, height } });
      page.setDefaultTimeout(PATIENCE_MS);
      page.on('pageerror', (error) => errors.push(error.message));
      page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
      await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/kit.html?${query}`);
      await page.getByRole('heading', { name: 'Kit', exact: true }).waitFor();
      return page;
    },
  };
}

/** Loads `name` of tests/pages/kit into the kit's page. The test finds its exports on `window.app`. */
export const loadIntoKit = (page: Page, name: string): Promise<void> =>
  page.evaluate(`import('/${name}.js').then((module) => void (window.app = module))`);
