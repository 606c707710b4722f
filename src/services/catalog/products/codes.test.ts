/*
 * Checks the shape of generated codes, how save errors are sorted into kinds, and how similar
 * names are ranked. Random parts are matched by pattern, while the date and the uuid are passed
 * in.
 */
import { expect, test } from 'vitest';
import { allocateUniqueBarcode, allocateUniqueSku, generateBarcode, generateSKU } from './codes.ts';
import { classifyProductSaveError } from './save-errors.ts';
import { rankSimilarProductNames } from './similar-products.ts';

// "Titus sardines" starts as TIT-SA and is cut back until TI is left. "Cooking Oil (1L)" loses its
// second word because the full code would have 13 characters.
test.each([
  ['Rice (1kg)', /^RICE-1KG-\w{3}$/],
  ['Cooking Oil (1L)', /^COO-1L-\w{3}$/],
  ['Bread (Medium)', /^BRE-ME-\w{3}$/],
  ['?!', /^PRD-\w{3}$/],
  ['Shito 250 g', /^SHI-250G-\w{3}$/],
  ['Titus sardines', /^TI-\w{3}$/],
  ['Fun Cake', /^FUN-CA-\w{3}$/],
  [' ', /^P-[0-9A-Z]+$/],
])('the SKU of "%s"', (name, shape) => expect(generateSKU(name)).toMatch(shape));

test('a barcode has a letter and the date, and the allocators always find a code', async () => {
  const now = new Date(2026, 2, 9);
  expect(generateBarcode({ now, uuid: '12345678-12ab-4678-1234-567812345678' })).toBe('12AB4678090326');
  // A uuid of ones has no block with a letter, so a fresh one must take its place.
  expect(generateBarcode({ now, uuid: '1'.repeat(32) })).toMatch(/^(?!1{8})[0-9A-F]{8}090326$/);
  // With each candidate taken, the allocators must lengthen the code and not loop or fail.
  expect(await allocateUniqueBarcode({ now, isTaken: () => true })).toMatch(/090326X$/);
  expect(await allocateUniqueSku({ name: 'Gari', isTaken: () => true })).toMatch(/^GARI-\w{3}-\w{4}$/);
});

// "skull" contains "sku" but must not count as a conflict, and an error without a message gets the
// fallback text.
test.each([
  [new Error('violates idx_products_merchant_barcode_unique'), 'barcode', 'This barcode is already used on another'],
  [{ payload: { code: 'sku_exists', existing_name: ' Gari ' } }, 'sku', 'This SKU is already on Gari.\n\nThese codes'],
  ['UNIQUE constraint failed: products.sku', 'sku', 'This SKU is already used on another product.'],
  [new Error('duplicate key in skull'), null, 'duplicate key in skull'],
  [null, null, 'Could not save.'],
])('%o is a conflict of kind %s', (error, kind, opening) => {
  const info = classifyProductSaveError(error, 'Could not save.');
  expect([info.kind, info.message.slice(0, opening.length)]).toEqual([kind, opening]);
});

test('the nearest name comes first', () => {
  // Expected are the exact name in any case, then the name that begins with the word, then the one
  // that contains it. Gari drops out.
  const rows = ['Brown rice', 'Rice flour', 'Gari', 'RICE'].map((name) => ({ name }));
  expect(rankSimilarProductNames(' rice', rows).map(({ name }) => name)).toEqual(['RICE', 'Rice flour', 'Brown rice']);
});
