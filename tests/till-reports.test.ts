/*
 * Checks the day's figures after a cash sale made offline, and which reports a cashier may open.
 * The first test exports a CSV before and after the sale and compares the differences, so earlier
 * sales don't matter; then it looks for the same drawer amount on the screen and in the page
 * opened for the PDF. The second takes a cashier from a refused report to the tax report, which
 * offers no export.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, goTo, payCash, press, sees } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', akosua: 'adum' });

async function choose(page: Page, item: string): Promise<void> {
  await press(page, 'Export');
  await page.getByRole('menuitem', { name: item }).click();
}

async function downloadCsv(page: Page): Promise<string> {
  // The download is awaited together with the choice that starts it, or its event could be missed.
  const [download] = await Promise.all([page.waitForEvent('download'), choose(page, 'Download CSV')]);
  return readFile(await download.path(), 'utf8');
}

/**
 * Reads the whole number from a row such as "tx_count","12", which gives 12; a missing row gives
 * NaN.
 */
const metric = (csv: string, name: string) => Number(new RegExp(`"${name}","(-?\\d+)"`).exec(csv)?.[1]);

test('a cash sale made offline reaches the drawer on the screen, in the file and on the page', async () => {
  const page = await shop.openAs('abena', '/day-close');
  const drawer = page.getByRole('group', { name: 'Cash drawer' });
  await drawer.waitFor();
  const before = await downloadCsv(page);

  await goTo(page, '/store');
  await addToCart(page, 'Perfumed rice 1 kg');
  await goOffline(page);
  await payCash(page, '1000');
  await goTo(page, '/day-close');
  await sees(page, 'not synced yet');
  const after = await downloadCsv(page);
  const added = (name: string) => metric(after, name) - metric(before, name);
  expect(added('tx_count')).toBe(1);
  // The drawer must grow by the price of the goods, not by the 1000 handed over.
  expect(added('drawer_cash_cents')).toBe(added('net_merchandise_cents'));

  // 123450 cents become 1,234.50, with the comma and both decimals that the screen shows.
  const toCount = (metric(after, 'drawer_cash_cents') / 100).toLocaleString('en', { minimumFractionDigits: 2 });
  const line = new RegExp(`Cash to count\\s+\\D+${toCount}`);
  expect(await drawer.innerText()).toMatch(line);
  const [paper] = await Promise.all([page.waitForEvent('popup'), choose(page, 'Download PDF')]);
  expect(await paper.locator('body').innerText()).toMatch(line);

  await press(page, 'Print slip');
  await page.getByRole('dialog', { name: /printer/i }).waitFor();
});

test('a cashier who types the address of a report is refused, but may see the tax without exporting it', async () => {
  const page = await shop.openAs('akosua', '/store');
  await goTo(page, '/sales-by-cashier');
  await sees(page, 'You need a manager permission to open this report.');
  await page.waitForURL('**/home');
  expect(await page.getByText(/reports:|No access/).count()).toBe(0);
  await page.keyboard.press('Escape');
  await goTo(page, '/tax-report');
  await sees(page, 'Total net due');
  expect(await page.getByRole('button', { name: 'Export' }).count()).toBe(0);
});
