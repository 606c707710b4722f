/*
 * Drives the app in a browser as a cashier and checks both what she sees and what the cloud has
 * stored. Each test opens its own page from the shared `shop`. Where a test needs a password, a
 * second business or an invitation, it is set up on the cloud side before the page opens.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { goTo, press, sees, typePasscode } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';
import { setPassword } from '../cloud/auth/accounts.ts';
import { createBusiness, createOutlet } from '../cloud/stores/outlets.ts';

const shop = useShop({ akosua: 'adum' });
const { akosua } = DEMO_PEOPLE;

/**
 * Labels are matched exactly, because `New Password` is also part of `Confirm New Password`. Enter
 * goes to the field filled last, and `OK` closes the answer so that the next step can reach the
 * page.
 */
async function submits(page: Page, fields: Record<string, string>, answer: string): Promise<void> {
  for (const [label, text] of Object.entries(fields)) await page.getByLabel(label, { exact: true }).fill(text);
  await page.keyboard.press('Enter');
  await sees(page, answer);
  await press(page, 'OK');
}

test('new profile details reach the cloud and the lock; a wrong password ends no session', async () => {
  // Gives her a known password, so that one attempt can be wrong and the next one right.
  setPassword(shop.cloud.cloud, akosua.id, 'old-password');
  const page = await shop.openAs('akosua', '/profile');
  await page.getByRole('tab', { name: 'Password' }).click();
  const change = { 'New Password': 'kente-cloth', 'Confirm New Password': 'kente-cloth' };
  await submits(page, { 'Current Password': 'guessed', ...change }, 'That password is not right.');
  // Only the current password is filled in again: the form has to keep both new ones after the
  // refusal.
  await submits(page, { 'Current Password': 'old-password' }, 'Password updated successfully');

  await page.getByRole('tab', { name: 'Details' }).click();
  // The spaces around the username are there on purpose; the row is expected to hold `akos`
  // without them.
  await submits(page, { 'Last Name': 'Nyarko', Username: ' akos ' }, 'Profile updated successfully');
  await sees(page, '@akos');
  expect(await shop.cloud.row('users', akosua.id)).toMatchObject({ username: 'akos', last_name: 'Nyarko' });

  // With no connection, the reloaded page can take the new name and check the passcode only from
  // what the device has kept.
  await goOffline(page);
  await page.reload();
  const lock = page.getByRole('dialog', { name: 'Akosua Nyarko' });
  await lock.waitFor();
  await typePasscode(page, akosua.passcode);
  await lock.waitFor({ state: 'detached' });
});

test("a named device keeps its one place in the outlet's list", async () => {
  const page = await shop.openAs('akosua', '/profile');
  await page.getByRole('tab', { name: 'Device' }).click();
  await press(page, 'Name this device');
  await page.getByRole('textbox', { name: 'Device label' }).fill('front-1');
  await page.keyboard.press('Enter');
  await sees(page, /_FRONT1$/);
  // The list must have exactly one entry, so a second row for the same device would fail.
  // `front-1` is expected as `FRONT1`.
  expect(await shop.cloud.rows('store_devices')).toMatchObject([{ label: 'FRONT1' }]);
});

test('a cashier who has a passcode is told so before she types another', async () => {
  const page = await shop.openAs('akosua', '/passcode-setup');
  await sees(page, 'You have a passcode already');
  await press(page, 'Continue');
  await page.waitForURL('/store');
});

test('a cashier with a shop of her own adds a product to it while she works at the other', async () => {
  const { cloud } = shop.cloud;
  const owner_id = akosua.id;
  const { id: merchant_id } = createBusiness(cloud, { name: 'Akosua Fabrics', owner_user_id: owner_id });
  createOutlet(cloud, { merchant_id, name: 'Akosua Fabrics', owner_id, store_code: '233-300-GH', target: ['b2c'] });
  const page = await shop.openAs('akosua', '/product/create');
  await sees(page, 'You do not have permission to add products');
  // The same page refused her for the outlet she works at. The address now names her own business,
  // and the form must appear.
  await goTo(page, `/product/create?mode=master&merchantId=${merchant_id}`);
  await page.getByRole('textbox', { name: 'Product name' }).waitFor();
});

test('a cashier whom a second shop invites learns of it at her till', async () => {
  const owner = await shop.cloud.signIn('abena', 'tafo');
  const invited = { userId: akosua.id, role: 'cashier' };
  await owner.succeed('POST', `/stores/${owner.storeId}/invitations`, invited);
  const page = await shop.openAs('akosua', '/switch-store');
  await sees(page, `${DEMO_OUTLETS.tafo.name} has invited you.`);
  await goTo(page, '/store');
  await page.getByRole('button', { name: /^Profile/ }).click();
  await press(page, 'Invitations (1)');
  await press(page, 'Accept');
  await press(page, 'Join store');
  // Polls, since the membership may reach the cloud a moment after the button is pressed.
  await expect
    .poll(() => shop.cloud.rows('store_members', { store_id: owner.storeId, user_id: akosua.id }))
    .toMatchObject([{ role: 'cashier', status: 'active' }]);
});
