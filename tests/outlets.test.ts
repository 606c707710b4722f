/*
 * Follows people from signing in to a working register, and from one outlet to another. Rules set
 * on the test cloud slow down, cut off or refuse its answers, and the tests check what the till
 * shows and keeps meanwhile. The small helpers find the parts of the page that several tests
 * share, and atRegister marks the end of most of the journeys. Because state stays in the
 * browser's storage, some tests also read the cart, the session and the rights straight from
 * localStorage.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { toStoredKey } from '#platform/secure-storage.ts';
import { CART_STORAGE_KEY } from '#state/cart-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId } from '#tests/cloud.ts';
import {
  addToCart,
  chooseOutlet,
  enterPhone,
  goTo,
  openOutletFromHome,
  payCash,
  press,
  signIn,
  syncByKey,
  typePasscode,
  unlockAs,
} from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop();
const { adum, tafo } = DEMO_OUTLETS;

const overlay = (page: Page) => page.getByRole('dialog', { name: 'Opening outlet' });
const card = (page: Page, { name }: { name: string }) => page.getByRole('button', { name: `Open ${name}` });
const firstProduct = (page: Page) => page.getByRole('button', { name: /^Add .*in stock/ }).first();
const wall = (page: Page) => page.getByText('This device was blocked. Ask the owner.');

/**
 * Reads the cart as it is stored, not as the page shows it. It throws when no cart has been stored
 * yet, so a cart must have been saved first.
 */
const storedCart = (page: Page) =>
  page.evaluate((key) => JSON.parse(localStorage.getItem(key)!).state, CART_STORAGE_KEY);

async function openSwitchStore(page: Page): Promise<void> {
  await press(page, 'More');
  await press(page, 'Switch store');
  await page.waitForURL('/switch-store');
}

async function reloadAt(page: Page, path: string): Promise<void> {
  // A full page load, which locks the till, so the passcode has to follow. It is akosua's, so this
  // helper fits only a till where she is the one signed in.
  await page.goto(path);
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
}

async function atRegister(page: Page): Promise<void> {
  await page.waitForURL('/store');
  await firstProduct(page).waitFor();
  // Waiting for hidden also passes when the overlay has not appeared yet, so this comes after the
  // wait for a product.
  await overlay(page).waitFor({ state: 'hidden' });
}

test('a cashier with one outlet goes from her passcode straight to the register', async () => {
  const page = await shop.openTill('/auth/login');
  await enterPhone(page, 'akosua');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await atRegister(page);
  // The whole way in may download the outlet once only. A second request would mean that the
  // snapshot was fetched again for nothing.
  expect(await shop.cloud.requests('/stores/*/bootstrap')).toHaveLength(1);
});

test('the owner finds her way from signing in to a register, also where the outlet lacks set-up', async () => {
  // An empty audience makes the outlet count as not set up. It is written through the cloud before
  // the till signs in, so the till meets it on its first visit.
  await (await shop.cloud.signIn('abena')).succeed('PUT', `/stores/${adum.id}/profile`, { target: [] });
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'abena');
  await openOutletFromHome(page, 'adum');
  // Opening the outlet leads to the wizard at the step that is missing, and not to the register.
  await page.waitForURL('/owner-setup-wizard?step=audience');
  await press(page, 'Continue');
  await page.getByAltText('Store icon').waitFor();
  await press(page, 'Continue');
  await press(page, 'Continue setup');
  await page.getByText('Verified', { exact: true }).waitFor();
  await press(page, 'Continue');
  await press(page, 'Start selling');
  await addToCart(page, 'Perfumed rice 1 kg');
  await payCash(page);
  await atRegister(page);
});

test('while the cloud cannot save the set-up, the owner sells first, and is asked again another time', async () => {
  await (await shop.cloud.signIn('abena')).succeed('PUT', `/stores/${adum.id}/profile`, { target: [] });
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'abena');
  await openOutletFromHome(page, 'adum');
  await page.waitForURL('/owner-setup-wizard?step=audience');
  // The rule is added only once the wizard is open and has times: 0, so the refusal lasts until
  // clearRules and not for one request.
  await shop.cloud.addRule({ when: { method: 'PUT', path: '/stores/*/profile' }, times: 0, do: { status: 500 } });
  await press(page, 'Continue');
  // With the save refused, the wizard offers a way past itself, and the sale that follows shows
  // that the register really works.
  await press(page, 'Sell now');
  await addToCart(page, 'Perfumed rice 1 kg');
  await payCash(page);
  await atRegister(page);
  await shop.cloud.clearRules();
  await page.reload();
  await unlockAs(page, 'abena');
  // The audience never reached the cloud, so a reload with the cloud well again must bring the
  // same step back.
  await page.waitForURL('/owner-setup-wizard?step=audience');
});

test('a first download shows how far it is, and outlasts the time limit on a slow line', async () => {
  const page = await shop.openTill('/auth/login');
  await enterPhone(page, 'akosua');
  // Set after the phone number and before the passcode, since the download begins once the
  // passcode is accepted.
  await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap' }, do: { trickle_ms: 800 } });
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);

  const progress = overlay(page).getByText(/Fetching store snapshot… \d/);
  const first = await progress.innerText();
  // Any change in the text will do: the figure has to move while the slow answer is still coming
  // in.
  await expect.poll(() => progress.innerText()).not.toBe(first);
  // A second tab must report the running download. It is closed again before the test waits for
  // the first tab to arrive.
  const secondTab = await page.context().newPage();
  await secondTab.goto('/');
  await secondTab.getByText('It is being downloaded.').waitFor();
  await secondTab.close();
  await atRegister(page);
});

test('a first download that loses its line for good can be started again from the sign-in', async () => {
  const page = await shop.openTill('/auth/login');
  await enterPhone(page, 'akosua');
  // Each answer is cut after 2000 bytes with no limit on how often, so trying again cannot succeed
  // until the rule is cleared.
  await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap' }, times: 0, do: { truncate: 2000 } });
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await overlay(page).getByText('The connection dropped. Trying again…').waitFor();
  // Offline before the OK, so that nothing can be downloaded while the test looks for the way to
  // start again.
  await page.context().setOffline(true);
  await press(page, 'OK');
  await page.getByText('Tap the store to open it.').waitFor();
  await page.context().setOffline(false);
  await shop.cloud.clearRules();
  await page.getByRole('button', { name: adum.name }).click();
  await atRegister(page);
});

test('a download that keeps breaking leaves the open outlet as it was, and can be repeated', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'kwabena');
  await firstProduct(page).click();
  // The cart is written to storage a moment after the click, so the test waits for it before it
  // relies on the cart being there.
  await expect.poll(async () => (await storedCart(page)).items).toHaveLength(1);
  const { products } = await (await shop.cloud.signIn('kwabena', 'tafo')).snapshot();
  // Nothing clears this rule: the first download must use up all five cut answers and give up,
  // which leaves the second one whole.
  await shop.cloud.addRule({ when: { path: `/stores/${tafo.id}/bootstrap` }, times: 5, do: { truncate: 2000 } });

  await openSwitchStore(page);
  await card(page, tafo).click();
  await press(page, 'Clear and switch');
  await press(page, 'Download');
  await page.getByText('The connection dropped. Trying again…').waitFor();
  await page.getByText(/Download Failed|Couldn't Download Store/).waitFor();
  await page.getByRole('button', { name: 'OK' }).click();
  // Although Clear and switch was pressed, the cart still belongs to the first outlet and holds
  // its item. The clearing must therefore wait for a download that succeeds.
  expect(await storedCart(page)).toMatchObject({ storeId: adum.id, items: [expect.anything()] });

  await card(page, tafo).click();
  await press(page, 'Clear and switch');
  await press(page, 'Download');
  // The count comes from the cloud's own snapshot of the outlet, so it shows that the repeated
  // download is complete.
  await page.getByText(`Products: ${products.length} •`).waitFor();
  await atRegister(page);
});

test("after a switch the requests, the session, the socket, the cart and the rights are the new outlet's", async () => {
  const { cloud } = shop;
  // Makes kwabena a cashier in the second outlet before signing in, so that rights carried over
  // from the first one would show.
  await cloud.change('store_members', 'update', { id: demoMemberId('kwabena', 'tafo'), role: 'cashier' }, tafo.id);
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'kwabena');
  await firstProduct(page).click();
  await goTo(page, '/switch-store');
  const heard: string[] = [];
  // Listens before the switch, because Playwright reports a socket only when it opens and the new
  // outlet's socket would otherwise be missed.
  page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => heard.push(String(payload))));
  await card(page, tafo).click();
  await press(page, 'Clear and switch');
  await press(page, 'Download');
  await atRegister(page);

  expect(await storedCart(page)).toMatchObject({ storeId: tafo.id, items: [] });
  const stored = await page.evaluate(() => ({ ...localStorage }));
  // A JWT has three parts joined by dots. The middle one holds the claims as base64url JSON, so
  // index 1 is decoded.
  const session = JSON.parse(Buffer.from(stored[toStoredKey('auth_token')].split('.')[1], 'base64url').toString());
  expect(session.ctx).toMatchObject({ store_id: tafo.id, role: 'cashier' });
  expect(JSON.parse(stored[`pos:effective_permissions:${tafo.id}:${DEMO_PEOPLE.kwabena.id}`]).role).toBe('cashier');

  await expect
    .poll(async () => {
      // Sent anew on each round, since an event sent before the socket is connected is not heard.
      // The old outlet's event goes first, so by the time the new one's arrives, a socket still
      // listening to the old outlet would have had its chance to hear it.
      await cloud.emit('sync:start', { from: 'adum' }, { store_id: adum.id });
      await cloud.emit('sync:start', { from: 'tafo' }, { store_id: tafo.id });
      return heard.join();
    })
    .toContain('"from":"tafo"');
  expect(heard.join()).not.toContain('"from":"adum"');
  // The header of a real sync request shows that traffic to the cloud names the new outlet too.
  expect((await syncByKey(page)).headers()['x-store-id']).toBe(tafo.id);
});

test('a saved outlet opens offline within two seconds, hours later too', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'kwabena');
  await goTo(page, '/switch-store');
  await chooseOutlet(page, 'tafo');
  await atRegister(page);
  await goOffline(page);
  // Moves the page's clock three hours on, so that anything saved with a short life would have run
  // out.
  await page.clock.setSystemTime(Date.now() + 3 * 3600_000);
  await goTo(page, '/switch-store');
  await card(page, adum).waitFor();

  // By the page's own clock, which stands still while a slow machine works: only waits count.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
  await card(page, adum).click();
  // Each round moves the page's clock by 20 ms, so the check fails after 100 rounds, when 2000 ms
  // have gone by without a product in view.
  for (let waitedMs = 0; !(await firstProduct(page).isVisible()); waitedMs += 20) {
    expect(waitedMs).toBeLessThan(2000);
    await page.clock.runFor(20);
    // Real time for work that no timer drives, such as reading storage. Without it the rounds
    // could run out before that work is done.
    await page.waitForTimeout(50);
  }
  // The clock must run again before atRegister, since what is left to finish may depend on timers.
  await page.clock.resume();
  await atRegister(page);
  expect((await storedCart(page)).storeId).toBe(adum.id);
});

test('a blocked device meets the wall, and going offline is no way around it', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'akosua');
  await atRegister(page);
  // The cloud knows the till by the id that the till keeps for itself, so it is read from storage
  // to tell the owner's request which device to block.
  const deviceId = await page.evaluate((key) => localStorage.getItem(key), toStoredKey('device_fingerprint'));
  const owner = await shop.cloud.signIn('abena');
  await owner.succeed('PATCH', `/stores/${adum.id}/devices/${deviceId}`, { status: 'blocked' });
  await reloadAt(page, '/store');
  await wall(page).waitFor();

  await goOffline(page);
  await reloadAt(page, '/store');
  // The cloud cannot be asked now, so the block has to be remembered on the device itself.
  await wall(page).waitFor();
  await page.getByRole('button', { name: 'Choose a different store' }).click();
  // Choosing a different store offers no outlet, and loading the register's address once more
  // leads back to the wall.
  await page.getByText('No outlets yet').waitFor();
  await reloadAt(page, '/store');
  await wall(page).waitFor();
});

test('staff wait while the outlet lacks set-up, and are let in once the owner has finished', async () => {
  const owner = await shop.cloud.signIn('abena');
  // The same call serves both ways: an empty list takes the set-up away, and a list with an entry
  // completes it.
  const setAudience = (target: string[]) => owner.succeed('PUT', `/stores/${adum.id}/profile`, { target });
  await setAudience([]);
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'akosua');
  await page.getByText('Still waiting on: store audience (shoppers or companies).').waitFor();
  // A full load at the register's own address must not get past the waiting page.
  await reloadAt(page, '/store');
  await page.getByText('Still waiting on:').waitFor();

  await setAudience(['b2b']);
  // Staff need no new sign-in: asking again is enough once the owner's change is in the cloud.
  await page.getByRole('button', { name: 'Check for updates' }).click();
  await atRegister(page);
});
