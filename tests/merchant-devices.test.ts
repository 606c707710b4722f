import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { chooseOutlet, lockOf, press, sees, signIn, typePasscode, unlock } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop();
const rowOf = (page: Page, text: string) => page.getByRole('listitem').filter({ hasText: text });

test('the owner blocks a till but not her own device; a failure keeps the list, and offline nothing can be changed', async () => {
  const till = await shop.openTill('/auth/login');
  await signIn(till, 'akosua');
  await till.goto('/merchant/devices');
  await unlock(till);
  await sees(till, 'You do not have permission to manage store devices. Ask a manager or owner.');
  expect(await till.getByRole('button', { name: /^(Devices|Block)/ }).count()).toBe(0);

  const page = await shop.openTill('/auth/login');
  await signIn(page, 'abena');
  await press(page, 'Go to a till');
  await chooseOutlet(page, 'adum');
  await page.goto('/merchant/devices');
  await lockOf(page, 'abena').waitFor();
  await typePasscode(page, DEMO_PEOPLE.abena.passcode);

  await rowOf(page, 'This phone').getByRole('button').click();
  await sees(page, "You can't block the phone you're using.");
  await press(page, 'OK');

  const writes: string[] = [];
  page.on('request', (request) => request.method() === 'PATCH' && writes.push(request.url()));
  const cashier = rowOf(page, DEMO_PEOPLE.akosua.name).last();
  await cashier.getByRole('button', { name: /^Block/ }).evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await cashier.getByRole('button', { name: /^Unblock/ }).waitFor();
  expect(writes).toHaveLength(1);

  await page.route('**/devices', (route) => route.fulfill({ status: 500, json: { error: 'The list is down.' } }));
  await press(page, DEMO_OUTLETS.tafo.name);
  await sees(page, 'Could not load this');
  await press(page, DEMO_OUTLETS.adum.name);
  await cashier.waitFor();
  await sees(page, 'The list is down.');
  await page.unroute('**/devices');
  await press(page, 'Try again');
  await page.getByText('The list is down.').waitFor({ state: 'detached' });

  await goOffline(page);
  await sees(page, 'You are offline. Connect to block or unblock.');
  await page.getByRole('button', { name: 'Unblock Device', disabled: true }).waitFor();
  await goOnline(page);
  await cashier.getByRole('button', { name: /^Unblock/ }).click();
  await cashier.getByRole('button', { name: /^Block/ }).waitFor();
});
