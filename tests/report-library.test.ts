/*
 * Takes the merchant reports through one long session: a date filter, a pivot changed by dragging
 * and by keyboard, an export compared with the table, a saved layout, and the reports without a
 * network. The steps build on each other. The export is read from the pivot as arranged so far,
 * and the group collapsed before saving is what must be found again after the reload.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { formatCurrency } from '#lib/money.ts';
import { sumBy } from '#lib/values.ts';
import { goTo, press, sees, unlockAs } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('the owner builds a pivot by mouse and keys, exports and saves it, and offline has the core reports', async () => {
  const page = await shop.openAs('abena', '/merchant/reports', { viewport: { width: 1366, height: 1000 } });
  await page.getByRole('button', { name: /^Pivot builder\./ }).click();
  const pane = page.getByRole('region', { name: 'Pivot fields' });
  // Names match by substring unless exact, so "Outlet" would also find "Remove Outlet".
  const field = (name: string) => pane.getByRole('button', { name, exact: true });
  const table = page.getByRole('table', { name: 'Pivot' });

  await press(page, 'Filters');
  await page.getByRole('textbox', { name: 'From' }).fill('01/01/2020');
  await page.getByRole('textbox', { name: 'To', exact: true }).fill('31/12/2099');
  await press(page, 'Use custom date range');
  // This end lies a day before the start of 01/01/2020, so Apply must refuse it. The next end
  // differs from the first one by a day, which shows that the second Apply took effect.
  await page.getByRole('textbox', { name: 'To', exact: true }).fill('31/12/2019');
  await press(page, 'Apply');
  await sees(page, /^Choose a valid start and end date/);
  await page.getByRole('textbox', { name: 'To', exact: true }).fill('30/12/2099');
  await press(page, 'Apply');
  await sees(page, '01 Jan 2020 – 30 Dec 2099');

  // Basket is a measure, so dropping it on Rows must be turned down with a message.
  await field('Basket').dragTo(field('Add fields to Rows'));
  await sees(page, 'Measures go in Values');
  await page.getByText('Outlet scorecard', { exact: true }).click();
  // Waiting for a field of each layout makes sure that it has been applied before the next step
  // changes it.
  await field('Remove Returns').waitFor();
  await page.getByText('Categories by outlet', { exact: true }).click();
  await field('Remove Category').waitFor();
  expect(await pane.getByRole('alert').count()).toBe(0);
  await field('Channel').dragTo(field('Remove Category'));
  await table.getByRole('button', { name: 'Collapse In store' }).waitFor();
  await field('Remove Outlet').press('Enter');
  // The button that had the focus is gone with its field. Focus must stay inside the pane, or
  // keyboard users would lose their place.
  expect(await pane.evaluate((own) => own.contains(document.activeElement))).toBe(true);
  await field('Add fields to Columns').press('Enter');
  await field('Party type').press('Enter');
  await table.getByRole('button', { name: 'Walk-in', exact: true }).waitFor();

  await table.getByRole('button', { name: /^Channel In store × Party type Business ·/ }).click();
  await page.keyboard.press('ArrowRight');
  await sees(page, /^Channel In store × Party type Person · Net ·/);

  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: /^Export/ }).click();
  // Each CSV line is read as a JSON array, so "In store",3200 becomes ["In store",3200]. The byte
  // order mark has to go first because JSON.parse rejects it. This holds while cells have no
  // doubled quotes or line breaks, and a trailing newline would turn the sum into NaN.
  const [headers, ...lines] = (await readFile(await (await download).path(), 'utf8'))
    .replace(/^\uFEFF/, '')
    .split('\n')
    .map((line): string[] => JSON.parse(`[${line}]`));
  const total = sumBy(lines, (cells) => Number(cells[headers!.indexOf('Total · net_merchandise_cents')]));
  expect(await table.getByRole('button', { name: /^Total · Net ·/ }).innerText()).toBe(formatCurrency(total, 'GHS'));

  // Collapsing the group is the change that the saved view has to remember.
  await press(page, 'Collapse In store');
  await page.getByRole('button', { name: /^Filters/ }).click();
  await press(page, 'Save current report view');
  await sees(page, 'Saved on this device');
  await press(page, 'Apply');
  await page.reload();
  await unlockAs(page, 'abena');
  await goTo(page, '/merchant/reports/pivot_builder');
  await table.getByRole('button', { name: 'Expand In store' }).waitFor();

  await goOffline(page);
  await goTo(page, '/merchant/reports/debtors');
  await sees(page, 'Connect to the internet to see this.');
  await goTo(page, '/merchant/reports');
  await page
    .getByText(/core reports of .* work from this device/)
    .filter({ visible: true })
    .waitFor();
  await page.getByRole('button', { name: 'Day close. On this device' }).click();
  await page.waitForURL('**/day-close');
});
