/*
 * Drives a till in the browser against a test cloud through two ways of dropping its local data,
 * the repair offered by the assistant dialog and the clearing of offline data, and checks that
 * sales outlive both. The tests share one shop, so each counts the cloud's sales first and then
 * asserts only the growth. Rules added to the cloud alter its answers to chosen paths, and they
 * have to be in place before the page asks. Sales reach the cloud in the background, so the
 * closing counts are polled.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { poweredDevice } from '#tests/power-cut.ts';
import { addToCart, goTo, payCash, press, sees, signIn, typePasscode, unlock, unlockAs } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { DEMO_PEOPLE } from '../cloud/demo/business.ts';

const shop = useShop({ abena: 'adum' });
const RICE = 'Perfumed rice 1 kg';

const assistant = (page: Page) => page.getByRole('dialog', { name: 'Quick Fix Assistant' });
const salesInCloud = async () => (await shop.cloud.rows('sales')).length;
/**
 * The extra field is merged into the handshake's ordinary answer, so the till otherwise starts as
 * usual and then offers the repair.
 */
const askForRepair = () =>
  shop.cloud.addRule({
    when: { path: '/sync/schema-handshake' },
    do: { merge: { recommended_action: 'repair_device' } },
  });

/** Told once, and an open page may ask at any moment. */
async function reopenForRepair(page: Page): Promise<void> {
  const url = page.url();
  // Unloading the app leaves no page that could use up the rule before the return to the same
  // address.
  await page.goto('about:blank');
  await askForRepair();
  await page.goto(url);
}

test('a power cut in mid-repair leaves a till that sells without a network, with the refused sale and the paused one', async () => {
  const before = await salesInCloud();
  const device = poweredDevice(shop.url);
  let page = await device.switchOn('/auth/login');
  await signIn(page);
  const result = { success: false, error: 'Refused', needs_review: true };
  // The push is answered, not broken off, so the till learns that its sale is refused. This stays
  // in force until the rules are cleared.
  await shop.cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await addToCart(page, RICE);
  await payCash(page);
  // At least one push must have arrived before the shutdown, or the sale would be merely unsent
  // instead of refused.
  await expect.poll(async () => (await shop.cloud.requests('/sync/push')).length).not.toBe(0);
  await addToCart(page, RICE);
  await page.getByRole('button', { name: /^Pause( sale)?$/ }).click();
  await device.shutDown();

  // The rule is added while the device is off, so the next start is the one that receives it.
  await askForRepair();
  page = await device.switchOn();
  await unlock(page);
  await assistant(page).waitFor();
  // The page is stopped at the worst moment: the database is gone, and the backup is not read yet.
  const wiped = page.waitForEvent('console', (message) => message.text() === 'wiped');
  await page.evaluate(() => {
    // The repair's call runs the executor at once, which logs the word awaited above. The promise
    // never settles, so a caller that awaits it gets no further.
    indexedDB.databases = () => new Promise(() => console.log('wiped'));
  });
  await press(page, 'Repair this device');
  await wiped;
  // Escape must not dismiss a running repair: the progress text still has to be there afterwards.
  await page.keyboard.press('Escape');
  await sees(page, 'Refreshing this device…');
  await device.cutPower();

  // An icon has the same origin as the app, so its storage can be edited without starting the app.
  page = await device.switchOn('/favicon.ico');
  // Whether these had reached the disk is chance; take the worst case.
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (/rescue|parked/.test(key)) localStorage.removeItem(key);
  });
  // The network goes before the app is opened, so the start has to come from what the device kept.
  await page.context().setOffline(true);
  await page.goto('/');
  await unlock(page);
  await page.getByRole('button', { name: 'Paused sales, 1' }).waitFor();
  await addToCart(page, RICE);
  await payCash(page);
  await shop.cloud.clearRules();
  await goOnline(page);
  // Only the sale made after the power cut arrives here. The refused one stays on the device until
  // the next repair.
  await expect.poll(salesInCloud).toBe(before + 1);

  // One that runs to its end leaves a till that sells, and sends the refused one again.
  await reopenForRepair(page);
  await unlock(page);
  await assistant(page).waitFor();
  const other = await page.context().newPage();
  await other.goto('/');
  await page.bringToFront();
  // Counts the tabs that queue for a Web Lock held elsewhere. The second tab must be in that queue
  // before the repair is pressed, and out of it again before the second attempt.
  const waitingTabs = () =>
    page.evaluate(
      async () =>
        (await navigator.locks.query()).pending?.filter(({ name }) => name?.endsWith('-instance')).length ?? 0,
    );
  await expect.poll(waitingTabs).toBeGreaterThan(0);
  await press(page, 'Repair this device');
  await sees(page, 'Close the app’s other tabs');
  await other.close();
  await expect.poll(waitingTabs).toBe(0);
  await press(page, 'Repair this device');
  await sees(page, 'Fixed');
  await assistant(page).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Paused sales, 1' }).waitFor();
  await addToCart(page, RICE);
  await payCash(page);
  // Three in all: the sale after the power cut, the refused one sent again, and this last one.
  await expect.poll(salesInCloud).toBe(before + 3);
});

/** Longer than a busy machine takes for a sale. */
const SLOW_MS = 20_000;

test('while a repair downloads the outlet, the till sells on, and keeps an open sale and all that was sold', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('abena');
  await reopenForRepair(page);
  await unlockAs(page, 'abena');
  await assistant(page).waitFor();
  await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap' }, do: { delay_ms: SLOW_MS } });
  await press(page, 'Repair this device');
  await press(page, 'Keep working meanwhile');
  await addToCart(page, RICE);
  await payCash(page);
  await addToCart(page, RICE);
  // The second sale is already open when this wait begins, so the held answer comes in while the
  // cart is in use. The dialog must stay away until that sale is paid, and only then report the
  // end.
  await page.waitForTimeout(SLOW_MS);
  expect(await assistant(page).count()).toBe(0);
  await payCash(page);
  await assistant(page).getByText('Fixed').waitFor();
  await expect.poll(salesInCloud).toBe(before + 2);
});

/** As Safari had none before version 26. */
const keepNoAppFiles = () => void Reflect.deleteProperty(FileSystemFileHandle.prototype, 'createWritable');

test.each([
  ['', () => {}],
  [' in a browser that keeps no other files', keepNoAppFiles],
])(
  'offline data is cleared without a network%s: the app still starts, and the unsent sale arrives',
  async (_, prepare) => {
    const before = await salesInCloud();
    const page = await shop.openAs('abena');
    // An init script runs only in documents loaded later, so the page that is already open is
    // changed separately on the next line.
    await page.context().addInitScript(prepare);
    await page.evaluate(prepare);
    // With the cloud unable to hand out the outlet, clearing is refused while the till is online,
    // and the dialog can only be cancelled.
    await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap/status' }, times: 0, do: { status: 503 } });
    await goTo(page, '/settings/sync-status');
    await press(page, 'Clear offline data');
    await sees(page, 'The cloud does not give out the outlet just now');
    await press(page, 'Cancel');

    await goOffline(page);
    await goTo(page, '/store');
    await addToCart(page, RICE);
    await payCash(page);
    await goTo(page, '/settings/sync-status');
    await press(page, 'Clear offline data');
    await sees(page, 'are backed up automatically');
    await sees(page, 'cannot sell until');
    // Both waits are registered before the press, since the download and the reload may follow it
    // at once.
    await Promise.all([page.waitForEvent('download'), page.waitForEvent('load'), press(page, 'Clear and reload')]);
    await sees(page, 'Enter your 6-digit passcode');

    await goOnline(page);
    await typePasscode(page, DEMO_PEOPLE.abena.passcode);
    // The one sale was made offline before the clearing, so its arrival shows that it was carried
    // across.
    await expect.poll(salesInCloud).toBe(before + 1);
  },
);
