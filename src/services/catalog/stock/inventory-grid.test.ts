/*
 * Checks the inventory tab's rows, totals and paging against a real test database, along with the
 * alert counter and the warehouse scope that rest on the same tables. Before each test one outlet
 * gets three products of the same name, with stock spread over several locations. A test then
 * picks a scope, has it compiled to a quantity plan and passes that plan to the queries. Tests
 * that need more add their own rows on top, so the expected counts include the three shared
 * products.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, updateRow, upsertRows } from '#db/rows.ts';
import { writeStockAuthority } from '#services/inventory/floor-stock.ts';
import type { InventoryScope } from '#services/inventory/location-options.ts';
import { compileInventoryQtyPlan } from '#services/inventory/qty-plan.ts';
import { resolveWarehouseScope } from '#services/inventory/warehouse-scope.ts';
import { useTestDatabase } from '#tests/database.ts';
import { setCatalogListingMode } from '../listing-mode.ts';
import { queryInventoryGridPage, queryInventoryGridRowById, queryInventoryGridStats } from './inventory-grid.ts';
import { countStockAlerts } from './stock-alerts.ts';

const db = useTestDatabase();
const storeId = 'adum';
/**
 * The warehouse list is untidy on purpose: it repeats `wh` and also names the floor and the depot.
 * A plan that took it as it stands would count some stock twice, or count goods that are set
 * aside.
 */
const planFor = (scope: InventoryScope) =>
  compileInventoryQtyPlan({
    scope,
    assignedWarehouseIds: ['wh', 'floor-1', 'depot', 'wh', '', 'warehouse'],
    floorLocationId: 'floor-1',
    isolationLocationId: 'depot',
    fieldStockLocationIds: ['van'],
  });

beforeEach(async () => {
  await writeStockAuthority(db, storeId, 'balances_v1');
  await setCatalogListingMode(db, storeId);
  await insertRow('stores', { id: storeId, name: 'Adum', merchant_id: 'm', catalog_id: 'goods' });
  await insertRow('inventory_locations', { id: 'floor-1', store_id: storeId, code: 'floor' });
  for (const id of ['a', 'b', 'c']) {
    // Made at another outlet and listed here through `store_products`, so a query that went by the
    // product's own `store_id` would find none of them.
    await insertRow('products', {
      id,
      name: 'Rice',
      store_id: 'tafo',
      catalog_id: 'goods',
      price_cents: 100,
      is_active: 1,
    });
    await insertRow('store_products', { product_id: id, store_id: storeId, is_active: 1 });
  }
  // Each location fills a decimal place of its own, so a total tells which ones went in: 3210 is
  // floor, warehouse and van, once each, without the depot's 40,000.
  const held = { 'floor-1': 10, wh: 200, van: 3000, depot: 40_000 };
  await upsertRows('inventory_balances', [
    ...Object.entries(held).map(([location_id, quantity_base]) => ({
      product_id: 'a',
      store_id: location_id === 'wh' ? 'tafo' : storeId,
      location_id,
      quantity_base,
    })),
    { product_id: 'b', store_id: storeId, location_id: 'floor-1', quantity_base: -2 },
    { product_id: 'c', store_id: storeId, location_id: 'floor-1', quantity_base: 0 },
  ]);
});

test.each<[InventoryScope, number]>([
  [{ kind: 'floor' }, 10],
  [{ kind: 'warehouse', locationId: 'wh' }, 200],
  [{ kind: 'field_stock' }, 3000],
  [{ kind: 'all' }, 3210],
])('%j holds %d', async (scope, quantity) => {
  expect((await queryInventoryGridRowById(planFor(scope), { storeId, productId: 'a' }))?.displayedQtyBase).toBe(
    quantity,
  );
});

test('a price is what the till charges at the outlet', async () => {
  await updateRow('products', 'a', { base_uom_id: 'bag' });
  const price = { product_id: 'a', uom_id: 'bag', sell_price_cents: 120 };
  await insertRow('store_product_sell_options', { ...price, store_id: storeId });
  await insertRow('store_product_sell_options', { ...price, store_id: 'tafo', sell_price_cents: 90 });
  const plan = planFor({ kind: 'floor' });
  expect((await queryInventoryGridPage(plan, { storeId })).items.map((row) => row.priceCents)).toEqual([120, 100, 100]);
  // Product a counts at this outlet's 120 and not at the other's 90; b still has the list price of
  // 100 and takes 200 off. That leaves 1000.
  expect((await queryInventoryGridStats(plan, { storeId })).totalValueCents).toBe(10 * 120 - 2 * 100);
});

test.each(['floor-1', 'depot'])('%s is no warehouse', (locationId) => {
  expect(() => planFor({ kind: 'warehouse', locationId })).toThrow('must not bind');
});

test('namesakes page by id, and a product with two unsent changes is listed once', async () => {
  // Two queue rows for one product would double it in the list if the query joined the queue
  // instead of asking whether the id is in it.
  for (const id of ['1', '2'])
    await insertRow('sync_queue', { id, entity_type: 'products', entity_id: 'a', operation: 'update' });
  const [plan, query] = [planFor({ kind: 'all' }), { storeId, search: 'ric', limit: 2 }];
  const first = await queryInventoryGridPage(plan, query);
  expect(first).toMatchObject({
    items: [
      { id: 'a', hasPendingSync: true },
      { id: 'b', hasPendingSync: false },
    ],
    totalMatching: 3,
  });
  // All three are called Rice, so the name alone could not tell where the first page ended; the id
  // in the cursor does. The total stays 3, as it counts the whole list and not what is left of it.
  expect(await queryInventoryGridPage(plan, { ...query, cursor: first.nextCursor })).toMatchObject({
    items: [{ id: 'c' }],
    nextCursor: null,
    totalMatching: 3,
  });
});

test('stock below 0 is neither low nor out, but lowers the value', async () => {
  const plan = planFor({ kind: 'floor' });
  // The floor holds 10, -2 and 0. The 10 is within the default threshold and so is low, the 0 is
  // out, and the -2 is in none of the three counts, which therefore add up to 2 of 3 products. The
  // value is 10 * 100 - 2 * 100 = 800.
  expect(await queryInventoryGridStats(plan, { storeId })).toEqual({
    totalProducts: 3,
    inStock: 0,
    lowStock: 1,
    outOfStock: 1,
    totalValueCents: 800,
  });
  expect((await queryInventoryGridPage(plan, { storeId, stockFilter: 'out_of_stock' })).items).toMatchObject([
    { id: 'c' },
  ]);
  expect(await countStockAlerts(storeId)).toEqual({ lowStockCount: 1, outOfStockCount: 1 });
});

test('an outlet has not run out of what it never had', async () => {
  const product = { name: 'Gari', catalog_id: 'goods', is_active: 1 };
  for (const madeAt of ['tafo', storeId]) {
    await insertRow('products', { id: `of-${madeAt}`, store_id: madeAt, ...product });
    await insertRow('store_products', { product_id: `of-${madeAt}`, store_id: storeId, is_active: 1 });
  }
  // Product c and the Gari made at this outlet. The Gari made elsewhere has no stock either, but
  // was never here and is left out.
  expect((await countStockAlerts(storeId)).outOfStockCount).toBe(2);
  const { items } = await queryInventoryGridPage(planFor({ kind: 'floor' }), { storeId, search: 'Gari' });
  const standing = { 'of-tafo': 'none_yet', [`of-${storeId}`]: 'out_of_stock' };
  expect(Object.fromEntries(items.map(({ id, stockStatus }) => [id, stockStatus]))).toEqual(standing);
});

test.each([
  ['owner', false, ['z', 'y']],
  ['cashier', false, ['y']],
  ['cashier', true, ['z', 'y']],
  ['', true, []],
])('the user "%s", with a warehouse right %s, sees %j', async (userId, isGranted, ids) => {
  await insertRow('merchants', { id: 'm', owner_user_id: 'owner' });
  const warehouse = { merchant_id: 'm', location_type: 'warehouse' };
  // The default `z` is expected ahead of `y` although it is inserted later, and `gone` stays out
  // even for the cashier who is assigned to it, because it is deleted.
  for (const row of [{ id: 'y' }, { id: 'z', is_default: 1 }, { id: 'gone', deleted_at: '2026-01-01' }])
    await insertRow('inventory_locations', { ...warehouse, ...row, name: row.id });
  for (const id of ['y', 'gone'])
    await insertRow('location_assignments', { id, location_id: id, user_id: 'cashier', is_active: 1 });
  expect((await resolveWarehouseScope(userId, storeId, isGranted)).accessibleWarehouseIds).toEqual(ids);
});
