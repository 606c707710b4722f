/*
 * Tests how the built app reaches a browser and stays there: the service worker, its caches, new
 * versions and pushes. Most tests serve a private copy of the build over a line they can cut or
 * stall, install it, change the copy or the line, and look at what the page still gets. Two tests
 * start a whole shop instead, because they sign in. Page clocks are moved by hand where the app
 * waits for a quiet moment.
 */
import { appendFileSync, cpSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { launchBrowser } from '#tests/browser.ts';
import { buildNext, copyPages } from '#tests/build-pages.ts';
import { PATIENCE_MS } from '#tests/patience.ts';
import { signIn } from '#tests/steps.ts';
import { cacheBuild, openPushLine, startShop } from '#tests/till.ts';
import { builtPages } from '../scripts/pages/built-pages.ts';
import { sealBuild } from '../scripts/pages/delivery-plugin.ts';

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** A copy of the build on a line that the test can cut or stall. */
async function openSite(host = 'pos.localhost') {
  const dir = mkdtempSync(join(tmpdir(), 'pages-'));
  copyPages(dir);
  const pages = builtPages(dir);
  // Up answers and cut drops the connection at once. Any other state, such as stalled, matches
  // neither branch below, so the request hangs without an answer.
  const line = { state: 'up' };
  const server = createServer((request, response) => {
    if (line.state === 'up') pages(request, response);
    if (line.state === 'cut') request.socket.destroy();
  });
  // Port 0 lets the system pick a free one, which is read back for the address below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(async () => {
    await page.close();
    // Requests left hanging by a stalled line would keep the server from closing, so their
    // connections are dropped first.
    server.closeAllConnections();
    server.close();
    rmSync(dir, { recursive: true });
  });

  const takeUp = () => page.evaluate(async () => void (await (await navigator.serviceWorker.ready).update()));
  const release = (lostFile?: string) => {
    // The added text changes the build, and sealing afterwards makes it a new version. A lost file
    // is removed only after that, so the release still counts on a file the server no longer has.
    appendFileSync(join(dir, 'web-styles.css'), '/* next */');
    sealBuild(dir);
    if (lostFile) rmSync(join(dir, lostFile));
    return takeUp();
  };
  return { page, dir, line, release, takeUp, url: `http://${host}:${(server.address() as AddressInfo).port}` };
}

async function install(page: Page, url: string) {
  await page.goto(url);
  await cacheBuild(page);
}

const cacheNames = (page: Page) => page.evaluate(() => caches.keys());

test.each(['cut', 'stalled'])('after one visit any route and every script loads with the line %s', async (state) => {
  const { page, dir, line, url } = await openSite();
  await install(page, url);
  // A cut line fails at once, while a stalled one never says so. A page that waited for the
  // network before turning to its cache would pass the first and hang on the second.
  line.state = state;

  await page.goto(`${url}/orders/never-opened`);
  expect(await page.title()).toMatch(/Tavo POS$/);
  expect(await page.evaluate('Object.keys(__RUNTIME_CONFIG__)')).toContain('SENTRY_DSN');
  // Names come from the build on disk, so scripts that this page has not loaded are covered too.
  const scripts = readdirSync(join(dir, 'assets')).filter((name) => /\.(js|wasm)$/.test(name));
  const types = await page.evaluate(
    (names) => Promise.all(names.map(async (name) => (await fetch(`/assets/${name}`)).headers.get('Content-Type'))),
    scripts,
  );
  // The type is checked because a start page sent in place of a missing script would also count as
  // an answer.
  for (const type of types) expect(type).toMatch(/javascript|wasm/);
});

test('the back office is fetched only once the register is up, and then without being asked', async () => {
  const { cloud, url } = await startShop();
  const page = await browser.newPage({ reducedMotion: 'reduce' });
  onTestFinished(() => page.close().then(() => cloud.close()));
  const isKept = (path: string) => page.evaluate(async (name) => Boolean(await caches.match(name)), path);
  const isCached = () => isKept('/icon-512-maskable.png');
  await page.goto(`${url}/auth/login`);
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  // The icon stands for the part of the build that may wait. Before anyone signs in it must be
  // absent, while the configuration is already kept.
  expect([await isKept('/config.js'), await isCached()]).toEqual([true, false]);

  await signIn(page, 'akosua');
  await expect.poll(isCached).toBe(true);
});

test('a page that started without its configuration calls no other cloud, and its own once it is there', async () => {
  const { cloud, url } = await startShop();
  // Without a service worker the requests come from the page itself, where the route below can
  // stop them and the listener can see them.
  const context = await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' });
  onTestFinished(() => context.close().then(() => cloud.close()));
  await context.route('**/config.js', (route) => route.abort());
  const page = await context.newPage();
  const elsewhere: string[] = [];
  page.on('request', (request) => request.url().startsWith(url) || elsewhere.push(request.url()));
  await page.goto(`${url}/auth/login`);
  await page.locator('#splash').waitFor({ state: 'hidden' });
  // The configuration can be fetched from here on. The page is not reloaded, so it has to fetch it
  // by itself before signing in can work.
  await context.unroute('**/config.js');
  await signIn(page);
  // Addresses that begin with blob or data stay inside the browser and are no calls to another
  // host.
  expect(elsewhere.filter((address) => !/^(blob|data):/.test(address))).toEqual([]);
});

test('calls to the cloud never come from a cache, and a missing delivery image says so', async () => {
  const { page, dir, line, url } = await openSite();
  // Any JSON file will do. It gives the api path something that answers 200, so that a cache would
  // have had something to keep.
  cpSync(join(dir, 'manifest.json'), join(dir, 'api/price.json'));
  await install(page, url);
  const status = (address: string) =>
    page.evaluate(
      (a) =>
        fetch(a).then(
          (r) => r.status,
          () => 'failed',
        ),
      address,
    );

  expect(await status('/api/price.json')).toBe(200);
  line.state = 'cut';
  expect(await status('/api/price.json')).toBe('failed');
  // Swapping the first part of the host gives another origin on the same cut line. The server
  // can't answer, so the 504 has to be made by the service worker.
  expect(await status(`${url.replace('pos.', 'imagekit.')}/rice.png`)).toBe(504);
});

test('a new version waits for the open sale and for whoever is typing, then reloads the page', async () => {
  const { page, url, release } = await openSite();
  await page.clock.install();
  await install(page, url);
  // The app sets the flag anew whenever its address changes.
  await page.waitForURL('**/auth/welcome');
  await page.keyboard.press('Shift');
  await page.clock.runFor(5000);
  // A reload throws away the window and its variables, so the second mark tells later whether this
  // is still the same document.
  await page.evaluate('window.__POS_PENDING_SALE__ = true; window.sameDocument = true');

  await release();
  const notice = page.getByText('Update Available');
  await notice.waitFor({ state: 'attached' });
  // No waiting worker means that the new one has taken over. The page still runs the old code, and
  // only the reload is held back.
  await page.waitForFunction(async () => !(await navigator.serviceWorker.ready).waiting);
  await page.clock.runFor(45_000);
  expect([await page.evaluate('window.sameDocument'), await notice.isVisible()]).toEqual([true, false]);
  // The sale is over, but the input event counts as someone typing, so the notice appears instead
  // of a reload.
  await page.evaluate("window.__POS_PENDING_SALE__ = false; dispatchEvent(new Event('input'))");
  await page.clock.runFor(45_000);
  await page.getByRole('button', { name: 'Later' }).click();
  expect(await page.evaluate('window.sameDocument')).toBe(true);

  const reloaded = page.waitForEvent('load');
  // Five minutes pass after Later, then the clock runs on. The reload ends the page that the clock
  // call was working in, so its error is expected and dropped.
  await Promise.all([page.clock.fastForward(300_000).then(() => page.clock.runFor(30_000).catch(() => {})), reloaded]);
  expect(await page.evaluate('window.sameDocument')).toBeUndefined();
});

test('a new version does not take away a passcode that is being typed', async () => {
  const { page, url, release } = await openSite();
  await page.clock.install();
  await install(page, url);
  await page.waitForURL('**/auth/welcome');
  await page.evaluate('window.sameDocument = true');
  await release();
  // Each poll presses one more key and then reads the flag, so the last key always falls right
  // before the new version is seen to be held.
  const typeOn = async () => {
    await page.keyboard.press('4');
    return page.evaluate(() => window.__POS_NEW_VERSION_HELD__);
  };
  await expect.poll(typeOn).toBe(true);
  await page.clock.runFor(20_000);
  expect(await page.evaluate('window.sameDocument')).toBe(true);
  // The page survived 20 seconds after the last key and must reload within 15 more, so the quiet
  // time asked for lies roughly between 20 and 35 seconds.
  await Promise.all([page.waitForEvent('load'), page.clock.runFor(15_000).catch(() => {})]);
});

test('a version that can not be fetched whole does not replace the working one', async () => {
  const { page, url, release } = await openSite();
  await install(page, url);
  const before = await cacheNames(page);

  await release('icon-512.png');
  // Null means that the install attempt is over, so the caches are compared after it failed and
  // not during it.
  await expect.poll(() => page.evaluate(async () => (await navigator.serviceWorker.ready).installing)).toBeNull();
  expect(await cacheNames(page)).toEqual(before);
});

test('offline, the start page is the one whose scripts are cached, not a newer one seen since', async () => {
  const { page, dir, line, url } = await openSite();
  await page.goto(url);
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  // Only the start page is replaced and the build is not sealed again, so the browser sees a newer
  // page but gets no new set of scripts to go with it.
  writeFileSync(join(dir, 'index.html'), '<title>Newer</title>');
  await page.goto(url);
  expect(await page.title()).toBe('Newer');

  line.state = 'cut';
  await page.goto(url);
  expect(await page.title()).toMatch(/Tavo POS$/);
});

test('a page in mid-sale keeps its screens while two releases take over', async () => {
  const { page, dir, url, takeUp } = await openSite();
  await install(page, url);
  await page.waitForURL('**/auth/welcome');
  await page.evaluate(() => {
    // Each takeover adds its words to the page, so the second round can wait for them to appear
    // twice and not be satisfied by the first.
    window.__POS_PENDING_SALE__ = true;
    navigator.serviceWorker.addEventListener('controllerchange', () => document.body.append('taken over '));
  });
  // The name is read before the folder is deleted, because the page in mid-sale belongs to this
  // first build and will ask for its script by that name.
  const script = readdirSync(join(dir, 'assets')).find((name) => /^rooms-.*js$/.test(name));
  for (const [version, news] of [
    ['2.0.0', 'taken over'],
    ['3.0.0', 'taken over taken over'],
  ] as const) {
    rmSync(dir, { recursive: true });
    copyPages(dir);
    buildNext(dir, version);
    await takeUp();
    await page.waitForFunction((news) => document.body.textContent.includes(news), news);
    await page.waitForFunction(() => window.__POS_NEW_VERSION_HELD__);
  }
  const type = await page.evaluate(
    async (name) => (await fetch(`/assets/${name}`)).headers.get('Content-Type'),
    script,
  );
  expect(type).toMatch(/javascript/);
});

test('a start page that an earlier release left in place of a script is not taken for it', async () => {
  const { page, dir, url } = await openSite();
  await page.goto(url);
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  const scripts = readdirSync(join(dir, 'assets')).filter((name) => name.endsWith('.js'));
  await page.evaluate(async (names) => {
    // Plants HTML under the address of every script. If the worker took these for the scripts, the
    // app could not start and the button below would never show.
    const cache = await caches.open('vuno-pos-earlier');
    const wrong = () => new Response('<title>Tavo POS</title>', { headers: { 'Content-Type': 'text/html' } });
    for (const name of names) await cache.put(`/assets/${name}`, wrong());
  }, scripts);
  await page.reload();
  await page.getByRole('button', { name: /^(Log In|I have an account)/ }).waitFor();
});

test('emptied caches get the whole build again at the next start', async () => {
  const { page, url } = await openSite();
  await install(page, url);
  // Only the caches go; the worker stays registered and sees no new version, so the next start has
  // to notice the gap itself.
  await page.evaluate(async () => Promise.all((await caches.keys()).map((name) => caches.delete(name))));

  await page.reload();
  const isCached = () => page.evaluate(async () => Boolean(await caches.match('/icon-512-maskable.png')));
  await expect.poll(isCached).toBe(true);
});

test('a sync push reaches the open page, also a silent one', async () => {
  const { page, url } = await openSite();
  const push = await openPushLine(page);
  await install(page, url);
  await page.evaluate('window.heard = []; navigator.serviceWorker.onmessage = ({ data }) => heard.push(data.scope)');

  // The other kind of push goes first, so by the time members is heard it would have been heard as
  // well if it were passed on.
  for (const data of [
    { type: 'news', scope: 'all' },
    { type: 'sync', scope: 'members' },
  ]) {
    await push({ silent: true, data });
  }
  await expect.poll(() => page.evaluate('window.heard')).toEqual(['members']);
});

test('on a local host nothing is cached, and without its configuration the page still starts', async () => {
  const { page, dir, url } = await openSite('127.0.0.1');
  rmSync(join(dir, 'config.js'));
  // Storage can be reached only from a page of the same origin, and this one gives access without
  // starting the app. The cache left there must be gone once the app has run.
  await page.goto(`${url}/manifest.json`);
  await page.evaluate(async () => void (await caches.open('left-over')));

  await page.goto(url);
  await page.locator('#splash').waitFor({ state: 'hidden' });
  expect(await cacheNames(page)).toEqual([]);
  expect(await page.evaluate('navigator.serviceWorker.getRegistrations()')).toEqual([]);
  expect(await page.evaluate('__RUNTIME_CONFIG__')).toEqual({
    API_URL: '',
    MARKETPLACE_BASE_URL: '',
    VAPID_PUBLIC_KEY: '',
  });
});
