// A till is stolen while its owner is signed in on it. She blocks it from elsewhere, and changes her passcode.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';
import { RICE, sale } from '../cloud/testing/operations.ts';

const shop = useShop({ abena: 'adum' });
const { adum, tafo } = DEMO_OUTLETS;
const NEW_PASSCODE = '135790';

const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(`vuno_secure_${key}`), key);

/** What a thief gets who takes the session out of the till and leaves out its name. */
async function takings(token: string | null) {
  const headers = { Authorization: `Bearer ${token}`, 'X-Max-Store-Protocol-Version': '1' };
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
  return [...new Set(answers.map(({ status, body }) => `${status} ${body.reason ?? ''}`.trim()))];
}

test('a stolen till reads and changes nothing once it is blocked and the passcode changed, by no way round', async () => {
  const till = await shop.openAs('abena', '/store');
  // The unlock asks the cloud too, and would lock the till again by itself.
  await expect.poll(() => shop.cloud.requests('/auth/logout')).toHaveLength(1);
  const [token, refresh_token] = [await stored(till, 'auth_token'), await stored(till, 'refresh_token')];

  const phone = await shop.cloud.signIn('abena');
  const { devices } = await phone.succeed('GET', `/stores/${adum.id}/devices`);
  const { deviceId } = devices.find((device: any) => device.deviceId !== phone.deviceId);
  await phone.succeed('PATCH', `/stores/${adum.id}/devices/${deviceId}`, { status: 'blocked' });
  const passcodes = { currentPasscode: DEMO_PEOPLE.abena.passcode, newPasscode: NEW_PASSCODE };
  await phone.succeed('PATCH', '/auth/change-passcode', passcodes);

  await till.keyboard.press('Control+Shift+S');
  await sees(till, 'This phone was blocked. Ask the owner.');
  await press(till, 'Choose a different store');
  await sees(till, 'This device is blocked. Ask the owner or a manager to unblock it.');
  for (const path of ['/merchant/team', '/merchant/devices', '/merchant/outlets', '/merchant/reports']) {
    await goTo(till, path);
    await sees(till, /No organisation|This device is blocked|Could not load this/);
    expect(await till.getByText(/Nyamekye|Kwabena|Unblock/).count()).toBe(0);
  }

  expect(await takings(token)).toEqual(['403 device_blocked']);
  await shop.cloud.advanceClock(40 * DAY_MS);
  const renewed = await shop.cloud.call('POST', '/auth/refresh', { refresh_token });
  expect([renewed.body.token, await takings(token)]).toEqual([undefined, ['401']]);
  expect(await shop.cloud.row('sales', 'stolen')).toBeUndefined();
});
