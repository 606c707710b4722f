import { realpathSync } from 'node:fs';
import type { Browser, Page } from 'playwright-core';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, afterEach, beforeAll, expect } from 'vitest';
import { launchBrowser } from './browser.ts';

/**
 * Serves kit.html to the tests of one file; `loadedLater` names the modules that they load into it. An error on the
 * page fails the test that caused it.
 */
export function useKitPage(name: string, loadedLater: string[] = []) {
  let server: ViteDevServer;
  let browser: Browser;
  const errors: string[] = [];

  beforeAll(async () => {
    server = await createServer({
      // Test files run side by side, and must not rewrite each other's bundled dependencies.
      cacheDir: `.cache/vite-${name}`,
      logLevel: 'error',
      optimizeDeps: { entries: ['kit.html', ...loadedLater] },
      // node_modules may be a link to a folder outside the project.
      server: { port: 0, hmr: false, watch: null, fs: { allow: ['.', realpathSync('node_modules')] } },
    });
    await server.listen();
    browser = await launchBrowser();
  });
  afterEach(async () => {
    await Promise.all(browser.contexts().map((context) => context.close()));
    expect(errors.splice(0)).toEqual([]);
  });
  afterAll(() => Promise.all([browser?.close(), server?.close()]));

  return {
    async open(query: string, { width = 1366, height = 900 } = {}): Promise<Page> {
      const page = await browser.newPage({ viewport: { width, height } });
      page.on('pageerror', (error) => errors.push(error.message));
      page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
      await page.goto(`${server.resolvedUrls?.local[0]}kit.html?${query}`);
      await page.getByRole('heading', { name: 'Kit', exact: true }).waitFor();
      page.setDefaultTimeout(15_000);
      return page;
    },
  };
}

/** Runs a module of tests/pages/kit in the kit's page. The test finds its exports on `window.app`. */
export const loadIntoKit = (page: Page, file: string): Promise<void> =>
  page.evaluate(`import('/${file}').then((module) => void (window.app = module))`);
