/*
 * The register's catalog is run against a local database: a test loads it, writes something, loads
 * again and compares the names and stock on the grid. Other tests follow the same goods into the
 * cart, where prices must catch up after a load or by the clock, but not during a payment. The
 * catalog keeps its state in memory between loads, so the order of load, write and load is what
 * decides between a partial and a full read.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, updateRow, upsertRow, upsertRows } from '#db/rows.ts';
import { HOUR_MS, nowMs, setClock, toIso } from '#lib/time.ts';
import { writeStockAuthority } from '#services/inventory/floor-stock.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { useCartStore } from '#state/cart-store.ts';
import { resetDevice } from '#tests/device.ts';
import { cartInWords, resetTill } from '#tests/sample-cart.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { addToCart } from '../cart/quantities.ts';
import { setTillPaymentCloser } from '../session/pause.ts';
import {
  bringCartToThisMinute,
  findScannedProduct,
  loadRegisterCatalog,
  useRegisterCatalog,
  watchRegisterCatalog,
} from './catalog.ts';

const { db } = useStockedOutlet();
const FLOOR = { storeId: 'adum', vanUserId: null };
const products = () => useRegisterCatalog.getState().products;

/**
 * The list keeps the order of the grid, so the expectations check sorting as well as stock.
 */
async function load(scope: Parameters<typeof loadRegisterCatalog>[0] = FLOOR): Promise<string[]> {
  await loadRegisterCatalog(scope);
  return products().map(({ name, stock_quantity }) => `${name} ${stock_quantity}`);
}

beforeEach(async () => {
  resetTill();
  // With no scope in the store, the next floor load counts nothing as shown and reads everything,
  // whatever the test before had loaded.
  useRegisterCatalog.setState(useRegisterCatalog.getInitialState());
  await insertRow('products', { id: 'rice', name: 'Rice', store_id: 'adum', barcode: '6001' });
});

test('after a sale only what was sold is read again', async () => {
  await load();
  const [, rice] = products();
  await recordLocalSale(milkSale());
  expect(await load()).toEqual(['Milk 76', 'Rice 0']);
  // The same object, not just an equal one: a full reload in the background would have built Rice
  // anew, so this tells the two ways of reading apart.
  expect(products()[1]).toBe(rice);
});

// A new or renamed product must also be sorted in. The stock setting writes no product at all; it
// reaches the grid because the settings are part of what a load compares before it settles for a
// partial read.
test.each([
  [
    'a new product',
    () => insertRow('products', { id: 'oil', name: 'Oil', store_id: 'adum' }),
    ['Milk 100', 'Oil 0', 'Rice 0'],
  ],
  ['a new name', () => upsertRow('products', { id: 'milk', name: 'Tea' }), ['Rice 0', 'Tea 100']],
  ['a product taken off sale', () => updateRow('products', 'milk', { is_active: 0 }), ['Rice 0']],
  ['another way of counting stock', () => writeStockAuthority(db, 'adum', 'legacy'), ['Milk 0', 'Rice 0']],
  [
    'a change that no trigger saw',
    () => db.exec("DROP TRIGGER touched_products_UPDATE; UPDATE products SET name = 'Yam' WHERE id = 'rice'"),
    ['Milk 100', 'Yam 0'],
  ],
])('%s reaches the grid', async (_, change, expected) => {
  await load();
  await change();
  expect(await load()).toEqual(expected);
});

test('an outlet that gets another catalog sells what is in that one', async () => {
  await upsertRows('products', [
    { id: 'milk', catalog_id: 'new' },
    { id: 'rice', catalog_id: 'old' },
  ]);
  // Both products are listed for the outlet, so only its catalog decides which of them is sold.
  await upsertRows('store_products', [
    { store_id: 'adum', product_id: 'milk' },
    { store_id: 'adum', product_id: 'rice' },
  ]);
  await updateRow('stores', 'adum', { catalog_id: 'old' });
  expect(await load()).toEqual(['Rice 0']);
  let heard = 0;
  const stop = watchRegisterCatalog(() => (heard += 1));
  await updateRow('stores', 'adum', { catalog_id: 'new' });
  stop();
  // How many times the listener is called is left open; it only has to hear of the change.
  expect([heard > 0, await load()]).toEqual([true, ['Milk 100']]);
});

// The 700 beans, Milk and Rice make 702. The first 60 show at once, then a step of 500 makes 560,
// and the remaining 142 appear only with the finished catalog. Those 60 are read twice but shown
// once.
test('a long catalog shows in steps, and the cart is priced against the whole of it only', async () => {
  const filler = Array.from({ length: 700 }, (_, n) => ({ id: `p${n}`, name: `Bean ${n}`, store_id: 'adum' }));
  await upsertRows('products', [...filler, { id: 'milk', price_cents: 600 }]);
  useCartStore.setState({ storeId: 'adum' });
  // The cart starts at an outdated 500, so that the new price of 600 is seen to arrive.
  addToCart({ product: { id: 'milk', name: 'Milk', price_cents: 500, discount_cap: null }, sellOption: null });
  const shown: number[] = [];
  const stop = useRegisterCatalog.subscribe((catalog) => shown.push(catalog.products.length));
  // The scan starts while the store is still empty, so Rice has to be found in the database by its
  // code.
  const [scanned] = await Promise.all([findScannedProduct(FLOOR, '6001'), load()]);
  stop();
  expect([shown, scanned?.name, cartInWords()]).toEqual([[60, 560, 702], 'Rice', ['1 milk:base at 600']]);
});

test('an offer that ends while its product is in the cart ends there too', async () => {
  const discount_end_date = toIso(nowMs() + HOUR_MS);
  await upsertRow('products', { id: 'milk', price_cents: 600, discount_price_cents: 450, discount_end_date });
  await load();
  useCartStore.setState({ storeId: 'adum' });
  addToCart({ product: products()[0]!, sellOption: null });
  expect(cartInWords()).toEqual(['1 milk:base at 450']);
  setClock(() => Date.now() + 2 * HOUR_MS);
  // Nothing was written since the load, so the price must come from the products in memory and the
  // clock alone.
  await bringCartToThisMinute();
  // The clock is set back before the expectation, so that a failure there does not leave it two
  // hours ahead for later tests.
  setClock();
  expect(cartInWords()).toEqual(['1 milk:base at 600']);
});

test('a price that changes while the customer pays waits until the payment is closed', async () => {
  await upsertRow('products', { id: 'milk', price_cents: 600 });
  await load();
  useCartStore.setState({ storeId: 'adum' });
  addToCart({ product: products()[0]!, sellOption: null });
  // A registered closer is what counts as an open payment. The load still puts 700 in the catalog;
  // only the cart is left alone.
  setTillPaymentCloser(() => {});
  await upsertRow('products', { id: 'milk', price_cents: 700 });
  await load();
  expect(cartInWords()).toEqual(['1 milk:base at 600']);
  setTillPaymentCloser(null);
  // Removing the closer does not change the cart by itself, so this call has to bring the price
  // over.
  await bringCartToThisMinute();
  expect(cartInWords()).toEqual(['1 milk:base at 700']);
});

test('a rep sees their van and nothing else, also when the floor was asked for first', async () => {
  // Both calls set the wanted scope before either load starts, so the floor's load finds itself
  // outdated and stops without reading.
  const [, van] = await Promise.all([load(), load({ storeId: 'adum', vanUserId: 'kofi' })]);
  expect(van).toEqual(['Milk 30']);
  expect(await load({ storeId: 'adum', vanUserId: 'no-van' })).toEqual([]);
  expect(await load()).toEqual(['Milk 100', 'Rice 0']);
});

test('a shop without a product opens offline, and sells its first one', async () => {
  await db.exec('DELETE FROM products');
  resetDevice().setOnline(false);
  // With no product on the device the load turns to the cloud, and being unable to reach it counts
  // as an empty catalog, not as an error.
  expect(await load()).toEqual([]);
  await insertRow('products', { id: 'gari', name: 'Gari', store_id: 'adum' });
  expect(await load()).toEqual(['Gari 0']);
});
