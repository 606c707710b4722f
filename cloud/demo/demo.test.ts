/*
 * Checks the demo data through what a signed-in till downloads: first that its history adds up to
 * the stock and balances expected, then that a much larger business arrives complete.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { DEMO_GOODS } from './goods.ts';

const cloud = useTestCloud();

/**
 * Turns rows into an object from one column to another, so comparisons do not depend on row order.
 * Of rows with the same key the last wins.
 */
const column = (rows: any[], key: string, value: string) =>
  Object.fromEntries(rows.map((row) => [row[key], row[value]]));

test("the past leads to today's stock and balances", async () => {
  const snapshot = await (await cloud.signIn()).snapshot();
  expect(column(snapshot.products, 'sku', 'stock_quantity')).toEqual(column(DEMO_GOODS, 'sku', 'stock'));
  // Stock must not dip below zero at any step of the past, even if it ends right.
  expect(snapshot.inventory_adjustments.filter(({ quantity_after }: any) => quantity_after < 0)).toEqual([]);
  expect(column(snapshot.customers, 'name', 'credit_balance_cents')).toMatchObject({
    'Mama Adwoa Provisions': 26000,
    "Efua's Chop Bar": 38500,
    'Bantama Mini Mart': 31600,
    'Asuoyeboah School Canteen': 228000,
    'Boadi Guest House': 45600,
    'Kofi Asante': -2200,
  });
});

test('a grown business downloads whole and agrees with its counts', async () => {
  cloud.grow({ products: 200, sales: 300 });
  const till = await cloud.signIn();
  const snapshot = await till.snapshot();
  // The totals include the demo's own goods and sales besides the 200 and 300 grown.
  expect(snapshot.counts).toMatchObject({ products: 261, transactions: 312 });
  // As many different names as products: a repeated name would make the set smaller.
  expect(new Set(snapshot.products.map(({ name }: any) => name)).size).toBe(261);
  expect(snapshot.sales.every(({ items }: any) => items.length > 0)).toBe(true);
  // Otherwise reports list one unit twice, "2 bag · 1 Bag", once a till has sold it too.
  const shortUnits = column(snapshot.global_units, 'id', 'abbreviation');
  const lines = snapshot.sales.flatMap(({ items }: any) => items);
  expect(lines.filter((line: any) => line.selected_uom_abbreviation !== shortUnits[line.selected_uom_id])).toEqual([]);
  expect((await till.pull(snapshot.oplog_watermark)).server_counts).toMatchObject({
    products: 261,
    inventory_balances_floor_count: 261,
  });
});
