/*
 * Checks on a test database how cloud replies are mirrored into the listing and sell option
 * tables. Within each test the calls build on the rows left by earlier ones, so their order
 * matters.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import {
  applyOutletMarketplaceAvailabilityLocally,
  syncStoreProductSellOptionsLocally,
  syncStoreProductsLocally,
} from './listing-mirror.ts';

const db = useTestDatabase();
const rice = { store_id: 'osu', product_id: 'rice', is_active: true };

test('a listing takes the price that the reply carries, and keeps it when the reply has none', async () => {
  // The query needs no WHERE, as the table holds at most this one listing.
  const after = async (change: object) => {
    await syncStoreProductsLocally([{ ...rice, ...change }]);
    return db.first('SELECT price_cents AS price, marketplace_enabled AS online FROM store_products');
  };
  expect(await after({ price_cents: 500, marketplace_enabled: true })).toEqual({ price: 500, online: 1 });
  expect(await after({ price_cents: 650, marketplace_enabled: false })).toEqual({ price: 650, online: 0 });
  // The price is left out and stays 650, whereas the null marketplace flag is given and overwrites
  // the 0.
  expect(await after({ marketplace_enabled: null })).toEqual({ price: 650, online: null });
  // Switching a listing off deletes its row, so the listing written next has no old price to keep.
  expect(await after({ is_active: false })).toBeNull();
  expect(await after({})).toEqual({ price: null, online: null });
});

test("switching off one unit and one outlet's marketplace touches nothing else", async () => {
  // A price of 0 must be stored as 0, apart from the null of a unit without a price.
  await syncStoreProductSellOptionsLocally([
    { ...rice, uom_id: 'bag', sell_price_cents: 0 },
    { ...rice, uom_id: 'cup' },
    { ...rice, uom_id: 'cup', store_id: 'tema' },
  ]);
  // The cup at the other outlet shares product and unit, so this shows that the outlet is part of
  // the key.
  await syncStoreProductSellOptionsLocally([{ ...rice, uom_id: 'cup', is_active: false }]);
  await applyOutletMarketplaceAvailabilityLocally('osu', true);
  const sql =
    'SELECT store_id, uom_id, is_active, marketplace_enabled, sell_price_cents FROM store_product_sell_options ORDER BY 1, 2';
  expect((await db.all<object>(sql)).map(Object.values)).toEqual([
    ['osu', 'bag', 1, 1, 0],
    ['osu', 'cup', 0, 1, null],
    ['tema', 'cup', 1, null, null],
  ]);
});
