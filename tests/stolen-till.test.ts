// A till that is stolen reads and changes nothing once it is blocked; one that stays loses nobody's sales.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId } from '#tests/cloud.ts';
import { addToCart, goTo, payCash, press, sees, signIn, syncByKey } from '#tests/steps.ts';
import { cutOff, useShop } from '#tests/till.ts';
import { RICE, sale } from '../cloud/testing/operations.ts';

const shop = useShop({ abena: 'adum', akosua: 'adum' });
const { adum, tafo } = DEMO_OUTLETS;
const NEW_PASSCODE = '135790';

/**
 * The inner function runs in the page and can't see variables out here, so the key is handed over
 * as an argument. A missing entry gives null.
 */
const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(`vuno_secure_${key}`), key);

/** What a thief gets who takes the session out of the till and leaves out its name. */
async function takings(token: string | null) {
  const headers = { Authorization: `Bearer ${token}`, 'X-Max-Store-Protocol-Version': '1' };
  // Reads of this outlet, of another one and of the list of outlets, then three writes: a sale, a
  // price and the profile.
  const calls: [string, string, object?][] = [
    ['GET', `/stores/${adum.id}/bootstrap`],
    ['GET', `/stores/${tafo.id}/staff`],
    ['GET', '/settings/stores'],
    ['POST', '/sync/push', { operations: [sale('stolen')] }],
    ['PUT', `/products/${RICE}`, { price_cents: 1 }],
    ['PATCH', '/auth/profile', { email: 'thief@example.com' }],
  ];
  const answers = [];
  for (const [method, path, body] of calls) answers.push(await shop.cloud.call(method, path, body, headers));
  // Equal answers fall together, so a list of one entry means that all six calls were answered
  // alike. An answer without a reason is its bare status, such as '401'.
  return [...new Set(answers.map(({ status, body }) => `${status} ${body.reason ?? ''}`.trim()))];
}

test('a stolen till reads and changes nothing once it is blocked and the passcode changed, by no way round', async () => {
  const till = await shop.openAs('abena', '/store');
  // The unlock asks the cloud too, and would lock the till again by itself.
  await expect.poll(() => shop.cloud.requests('/auth/logout')).toHaveLength(1);
  // Taken before the block, while the till still holds them; the copies are tried further down.
  const [token, refresh_token] = [await stored(till, 'auth_token'), await stored(till, 'refresh_token')];

  const phone = await shop.cloud.signIn('abena');
  const { devices } = await phone.succeed('GET', `/stores/${adum.id}/devices`);
  // The phone is signed in as the same person, so the name alone would not do: its own device id
  // is ruled out, or the phone could block itself.
  const { deviceId } = devices.find(
    ({ deviceId, lastUsedBy }: any) => deviceId !== phone.deviceId && lastUsedBy.name === DEMO_PEOPLE.abena.name,
  );
  await phone.succeed('PATCH', `/stores/${adum.id}/devices/${deviceId}`, { status: 'blocked' });
  const passcodes = { currentPasscode: DEMO_PEOPLE.abena.passcode, newPasscode: NEW_PASSCODE };
  await phone.succeed('PATCH', '/auth/change-passcode', passcodes);

  // The sync makes the till ask the cloud, and so learn that it was blocked.
  await till.keyboard.press('Control+Shift+S');
  await sees(till, 'This device was blocked. Ask the owner.');
  await press(till, 'Choose a different store');
  await sees(till, 'This device is blocked. Ask the owner or a manager to unblock it.');
  for (const path of ['/merchant/team', '/merchant/devices', '/merchant/outlets', '/merchant/reports']) {
    await goTo(till, path);
    // Which refusal comes depends on the page. It must be visible before the names are counted,
    // because `count` does not wait and a page still loading would pass.
    const refusal = till.getByText(/No organisation|No outlets yet|This device is blocked|Could not load this/);
    await refusal.filter({ visible: true }).first().waitFor();
    expect(
      await till
        .getByText(/Nyamekye|Kwabena|Unblock/)
        .filter({ visible: true })
        .count(),
    ).toBe(0);
  }

  // First the token is refused for the device it belongs to. After 40 days it gets a plain 401,
  // and the refresh token brings no new one.
  expect(await takings(token)).toEqual(['403 device_blocked']);
  await shop.cloud.advanceClock(40 * DAY_MS);
  const renewed = await shop.cloud.call('POST', '/auth/refresh', { refresh_token });
  expect([renewed.body.token, await takings(token)]).toEqual([undefined, ['401']]);
  // 'stolen' is the id of the sale that takings tried to push, twice by now.
  expect(await shop.cloud.row('sales', 'stolen')).toBeUndefined();
});

test('what a suspended cashier had sold arrives from the shared till, and counts once with the next colleague', async () => {
  const page = await shop.openRegister('akosua');
  // The start asks whether she still works here, and would word it otherwise.
  await expect.poll(() => shop.cloud.requests('*/staff/me/status')).toHaveLength(1);
  // The line is cut before the sale, so at the time of the suspension the till alone knows of it.
  const goBackOnline = await cutOff(page);
  await addToCart(page, 'Perfumed rice 1 kg');
  await payCash(page);
  const isHers = { cashier_id: DEMO_PEOPLE.akosua.id, total_cents: 3200 };
  // Counted beforehand, since the cloud may already hold sales of hers with the same total.
  const before = await shop.cloud.rows('transactions', isHers);

  const owner = await shop.cloud.signIn('abena');
  await owner.succeed('POST', `/stores/${adum.id}/staff/${demoMemberId('akosua')}/suspend`, { reason: 'Till short' });
  await goBackOnline();
  await sees(page, 'Access Suspended');
  await press(page, 'OK');
  await page.waitForURL('/auth/login');
  // Her sale must arrive although she is already signed out and suspended.
  await expect.poll(() => shop.cloud.rows('transactions', isHers)).toHaveLength(before.length + 1);

  await signIn(page, 'kwabena');
  await syncByKey(page);
  // The next colleague's sync goes over the same till's data; a sale sent once more would make
  // this before + 2.
  expect(await shop.cloud.rows('transactions', isHers)).toHaveLength(before.length + 1);
});
