/*
 * Runs hand-made rows through the inventory file's writer, once to match the raw text and once to
 * read it back with the bulk import, which holds writer and reader to one layout.
 */
import { expect, test } from 'vitest';
import { parseBulkProductsCsv } from '../offered.ts';
import { buildInventoryCsv } from './inventory-csv.ts';

type FileRow = Parameters<typeof buildInventoryCsv>[0][number];
/**
 * The cast lets a test name just the fields it looks at; the cells of the rest stay empty. `true`
 * keeps the cost columns in.
 */
const fileOf = (row: object) => buildInventoryCsv([row as FileRow], true);

test('a name shifts no column and runs as no formula, and stock below 0 stays a number', () => {
  const row = {
    name: '=Oil, 5" tin',
    sku: null,
    stockStatus: 'out_of_stock',
    displayedQtyBase: -2.5,
    priceCents: 1999,
    stockValueCents: -50,
    shelfLabelName: null,
    costCents: null,
  };
  const [headings, values] = fileOf(row).split('\n');
  expect(headings).toMatch(/^Product,SKU,Status,Quantity,Unit Price,Stock Value,Shelf,Barcode,Cost,Threshold,Unit\b/);
  // The name gains an apostrophe and doubled quotes, but -2.5 gets no apostrophe although it
  // starts with a minus. -50 cents become -0.50.
  expect(values).toMatch(/^"'=Oil, 5"" tin",,Out of stock,-2\.5,19\.99,-0\.50,,,,,/);
});

test('the list of one outlet can be imported at another', () => {
  const stock = { displayedQtyBase: 12, stockStatus: 'in_stock', stockValueCents: 18_000, lowStockThreshold: 4 };
  const product = { name: 'Rice,\n5 kg', sku: 'RICE-5', barcode: '0012345678905', unitName: 'Bag' };
  const { rows, errors } = parseBulkProductsCsv(
    fileOf({ ...stock, ...product, priceCents: 9500, costCents: 1500, shelfLabelName: 'Rice and grains' }),
  );
  const { unitName: uom, ...codes } = product;
  const amounts = { price: '95.00', cost: '15.00', stockQty: '12', lowStockThreshold: '4' };
  expect(errors).toEqual([]);
  expect(rows).toMatchObject([{ ...codes, name: 'Rice, 5 kg', ...amounts, uom, shelfLabelName: 'Rice and grains' }]);
});
