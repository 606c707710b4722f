/*
 * Checks how stock and its history are listed, filtered, named and exported, on plain objects and
 * without a database. One floor, one warehouse and one product with a box of 12 serve the cases,
 * and a helper fills in the fields of a document that a case does not care about. Balances go
 * through the stock list into the exported file, and documents through the date range into
 * movement rows.
 */
import { expect, test } from 'vitest';
import { mapAdjustmentToDocType } from './documents.ts';
import { lowStockRowsForPlace } from './low-stock.ts';
import type { BayloftDocument, BayloftPlace, BayloftProduct } from './model.ts';
import { describeMovementDocument } from './movement-words.ts';
import { filterDocuments, flattenMovementRows, resolveMovementDateRange } from './movements.ts';
import {
  placeSelectionLabel,
  reconcileStockPlaceSelection,
  toggleAllPlaceSelection,
  togglePlaceSelection,
} from './place-selection.ts';
import { buildStockListRows, buildStocksCsv, packBreakdown, stocksCsvFileName } from './stock-list.ts';
import { distinctPlaceId, firstTransferError, transferSavedMessage } from './transfer-lines.ts';

const place = (id: string, name: string, locationType: BayloftPlace['locationType']): BayloftPlace => ({
  id,
  name,
  locationType,
  code: id,
  isSellable: locationType === 'floor',
});
const [floor, depot] = [place('f', 'Floor', 'floor'), place('w', 'Main Store #2', 'warehouse')];
const places = [floor, depot];
/**
 * The name begins with an equals sign, which a spreadsheet would run as a formula, so the export
 * has to put an apostrophe before it.
 */
const soap: BayloftProduct = {
  id: 'soap',
  name: '=Soap',
  sku: 'S1',
  barcode: '',
  unitCostGhs: 2,
  unitPriceGhs: 3,
  reorderFloor: 10,
  uoms: [
    { id: 'pc', label: 'Piece', factor: 1, isFractional: true },
    { id: 'box', label: 'Box', factor: 12 },
  ],
};
const paper = (fields: Partial<BayloftDocument>): BayloftDocument => ({
  id: 'd',
  type: 'sale',
  at: '2024-05-05T10:00:00Z',
  actor: 'Ama',
  lines: [],
  ...fields,
});

test('half boxes at two places make no box, and the file holds no formula', () => {
  // Each place holds 6 pieces, which nobody can pick up as a box. The breakdown therefore says 0
  // boxes and 12 pieces, though the file words the sum of 12 as 1 Box.
  const rows = buildStockListRows([soap], { soap: { f: 6, w: 6 } }, places, 'hide-zeros');
  expect(rows.map((row) => packBreakdown(row).total)).toMatchObject([{ counts: [0, 12], qty: 12 }]);
  expect(buildStocksCsv(rows, places).split('\n')[1]).toBe(
    `"'=Soap","S1","","Floor + Main Store #2","In stock","1 Box","12","pieces"`,
  );
  // What lies only in a place that is not shown is left out together with its product.
  expect(buildStockListRows([soap], { soap: { w: 6 } }, [floor], 'hide-zeros')).toEqual([]);
});

test('who chose all places sees the next one too, who chose some sees those', () => {
  const van = place('v', 'Van', 'agent_bag');
  const shownWith = (selected: string[]) => {
    // The van is new to the selection here. A choice of the floor alone stays as it is, while a
    // choice of all the places known before takes the van in.
    const { ids } = reconcileStockPlaceSelection(['f', 'w', 'v'], selected, true);
    return placeSelectionLabel([...places, van], ids);
  };
  const some = toggleAllPlaceSelection(places, []);
  expect(shownWith(some)).toBe('Floor');
  for (const all of [toggleAllPlaceSelection(places, some), togglePlaceSelection(places, some, 'w')])
    expect(shownWith(all)).toBe('All warehouses');
});

test.each([
  [[depot], 'main-store-2'],
  [[place('x', '#', 'warehouse')], 'place'],
  [places, '2-places'],
  [[], 'no-place'],
])('the file is named after its places: %#', (shown, slug) => {
  // One place gives its own name, with other signs turned into hyphens. A name made of nothing but
  // such signs falls back to a fixed word, and several places give their number.
  expect(stocksCsvFileName(shown, 'all', new Date('2024-05-05T23:59:00Z'))).toBe(`stocks_${slug}_all_2024-05-05.csv`);
});

test.each([
  ['f', 0, 1],
  ['f', 10, 1],
  ['f', 11, 0],
  ['w', 0, 0],
  ['w', 9, 1],
  ['gone', 1, 0],
])('at %s a quantity of %i makes %i low-stock rows', (id, qty, count) => {
  // The reorder level of 10 counts as low, 11 does not. An empty floor is listed, but an empty
  // warehouse is not, and an unknown place has no rows.
  expect(lowStockRowsForPlace({ soap: { [id]: qty } }, [soap], places, id)).toHaveLength(count);
});

/**
 * Months count from 1 here and from 0 in Date. The result is local midnight, so the expected
 * ranges hold in whatever time zone the tests run.
 */
const dayStart = (month: number, day: number) => new Date(2024, month - 1, day).getTime();

test.each([
  ['thisWeek', {}, dayStart(4, 29), dayStart(5, 6) - 1],
  ['thisMonth', {}, dayStart(5, 1), dayStart(6, 1) - 1],
  ['lastMonth', {}, dayStart(4, 1), dayStart(5, 1) - 1],
  ['custom', { from: '2024-05-10', to: '2024-05-01' }, dayStart(5, 1), dayStart(5, 11) - 1],
  ['custom', { from: '2024-05-10', to: '' }, dayStart(5, 10), null],
] as const)('on a Sunday, the range of %s %o', (preset, custom, startMs, endMs) => {
  // 5 May 2024 is a Sunday and closes the week that began on Monday, 29 April. Custom days given
  // the wrong way round are swapped, the last day is included whole, and an empty end leaves the
  // range open.
  const range = resolveMovementDateRange(preset, new Date(2024, 4, 5, 9), custom);
  expect(range).toEqual({ startMs, endMs });
  // The start belongs to the range: the paper one millisecond earlier is dropped, the one on it
  // stays.
  const papers = [startMs - 1, startMs].map((ms) => paper({ at: new Date(ms).toISOString() }));
  expect(filterDocuments(papers, { ...range, type: 'all' })).toEqual(papers.slice(1));
});

test('a transfer line without a place of its own is two rows, and unknown products none', () => {
  const lines = [
    { productId: 'soap', qty: 5 },
    { productId: 'gone', qty: 1 },
    { productId: 'soap', qty: -2, placeId: 'w' },
  ];
  // The first line names no place, so it leaves the source and arrives at the destination. The
  // third has its own place and stays one row. Keys use the line's position in the document, so
  // the dropped second line leaves a gap.
  const rows = flattenMovementRows([paper({ type: 'transfer', fromPlaceId: 'w', toPlaceId: 'f', lines })], places, [
    soap,
  ]);
  expect(rows.map(({ key, qty, placeLabel }) => `${key} ${qty} ${placeLabel}`)).toEqual([
    'd-0-0 -5 Main Store #2',
    'd-0-1 5 Floor',
    'd-2-0 -2 Main Store #2',
  ]);
});

const UUID = '0a1b2c3d-1111-4222-8333-444455556666';

test.each([
  [`Sale ${UUID}`, '0A1B2C3D', undefined],
  ['Consignment wb 17/b', 'wb 17/b', undefined],
  ['Two cartons wet, see INV-204', 'INV-204', 'Two cartons wet, see INV-204'],
])('the note "%s" gives its reference', (text, humanRef, note) => {
  // An id is cut to its first eight characters. A note that is nothing but a reference is not
  // repeated as a note, while free words around one are kept.
  expect(describeMovementDocument(paper({ id: UUID, note: text }))).toMatchObject({ humanRef, note });
});

test.each([
  [{ reason: 'Void transaction 7', reference_id: '7' }, 'void'],
  [{ reason: 'to avoid waste' }, 'correction'],
  [{ reason: 'void carton' }, 'correction'],
  [{ reason: 'Initial Stock (bulk add)', adjustment_type: 'restock' }, 'opening'],
  [{ reason: 'Physical count by Ama' }, 'count'],
  [{ reason: null, adjustment_type: 'sale' }, 'sale'],
  [{ reason: null, adjustment_type: 'stolen' }, 'correction'],
] as const)('an older movement without a reference, %o, is a %s', (row, type) => {
  // The reason is read before the kind, or the bulk add would be a delivery as a restock. The word
  // void counts only at the start and with a reference id beside it.
  expect(mapAdjustmentToDocType({ adjustment_type: 'correction', ...row })).toBe(type);
});

test.each([
  [[6, 4], 'f', null],
  [[6, 5], 'f', 'Not enough qty in the source for that line (10 available).'],
  [[0], 'f', 'Add at least one qty.'],
  [[2.5], 'f', 'Transfer whole packs only.'],
  [[1], 'w', 'Source and destination must be different.'],
  [[1], '', 'Pick a source and a destination.'],
])('transfer lines of %j to "%s"', (counts, toId, error) => {
  const lines = counts.map((pc) => ({ key: '', productId: 'soap', qtyByUom: { pc } }));
  // Lines of one product are added up before they are compared with the 10 in stock: 6 and 4 pass,
  // 6 and 5 do not.
  expect(firstTransferError(lines, 'w', toId, [soap], { soap: { w: 10 } })).toBe(error);
});

test('a transfer has two different ends, and counts each product once', () => {
  // If the wanted place equals the other end, another is taken, and an empty string is returned
  // where there is none.
  expect([distinctPlaceId(['a', 'b'], 'a', 'a'), distinctPlaceId(['a'], 'a')]).toEqual(['b', '']);
  expect(transferSavedMessage({ productNames: ['Rice', ' Rice ', 'Oil'] })).toBe(
    'Transferred 2 products from source to destination.',
  );
});
