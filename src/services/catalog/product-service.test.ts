/*
 * The tests seed a database with two outlets and two products and check which products each outlet
 * sells, at which prices and in which units. Listings arrive as change records through the sync
 * code, while an outlet's own prices and switched-off units are rows of
 * `store_product_sell_options`. The later tests reset the device and set its connection, to see
 * when the cloud is asked and what still works offline.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, updateRow, upsertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { applyChangeToDatabase } from '../sync/apply/apply-change.ts';
import { resolvePieceUnitId } from './piece-unit.ts';
import { setUnitMainPriceLocal } from './price-changes.ts';
import { productService } from './product-service.ts';
import { resolveCatalogUnitId, unitNamed } from './units/unit-catalog.ts';

const db = useTestDatabase();

// Both outlets share the catalog `main`, and both products belong to `adum`. Nails sit in another
// catalog, and no listing is seeded, so a test that needs `tafo` to sell something has to list it
// first.
beforeEach(async () => {
  await upsertRows('stores', [
    { id: 'adum', name: 'Adum', catalog_id: 'main' },
    { id: 'tafo', name: 'Tafo', catalog_id: 'main' },
  ]);
  await upsertRows('global_units', [
    { id: 'tin', name: 'Tin' },
    { id: 'carton', name: 'Carton' },
  ]);
  await upsertRows('products', [
    {
      id: 'milk',
      name: 'Milk',
      store_id: 'adum',
      catalog_id: 'main',
      base_uom_id: 'tin',
      price_cents: 900,
      barcode: '6030',
    },
    { id: 'nails', name: 'Nails', store_id: 'adum', catalog_id: 'hardware', base_uom_id: 'tin' },
  ]);
  // Tin, the base unit, has no row here, and two rows name units that `global_units` does not
  // hold. The carton's 41800 differs from 48 × 900 = 43200, so a price worked out from the factor
  // would show up in the results.
  await upsertRows('product_uom_stacks', [
    { id: 's1', product_id: 'milk', uom_id: 'carton', conversion_factor: 48, sell_price_cents: 41800 },
    { id: 's2', product_id: 'milk', uom_id: 'unit-not-yet-pulled', conversion_factor: 6, sell_price_cents: 5300 },
    { id: 's3', product_id: 'milk', uom_id: 'pallet', conversion_factor: 4800, allow_selling: 0 },
  ]);
});

/**
 * The listing goes in as an incoming change and not as a plain insert, so that it meets the outbox
 * check which the unlisting test relies on.
 */
const list = (product_id: string) =>
  applyChangeToDatabase(db, {
    table: 'store_products',
    operation: 'update',
    data: { store_id: 'tafo', product_id, is_active: true },
  });
const sold = async (storeId: string) =>
  (await productService.listLocalSellableProducts(storeId)).map((p) => [p.id, p.price_cents]);
/**
 * The default unit's id comes first, undefined when there is none, followed by the prices in the
 * order the service returns them.
 */
const units = async (storeId: string) => {
  const { sell_options, default_sell_option } = await productService.getSellOptions('milk', storeId);
  return [default_sell_option?.uom_id, ...sell_options.map((unit) => unit.sell_price_cents)];
};

test('an outlet sells its own products, or once it has listings those of its catalog, at its own prices', async () => {
  // Nails are listed too, but their catalog is `hardware` and the outlet's is `main`, so the
  // listing must not bring them into the result.
  await Promise.all([list('milk'), list('nails')]);
  // Zero is a price of its own here: `tafo` must sell milk at 0 and not fall back to the product's
  // 900.
  await insertRow('store_product_sell_options', {
    store_id: 'tafo',
    product_id: 'milk',
    uom_id: 'tin',
    sell_price_cents: 0,
  });
  // Two locations of one outlet share a code. Milk must still come back as one row, not once for
  // each location.
  await upsertRows(
    'inventory_locations',
    ['a', 'b'].map((id) => ({ id, store_id: 'tafo', code: 'floor' })),
  );

  // `adum` has no listings and so sells what it owns. Nails were seeded without a price and read
  // as 0.
  expect(await sold('adum')).toEqual([
    ['milk', 900],
    ['nails', 0],
  ]);
  expect(await sold('tafo')).toEqual([['milk', 0]]);
  expect((await productService.searchProducts('adum', ' 603 ')).map(({ id }) => id)).toEqual(['milk']);
});

test('a catalog that is read in steps is whole and by name, also where one name runs on', async () => {
  // The first 3000 names run against the order of the ids, from "Ade 9999" down to "Ade 7000". The
  // other 7000 goods share one name, so a reader that continued from the last name alone would
  // lose its place among them.
  const goods = Array.from({ length: 10_000 }, (_, index) => ({
    id: `p${index}`,
    name: index < 3000 ? `Ade ${9999 - index}` : 'Gari',
    store_id: 'adum',
  }));
  await upsertRows('products', goods);
  // Name and id are joined so that goods of the same name stay distinct and their order by id is
  // checked as well.
  const names = (await productService.getProductColumns('adum', ['id', 'name'])).map(({ id, name }) => `${name} ${id}`);
  // The 10,000 goods and the seeded milk and nails make 10,002.
  expect(new Set(names).size).toBe(10_002);
  expect(names).toEqual(names.toSorted((a, b) => Number(a > b) - Number(a < b)));
});

test('an unsent unlisting wins over the cloud', async () => {
  // The entity id is the outlet and the product joined by a colon. It has to match the listing
  // that arrives next, or the waiting change would not be found for it.
  await enqueue({
    entityType: 'store_products',
    entityId: 'tafo:milk',
    operation: 'update',
    payload: { is_active: false },
  });
  await list('milk');
  expect(await sold('tafo')).toEqual([]);
});

test('an outlet switches units off and prices them; other outlets are untouched', async () => {
  await upsertRows('store_product_sell_options', [
    { store_id: 'tafo', product_id: 'milk', uom_id: 'tin', is_active: 0 },
    { store_id: 'tafo', product_id: 'milk', uom_id: 'carton', sell_price_cents: 45000 },
  ]);
  // The null is the tin, which has no price row of its own. Units follow by factor, 1, 6 and 48,
  // and the pallet is missing because its selling is off.
  expect(await units('adum')).toEqual(['tin', null, 5300, 41800]);
  // With the tin switched off, the default moves to the smallest unit left, and the carton carries
  // the outlet's own 45000.
  expect(await units('tafo')).toEqual(['unit-not-yet-pulled', 5300, 45000]);

  // A unit marked as the default goes before the base unit.
  await updateRow('product_uom_stacks', 's1', { is_default_pos: 1 });
  expect((await units('adum'))[0]).toBe('carton');
});

test('a product whose units an outlet has all switched off is not sold there as one without units', async () => {
  const uomIds = ['tin', 'carton', 'unit-not-yet-pulled'];
  await upsertRows(
    'store_product_sell_options',
    uomIds.map((uom_id) => ({ store_id: 'tafo', product_id: 'milk', uom_id, is_active: 0 })),
  );
  // The three units stay in the answer, marked as not for sale. An empty list would read as a
  // product that has no units.
  expect(await productService.getSellOptions('milk', 'tafo')).toMatchObject({
    sell_options: uomIds.map(() => ({ allow_selling: false })),
    default_sell_option: null,
  });
});

test("the main price keeps the base unit's in step, and says nothing when nothing changed", async () => {
  const set = (priceCents: number) =>
    setUnitMainPriceLocal(db, { productId: 'milk', priceCents, now: '2026-01-01T00:00:00.000Z' });
  // Milk has no row for its base unit yet, so the first price creates one; from then on a new
  // price is an update.
  expect(await set(950)).toMatchObject([
    { operation: 'create', payload: { uom_id: 'tin', is_default_pos: true, is_fractional: false } },
  ]);
  expect(await set(950)).toEqual([]);
  expect(await set(1000)).toMatchObject([{ operation: 'update', payload: { sell_price_cents: 1000 } }]);
  expect(await productService.getById('milk')).toMatchObject({ price_cents: 1000, version: 3 });
});

test('with nothing on the device the cloud answers, and offline that fails', async () => {
  // The two replies spell the flag differently, as a boolean and as a number, and carry no prices,
  // which the check of the reply has to accept.
  const device = await resetDevice(() =>
    Response.json([
      { id: 'on', is_active: true },
      { id: 'off', is_active: 0 },
    ]),
  );
  expect(await productService.getProducts('tafo')).toMatchObject([{ id: 'on' }]);
  // The device still holds nothing, so the failed request must reach the caller and not turn into
  // an empty catalog.
  device.setOnline(false);
  await expect(productService.getProducts('tafo')).rejects.toThrow();
});

test('offline, products made together share one new "Piece", also one that names it', async () => {
  (await resetDevice(() => Response.error())).setOnline(false);
  await resolveCatalogUnitId(unitNamed([], 'piece'));
  expect(await db.all("SELECT abbreviation FROM global_units WHERE name = 'Piece'")).toEqual([{ abbreviation: 'pcs' }]);
  // Two calls run at once, one follows, and the next runs inside a transaction. All four have to
  // end at the same unit.
  const ids = [...(await Promise.all([resolvePieceUnitId(), resolvePieceUnitId()])), await resolvePieceUnitId()];
  ids.push(await withDbTransaction(resolvePieceUnitId));
  // The queue must hold one entry for each distinct id, so a unit that is found again is not sent
  // again.
  expect(await db.all('SELECT entity_id FROM sync_queue')).toEqual(
    [...new Set(ids)].map((entity_id) => ({ entity_id })),
  );
  expect(new Set(ids).size).toBe(1);
});
