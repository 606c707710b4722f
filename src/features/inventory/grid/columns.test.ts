/*
 * Covers two edges of the inventory grid: text and numbers written to CSV, and a column choice
 * read back from storage.
 */
import { expect, test } from 'vitest';
import type { InventoryGridRow } from '#services/catalog/stock/inventory-grid.ts';
import { buildInventoryCsv } from './columns.ts';
import { parseStoredColumnKeys } from './use-column-prefs.ts';

test('a name shifts no column and runs as no formula, and stock below 0 stays a number', () => {
  const row = {
    name: '=Oil, 5" tin',
    sku: null,
    stockStatus: 'out_of_stock',
    displayedQtyBase: -2.5,
    priceCents: 1999,
    stockValueCents: -50,
    shelfLabelName: null,
  };
  // The leading quote mark disarms the formula, the doubled one escapes the inch sign, and -50
  // cents becomes -0.50.
  expect(buildInventoryCsv([row as InventoryGridRow], true).split('\n')).toEqual([
    'Product,SKU,Status,Quantity,Unit Price,Stock Value,Shelf',
    `"'=Oil, 5"" tin",,Out of stock,-2.5,19.99,-0.50,`,
  ]);
});

test.each([
  ['["sku","sku",3,"name","colour"]', ['sku', 'name']],
  ['["colour"]', null],
  ['{}', null],
  ['sku', null],
])('the stored choice %s restores %j', (stored, keys) => expect(parseStoredColumnKeys(stored)).toEqual(keys));
