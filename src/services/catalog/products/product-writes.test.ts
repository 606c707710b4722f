/*
 * Puts `productService` through creating, editing, hiding and seeding products on a local
 * database, and follows the results to the cloud and to other devices. A change is made locally
 * and goes up with `sync()`; then the cloud's rows are read, or `newDevice()` shows what a fresh
 * device receives. Some tests change the cloud directly as a colleague, before this device has
 * heard of it, to see that both changes survive. The order of edits and syncs is therefore part of
 * what is tested.
 */
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { productService } from '../product-service.ts';
import { deleteProductPermanently } from './delete-product.ts';
import { classifyProductSaveError } from './save-errors.ts';

const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const [rice, tin, carton] = [demoProductId('NP-101'), demoUnitId('Tin'), demoUnitId('Carton')];
/**
 * Gives undefined when the product is not on sale at that outlet, which the hiding test relies on.
 */
const sold = async (id: string, at = storeId) => (await productService.listLocalSellableProducts(at, [id]))[0];
const tuna = { storeId, name: 'Tuna flakes 170g', priceCents: 1500 };

test.each(['adum', 'tafo'] as const)('a product made offline at %s sells at once, and once everywhere', async (key) => {
  const at = DEMO_OUTLETS[key].id;
  await newDevice('abena', key);
  setOnline(false);
  // The stacks mix both spellings of the unit's key and end with an empty one, which must not
  // become a sell option.
  const { id, sku } = await productService.create({
    ...tuna,
    storeId: at,
    baseUomId: tin,
    stockQuantity: 48,
    taxExempt: true,
    uomStacks: [{ uom_id: tin }, { uomId: carton, conversion_factor: 24, is_default_sell: '0', display_order: 1 }, {}],
  });
  expect(sku).toMatch(/^TUN-170G-\w{3}$/);

  // Run while offline, after the sync and on a colleague's device, so the product has to look the
  // same in all three. The carton has no price of its own and sells at 24 × 1500 = 36000.
  async function expectOnSale() {
    expect(await sold(id, at)).toMatchObject({ sku, stock_quantity: 48, price_cents: 1500, tax_exempt: 1 });
    const { sell_options } = await productService.getSellOptions(id, at);
    expect(sell_options.map((unit) => unit.sell_price_cents)).toEqual([1500, 36000]);
  }
  await expectOnSale();
  setOnline(true);
  await sync();
  await expectOnSale();
  await newDevice('kwabena', key);
  await expectOnSale();
  // A single row shows that the opening stock was not counted a second time on its way up.
  expect(await cloud.rows('inventory_adjustments', { product_id: id })).toHaveLength(1);
});

test('a product that is refused, or fails at its last step, leaves nothing behind', async () => {
  // The code differs from NP-101 in case and spaces and still has to clash with it. The error is
  // caught as a value so that it can be classified.
  const refusal = await productService.create({ ...tuna, sku: ' np-101 ' }).catch((error) => error);
  expect(classifyProductSaveError(refusal, '')).toMatchObject({ kind: 'sku', existingName: 'Perfumed rice 1 kg' });
  // Makes the stock insert fail, so that the product's earlier writes have to be rolled back.
  await db.exec("CREATE TEMP TRIGGER cut BEFORE INSERT ON inventory_adjustments BEGIN SELECT RAISE(ABORT, 'cut'); END");
  await expect(productService.create({ ...tuna, stockQuantity: 5 })).rejects.toThrow('cut');
  await db.run('UPDATE stores SET catalog_id = NULL');
  await expect(productService.create(tuna)).rejects.toThrow('This product needs a catalog.');
  expect(await productService.findSimilarProducts({ storeId, query: 'tuna fl' })).toEqual([]);
  // An empty queue matters as much as the missing product: a leftover entry would be sent at the
  // next sync.
  expect(await db.all('SELECT * FROM sync_queue')).toEqual([]);
});

test('a product refused for a code that another till has used goes up once it has a new one, or goes', async () => {
  await productService.create({ ...tuna, sku: 'T-1' });
  await sync();
  // As on a till that has not heard of that one.
  await db.run("UPDATE products SET sku = NULL WHERE sku = 'T-1'");
  // The code is free on this device but taken in the cloud, so creating succeeds here and only the
  // sync is refused.
  const { id } = await productService.create({ ...tuna, sku: 'T-1', stockQuantity: 3 });
  await expect(sync()).rejects.toThrow('1 unsent');
  // A change to another field must not get the product through, as its code still clashes.
  await productService.update({ id, barcode: '6034' });
  await expect(sync()).rejects.toThrow('1 unsent');
  await productService.update({ id, sku: 'T-2' });
  // Takes the clashing code again. The count stays at 1 and not 2, which shows that the first
  // product went up under its new code.
  const other = await productService.create({ ...tuna, sku: 'T-1' });
  await expect(sync()).rejects.toThrow('1 unsent');
  // Deleting the refused product has to take its waiting change along, or the next sync would fail
  // as before.
  await deleteProductPermanently({ productId: other.id, storeId, role: 'owner' });
  await sync();
  await newDevice('kwabena');
  expect(await sold(id)).toMatchObject({ sku: 'T-2', stock_quantity: 3 });
});

test("an edit keeps another device's, and a one-day percentage is a price for that whole day", async () => {
  // Renamed in the cloud only, so the edits below are made on a device that still has the old
  // name.
  await (await cloud.signIn('kwabena')).succeed('PUT', `/products/${rice}`, { name: 'Jasmine rice 1 kg' });
  const day = { discountStartDate: '2027-03-06', discountEndDate: '2027-03-06' };
  // 15 percent of 4000 is 600, which gives the 3400 expected below. The next edit sends only a
  // cost and must leave price and discount standing.
  await productService.update({ id: rice, sku: 'NP-101', priceCents: 4000, discountPercentage: 15, ...day });
  await productService.update({ id: rice, costCents: 3000 });
  await expect(productService.update({ id: rice, sku: 'NP-102' })).rejects.toThrow('already on Perfumed rice 5 kg.');
  expect(await productService.update({ id: 'gone', name: 'x' })).toBeNull();
  await sync();
  await newDevice();
  expect(await sold(rice)).toMatchObject({
    name: 'Jasmine rice 1 kg',
    price_cents: 4000,
    cost_cents: 3000,
    discount_price_cents: 3400,
    discount_start_date: '2027-03-06T00:00:00.000Z',
    discount_end_date: '2027-03-06T23:59:59.999Z',
  });
});

test('an edit beside an empty barcode leaves the one that a colleague typed meanwhile', async () => {
  const beans = demoProductId('NP-106');
  await (await cloud.signIn('kwabena')).succeed('PUT', `/products/${beans}`, { barcode: '6001234567891' });
  // The barcode is empty on this device, so null changes nothing here and must not be sent as a
  // clearing.
  await productService.update({ id: beans, description: 'From Techiman', barcode: null });
  await sync();
  expect(await cloud.row('products', beans)).toMatchObject({
    description: 'From Techiman',
    barcode: '6001234567891',
  });
});

test('hiding, listing and unlisting arrive in the order they were done', async () => {
  const isListed = async () =>
    (await cloud.rows('store_products', { store_id: storeId, product_id: rice }))[0].is_active;
  await productService.toggleActiveStatus(rice, false);
  expect(await sold(rice)).toBeUndefined();
  await sync();
  expect(await isListed()).toBe(false);
  // Switching on and unlisting go up in one sync. Were they applied the other way round, the
  // product could end up listed.
  await productService.toggleActiveStatus(rice, true);
  expect(await sold(rice)).toBeDefined();
  expect(await productService.unlistProduct(rice)).toBe(true);
  await sync();
  expect([await sold(rice), await isListed()]).toEqual([undefined, false]);
});

test('samples come from the cloud for an empty outlet, and from the device otherwise', async () => {
  expect(await productService.seedSampleProducts(storeId)).toMatchObject({ count: 5 });
  const owner = await cloud.signIn('abena');
  // This outlet is made in the cloud and has no products yet. Its 7 samples against the 5 above
  // tell the two sources apart.
  const { id } = await owner.succeed('POST', '/settings/stores', { name: 'Bantama', country_code: 'GH' });
  expect((await productService.seedSampleProducts(id)).products).toHaveLength(7);
});
