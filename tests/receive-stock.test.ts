/*
 * Plays deliveries, transfers and counts through the stock pages and compares the cloud's
 * balances, always in base units, with figures worked out by hand. Many steps lose the answer to a
 * request, reload the page or work in a second tab, because the goods must still be booked exactly
 * once and nothing typed may vanish. The helpers build on each other: one loses an answer, the
 * next presses again after it, and a restart in between shows what the device itself had kept. The
 * last tests bring in a colleague who changes products or orders during the work.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { addToCart, goTo, payCash, press, scan, sees, syncByKey, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';
import { floorId } from '../cloud/stock/locations.ts';
import { change, LATER, ofSale, operation, RICE, saleOnAccount } from '../cloud/testing/operations.ts';

const shop = useShop({ abena: 'adum' });
const { warehouseId } = DEMO_BUSINESS;
const [noodles, milk] = [demoProductId('NP-137'), demoProductId('NP-125')];

/**
 * Gives undefined, not 0, where the product has never had a balance at that place.
 */
const stored = async (product_id: string, location_id = warehouseId) =>
  (await shop.cloud.rows('inventory_balances', { product_id, location_id }))[0]?.quantity_base;

/** Every time, since the browser itself repeats a request whose connection broke. */
async function loseAnswer(page: Page, button: string, path: string): Promise<void> {
  // The cloud does the work and only then drops the connection, so the goods may be booked
  // although the till hears nothing.
  await shop.cloud.addRule({ when: { method: 'POST', path }, times: 0, do: { drop: 'after' } });
  await press(page, button);
  // The till has to give up before the rule goes, or one of its repeats would get through and no
  // answer would be lost.
  await page.getByRole('button', { name: 'Dismiss', exact: true }).waitFor();
  await shop.cloud.clearRules();
}

async function pressThroughLostAnswer(page: Page, button: string, path: string, meanwhile?: () => Promise<unknown>) {
  await loseAnswer(page, button, path);
  await meanwhile?.();
  // The same button once more, now with a working connection: this must finish the first attempt
  // and not book a second.
  await press(page, button);
}

async function restart(page: Page): Promise<void> {
  // Whatever was only in the page's memory is gone after this, so what shows up again was stored
  // on the device.
  await page.reload();
  await unlockAs(page, 'abena');
}

test('goods are received, moved to the floor, sold and counted, each once, and every figure is right', async () => {
  const page = await shop.openAs('abena', `/bayloft/receive?placeId=${warehouseId}`);
  // Slow enough to count as typing, since keys in quick succession are taken for a scan.
  const type = (text: string) => page.keyboard.type(text, { delay: 150 });
  const barcodeOf = async (id: string) => (await shop.cloud.row('products', id)).barcode;
  await page.getByLabel('Supplier').selectOption({ label: 'Tema Dry Goods' });

  await page.getByLabel('Supplier').press('/');
  // The slash has moved the focus to the search. Enter takes the product found, and 12 goes into
  // its count, with no Enter after it.
  await type('milk powder 14\n12');
  // The next scan arrives while the count still has the focus.
  await scan(page, await barcodeOf(noodles));
  await type('60\n');
  // So does one that meets the open pack sizes.
  await page.getByRole('button', { name: 'Receive more pack sizes' }).first().click();
  await page.getByRole('dialog').getByRole('textbox').last().click();
  await scan(page, await barcodeOf(milk));
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The codes scanned into open fields have left both counts as they were typed.
  expect(await page.getByLabel(/^Receive Instant noodles/).inputValue()).toBe('60');
  expect(await page.getByLabel(/^Receive Milk powder/).inputValue()).toBe('12');

  await pressThroughLostAnswer(page, 'Accept Delivery & Stock In', '*/consignments/*/receive', () => restart(page));
  await sees(page, 'This receive is in Movements for this outlet.');
  // The noodles had 3200 and gain 60 cartons of 40, which makes 5600. The milk had none and gets
  // 12 cartons of 160, which is 1920.
  expect([await stored(noodles), await stored(milk)]).toEqual([3200 + 60 * 40, 12 * 160]);

  // All the milk goes, so the second press finds the warehouse empty already.
  await goTo(page, '/bayloft/transfer');
  await sees(page, /^Oforikrom Store → /);
  await scan(page, await barcodeOf(milk));
  // Counted in cartons, 13 is one more than the 12 that came in.
  await type('13');
  await sees(page, 'Not enough in source');
  const quantity = page.getByLabel('Transfer qty row 1');
  await press(page, 'Pack Unit');
  await page.getByRole('dialog').getByText('×1', { exact: true }).click();
  // A change of unit keeps the figure and not the amount: 13 cartons have become 13 single units.
  expect(await quantity.inputValue()).toBe('13');
  // All 12 cartons in single units, 1920, typed over the 13.
  await type(String(12 * 160));
  await pressThroughLostAnswer(page, 'Dispatch Stock Transfer', '*/transfers/*/receive', async () => {
    await restart(page);
    expect(await quantity.inputValue()).toBe(String(12 * 160));
  });
  await sees(page, /^Transferred Milk powder.* from Oforikrom Store to /);

  await goTo(page, '/store');
  await addToCart(page, (await shop.cloud.row('products', milk)).name);
  await payCash(page);
  const [floor] = await shop.cloud.rows('inventory_locations', { store_id: DEMO_OUTLETS.adum.id, code: 'floor' });
  await goTo(page, `/bayloft/count?placeId=${floor?.id}&productId=${milk}`);
  await sees(page, 'Variance: Perfect Match');
  // The rolls and sachets of the open carton are on record, and were not on the shelf.
  await page.getByLabel(/^Counted Milk powder.* ctn$/).fill('20');
  // The count has not been posted yet and has to survive the reload.
  await restart(page);
  await press(page, 'Post Stock Reconciliation');
  await sees(page, `Saved count on ${floor?.name}.`);

  await goTo(page, `/bayloft/count?placeId=${warehouseId}&productId=${noodles}`);
  await sees(page, 'Variance: Perfect Match');
  // The warehouse holds 5600, which is 140 cartons of 40, so 139 is one short and leaves 5560.
  await page.getByLabel(/^Counted Instant noodles/).fill('139');
  await sees(page, /Variance: 1 \w+ short/);
  await press(page, 'Post Stock Reconciliation');
  await sees(page, 'Saved count on Oforikrom Store.');
  expect(await stored(noodles)).toBe(139 * 40);
  await goTo(page, '/bayloft');
  // Waiting for this page makes sure that the count page is left and then opened afresh.
  await page.getByPlaceholder('Search product, SKU, or barcode').waitFor();
  await goTo(page, '/bayloft/count');
  // With no place in the address the count opens on the shop floor, although the warehouse was
  // counted last.
  await expect.poll(() => page.getByLabel('Count on').inputValue()).toBe(floor?.id);

  await syncByKey(page);
  const onFloor = 20 * 160;
  const changes = async () =>
    (await shop.cloud.rows('inventory_adjustments', { product_id: milk, location_id: floor?.id }))
      .map((row) => row.quantity_change)
      .sort((a, b) => b - a);
  // The floor had 1600, got 1920 and sold 1, which makes 3519. Twenty cartons are 3200, so the
  // count books -319. A doubled posting would show up as a fifth entry.
  await expect.poll(changes).toEqual([12 * 160, 1600, -1, onFloor - (1600 + 12 * 160 - 1)]);
  expect([await stored(milk), await stored(milk, floor?.id)]).toEqual([0, onFloor]);

  await goTo(page, '/bayloft');
  await page.getByPlaceholder('Search product, SKU, or barcode').fill('NP-125');
  await page.getByRole('button', { name: /^Milk powder/ }).click();
  const baseQty = (place: string) => page.getByRole('row', { name: place }).getByRole('cell').last().innerText();
  expect([await baseQty('Oforikrom Store'), await baseQty(floor?.name ?? '')]).toEqual(['0', String(onFloor)]);
  await page.getByRole('button', { name: 'Movements' }).last().click();
  await press(page, 'By ref');
  const refs = page.getByRole('list', { name: 'Refs' }).getByRole('button');
  await refs.first().waitFor();
  // A ref's button holds several lines of text, and the first is its title.
  const titles = (await refs.allInnerTexts()).map((text) => text.split('\n')[0]);
  // Newest first, and each kind once in spite of the lost answers. Older entries may follow, hence
  // the slice.
  expect(titles.slice(0, 4)).toEqual(['Physical count', 'Sold', 'Stock moved', 'Stock received']);
});

test('a delivery that is corrected in another tab after a lost answer arrives once, as last typed', async () => {
  const path = '/bayloft/receive';
  const first = await shop.openAs('abena', `${path}?placeId=${warehouseId}`);
  await first.getByLabel('Supplier').selectOption({ label: 'Tema Dry Goods' });
  for (const id of [milk, noodles]) {
    await scan(first, (await shop.cloud.row('products', id)).barcode);
    // The scan puts the focus on the count of the product it added, so the 6 needs no click.
    await first.keyboard.type('6', { delay: 150 });
  }
  // Rows that exist already are skipped below, so that only the deliveries made here are compared.
  const before = (await shop.cloud.rows('consignments')).length;
  // This time the creation of the delivery loses its answer, not the later step that receives it.
  await loseAnswer(first, 'Accept Delivery & Stock In', '*/consignments');

  // A page of the same context shares the device's storage, so the unfinished delivery appears
  // here too.
  const second = await first.context().newPage();
  await second.goto(path);
  await unlockAs(second, 'abena');
  // The latest scan stands on top, which makes the milk row 2.
  await press(second, 'Remove row 2');
  await second.getByLabel(/^Receive Instant noodles/).fill('5');
  await press(second, 'Accept Delivery & Stock In');
  await sees(second, 'This receive is in Movements for this outlet.');
  // The first tab must empty itself as well, or the same delivery could be sent again from there.
  await sees(first, 'Scan a product, or type its name.');
  const made = (await shop.cloud.rows('consignments')).slice(before);
  // The attempt whose answer was lost did reach the cloud. It is cancelled, and the corrected one
  // takes its place.
  expect(made.map(({ status }) => status)).toEqual(['cancelled', 'received']);
  // 3200 and 5 cartons of 40 make 3400. The milk never arrived and has no balance, hence the
  // fallback to 0.
  expect([await stored(noodles), (await stored(milk)) ?? 0]).toEqual([3200 + 5 * 40, 0]);
});

test('what is counted in another tab while a count goes up is kept', async () => {
  const path = `/bayloft/count?placeId=${warehouseId}&productId=${noodles}`;
  const first = await shop.openAs('abena', path);
  await first.getByLabel(/^Counted Instant noodles/).fill('70');
  const second = await first.context().newPage();
  await second.goto(path);
  await unlockAs(second, 'abena');
  // The second tab has to show the count before it goes up, since the test is about what both tabs
  // share.
  await second.getByLabel(/^Counted Instant noodles/).waitFor();

  // Eight seconds keep the first tab's count on its way while the second tab adds another product.
  await shop.cloud.addRule({ when: { path: '*/inventory/adjust' }, do: { delay_ms: 8000 } });
  await press(first, 'Post Stock Reconciliation');
  await second.bringToFront();
  await scan(second, (await shop.cloud.row('products', milk)).barcode);
  await second.getByLabel(/^Counted Milk powder/).fill('3');
  await sees(first, 'Saved count on Oforikrom Store.');
  // Only what was posted leaves the shared count. The milk typed in the meantime stays and is
  // posted next.
  await second.getByLabel(/^Counted Instant noodles/).waitFor({ state: 'detached' });
  await press(second, 'Post Stock Reconciliation');
  await sees(second, 'Saved count on Oforikrom Store.');
  expect([await stored(noodles), await stored(milk)]).toEqual([70 * 40, 3 * 160]);
});

test('a colleague withdraws a product and removes a pack that are being counted: neither is lost without a word', async () => {
  const page = await shop.openAs('abena', `/bayloft/count?placeId=${warehouseId}&productId=${noodles}`);
  const noodlesField = page.getByLabel(/^Counted Instant noodles/);
  // Sixty cartons, as long as that pack exists.
  await noodlesField.fill('60');
  await scan(page, (await shop.cloud.row('products', milk)).barcode);
  await page.getByLabel(/^Counted Milk powder/).fill('3');
  const colleague = await shop.cloud.signIn('kwabena');
  const packs = await shop.cloud.rows('product_uom_stacks', { product_id: noodles });
  const carton = packs.find(({ conversion_factor }) => conversion_factor === 40);
  await colleague.push(
    operation('products', { id: milk }, 'delete'),
    operation('product_uom_stacks', { ...carton, deleted_at: new Date().toISOString() }, 'update'),
  );
  await sees(page, /Milk powder.* is no longer sold here/);
  await sees(page, 'The pack that you typed is no longer there. Type the quantity again.');
  // With the carton gone, the 60 has lost its meaning. Posting is blocked, so that it can't go in
  // as 60 single units.
  expect(await page.getByRole('button', { name: 'Post Stock Reconciliation' }).isDisabled()).toBe(true);
  // The same 60 cartons of 40, now in the base unit.
  await noodlesField.fill('2400');
  await press(page, 'Post Stock Reconciliation');
  // The withdrawn milk is only dropped from the count once the user agrees to it.
  await press(page, 'Leave out');
  await sees(page, 'Saved count on Oforikrom Store.');
  expect(await stored(noodles)).toBe(2400);
});

test('a code that no product has becomes one, and the delivery goes on with it', async () => {
  const page = await shop.openAs('abena', '/bayloft/receive');
  const field = (name: string) => page.getByRole('textbox', { name });
  await sees(page, 'Scan a product, or type its name.');
  await scan(page, '6034000099123');
  await press(page, 'New product');
  await field('Product name').fill('Ginger biscuits');
  // Once more, while the name has the focus.
  await scan(page, '6034000099123');
  // The second scan went to the barcode and added no digits to the name.
  expect(await field('Product name').inputValue()).toBe('Ginger biscuits');
  expect(await field('Barcode').inputValue()).toBe('6034000099123');
  await press(page, 'Next: Price');
  await field('Selling price').fill('12');
  await press(page, 'Next: Ways to sell');
  await page.getByRole('radio', { name: 'One size' }).click();
  await press(page, 'Continue');
  await press(page, 'Finish');
  // The finished product is offered in the delivery that was under way and is picked there like
  // any other.
  await page.getByRole('option', { name: 'Ginger biscuits' }).click();
  await page.getByLabel('Receive Ginger biscuits Unit').waitFor();
});

test('whoever counts the shelf reads what was picked from it for orders, until these are packed', async () => {
  const { cloud } = shop;
  const manager = await cloud.signIn('kwabena');
  await manager.push(saleOnAccount('order', 10, LATER));
  const batches = `/stores/${manager.storeId}/fulfillment-batches`;
  const { batch } = await manager.succeed('POST', batches, { sale_ids: ['order'], assigned_to: manager.userId });
  // Picked but not packed: the ten bags are off the shelf, while the sale has not taken them out
  // of the stock on record.
  await manager.succeed('POST', `${batches}/${batch.id}/mark-picked`, {});

  const page = await shop.openAs('abena', '/orders');
  await syncByKey(page);
  await goTo(page, `/bayloft/count?placeId=${floorId(DEMO_OUTLETS.adum.id)}&productId=${RICE}`);
  const picked = page.getByText(/^10 bags picked for orders that are not packed yet/);
  await picked.waitFor();
  // Packing sends the movement of -10 together with the new status. The record then matches the
  // shelf, and the note has to go.
  await manager.push(ofSale('order', -10), change('order', { fulfillment_status: 'packed' }));
  await syncByKey(page);
  await picked.waitFor({ state: 'detached' });
});
