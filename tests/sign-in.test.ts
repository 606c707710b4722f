/*
 * Checks the ways into a till and what bars them: the form with number and passcode, the lock
 * after a reload, the store code, the reset code and the saved passcode without a network. What an
 * owner does meanwhile goes through asOwner straight to the cloud, so the page has to learn of it
 * by itself. The helpers signIn and unlock serve where entry should succeed; enterPhone and
 * typePasscode are used singly where something else may come in between.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId } from '#tests/cloud.ts';
import { addToCart, enterPhone, lockOf, press, sees, signIn, typePasscode, unlock } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });
const { akosua } = DEMO_PEOPLE;
const { adum } = DEMO_OUTLETS;
const AKOSUA_AT_ADUM = `/stores/${adum.id}/staff/${demoMemberId('akosua')}`;
const [WRONG, NEW] = ['000000', '913571'];

/**
 * Signs the owner in anew for each call, apart from any page a test has open.
 */
const asOwner = async (method: string, path: string, body: object = {}) =>
  (await shop.cloud.signIn('abena')).succeed(method, path, body);

const cashierAtTheTill = (): Promise<Page> => shop.openRegister('akosua');

/**
 * A reload is what brings up the lock, and the lock offers the way out to the sign-in form.
 */
async function logOutFromLock(page: Page): Promise<void> {
  await page.reload();
  await lockOf(page).getByRole('button', { name: 'Log out' }).click();
  await page.waitForURL('/auth/login');
}

/**
 * Closes the refusal as well, so that the next passcode can be typed at once.
 */
async function isRefused(page: Page, passcode: string, title: string): Promise<void> {
  await typePasscode(page, passcode);
  await sees(page, title);
  await press(page, 'OK');
}

test('a cashier signs in, unlocks after a reload, signs in again without a network, and syncs when it is back', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'akosua');
  await page.waitForURL('/store');

  await page.reload();
  await sees(page, 'Signed in as');
  // Escape must not get rid of the lock: the passcode typed next is still checked by it.
  await page.keyboard.press('Escape');
  await typePasscode(page, WRONG);
  await sees(page, 'Incorrect passcode. Please try again.');
  await unlock(page);

  await goOffline(page);
  await page.reload();
  await unlock(page);
  expect(page.url()).toMatch(/\/store$/);

  await logOutFromLock(page);
  await signIn(page, 'akosua');
  await page.waitForURL('/store');
  // No token backs an offline sign-in, so a reload asks for the number too.
  await page.reload();
  await page.waitForURL('/auth/login');
  await signIn(page, 'akosua');
  await page.waitForURL('/store');

  // Counted while the page is offline, so a higher number later can only come from pulls made
  // after the return.
  const pulls = async () => (await shop.cloud.requests('*/sync/pull')).length;
  const pullsBefore = await pulls();
  await goOnline(page);
  // Puts off the first question. The notice stays behind, and its Sync button leads back to the
  // passcode.
  await press(page, 'Keep selling');
  const notice = page.getByRole('status').filter({ hasText: 'You are back online. Enter your passcode to sync.' });
  await notice.waitFor();
  await notice.getByRole('button', { name: 'Sync' }).click();
  await sees(page, 'Enter your passcode to sync sales from this till.');
  await unlock(page);
  await notice.waitFor({ state: 'detached' });
  await expect.poll(pulls).toBeGreaterThan(pullsBefore);
});

test('a server that cannot be reached lets the saved passcode in, and is noticed when it is back', async () => {
  const page = await cashierAtTheTill();
  // Installed before the reload inside logOutFromLock, so that the app starts on this clock.
  await page.clock.install();
  await logOutFromLock(page);
  // The API fails while https requests get an empty answer, so to the app it is the server that is
  // missing, not the network.
  await page.context().route('**/api/**', (route) => route.abort());
  await page.context().route(/^https:/, (route) => route.fulfill({ status: 204 }));
  await signIn(page, 'akosua');
  await page.waitForURL('/store');

  await page.context().unroute('**/api/**');
  await page.clock.fastForward('01:00');
  await press(page, 'Keep selling');
  // Both times are minutes and seconds. After Keep selling the till must come back to the matter
  // within sixteen more minutes, without anything being pressed.
  await page.clock.fastForward('16:00');
  await sees(page, /^Back online/);
  await unlock(page);
});

test('after a reload the cashier unlocks and sells while the sync hangs on a cloud that never answers', async () => {
  const page = await cashierAtTheTill();
  // The handler does nothing, so requests neither fail nor finish. An unlock that waited for the
  // sync would hang here.
  await page.context().route('**/api/**', () => {});
  await page.reload();
  await sees(page, 'Signed in as');
  await unlock(page);
  await addToCart(page, 'Perfumed rice 1 kg');
});

test('a changed passcode works at once and the old one no longer, offline too', async () => {
  const page = await cashierAtTheTill();
  await page.goto('/profile');
  await unlock(page);
  await page.getByRole('tab', { name: 'Passcode' }).click();
  await page.getByLabel('Current Passcode').fill(akosua.passcode);
  // Without exact the label would also match "Confirm New Passcode".
  await page.getByLabel('New Passcode', { exact: true }).fill(NEW);
  await page.getByLabel('Confirm New Passcode').fill(NEW);
  await page.keyboard.press('Enter');
  await sees(page, 'Passcode updated successfully');

  await goOffline(page);
  // Offline, the lock can compare only with what the till has stored, so the change must have been
  // saved there too.
  await page.reload();
  await typePasscode(page, akosua.passcode);
  await sees(page, 'Incorrect passcode. Please try again.');
  await unlock(page, NEW);

  // The sign-in form has to refuse the old passcode as well, not just the lock.
  await logOutFromLock(page);
  await enterPhone(page, 'akosua');
  await isRefused(page, akosua.passcode, 'Incorrect Passcode');
  await typePasscode(page, NEW);
  await page.waitForURL('/store');
});

test('a passcode that must be changed cannot be got round by Escape or a reload', async () => {
  await asOwner('POST', `${AKOSUA_AT_ADUM}/passcode/reminder`);
  const page = await shop.openTill('/auth/login');
  const dialog = page.getByRole('dialog', { name: 'Change Passcode' });
  await enterPhone(page, 'akosua');
  await typePasscode(page, akosua.passcode);
  await dialog.waitFor();

  // Leaves the dialog by way of the address. No usable session may exist yet, so the page falls
  // back to the sign-in form.
  await page.goto('/store');
  await page.waitForURL('/auth/login');
  await enterPhone(page, 'akosua');
  await typePasscode(page, akosua.passcode);
  await dialog.waitFor();
  // The dialog must survive this: its fields are filled in right after.
  await page.keyboard.press('Escape');
  await dialog.getByLabel('New Passcode', { exact: true }).fill(NEW);
  await dialog.getByLabel('Confirm New Passcode').fill(NEW);
  await page.keyboard.press('Enter');
  await sees(page, 'Passcode updated successfully');
  await press(page, 'OK');
  await page.waitForURL('/store');
});

test('a forgotten passcode is replaced with the code that was sent', async () => {
  const page = await shop.openTill('/auth/login');
  await enterPhone(page, 'akosua');
  await typePasscode(page, WRONG);
  await press(page, 'Try Again');
  await press(page, 'OK');
  await press(page, 'Forgot passcode?');
  // The code turns up in the cloud some time after the press. The list below reads it once, so it
  // has to be there by then.
  await expect.poll(() => shop.cloud.lastCode(akosua.phone)).toBeTruthy();
  // Each prompt is awaited before its digits are typed. The wrong confirmation in the third step
  // throws the choice away, so the new passcode is chosen and confirmed again before it serves to
  // sign in.
  const steps = [
    ['Enter reset code', await shop.cloud.lastCode(akosua.phone)],
    ['Choose a new passcode', NEW],
    ['Confirm new passcode', WRONG],
    ['Passcodes do not match. Try again.', NEW],
    ['Confirm new passcode', NEW],
    ['Sign in with the new one.', NEW],
  ] as const;
  for (const [prompt, digits] of steps) {
    await sees(page, prompt);
    await typePasscode(page, digits);
  }
  await page.waitForURL('/store');
});

test('a suspended cashier is out, offline too', async () => {
  const page = await cashierAtTheTill();
  await asOwner('POST', `${AKOSUA_AT_ADUM}/suspend`, { reason: 'Till short' });
  // Losing and regaining the network makes the till turn to the cloud, where the suspension
  // already stands.
  await goOffline(page);
  await goOnline(page);
  // Whichever hears of it first: the sync, or the check of a till that has just been opened.
  await sees(page, /^(Access|Account) Suspended$/);
  await press(page, 'OK');
  await page.waitForURL('/auth/login');

  await goOffline(page);
  await page.reload();
  await enterPhone(page, 'akosua');
  // Her right passcode is typed, but after the suspension the till no longer accepts it in place
  // of the cloud.
  await isRefused(page, akosua.passcode, 'Offline Login Not Available');
  expect(page.url()).toMatch(/\/auth\/login$/);
});

test('on a shared till a member picks their name and types their passcode', async () => {
  const page = await shop.openTill('/auth/login');
  await press(page, 'Use a store code');
  await page.getByLabel('STORE CODE').fill('nope');
  await page.keyboard.press('Enter');
  await sees(page, 'Invalid store code or network error');
  await page.getByLabel('STORE CODE').fill(adum.code.toLowerCase());
  await page.keyboard.press('Enter');

  await sees(page, 'Who are you?');
  expect(await page.getByText(DEMO_PEOPLE.esi.name).count()).toBe(0);
  await sees(page, 'Sales Rep');
  await press(page, 'Back');
  // The code was typed in small letters; on the way back the field shows it as the outlet has it.
  await expect.poll(() => page.getByLabel('STORE CODE').inputValue()).toBe(adum.code);
  await press(page, 'Continue');
  await page.getByRole('button', { name: akosua.name }).click();
  await typePasscode(page, WRONG);
  await sees(page, 'Incorrect passcode');
  // Pressed on the keys of the screen this time. The exact name keeps a digit from matching a
  // longer label that contains it.
  for (const digit of akosua.passcode) await page.getByRole('button', { name: digit, exact: true }).click();
  await page.waitForURL('/store');

  // Signing in by store code must also leave behind what the lock needs to open without a network.
  await goOffline(page);
  await page.reload();
  await unlock(page);
});

test('three wrong passcodes bar even the right one for a minute, across reloads and a sign-out', async () => {
  const page = await cashierAtTheTill();
  await goOffline(page);
  // Two tries get the plain refusal and the third brings the bar. The reload before each one means
  // that the count has to be kept outside the page's memory.
  for (const answer of ['Incorrect passcode.', 'Incorrect passcode.', 'Try again in 1 minute']) {
    await page.reload();
    await typePasscode(page, WRONG);
    await sees(page, answer);
  }
  // From here the passcode is the right one, so the refusal comes from the bar alone.
  await page.reload();
  await typePasscode(page, akosua.passcode);
  await sees(page, 'Try again in 1 minute');

  await logOutFromLock(page);
  await enterPhone(page, 'akosua');
  await isRefused(page, akosua.passcode, 'Too Many Attempts');
  // One second past the minute. This shifts the date the page sees without running its timers.
  await page.clock.setSystemTime(Date.now() + 61_000);
  // Keys without time between them would be a scan.
  await page.clock.resume();
  await typePasscode(page, akosua.passcode);
  await page.waitForURL('/store');
});

test('a download that fails leaves the cashier with the store to tap again, not in an empty till', async () => {
  const page = await shop.openTill('/auth/login');
  await shop.cloud.addRule({
    when: { path: '*/bootstrap' },
    times: 0,
    do: { status: 403, body: { error: 'Snapshot unavailable' } },
  });
  await enterPhone(page, 'akosua');
  await isRefused(page, akosua.passcode, 'Snapshot unavailable');
  await sees(page, 'Online only');
  // The cause has to be gone before the store is tapped; the cashier then gets in without giving
  // number and passcode again.
  await shop.cloud.clearRules();
  await page.getByRole('button', { name: adum.name }).click();
  await page.waitForURL('/store');
});

test('a reload during the first download does not lead into an empty till', async () => {
  const page = await shop.openTill('/auth/login');
  // Ten seconds hold the download open long enough for the reload to fall into the middle of it.
  await shop.cloud.addRule({ when: { path: '*/bootstrap' }, do: { delay_ms: 10_000 } });
  // Listening starts before the passcode is typed, since a request sent earlier than that would be
  // missed.
  const download = page.waitForRequest(/\/bootstrap/);
  await enterPhone(page, 'akosua');
  await typePasscode(page, akosua.passcode);
  await download;
  await page.reload();
  // The session already exists, so the reload leads to the lock. Without the outlet's data the way
  // then goes to the choice of store and not to the register.
  await unlock(page);
  await page.waitForURL('/store-selection');
});

test('a blocked device meets the wall, also after a reload, until the owner lets it back', async () => {
  const page = await cashierAtTheTill();
  await logOutFromLock(page);
  const [device] = await shop.cloud.rows('store_devices');
  const setStatus = (status: string) => asOwner('PATCH', `/stores/${adum.id}/devices/${device.device_id}`, { status });
  await setStatus('blocked');

  await signIn(page, 'akosua');
  await sees(page, 'This device was blocked. Ask the owner.');
  // Shows that the till remembers the block by itself: the wall must stand after a load without a
  // network.
  await goOffline(page);
  await page.goto('/store');
  await unlock(page);
  await sees(page, 'This device was blocked. Ask the owner.');

  await setStatus('active');
  await goOnline(page);
  // Once the till is online again it must find its own way back to the register; no passcode is
  // typed here.
  await page.waitForURL('/store');
});

test('an owner of two outlets lands in the business, and a manager of two is asked which', async () => {
  const [office, counter] = [await shop.openTill('/auth/login'), await shop.openTill('/auth/login')];
  await signIn(office, 'abena');
  expect(office.url()).toMatch(/\/merchant$/);
  // The manager's steps are taken singly, and the address must name the choice of outlet as part
  // of the sign-in.
  await enterPhone(counter, 'kwabena');
  await typePasscode(counter, DEMO_PEOPLE.kwabena.passcode);
  await counter.waitForURL('/store-selection?variant=login');
});
