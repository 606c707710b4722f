/*
 * Checks in a real browser who may change stock and that the quantities come out right. One user
 * may only look and print labels; the other takes damaged goods off the floor, releases part of
 * them and corrects a warehouse. The long test is a single chain, where each quantity follows from
 * the steps before it, so a changed amount early on shifts the later figures. It also goes offline
 * and loses an answer on the way, to see that a change is neither dropped nor booked twice.
 */
import type { Page, Route } from 'playwright-core';
import { expect, test } from 'vitest';
import { demoProductId } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum', abena: 'adum' });
const [OIL, RICE] = ['Vegetable oil 1 L', 'Perfumed rice 1 kg'];
const oilRow = (page: Page) => page.getByRole('row').filter({ hasText: OIL });
/**
 * The match is exact, so waiting for '12 ctn' is not satisfied by a row that shows '12 ctn · 3
 * btl'.
 */
const holds = (page: Page, text: string) => oilRow(page).getByText(text, { exact: true }).waitFor();
const field = (page: Page, name: string) => page.getByRole('textbox', { name });

/** In the page: a notice takes no Enter that was pressed within half a second of its first frame. */
const readNotice = () =>
  new Promise((resolve) => requestAnimationFrame(() => setTimeout(() => setTimeout(resolve, 500))));

test('a cashier may look at the stock, and change it by no road', async () => {
  const page = await shop.openAs('akosua', '/inventory');
  await sees(page, 'Cashier access is read-only here.');
  await page.getByRole('searchbox').fill('NP-113');
  await oilRow(page).waitFor();
  // `count` does not wait, so the row has to be there first; otherwise an empty table would pass.
  expect(await oilRow(page).getByRole('button').count()).toBe(0);
  // The pages are also opened by their address, since a missing button alone does not keep anyone
  // out.
  await goTo(page, '/inventory-isolation');
  await sees(page, 'You do not have permission to view Isolation Depot.');
  await goTo(page, `/inventory-adjust?productId=${demoProductId('NP-113')}`);
  await sees(page, 'Read-only access');
});

test('price labels are for all that was ticked, search after search', async () => {
  const page = await shop.openAs('akosua', '/inventory');
  await press(page, 'Price labels');
  // The second search replaces the first one's text. The label count of 2 shows that the tick on
  // the oil outlived it.
  for (const name of [OIL, RICE]) {
    await page.getByRole('searchbox').fill(name);
    await page.getByRole('checkbox', { name: `Select ${name}` }).click();
  }
  await press(page, 'Print labels');
  await sees(page, '2 products');
});

test('damage is isolated offline and partly released; a lost answer adjusts the warehouse once', async () => {
  const page = await shop.openAs('abena', '/inventory');
  await page.getByRole('searchbox').fill('NP-113');
  await press(page, 'Location Floor');
  await holds(page, '12 ctn');
  await oilRow(page).getByRole('button').click();
  // Bottles are counted whole, so 1.5 is refused in the form before anything is saved.
  await field(page, 'Bottles').fill('1.5');
  await sees(page, 'Enter a whole number');

  await goOffline(page);
  await page.getByRole('radio', { name: 'Remove' }).click();
  await field(page, 'Bottles').fill('2');
  await field(page, 'Cartons').fill('1');
  await page.getByRole('radio', { name: 'Damaged' }).click();
  await press(page, 'Save adjustment');
  await sees(page, 'Stock removed from floor and moved to Isolation Depot');
  await page.evaluate(readNotice);
  await page.keyboard.press('Enter');
  // 12 cartons less 1 carton and 2 bottles. The result shows 12 bottles to the carton: 11 cartons
  // less 2 bottles are 10 cartons and 10 bottles.
  await holds(page, '10 ctn · 10 btl');
  await goOnline(page);

  await press(page, 'Isolation Depot');
  await oilRow(page).getByRole('button', { name: 'Release to floor' }).click();
  await field(page, 'Quantity').fill('2');
  await page.keyboard.press('Enter');
  await sees(page, 'Successfully released 2 unit(s) to floor stock.');
  await press(page, 'OK');
  // The depot held 1 carton and 2 bottles, which is 14 units; 2 released leave 12. On the floor
  // those 2 fill the open carton, so 10 ctn · 10 btl becomes 11 ctn.
  await holds(page, '12 units');
  await goTo(page, '/inventory');
  await holds(page, '11 ctn');

  await page.getByRole('button', { name: /^Location Oforikrom/ }).click();
  await holds(page, '40 ctn');
  await oilRow(page).getByRole('button').click();
  await field(page, 'Adjustment Amount').fill('five');
  await sees(page, 'Enter a number');
  // A number without a unit is not enough, as 50 could be bottles or cartons. With Carton chosen
  // it is checked against the 40 in stock and refused.
  await field(page, 'Adjustment Amount').fill('-50');
  await sees(page, 'Choose a unit');
  await press(page, 'Confirm Adjustment');
  await sees(page, 'Please choose the unit of this amount');
  await press(page, 'OK');
  await press(page, 'Carton');
  await press(page, 'Confirm Adjustment');
  await sees(page, 'Cannot remove 50 Cartons. Current stock is only 40 Cartons.');
  await press(page, 'OK');
  await field(page, 'Adjustment Amount').fill('-5');
  await sees(page, '35 Cartons');
  // Lets the request reach the cloud and be booked, then breaks the connection to the page. The
  // till sees a failure although the change was made.
  async function loseAnswer(route: Route): Promise<void> {
    // Only the browser knows names under .localhost.
    const answer = await route.fetch({ url: route.request().url().replace('pos.localhost', '127.0.0.1') });
    expect(answer.ok()).toBe(true);
    await route.abort();
  }
  // Just the first request is caught; the second press gets its real answer.
  await page.route('**/inventory/adjust', loseAnswer, { times: 1 });
  await press(page, 'Confirm Adjustment');
  await sees(page, 'Failed to adjust stock');
  await press(page, 'OK');
  await sees(page, 'Current Stock: 35 Cartons');
  // Sends the adjustment of -5 again after the cloud has booked it. The row must then read 35 ctn;
  // 30 would mean that it was taken twice.
  await press(page, 'Confirm Adjustment');
  await sees(page, 'Stock adjusted successfully');
  await press(page, 'OK');
  await holds(page, '35 ctn');
});
