import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';
import { builtPages } from '../../scripts/pages/built-pages.ts';
import { localAddress, withLocalConfig } from '../../scripts/pages/local-site.ts';
import { launchBrowser } from './browser.ts';
import { TEST_PAGES } from './build-pages.ts';
import { startTestCloud, type TestCloud } from './cloud.ts';

/** The built pages and a fresh demo cloud on one address, as `npm start` serves them. */
export async function startShop(pagesDir = TEST_PAGES): Promise<{ cloud: TestCloud; url: string }> {
  const cloud = await startTestCloud({ fallback: withLocalConfig(builtPages(pagesDir)) });
  return { cloud, url: localAddress(cloud.port) };
}

export interface Shop {
  cloud: TestCloud;
  url: string;
  /** A device of its own. For a second tab on it: `page.context().newPage()`. */
  openTill(path?: string, options?: BrowserContextOptions): Promise<Page>;
}

/** A fresh shop for each test of the file. An uncaught error on any of its pages fails the test. */
export function useShop(): Shop {
  let browser: Browser;
  const errors: string[] = [];
  const shop = {
    async openTill(path = '/', options = {}) {
      const context = await browser.newContext({
        viewport: { width: 1366, height: 768 },
        baseURL: shop.url,
        // Without a graphics card the sign-in banner alone would keep a core busy.
        reducedMotion: 'reduce',
        ...options,
      });
      context.setDefaultTimeout(20_000);
      context.on('weberror', (failure) => errors.push(failure.error().stack ?? failure.error().message));
      const page = await context.newPage();
      await page.goto(path);
      return page;
    },
  } as Shop;

  beforeAll(async () => {
    browser = await launchBrowser();
  });
  beforeEach(async () => void Object.assign(shop, await startShop()));
  afterEach(async () => {
    await Promise.all(browser.contexts().map((context) => context.close()));
    await shop.cloud.close();
    expect(errors.splice(0)).toEqual([]);
  });
  afterAll(() => browser?.close());
  return shop;
}

/** Cuts the device off, once the service worker holds the app. */
export async function goOffline(page: Page): Promise<void> {
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  await page.context().setOffline(true);
}

export const goOnline = (page: Page): Promise<void> => page.context().setOffline(false);
