/*
 * Runs the product list queries on the local database of a synced device, after changing rows
 * directly or through productService. The helpers `page` and `ids` fill in the outlet, so each
 * test passes just the options it varies. Totals are compared with what other queries return
 * instead of with fixed numbers.
 */
import { expect, test } from 'vitest';
import { updateRow } from '#db/rows.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { productService } from '../product-service.ts';
import { expiryTone, formatProductExpiry } from '../products/expiry.ts';
import { queryStoreProductsPage, queryStoreProductsStats, type StoreProductsCursor } from './store-products.ts';

const { db, storeId, sync } = useSyncedDevice();
const [gari, noodles] = [demoProductId('NP-105'), demoProductId('NP-137')];
const page = (more = {}) => queryStoreProductsPage({ storeId, ...more });
const ids = async (more = {}) => (await page(more)).items.map(({ id }) => id);

test('pages miss and repeat nothing, also where every name is the same', async () => {
  // With equal names the order rests on the id alone, so a cursor that held just the name would
  // lose the rest of the list after one page.
  await db.run("UPDATE products SET name = 'Rice'");
  const all = await ids();
  const walked: string[] = [];
  let cursor: StoreProductsCursor | null = null;
  do {
    const next = await page({ cursor, limit: 7 });
    // The total shrinks as the cursor moves: 20 products read by sevens give 20, 13 and 6.
    expect(next.totalMatching).toBe(all.length - walked.length);
    walked.push(...next.items.map(({ id }) => id));
    cursor = next.nextCursor;
  } while (cursor);
  expect(walked).toEqual(all);
  // An exactly full page must not promise another one.
  expect(await page({ limit: all.length })).toMatchObject({ hasMore: false, nextCursor: null });
});

// With the product's own threshold cleared, the limit is 10: 11 is above it and 10 is already low.
// A floor of -2 is shown as out of stock, but that filter asks for exactly 0, so none of the three
// finds it.
test.each([
  [11, 'in_stock', ['in_stock']],
  [10, 'low_stock', ['low_stock']],
  [0, 'out_of_stock', ['out_of_stock']],
  [-2, 'out_of_stock', []],
])('a floor of %d is %s, and found by %j', async (quantity, status, foundBy) => {
  await db.run('UPDATE inventory_balances SET quantity_base = ? WHERE product_id = ?', [quantity, gari]);
  await updateRow('products', gari, { low_stock_threshold: null });
  expect((await page({ search: ' np-105 ' })).items).toMatchObject([{ id: gari, stockStatus: status }]);
  for (const stockFilter of ['in_stock', 'low_stock', 'out_of_stock']) {
    expect((await ids({ stockFilter })).includes(gari)).toBe(foundBy.includes(stockFilter));
  }
});

test('the figures count what is on sale, and a past date is still expiring', async () => {
  // Clearing every date first leaves these two products as the only candidates for expiring.
  await db.run('UPDATE products SET expires_on = NULL');
  for (const id of [gari, noodles]) await updateRow('products', id, { expires_on: '2001-01-01' });
  // Noodles keeps its past date but is off sale, which is why the expiring figure is 1 and not 2.
  await productService.toggleActiveStatus(noodles, false);
  expect(await ids({ activityFilter: 'inactive' })).toContain(noodles);
  expect(await ids({ stockFilter: 'expiring' })).toEqual([gari]);
  expect(await queryStoreProductsStats(storeId)).toEqual({
    totalProducts: (await ids()).length,
    inStock: (await page({ stockFilter: 'in_stock', limit: 1 })).totalMatching,
    expiring: 1,
  });
});

test('a pack without a price costs what it holds', async () => {
  // A pack of 40 with no price of its own takes 40 times the base price: 250 cents gives 10000.
  await db.run(
    'UPDATE product_uom_stacks SET sell_price_cents = NULL, conversion_factor = 40 WHERE conversion_factor > 1',
  );
  const [row] = (await page({ search: 'NP-137' })).items;
  expect(row?.extraSellPrices.map(({ priceCents }) => priceCents)).toContain(row!.priceCents * 40);
});

test.each([
  ['2026-03-04', 'expired', 'Expiry 04 Mar 2026'],
  ['2026-03-05', 'soon', 'Expiry 05 Mar 2026'],
  ['2026-09-01T00:00:00Z', 'ok', 'Expiry 01 Sep 2026'],
  ['next week', 'none', '—'],
])('%s is %s', (day, tone, text) => {
  // The clock stands at 23:00 on 5 March, as months count from 0. A product is good through its
  // whole expiry day, so the 5th is still soon and the 4th has expired.
  expect([expiryTone(day, new Date(2026, 2, 5, 23)), formatProductExpiry(day)]).toEqual([tone, text]);
});

// A UPC-A code is an EAN-13 code without its leading zero, so both spellings mean one product, in
// search and in the check for duplicates.
test.each([
  ['036000291452', '0036000291452'],
  ['0036000291452', '036000291452'],
])('a UPC-A stored as %s is found by %s, which no other product may take', async (barcode, scanned) => {
  await updateRow('products', gari, { barcode });
  expect(await ids({ search: scanned })).toEqual([gari]);
  await expect(productService.update({ id: noodles, barcode: scanned })).rejects.toThrow(/barcode/i);
});

test('what lies at one outlet is not on the shelf of another that sells the same product', async () => {
  const tafo = DEMO_OUTLETS.tafo.id;
  await productService.create({ storeId, name: 'Kenkey', priceCents: 500, stockQuantity: 12 });
  // The product has to reach the cloud before the second outlet can download it.
  await sync();
  await downloadAndBootstrapStore(tafo);
  const stockAt = async (at: string) => (await page({ storeId: at, search: 'kenkey' })).items[0]?.stockStatus;
  // The second outlet has held no stock of it, so it reads none_yet and not out_of_stock.
  expect([await stockAt(storeId), await stockAt(tafo)]).toEqual(['in_stock', 'none_yet']);
});
