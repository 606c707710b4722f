/*
 * Takes tills from one build of the app to the next, in the browser and on the desktop, and checks
 * that carts, paused sales and unsent sales come through. For the browser, deploy puts the new
 * build into this suite's own copy of the pages and announce makes the cloud name it; as these are
 * separate steps, a release can be named before it is there, or be there before it is named. The
 * desktop tests write marker files that serve as the update feed. All of it lives in one folder,
 * which is wiped before each test.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { buildNext, copyPages } from '#tests/build-pages.ts';
import { DESKTOP_ORIGIN, startDesktop } from '#tests/desktop.ts';
import { addToCart, goTo, openPayment, payCash, press, sees, signIn, unlock } from '#tests/steps.ts';
import { fillDisk, roomIsKept } from '#tests/storage.ts';
import { cacheBuild, goOffline, goOnline, useShop } from '#tests/till.ts';
import { APP_CONFIG } from '../src/platform/app-config.ts';

const FOLDER = resolve('.cache/update-journeys');
const SITE = join(FOLDER, 'site');
/**
 * isOnNewBuild looks for a script under /assets/9, so NEW has to begin with 9 and the current
 * version must not.
 */
const [OLD, NEW] = [APP_CONFIG.version, '9.0.0'];
const RICE = 'Perfumed rice 1 kg';
const OIL = 'Vegetable oil 1 L';

const clear = () => rmSync(FOLDER, { recursive: true, force: true });
// Starts each test from a fresh copy of the pages, so that no build, installer or installed marker
// is left from the test before.
beforeEach(() => {
  clear();
  copyPages(SITE);
});
afterAll(clear);
const shop = useShop({ akosua: 'adum' }, SITE);

const deploy = () => buildNext(SITE, NEW);

/** The app asks again when it gets the focus back, at most every five minutes. */
async function announce(page: Page, release: object = {}): Promise<void> {
  // The caller's fields are spread last, so they can add to the release or replace its version.
  await shop.cloud.configure({ release: { version: NEW, ...release } });
  await page.evaluate(() => {
    // Moves the clock on by 301 seconds, one more than the five minutes, while the focus event is
    // sent. Listeners run before dispatchEvent returns, so the real clock can be put back straight
    // after.
    const now = Date.now;
    Date.now = () => now() + 301_000;
    dispatchEvent(new Event('focus'));
    Date.now = now;
  });
}

const countSales = async () => (await shop.cloud.rows('sales')).length;
const paused = (page: Page, count: number) => page.getByRole('button', { name: `Paused sales, ${count}` }).waitFor();
const inCart = (page: Page, name: string) => page.getByRole('list', { name: 'Cart lines' }).getByText(name).waitFor();
const gateOf = (page: Page) => page.getByRole('dialog', { name: 'Update to keep selling' });
/**
 * Has the browser check for a new service worker now instead of in its own time. Without a
 * registration nothing happens, and void keeps the registration object out of the answer to the
 * test.
 */
const lookForRelease = (page: Page) =>
  page.evaluate(async () => void (await (await navigator.serviceWorker.getRegistration())?.update()));
const isOnNewBuild = (page: Page) => page.evaluate(() => Boolean(document.querySelector('script[src*="/assets/9"]')));

/** A parked sale, and a paid one that the cloud does not take. */
async function leaveWork(page: Page): Promise<void> {
  // The rule is still in force when this function returns: the paid sale cannot reach the cloud
  // until the test calls clearRules.
  await shop.cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { drop: 'before' } });
  await addToCart(page, RICE);
  await payCash(page);
  await addToCart(page, OIL);
  await page.getByRole('button', { name: /^Pause( sale)?$/ }).click();
  await paused(page, 1);
}

async function reloadedBy(page: Page, button: string): Promise<void> {
  // The wait for the load event is set up before the press, since a quick reload would otherwise
  // be missed. The number field then shows that the till has come up at the sign-in.
  await Promise.all([page.waitForEvent('load'), press(page, button)]);
  await page.getByRole('textbox', { name: 'Mobile number' }).waitFor();
}

test('a release waits for the open sale and until it is whole, then comes up with all work in place', async () => {
  const before = await countSales();
  const page = await shop.openAs('akosua');
  await cacheBuild(page);
  await leaveWork(page);
  await addToCart(page, RICE);
  deploy();
  // With its entry script moved aside the release is there but not whole, so the till must not
  // change over to it.
  const name = readdirSync(join(SITE, 'assets', NEW)).find((file) => /^index-.*\.js$/.test(file));
  const [script, aside] = [join(SITE, `assets/${NEW}/${name}`), join(FOLDER, 'aside')];
  renameSync(script, aside);
  await announce(page);
  await sees(page, `v${NEW} is not ready yet`);
  await press(page, 'Update');
  await sees(page, 'Finish the sale first');
  await press(page, 'OK');
  await payCash(page);

  // The sale is paid, so the missing script is now what stands in the way. The refusal has to come
  // with a network, and again after a reload without one.
  const refusal = page.getByText('this device keeps its version').first();
  await press(page, 'Update');
  await refusal.waitFor();
  await page.reload();
  await unlock(page);
  await page.getByRole('button', { name: 'Update', exact: true }).waitFor();
  await goOffline(page);
  await press(page, 'Update');
  await refusal.waitFor();
  await paused(page, 1);
  expect(await isOnNewBuild(page)).toBe(false);

  renameSync(aside, script);
  await goOnline(page);
  await reloadedBy(page, 'Update');
  expect(await isOnNewBuild(page)).toBe(true);
  await signIn(page);
  await paused(page, 1);
  expect(await page.getByText('Update Available').count()).toBe(0);
  // Nothing has been pushed so far. Once the rule is gone two paid sales arrive, the one from
  // leaveWork and the one paid after it; the paused sale does not count.
  expect(await countSales()).toBe(before);
  await shop.cloud.clearRules();
  await page.keyboard.press('Control+Shift+S');
  await expect.poll(countSales).toBe(before + 2);

  // The new build must also start without a network, from what the device holds.
  await page.context().setOffline(true);
  await page.reload();
  await unlock(page);
  expect(await isOnNewBuild(page)).toBe(true);
});

test('a new till whose files a release takes from the site goes on with the new ones, whatever was typed', async () => {
  const page = await shop.openTill('/auth/login');
  // The release should meet a till whose service worker is already active and in control of the
  // page.
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  await page.getByRole('textbox', { name: 'Mobile number' }).fill('024');
  deploy();
  await goTo(page, '/auth/signup');
  // The page may be loading anew when it is asked, which makes the evaluation fail; that counts as
  // "not yet" and the poll goes on.
  await expect.poll(() => isOnNewBuild(page).catch(() => false)).toBe(true);
  await signIn(page);
  await addToCart(page, RICE);
});

test('on a disk without room a release leaves the sales alone, and is not fetched again and again', async () => {
  const before = await countSales();
  const page = await shop.openAs('akosua');
  await cacheBuild(page);
  await roomIsKept(page);
  // The disk stays full until makeRoom is called, so the three sales below are made without room
  // to spare.
  const makeRoom = await fillDisk(page);
  deploy();
  await lookForRelease(page);
  const caches = () => page.evaluate(() => window.caches.keys());
  const builds = async () => (await caches()).filter((name) => name.startsWith('vuno-pos-'));
  // This cache appears when the release did not fit, so the attempt is over before the sales
  // begin.
  await expect.poll(caches).toContainEqual(expect.stringMatching(/^tavo-pos-disk-full-\d+-\d+$/));
  for (const _ of [1, 2, 3]) {
    await addToCart(page, RICE);
    await payCash(page);
  }
  await expect.poll(countSales).toBe(before + 3);

  await announce(page, { forceUpdate: true });
  await press(page, 'Update');
  await page.getByText(/needs \d+ MB of free storage/).waitFor();
  // Although the release is compulsory, a till that has no room for it must not be closed.
  expect(await gateOf(page).count()).toBe(0);
  await makeRoom();
  await lookForRelease(page);
  await addToCart(page, RICE);
  await payCash(page);
  // Still one build in the caches: there is room again, but another look and another sale have not
  // fetched the release a second time.
  expect(await builds()).toHaveLength(1);
  // Who asks for it has made room.
  await reloadedBy(page, 'Update');
  expect(await isOnNewBuild(page)).toBe(true);
});

test('a compulsory release closes a till only once it is there, waits for a payment, and keeps the cart', async () => {
  const before = await countSales();
  const page = await shop.openAs('akosua');
  await cacheBuild(page);
  await leaveWork(page);
  await addToCart(page, RICE);
  // The release is announced before it is deployed, so the till knows that it must update but has
  // nothing to update to.
  await announce(page, { forceUpdate: true });
  await press(page, 'Update');
  await sees(page, 'not ready for this device yet');
  await openPayment(page);
  deploy();
  await lookForRelease(page);
  // From here the new build is held, and the open payment is what keeps the gate away. The first
  // Escape closes the payment and lets the gate come up; the second must not close the gate.
  await page.waitForFunction(() => globalThis.__POS_NEW_VERSION_HELD__);
  expect(await gateOf(page).count()).toBe(0);
  await page.keyboard.press('Escape');
  await gateOf(page).waitFor();
  await page.keyboard.press('Escape');
  expect(await gateOf(page).isVisible()).toBe(true);
  await shop.cloud.clearRules();
  // The browser was not offline, so the event is sent by hand to set the sync going. One sale
  // arrives, the paid one from leaveWork; the paused sale and the open cart do not count.
  await page.evaluate("dispatchEvent(new Event('online'))");
  await expect.poll(countSales).toBe(before + 1);

  await reloadedBy(page, 'Update the app now');
  expect(await isOnNewBuild(page)).toBe(true);
  await signIn(page);
  await inCart(page, RICE);
  await paused(page, 1);
});

test('the desktop downloads a release, waits for the open sale, and restarts with all work in place', async () => {
  const before = await countSales();
  // The version file alone offers the release, and the download stands at 40%. Adding the
  // installer file below completes it, and a file named installed shows that the installer has
  // run.
  writeFileSync(join(FOLDER, 'version'), NEW);
  const desktop = await startDesktop({ cloud: shop.cloud, updateFeed: FOLDER });
  await desktop.page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await sees(desktop.page, 'Downloading update · 40%');
  await signIn(desktop.page);
  await leaveWork(desktop.page);
  await addToCart(desktop.page, RICE);
  writeFileSync(join(FOLDER, 'installer'), '');
  await sees(desktop.page, `Restart to update · v${NEW}`);
  await press(desktop.page, 'Restart to install update');
  await sees(desktop.page, 'Finish the sale first');
  await press(desktop.page, 'OK');
  await payCash(desktop.page);
  expect(existsSync(join(FOLDER, 'installed'))).toBe(false);

  await press(desktop.page, 'Restart to install update');
  await expect.poll(desktop.hasExited).toBe(true);
  expect(existsSync(join(FOLDER, 'installed'))).toBe(true);
  // The restart has to leave at least one JSON file among the documents, at whatever depth.
  const backups = readdirSync(join(desktop.dataFolder, 'documents'), { recursive: true, encoding: 'utf8' });
  expect(backups).toContainEqual(expect.stringMatching(/\.json$/));

  await shop.cloud.clearRules();
  // With the old version back in the feed, the app that starts again is offered nothing newer.
  writeFileSync(join(FOLDER, 'version'), OLD);
  const { page } = await desktop.startAgain();
  await page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(page);
  await paused(page, 1);
  // One sale is from leaveWork and one was paid before the restart; both were kept on the device
  // until the rule was cleared.
  await expect.poll(countSales).toBe(before + 2);
});

test('on the desktop a compulsory release whose installer fails lets the till sell on for the day', async () => {
  // Version and installer are both there before the start, so the gate can come up without waiting
  // for a download.
  writeFileSync(join(FOLDER, 'version'), NEW);
  writeFileSync(join(FOLDER, 'installer'), '');
  await shop.cloud.configure({ release: { version: NEW, forceUpdate: true } });
  const desktop = await startDesktop({ cloud: shop.cloud, updateFeed: FOLDER });
  await desktop.page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(desktop.page);
  await gateOf(desktop.page).waitFor();
  await press(desktop.page, 'Update the app now');
  await expect.poll(desktop.hasExited).toBe(true);

  // The same version is back, as after a "No" to the system's question.
  const second = await desktop.startAgain();
  await second.page.goto(`${DESKTOP_ORIGIN}/auth/login`);
  await signIn(second.page);
  await sees(second.page, 'the old version is still here');
  await press(second.page, 'Keep selling for now');
  await addToCart(second.page, RICE);
  await payCash(second.page);
  // The choice to keep selling must outlast a reload, while the offer to restart stays on the
  // screen.
  await second.page.reload();
  await sees(second.page, `Restart to update · v${NEW}`);
  // That something stays away cannot be waited for, so the gate gets five seconds in which it
  // could still come up.
  await second.page.waitForTimeout(5000);
  expect(await gateOf(second.page).count()).toBe(0);
});

test('the download page stands by itself, and the app never answers for it', async () => {
  await shop.cloud.configure({ release: { version: NEW, requiresReinstall: true }, releases_folder: FOLDER });
  // Of the packages only this one is put into the folder, so the page may not show a link to an
  // installer or an AppImage.
  writeFileSync(join(FOLDER, 'tavo-pos.apk'), 'package');
  const page = await shop.openTill();
  await cacheBuild(page);
  await page.goto('/download?reinstall=true');
  await sees(page, 'Reinstall Required');
  await page.getByRole('img', { name: 'QR code' }).waitFor();
  await page.getByRole('link', { name: 'Open Tavo POS' }).waitFor();
  expect(await page.getByRole('link', { name: /installer|AppImage/ }).count()).toBe(0);
  await press(page, 'Preview / Beta');
  const link = page.getByRole('link', { name: `Download Preview v${NEW}` });
  // The wait for the download has to begin before the click, or a quick one would be missed.
  const [download] = await Promise.all([page.waitForEvent('download'), link.click()]);
  expect(readFileSync(await download.path(), 'utf8')).toBe('package');
  expect(await page.evaluate(() => [...document.fonts].some(({ status }) => status === 'loaded'))).toBe(true);

  // Offline, a service worker could still answer from its cache. That the visit fails shows that
  // this address is left to the network.
  await page.context().setOffline(true);
  await expect(page.goto('/download')).rejects.toThrow();
});
