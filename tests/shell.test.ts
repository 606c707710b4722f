/*
 * Checks the frame around the screens: where each kind of person lands, what tabs, menu and Back
 * do at several window sizes, and what is left to press when something does not load. Most tests
 * open a page, move through it and compare its address by expectAt; a full page load goes through
 * reopen, which also gets past the lock. Where requests are held up or answered by a route,
 * service workers are blocked, so that none can answer in the route's place.
 */
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_PEOPLE, type DemoPersonKey, demoMemberId } from '#tests/cloud.ts';
import { leaveWelcome, openOutletFromHome, press, signIn, typePasscode } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });
const PHONE = { viewport: { width: 390, height: 600 } };

/**
 * The shop's own address is cut off and the rest compared whole, query included. It polls because
 * the app may change the address some time after a press.
 */
const expectAt = (page: Page, address: string) => expect.poll(() => page.url().slice(shop.url.length)).toBe(address);
const tab = (page: Page, name: string) => page.getByRole('navigation').getByRole('button', { name, exact: true });
const search = (page: Page) => page.getByPlaceholder('Search or scan');
/**
 * A route handler that neither answers, continues nor aborts leaves the request hanging. That is
 * harder on the app than an abort, which fails at once.
 */
const neverAnswer = () => {};

/** A page load keeps the session, behind the lock. */
async function reopen(page: Page, address: string, person: DemoPersonKey = 'akosua'): Promise<void> {
  // Returns once the navigation is committed; waiting for the load event could take forever where
  // a test leaves requests unanswered.
  await page.goto(address, { waitUntil: 'commit' });
  await typePasscode(page, DEMO_PEOPLE[person].passcode);
  // The lock is a dialog with the person's name. Until it has gone, later presses would meet the
  // lock and not the page.
  await page.getByRole('dialog', { name: DEMO_PEOPLE[person].name }).waitFor({ state: 'detached' });
}

/**
 * Goes through the sign-in form without asking for a page, so that the address reached afterwards
 * is the app's own choice.
 */
async function tillOf(person: DemoPersonKey, options = {}): Promise<Page> {
  const page = await shop.openTill('/auth/login', options);
  await signIn(page, person);
  return page;
}

test('a stranger is welcomed, whatever the address', async () => {
  const page = await shop.openTill('/');
  for (const address of ['/index.html', '/orders', '/nowhere', '/merchant?odStaff=1']) {
    // The check stands before the next goto: the first round covers "/", and the last address is
    // covered by the check after the loop.
    await expectAt(page, '/auth/welcome');
    await page.goto(address);
  }
  await expectAt(page, '/auth/welcome');
  await leaveWelcome(page);
  await expectAt(page, '/auth/login');
});

test('a cashier gets to the link she opened, stays there on a reload, and otherwise starts at the register', async () => {
  const page = await shop.openTill('/orders?stage=new');
  await leaveWelcome(page);
  await signIn(page, 'akosua');
  await expectAt(page, '/orders?stage=new');

  await reopen(page, '/orders?stage=new');
  await expectAt(page, '/orders?stage=new');
  // Leaving at once is her own choice: the link must not pull her back.
  await tab(page, 'Register').click();
  // Filling the search shows that the register is really there before the address is compared.
  await search(page).fill('milk');
  await expectAt(page, '/store');

  for (const address of ['/', '/auth/login', '/nowhere']) {
    await reopen(page, address);
    await expectAt(page, '/store');
  }

  await page.getByRole('button', { name: /^Profile/ }).click();
  await press(page, 'Sign Out');
  await expectAt(page, '/auth/login');
  // With the session gone, a direct address ends at the sign-in form and not at the lock.
  await page.goto('/store');
  await expectAt(page, '/auth/login');
});

test('an owner starts at the business, and a link into an outlet waits until she has opened one', async () => {
  const page = await tillOf('abena');
  expect(new URL(page.url()).pathname).toBe('/merchant');
  // The link is put off, not dropped: the address says /merchant first and turns to /orders once
  // an outlet is open.
  await reopen(page, '/orders', 'abena');
  await expectAt(page, '/merchant');
  await openOutletFromHome(page, 'adum');
  await expectAt(page, '/orders');
});

test('a sales rep gets the field workspace, also after a reload', async () => {
  const page = await tillOf('yaw', PHONE);
  await expectAt(page, '/home');
  await reopen(page, '/home', 'yaw');
  await tab(page, 'Van').waitFor();
  // count() does not wait, so the Van tab is awaited first; before the tabs are drawn, zero would
  // prove nothing.
  expect(await tab(page, 'Register').count()).toBe(0);
});

test('a storekeeper, who does not sell, starts at Home, also after a reload', async () => {
  const owner = await shop.cloud.signIn('abena');
  // The owner lifts esi's suspension first; the sign-in below depends on it.
  await owner.succeed('POST', `/stores/${owner.storeId}/staff/${demoMemberId('esi')}/unsuspend`, {});
  const page = await tillOf('esi');
  await expectAt(page, '/home');
  for (const address of ['/', '/store']) {
    await reopen(page, address, 'esi');
    await expectAt(page, '/home');
  }
});

test('the register keeps what was typed and where its list stood', async () => {
  const page = await shop.openAs('akosua', '/', PHONE);
  // Takes the largest scrollTop of all elements below the root, so the test need not know which
  // box does the scrolling.
  const scrolled = () =>
    page.evaluate(() => Math.max(...[...document.querySelectorAll('#root *')].map((box) => box.scrollTop)));
  await search(page).fill('a');
  // The placeholders scroll too, and a slow machine shows them for seconds.
  await page.getByRole('button', { name: /^Add / }).first().waitFor();
  await expect
    .poll(async () => {
      // The wheel turns what lies under the pointer, here the middle of a page 390 wide. It is
      // turned again at every poll, since a list still filling up may be too short to pass 1000 at
      // first.
      await page.mouse.move(195, 350);
      await page.mouse.wheel(0, 1500);
      return scrolled();
    })
    .toBeGreaterThan(1000);
  await tab(page, 'Orders').hover();
  // Lets the scrolling come to rest. The position is compared to the exact pixel at the end, so a
  // reading taken in motion would not match.
  await page.waitForTimeout(300);
  const stood = await scrolled();

  await tab(page, 'Orders').click();
  await search(page).waitFor({ state: 'hidden' });
  await press(page, 'Open app drawer');
  // The way back leads over a page outside the tabs, so the register has to keep its state through
  // more than one change of tab.
  await press(page, 'Printers');
  await expectAt(page, '/printer-settings');
  await page.goBack();
  await tab(page, 'Register').click();
  await search(page).waitFor();
  expect([await search(page).inputValue(), await scrolled()]).toEqual(['a', stood]);
});

test('on a phone the tabs give way to a cart that holds something, on the register only', async () => {
  const page = await shop.openAs('akosua', '/', PHONE);
  const tabs = page.getByRole('navigation', { name: 'Main' });
  await search(page).fill('Baked beans');
  await page
    .getByRole('button', { name: /^Add .*Baked beans/ })
    .first()
    .click();
  await tabs.waitFor({ state: 'hidden' });
  await press(page, 'Open app drawer');
  await press(page, 'Orders');
  await tabs.waitFor();
  // What was pressed has gone, and the keyboard goes on in the new screen.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).not.toBe('BODY');
});

test('a long press names an entry of the narrow menu, and Back finds the page above one that a link has opened', async () => {
  const page = await shop.openAs('akosua', '/', { viewport: { width: 1100, height: 800 } });
  // The events are sent one by one, and waiting for the tooltip after pointerdown is what makes
  // the press long. The tooltip must outlast the release and the click, and that click must not
  // open Sales: the address stays at /store.
  for (const event of ['pointerdown', 'pointerup', 'click']) {
    await tab(page, 'Sales').dispatchEvent(event, { button: 0, pointerType: 'touch' });
    await page.getByRole('tooltip', { name: 'Sales' }).waitFor();
  }
  await expectAt(page, '/store');

  await reopen(page, '/settings/data-usage');
  // The page visited before this load was the register, yet Go back must lead to the settings, the
  // page above.
  await press(page, 'Go back');
  await expectAt(page, '/settings');

  await page.setViewportSize(PHONE.viewport);
  await reopen(page, '/products');
  await page.getByRole('button', { name: 'Go back' }).waitFor();
  await press(page, 'Open app drawer');
  await page.getByRole('navigation', { name: 'Workspace' }).waitFor();
});

test('the tabs of a tablet stand in one place, and each page ends there', async () => {
  const page = await shop.openAs('akosua', '/', { viewport: { width: 820, height: 1180 } });
  const tabs = page.getByRole('navigation', { name: 'Main' });
  for (const name of ['Orders', 'Customers', 'Register']) {
    await tab(page, name).click();
    await expect.poll(() => tab(page, name).getAttribute('aria-current')).toBe('page');
    const [bar, main] = await Promise.all([tabs.boundingBox(), page.getByRole('main').boundingBox()]);
    // The bar must span the full 820 and end at the bottom, 1180, and the page must end where the
    // bar begins. A bar 60 high would start at 1120, and main would have to end at 1120 too. The
    // name tells which tab failed.
    expect([bar!.x, bar!.width, bar!.y + bar!.height, main!.y + main!.height], name).toEqual([0, 820, 1180, bar!.y]);
  }
});

test('the keyboard gets past the menu into the page', async () => {
  const page = await shop.openAs('akosua', '/customers');
  const skip = page.getByRole('button', { name: 'Skip the menu' });
  await skip.focus();
  await skip.press('Enter');
  // One Tab after the skip must put the focus on something inside main; otherwise the keyboard
  // would still be in the menu.
  await page.keyboard.press('Tab');
  expect(await page.getByRole('main').locator(':focus').count()).toBe(1);
});

test('the till opens although cloud, fonts and service worker never answer', async () => {
  const page = await shop.openAs('akosua', '/', { serviceWorkers: 'block' });
  await page.context().route(/\/api\/|\/socket\.io\/|\.woff2$/, neverAnswer);
  await reopen(page, '/');
  await search(page).fill('milk');
  await expectAt(page, '/store');
});

test('a screen that cannot be loaded says so and leaves a way on', async () => {
  const page = await shop.openAs('akosua', '/', { serviceWorkers: 'block' });
  await search(page).waitFor();
  // Set after the register has loaded, so what fails is the script that Orders still has to fetch.
  await page.route('**/assets/*.js', (route) => route.abort());
  await tab(page, 'Orders').click();
  await page.getByText('This screen could not be loaded').waitFor();
  await page.unrouteAll();
  // The register is reached again without a reload, which shows that the failed screen did not
  // take the app down with it.
  await page.goBack();
  await search(page).fill('milk');
});

test('a locked till that could not load its lock says so and leaves a way on', async () => {
  const page = await shop.openAs('akosua', '/', { serviceWorkers: 'block' });
  const lock = /\/assets\/questions-/;
  await page.route(lock, (route) => route.abort());
  await page.reload({ waitUntil: 'commit' });
  // The app behind the lock lacks the same file, and answers no press.
  const tryAgain = page.locator('body > :not(#root)').getByRole('button', { name: 'Try again' });
  await tryAgain.waitFor();
  // Has to come before the press, or the second attempt would be aborted like the first.
  await page.unroute(lock);
  await tryAgain.click();
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await search(page).fill('milk');
});

test('a member suspended meanwhile is signed out at the next start', async () => {
  const page = await shop.openAs('akosua', '/', { serviceWorkers: 'block' });
  // The answer is made up in the browser and the cloud's own record stays as it is, so the
  // sign-out follows from this status check at the start.
  await page.route('**/staff/me/status', (route) =>
    route.fulfill({ json: { status: 'suspended', storeName: 'Adum' } }),
  );
  await page.reload();
  await page.getByRole('alertdialog', { name: 'Account Suspended' }).waitFor();
  await expectAt(page, '/auth/login');
});

test('the sign-in waits neither for dialogs nor for the opening of the database', async () => {
  // Opening the manifest gives a page on the shop's address without running the app, so the route
  // is in place before the first script is asked for.
  const page = await shop.openTill('/manifest.json', { serviceWorkers: 'block' });
  await page.route(/\/assets\/(questions|database)-/, neverAnswer);
  await page.goto('/auth/login', { waitUntil: 'commit' });
  await page.getByRole('textbox', { name: 'Mobile number' }).waitFor();
});

test('the sign-in page needs less than 200 kB of script', async () => {
  const page = await shop.openTill('/manifest.json', { serviceWorkers: 'block' });
  // Waits until the network is quiet, so that scripts fetched late are in the list as well.
  await page.goto('/auth/login', { waitUntil: 'networkidle' });
  await page.getByRole('textbox', { name: 'Mobile number' }).waitFor();
  const loaded = await page.evaluate(() => performance.getEntriesByType('resource').map((entry) => entry.name));
  // The database worker starts beside the page and holds up nothing.
  const scripts = loaded.filter((url) => url.endsWith('.js') && !url.includes('/worker-'));
  let bytes = 0;
  for (const url of scripts) {
    // Each script is fetched again as text and compressed here, so the sum does not depend on how
    // the server happens to send it.
    bytes += gzipSync(await page.evaluate(async (url) => (await fetch(url)).text(), url)).length;
  }
  // Guards the upper limit: if no script were found, the sum would be 0 and pass as less than
  // 200,000.
  expect(bytes).toBeGreaterThan(50_000);
  expect(bytes).toBeLessThan(200_000);
});

test('the menu stays as it was left, on the tabs and on the pages beside them', async () => {
  const page = await shop.openAs('akosua', '/home');
  await press(page, 'More');
  await press(page, 'Expand Inventory');
  await press(page, 'Printers');
  // The tab's own menu stays in view until then.
  await page.getByRole('heading', { name: 'Printers' }).waitFor();
  // That Collapse is on offer shows that the opening made on Home carried over to this page. The
  // closing made here must then carry back to Home.
  await press(page, 'Collapse Inventory');
  await page.goBack();
  await expectAt(page, '/home');
  await page.getByRole('button', { name: 'Expand Inventory' }).waitFor();
});
