/*
 * Follows a delivery into the warehouse and on to the shop floor, and then checks which
 * half-filled forms come back after a reload. Both tests let the cloud carry out a request and
 * lose its answer, so that the user's second attempt has to end in one record and not two. The
 * stock figures build on each other, so a changed quantity in an early step changes the sums after
 * it.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { goTo, press, scan, sees, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });
const noodles = demoProductId('NP-137');

const stored = async () =>
  (await shop.cloud.rows('inventory_balances', { product_id: noodles, location_id: DEMO_BUSINESS.warehouseId }))[0]
    ?.quantity_base;

test('a delivery typed by keyboard arrives once after a lost answer, and goes on to the floor', async () => {
  const page = await shop.openAs('abena', '/warehouse/stock-receive/create');
  // Keys come 150 ms apart, at a person's pace rather than a scanner's.
  const type = (text: string) => page.keyboard.type(text, { delay: 150 });
  // Waits until the field itself has the focus. The keyboard types into whatever is focused, so
  // going on too early would put the text into the wrong field.
  const focusReaches = (label: string) => page.getByLabel(label).and(page.locator(':focus')).waitFor();
  const { barcode } = await shop.cloud.row('products', noodles);
  await page.getByLabel('Supplier', { exact: true }).click();
  await page.getByRole('option', { name: 'Tema Dry Goods' }).click();

  await page.getByRole('button', { name: 'Add line' }).press('Enter');
  await focusReaches('Type name, SKU, or barcode...');
  await type('NP-137\n');
  await focusReaches('Quantity row 1');
  await type('6');
  // The scan arrives while the count still has the focus.
  await scan(page, barcode);
  await focusReaches('Quantity row 2');
  await type('4\n99.5\n');
  // 240 units in 6 cartons make 40 to a carton, and the 6 shows that no digit of the barcode ended
  // up in the count. The scanned line has 4 cartons at 99.50, which gives 398.00.
  await sees(page, '6 Cartons → 240 base units into warehouse');
  await sees(page, '398.00');

  // The cloud receives the goods and only the answer is lost, so the till reports a failure for a
  // delivery that is already posted.
  await shop.cloud.addRule({
    when: { method: 'POST', path: '*/consignments/*/receive' },
    times: 0,
    do: { drop: 'after' },
  });
  await press(page, 'Save and post');
  await sees(page, 'Failed to save receive stock entry');
  await press(page, 'OK');
  await shop.cloud.clearRules();
  await page.reload();
  await unlockAs(page, 'abena');
  await press(page, 'Post Entry');
  await sees(page, '3 RECORDS');
  // 3200 were there before, and 6 + 4 = 10 cartons of 40 add 400. Had the second attempt counted
  // as well, it would be 4000.
  expect(await stored()).toBe(3200 + 400);

  await goTo(page, '/warehouse/transfers');
  await sees(page, '2 TRANSFERS');
  await press(page, 'New');
  await page.getByRole('button', { name: 'Add line' }).waitFor();
  await scan(page, barcode);
  await sees(page, '1 Carton → 40 base units to floor · warehouse has 3600 base');
  // The unfinished transfer has to come back with its scanned line after the reload.
  await page.reload();
  await unlockAs(page, 'abena');
  await sees(page, '1 Carton → 40 base units to floor · warehouse has 3600 base');
  await press(page, 'Create transfer');
  await press(page, 'OK');
  await page.getByRole('button', { name: /TR-0003/ }).click();
  await press(page, 'Ship transfer');
  await press(page, 'Receive transfer');
  await sees(page, 'Transfer received');
  // One carton of 40 has left the warehouse, which leaves 3560.
  expect(await stored()).toBe(3600 - 40);

  // The other outlet ships while the storekeeper here waits for the lorry.
  const tafo = await shop.cloud.signIn('kwabena', 'tafo');
  const [floor] = await shop.cloud.rows('inventory_locations', { store_id: DEMO_OUTLETS.adum.id, code: 'floor' });
  // The transfer is created but not yet shipped, so that the page can be opened while there is
  // nothing to receive.
  const { id } = await tafo.succeed('POST', '/transfers', {
    source_store_id: tafo.storeId,
    destination_store_id: DEMO_OUTLETS.adum.id,
    source_location_id: DEMO_BUSINESS.warehouseId,
    destination_location_id: floor?.id,
    items: [{ product_id: noodles, uom_id: demoUnitId('Carton'), quantity: 1 }],
  });
  await page.getByRole('button', { name: /TR-0004/ }).click();
  await sees(page, /^It is shipped at/);
  // No reload comes between this call and the press: the open page has to learn of the shipping by
  // itself.
  await tafo.succeed('POST', `/transfers/${id}/ship`, {});
  await press(page, 'Receive transfer');
});

test('a half-typed warehouse, units and product outlast a reload, but not the way out', async () => {
  const page = await shop.openAs('abena', '/merchant/warehouses/create');
  const field = (name: string) => page.getByRole('textbox', { name }).first();
  async function reload(): Promise<void> {
    // The browser would ask.
    page.once('dialog', (dialog) => dialog.accept());
    await page.reload();
    await unlockAs(page, 'abena');
  }
  await field('Warehouse Name').fill('Kejetia Depot');
  await reload();
  await expect.poll(() => field('Warehouse Name').inputValue()).toBe('Kejetia Depot');
  await shop.cloud.addRule({ when: { method: 'POST', path: '/warehouses' }, times: 0, do: { drop: 'after' } });
  await press(page, 'Create Warehouse');
  await press(page, 'OK');
  await shop.cloud.clearRules();
  await reload();
  await expect.poll(() => field('Warehouse Name').inputValue()).toBe('Kejetia Depot');
  // The first request was carried out without an answer, and the form kept its text. Sending it
  // again must still leave one warehouse of this name.
  await press(page, 'Create Warehouse');
  await page.waitForURL((url) => !url.pathname.endsWith('/create'));
  // The address changes before the page does.
  await field('Warehouse Name').waitFor({ state: 'hidden' });
  const made = () => shop.cloud.rows('inventory_locations', { name: 'Kejetia Depot' });
  expect(await made()).toHaveLength(1);
  await goTo(page, '/merchant/warehouses/create');
  // Once the warehouse is saved its draft is gone, and a new form starts empty.
  await expect.poll(() => field('Warehouse Name').inputValue()).toBe('');

  await goTo(page, `/warehouse/units/${noodles}`);
  await field('Display name').fill('Small packet');
  await reload();
  await expect.poll(() => field('Display name').inputValue()).toBe('Small packet');
  // Leaving by the button gives the draft up, where a reload keeps it.
  await page.getByRole('button', { name: 'Back' }).first().click();
  await press(page, 'Leave');
  // Back leads to the warehouse form opened before; its field shows that the way out is complete.
  await field('Warehouse Name').waitFor();
  await goTo(page, `/warehouse/units/${noodles}`);
  await expect.poll(() => field('Display name').inputValue()).not.toBe('Small packet');

  await goTo(page, '/product/create');
  await field('Product name').fill('Ginger biscuits');
  await reload();
  await expect.poll(() => field('Product name').inputValue()).toBe('Ginger biscuits');
});
