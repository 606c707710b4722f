/*
 * Types an opening stock and then a physical count with decimal commas, and reads the balance back
 * from the cloud. The opening adds two units into one base quantity, and the count replaces it.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, demoProductId } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });
const product_id = demoProductId('NP-108');

test('half kilograms reach the cloud as they were typed', async () => {
  const page = await shop.openAs('abena', '/bayloft/opening');
  const stored = async () =>
    (await shop.cloud.rows('inventory_balances', { product_id, location_id: DEMO_BUSINESS.warehouseId }))[0]
      ?.quantity_base;
  await page.getByRole('searchbox').fill('Groundnuts');
  await page.getByLabel(/^Opening Groundnuts.* olonka$/).fill('2');
  await page.getByLabel(/^Opening Groundnuts.* kg$/).fill('2,5');
  await press(page, 'Save opening');
  // 2 olonka and 2,5 kg make 7.5, so each olonka counts for 2.5 in the base unit.
  await expect.poll(stored).toBe(7.5);

  await goTo(page, '/inventory');
  await page.getByRole('button', { name: /^Location Oforikrom/ }).click();
  await page.getByRole('searchbox').fill('Groundnuts');
  await page.getByRole('row').filter({ hasText: 'Groundnuts' }).getByRole('button').click();
  await page.getByRole('radio', { name: 'Physical count' }).click();
  // Three digits after a comma could be a thousands group, so 7,250 is questioned, while 7,25 can
  // be taken as 7.25.
  await page.getByRole('textbox', { name: /^Kilogram/ }).fill('7,250');
  await sees(page, 'Write 7.250 or 7250');
  await page.getByRole('textbox', { name: /^Kilogram/ }).fill('7,25');
  await press(page, 'Confirm Adjustment');
  await sees(page, 'Stock adjusted successfully');
  expect(await stored()).toBe(7.25);
});
