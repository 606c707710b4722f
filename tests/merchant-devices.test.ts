/*
 * Checks who may block a store's devices and how the list copes with failures. A cashier is turned
 * away, while the owner blocks a till, switches outlets with the list failing, goes offline, and
 * unblocks the till again. The second test is one chain: each step starts from the state the last
 * one left.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { press, sees } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum', abena: 'adum' });
const rowOf = (page: Page, text: string) => page.getByRole('listitem').filter({ hasText: text });

test('a cashier who types the address is refused, and the menu does not offer it', async () => {
  const page = await shop.openAs('akosua', '/merchant/devices');
  await sees(page, 'You do not have permission to manage store devices. Ask a manager or owner.');
  expect(await page.getByRole('button', { name: /^(Devices|Block)/ }).count()).toBe(0);
});

test('the owner blocks a till but not her own device; a failure keeps the list; offline nothing changes', async () => {
  const page = await shop.openAs('abena', '/merchant/devices');
  await rowOf(page, 'This device').waitFor();
  expect(await rowOf(page, 'This device').getByRole('button').count()).toBe(0);

  const writes: string[] = [];
  // Counts the changes sent, and must listen before the button is pressed.
  page.on('request', (request) => request.method() === 'PATCH' && writes.push(request.url()));
  const cashier = rowOf(page, DEMO_PEOPLE.akosua.name).last();
  // Both clicks run in one go, with no time for the button to be redrawn between them, yet only
  // one request may leave.
  await cashier.getByRole('button', { name: /^Block/ }).evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await cashier.getByRole('button', { name: /^Unblock/ }).waitFor();
  expect(writes).toHaveLength(1);

  // From here each load of the list fails. An outlet not shown before has nothing to fall back on,
  // while the first one must keep its rows beside the error.
  await page.route('**/devices', (route) => route.fulfill({ status: 500, json: { error: 'The list is down.' } }));
  await press(page, DEMO_OUTLETS.tafo.name);
  await sees(page, 'Could not load this');
  await press(page, DEMO_OUTLETS.adum.name);
  await cashier.waitFor();
  await sees(page, 'Our servers are temporarily unavailable.');
  await page.unroute('**/devices');
  await press(page, 'Try again');
  await page.getByText('Our servers are temporarily unavailable.').waitFor({ state: 'detached' });

  await goOffline(page);
  await sees(page, 'You are offline. Connect to block or unblock.');
  // The till is still blocked, so its button reads Unblock; offline it must stay visible but
  // disabled.
  await page.getByRole('button', { name: /^Unblock WEB/, disabled: true }).waitFor();
  await goOnline(page);
  await cashier.getByRole('button', { name: /^Unblock/ }).click();
  await cashier.getByRole('button', { name: /^Block/ }).waitFor();
});
