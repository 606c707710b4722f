/*
 * Checks how a product list becomes editable rows, from single cells up to whole files. Small cell
 * readers come first, then encodings and headings, then rows with their errors, and last the
 * review of rows against each other and against saved stock. Most cases go through the public
 * parser, so a change to cells, layout or line reading can show up in several of them. The
 * expected rows and messages are exact where order and line numbers matter.
 */
import { expect, test } from 'vitest';
import { barcodeDoubt, typedBarcode } from '#lib/barcode.ts';
import { parseBulkProductsCsv, parseBulkProductsFile } from '../offered.ts';
import { bulkRowHasWarning, createEmptyBulkRow, isBulkRowBlank } from './bulk-row.ts';
import { amountInCell, cleanCell } from './cells.ts';
import { bulkMappingIssues, detectBulkLayout } from './layout.ts';
import {
  getBulkImportTemplate,
  parseBulkProductsWithMapping,
  serializeBulkProductsCsv,
  sniffBulkProductsCsv,
} from './parse.ts';
import { findBulkStockDuplicateRows, readBulkStock, reviewBulkImport } from './review.ts';

/**
 * An empty row with some fields set. It takes one argument only, so it can be handed to map as it
 * is.
 */
const row = (fields: object) => ({ ...createEmptyBulkRow(), ...fields });

// A comma before exactly three digits marks thousands, as in "1,500", but not after a lone zero:
// "0,500" is 0.5. With two or four digits behind it, it is a decimal comma. Brackets mean a
// negative amount, and a cell that is no amount gives null, not 0.
test.each([
  ['GHS 1,200.00', 1200],
  ['12 cedis', 12],
  ['₦1,500.00', 1500],
  ['N 1,500', 1500],
  ['2 000 CFA', 2000],
  ['1,50', 1.5],
  ['1,5000', 1.5],
  ['1,500', 1500],
  ['0,500', 0.5],
  ['3,000,000', 3e6],
  ['1.234,56', 1234.56],
  ["1'000", 1000],
  ['1e3', 1000],
  ['(12.50)', -12.5],
  ['12abc', null],
  ['₵', null],
])('the money cell %s reads as %s', (cell, amount) => expect(amountInCell(cell)).toBe(amount));

// The equals sign goes from "=ABC-1", which is a code, but "=SUM(A1:A3)" keeps it.
test("a spreadsheet's wrappers come off a cell, and a real formula stays", () => {
  const cells = ['="00123"', "'00123", '=ABC-1', '=SUM(A1:A3)'];
  expect(cells.map(cleanCell)).toEqual(['00123', '00123', 'ABC-1', '=SUM(A1:A3)']);
});

/**
 * The é tells the encodings apart: it is two bytes in UTF-8 and one in latin1. The price must also
 * come out with two decimals.
 */
const LIST = 'Name,Price\nCafé,9.5\n';
test.each([
  ['UTF-8 with a mark', Buffer.from(`\uFEFF${LIST}`)],
  ['UTF-16 without one', Buffer.from(LIST, 'utf16le')],
  ['big-endian UTF-16', Buffer.from(`\uFEFF${LIST}`, 'utf16le').swap16()],
  ['single bytes', Buffer.from(LIST, 'latin1')],
  ['a title above semicolons', Buffer.from('Stock list\n\nItem;Unit price (GHS)\nCafé;9,50\nTotal;9,50')],
  ['no header', Buffer.from('sep=|\r\nCafé|₵9.50')],
])('a file of %s is read', (_kind, bytes) => {
  // The list must have exactly one row, so the title, the header, the total and the delimiter line
  // must all have dropped out.
  expect(parseBulkProductsFile(bytes)).toMatchObject({ rows: [{ name: 'Café', price: '9.50' }], errors: [] });
});

// A currency beside a heading is ignored, a total or a quantity sold is not taken for stock, and a
// field's own label wins over another word for it.
test.each([
  ['Item No.,Item Description,Qty in Stock,Selling Price GH₵,Cost per Unit', 'sku name qty price cost'],
  ['Item,Price (₦),Cost NGN', 'name price cost'],
  ['Product Name,Stock On Hand,Min. Qty,Unit Type,Barcode No', 'name qty low uom barcode'],
  ['No,Name,Total,Price,Quantity Sold', 'skip name skip price skip'],
  ['Name,Category,Shelf label', 'name skip shelf'],
])('the headings %s are understood', (headings, fields) => {
  // A lone line of headings is enough for a layout; no product has to follow it.
  expect(detectBulkLayout([headings])?.mapping.join(' ')).toBe(fields);
});

// Bytes of another kind of file throw, while text that holds no list comes back with an error and
// no rows.
test('what is no product list says what to do', () => {
  expect(() => parseBulkProductsFile(Buffer.from('PK\x03\x04...'))).toThrow('(.xlsx) are not supported');
  expect(() => parseBulkProductsFile(Buffer.from('%PDF-1.7'))).toThrow('looks like a PDF');
  expect(parseBulkProductsCsv('<html><table>').errors).toEqual([expect.stringContaining('web page')]);
  expect(parseBulkProductsCsv('just words')).toMatchObject({ rows: [], errors: [expect.any(String)] });
});

// By weight, "47,125" could be 47.125 or 47125, so the cell is kept as typed and refused with both
// readings. A tin is sold whole, so there "1,500" can only be 1500, and 2.5 is refused.
test.each([
  ['47,125', 'kg', '47,125', 'Write 47.125 or 47125'],
  ['47,125 kg', 'kg', '47,125', 'Write 47.125 or 47125'],
  ['47.125', 'kg', '47.125', 47.125],
  ['1,500', 'tin', '1500', 1500],
  ['2.5', 'tin', '2.5', 'It is sold by the tin: enter a whole number'],
])('a stock of %s in %s is %s', (qty, unit, stockQty, read) => {
  const [found = row({})] = parseBulkProductsCsv(`name;price;qty;unit\nGari;12;${qty};${unit}`).rows;
  const { value, refusal } = readBulkStock(found);
  expect([found.stockQty, refusal ?? value]).toEqual([stockQty, read]);
});

test('each bad line is named by its number, and the others are kept', () => {
  const { rows, errors } = parseBulkProductsCsv(
    'name,price,cost,sku,qty\n\n"Soap, blue",5,(5),A,24 pcs\n,4\nOil,(12.50)\n,,3,,7\n"12 inch pan,8,,a\nSalt,,,A',
  );
  // Here the SKU is counted as it is spelled: "A" stands on two rows and "a" on another.
  expect(errors).toEqual(['Line 4: missing name.', 'Line 5: invalid price "(12.50)".', 'SKU A appears on 2 rows.']);
  expect(rows).toMatchObject([{ name: 'Soap, blue', cost: '(5)', stockQty: '24' }, { price: '8.00' }, { price: '' }]);
  // The review ignores the case of a SKU, so all three rows share it. It drops the parser's SKU
  // message in favour of its own finding, passes over the blank row, and treats a price of 1 as a
  // placeholder without holding the row back.
  const review = reviewBulkImport([...rows, row({}), row({ name: 'Gum', price: '1' })], errors);
  expect(review).toMatchObject({
    parseErrors: errors.slice(0, 2),
    duplicateSkus: [{ sku: 'A', rows }],
    rowErrors: [{ message: 'Selling price must be greater than 0.' }],
    placeholderPrices: [{ name: 'Gum' }],
    ready: [{ name: 'Gum' }],
  });
});

test('a cell goes on over its line breaks, and lines are counted as in the file', () => {
  const text =
    'Product,"Unit\r\nPrice",Qty\r\n"Milo\r\n400 g",52,3\r\n"12 inch pan,8,2\r\n"Soap, blue",5,1\r\n,4,1\r\n"a\r\n",x';
  const { rows, errors } = parseBulkProductsCsv(text);
  expect(rows.map(({ name, price }) => `${name}: ${price}`)).toEqual([
    'Milo 400 g: 52.00',
    '"12 inch pan: 8.00',
    'Soap, blue: 5.00',
  ]);
  expect(errors).toEqual(['Line 7: missing name.', 'Line 8: invalid price "x".']);
});

// Spaces and commas between groups of digits go, and so does a trailing ".00". Eleven digits get a
// suggestion only if a zero in front makes the check digit right. Two full codes in one cell are
// not run together, and a shop's own code raises no doubt.
test.each([
  ['5 449 000 000996', '5449000000996', undefined],
  ['5,449,000,000,996.00', '5449000000996', undefined],
  ['12345678905', '12345678905', { likely: '012345678905' }],
  ['12345678906', '12345678906', { message: expect.stringContaining('11 digits') }],
  ['5449000000995', '5449000000995', { message: expect.stringContaining('last digit') }],
  ['5449000000996 5449000000995', '5449000000996 5449000000995', undefined],
  ['SHOP 17', 'SHOP 17', undefined],
  ['1234567890', '1234567890', undefined],
])('the barcode %s is read as %s, with what looks wrong', (cell, barcode, doubt) => {
  const [read] = parseBulkProductsCsv(`name,price,barcode\nSoap,1,"${cell}"`).rows;
  expect(read?.barcode).toBe(barcode);
  if (doubt) expect(barcodeDoubt(barcode)).toMatchObject(doubt);
  else expect(barcodeDoubt(barcode)).toBeNull();
});

// The two barcodes differ only by a leading zero and count as one, so both rows are held back. A
// repeated name, compared without case or outer spaces, is only mentioned: both rows stay ready.
test('rows that share a barcode are held back, and a repeated name is pointed out', () => {
  const [tin, sachet] = [
    row({ name: 'Milo', price: '52', barcode: '725272730706' }),
    row({ name: 'Milo sachet', price: '3', barcode: '0725272730706' }),
  ];
  const [milk, again] = [row({ name: 'Ideal Milk', price: '9' }), row({ name: 'ideal milk ', price: '9' })];
  expect(reviewBulkImport([tin, sachet, milk, again])).toMatchObject({
    duplicateBarcodes: [{ barcode: '725272730706', rows: [tin, sachet] }],
    repeatedNames: [again],
    ready: [milk, again],
  });
});

test('a row of delimiters alone is none', () => {
  expect(sniffBulkProductsCsv('Name;Price\nMilk;4\n;;\n')).toMatchObject({ dataRowCount: 1 });
});

// No heading is known, so the widest line serves as the header. Samples are distinct, which is why
// two rows of Milk give one. The mapping with two SKU columns has two issues: the double and the
// missing name.
test('columns that are not recognised are mapped by hand', () => {
  const text = 'Ref no,Artikel,Preis\nX1,Milk,4\nX2,Milk,5';
  expect(sniffBulkProductsCsv(text)).toMatchObject({
    dataRowCount: 2,
    columns: [{ field: 'skip' }, { header: 'Artikel', samples: ['Milk'] }, { samples: ['4', '5'] }],
  });
  expect(bulkMappingIssues(['sku', 'sku', 'price'])).toHaveLength(2);
  expect(parseBulkProductsWithMapping(text, ['sku', 'name', 'price']).rows[1]).toMatchObject({
    sku: 'X2',
    price: '5.00',
  });
});

// The replacement takes off the first line only. The rows must then be read by position, which
// works because the template has the same column order.
test('the template reads back as it was written, also without its header', () => {
  const template = getBulkImportTemplate();
  for (const text of [template, template.replace(/.*\n/, '')]) {
    expect(serializeBulkProductsCsv(parseBulkProductsCsv(text).rows)).toBe(template);
  }
});

test('blank rows, rows below cost and stock that is on record', () => {
  expect([{ stockQty: '' }, { stockQty: '0.0' }].map(row).map(isBulkRowBlank)).toEqual([true, false]);
  expect([{ cost: '12', price: '10' }, { cost: '12' }].map(row).map(bulkRowHasWarning)).toEqual([true, false]);
  // Only the first row has both a code and an amount that are on record. The second has another
  // amount, and the third has the amount but no code.
  const rows = [{ barcode: '77', stockQty: '5' }, { sku: ' a ', stockQty: '6' }, { stockQty: '9' }].map(row);
  const saved = [
    { sku: 'A', barcode: '77', stock_quantity: '5' },
    { sku: null, barcode: null, stock_quantity: 9 },
  ];
  expect(findBulkStockDuplicateRows(rows, saved).map((found) => found.row)).toEqual([rows[0]]);
});

test.each([
  ['603 4000 ', '6034000'],
  ['AB 12', 'AB 12'],
])('a barcode that is typed as %j is kept as %j', (typed, kept) => expect(typedBarcode(typed)).toBe(kept));
