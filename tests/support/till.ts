import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';
import type { CloudOptions } from '../../cloud/server.ts';
import { builtPages } from '../../scripts/pages/built-pages.ts';
import { localAddress, withLocalConfig } from '../../scripts/pages/local-site.ts';
import { launchBrowser } from './browser.ts';
import { CONSOLE_ORIGIN, TEST_PAGES } from './build-pages.ts';
import { type DemoOutletKey, type DemoPersonKey, startTestCloud, type TestCloud } from './cloud.ts';
import { madeOnce } from './made-once.ts';
import { PATIENCE_MS } from './patience.ts';
import { EMPTY_PAGE, enterAs, openCopy, saveDevice } from './signed-in.ts';
import { unlockAs } from './steps.ts';

/** A folder with a build, or another web server's answers. */
type Site = string | RequestListener;

/** The built pages and a fresh demo cloud on one address, as `npm start` serves them. */
export async function startShop(site: Site = TEST_PAGES, options: CloudOptions = {}) {
  const fallback = typeof site === 'string' ? withLocalConfig(builtPages(site, CONSOLE_ORIGIN)) : site;
  const cloud = await startTestCloud({ fallback, ...options });
  return { cloud, url: localAddress(cloud.port) };
}

/** Firefox reports it like an uncaught error. */
const LOST_LINE = /^Firefox can’t establish a connection/;

const CLOUD_FILE = 'cloud.db';
const deviceIn = (folder: string, person: DemoPersonKey) => join(folder, `${person}.json`);

export interface Shop<Person extends DemoPersonKey = never> {
  cloud: TestCloud;
  url: string;
  /** A device of its own. For a second tab on it: `page.context().newPage()`. */
  openTill(path?: string, options?: BrowserContextOptions): Promise<Page>;
  /** This person's device, signed in and unlocked. There is one a person, so open it once in a test. */
  openAs(person: Person, path?: string, options?: BrowserContextOptions): Promise<Page>;
  /** The same, at the register with its products shown. */
  openRegister(person: Person, options?: BrowserContextOptions): Promise<Page>;
}

/**
 * A fresh shop for each test of the file. An uncaught error on any of its pages fails the test.
 *
 * `useShop({ abena: 'adum' })` has her signed in and that outlet downloaded, once for all files that ask for the same.
 * Each test then starts from a copy of her device and of the cloud: `shop.openAs('abena', '/merchant/devices')`.
 */
export function useShop<Person extends DemoPersonKey = never>(
  signedIn = {} as Record<Person, DemoOutletKey | null>,
  site: Site = TEST_PAGES,
  // No till here lives long enough to win back what a second, faster translation of SQLite costs.
  launch = () => launchBrowser('--js-flags=--liftoff-only'),
): Shop<Person> {
  const people = (Object.entries(signedIn) as [Person, DemoOutletKey | null][]).sort();
  let browser: Browser;
  let saved: string | undefined;
  let copies: string | undefined;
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
      context.setDefaultTimeout(PATIENCE_MS);
      await context.addInitScript(holdBackBuild);
      await context.addInitScript(removeBlur);
      context.on('weberror', (failure) => {
        const { stack, message } = failure.error();
        if (!LOST_LINE.test(message)) errors.push(stack ?? message);
      });
      const page = await context.newPage();
      await page.goto(path);
      return page;
    },
    async openAs(person, path = '/', options = {}) {
      const page = await shop.openTill(EMPTY_PAGE, options);
      await openCopy(page, deviceIn(saved!, person), path);
      await unlockAs(page, person);
      return page;
    },
    async openRegister(person, options) {
      const page = await shop.openAs(person, '/store', options);
      await page.getByRole('article').first().waitFor();
      return page;
    },
  } as Shop<Person>;

  async function closeShop(): Promise<void> {
    await Promise.all(browser.contexts().map((context) => context.close()));
    await shop.cloud.close();
    expect(errors.splice(0)).toEqual([]);
  }

  async function signAllIn(folder: string): Promise<void> {
    Object.assign(shop, await startShop());
    for (const [person, outlet] of people) {
      const page = await shop.openTill('/auth/login');
      await enterAs(page, person, outlet);
      await saveDevice(page, deviceIn(folder, person));
    }
    shop.cloud.cloud.db.run('VACUUM INTO ?', join(folder, CLOUD_FILE));
    await closeShop();
  }

  beforeAll(async () => {
    browser = await launch();
    if (people.length === 0) return;
    saved = await madeOnce(people.flat().join('-'), signAllIn);
    copies = mkdtempSync(join(tmpdir(), 'shop-'));
  });
  beforeEach(async ({ task }) => {
    const copy = copies && join(copies, `${task.id}.db`);
    if (copy) copyFileSync(join(saved!, CLOUD_FILE), copy);
    Object.assign(shop, await startShop(site, { dataFile: copy }));
  });
  afterEach(closeShop);
  afterAll(async () => {
    await browser?.close();
    if (copies) rmSync(copies, { recursive: true });
  });
  return shop;
}

/** Has the service worker fetch the whole app now, as it does by itself soon after a sign-in. */
export async function cacheBuild(page: Page): Promise<void> {
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  const isWhole = await page.evaluate(
    () =>
      new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }) => resolve(data);
        navigator.serviceWorker.controller?.postMessage({ type: 'CACHE_BUILD', isWanted: true }, [port2]);
      }),
  );
  if (!isWhole) throw new Error('The service worker could not fetch the app');
}

/** Fetching every screen costs more than most journeys, so only a device that goes offline does it. */
function holdBackBuild(): void {
  const { postMessage } = globalThis.ServiceWorker?.prototype ?? {};
  if (!postMessage) return;
  ServiceWorker.prototype.postMessage = function (...args: [{ type?: string; isWanted?: boolean }]) {
    if (args[0].type !== 'CACHE_BUILD' || args[0].isWanted) postMessage.apply(this, args);
  };
}

/** Without a graphics card, the blur behind the lock costs more than the start of the app. */
function removeBlur(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('* { backdrop-filter: none !important }');
  document.adoptedStyleSheets.push(sheet);
}

/** Cuts the device off, once the service worker holds the app. */
export async function goOffline(page: Page): Promise<void> {
  await cacheBuild(page);
  await page.context().setOffline(true);
}

/**
 * Cuts off the page alone. Its service worker still fetches the app's files, as if it held them all, which is far
 * cheaper; for journeys that load no page while they are offline. Returns the way back.
 */
export async function cutOff(page: Page): Promise<() => Promise<void>> {
  const network = await page.context().newCDPSession(page);
  const setOffline = async (offline: boolean) => {
    const unlimited = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
    await network.send('Network.emulateNetworkConditions', { offline, ...unlimited });
  };
  await network.send('Network.enable');
  await setOffline(true);
  return () => setOffline(false);
}

export const goOnline = (page: Page): Promise<void> => page.context().setOffline(false);

/** Stands in for the push service: what it returns sends a message to the page's service worker. */
export async function openPushLine(page: Page): Promise<(message: object) => Promise<void>> {
  const devtools = await page.context().newCDPSession(page);
  const registrationId = new Promise<string>((resolve) =>
    devtools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations: [first] }) => {
      if (first) resolve(first.registrationId);
    }),
  );
  await devtools.send('ServiceWorker.enable');
  return async (message) => {
    const { origin } = new URL(page.url());
    const push = { origin, registrationId: await registrationId, data: JSON.stringify(message) };
    await devtools.send('ServiceWorker.deliverPushMessage', push);
  };
}
