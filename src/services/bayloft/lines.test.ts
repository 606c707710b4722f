/*
 * Checks the arithmetic of the stock sheets without a database: quantities typed per pack are
 * turned into base units, compared with a balance, priced and put into words. Two products carry
 * the cases, soap in whole units and boxes of 12, and rice in fractional kilograms. Lines are
 * built empty, filled by product or by typing, and then passed to the checks of a count, a
 * delivery or a transfer, where null means that nothing holds them back.
 */
import { expect, test } from 'vitest';
import {
  applyCountProduct,
  countedMapFromLines,
  countLineVariance,
  emptyCountLine,
  firstCountError,
  movedSinceText,
  typeCount,
} from './count-lines.ts';
import type { BayloftProduct } from './model.ts';
import { countVarianceBadgeLabel } from './offered.ts';
import { type QtyByUom, uomQtyToBase } from './pack-quantities.ts';
import {
  emptyReceiveLine,
  firstReceiveError,
  flattenReceiveLines,
  priceReceiveLine,
  receiveGrandTotalGhs,
  receiveLineTotalGhs,
  receiveLineUnitCostGhs,
  receiveQtyError,
  reconcileReceiveQtyByUom,
} from './receive-lines.ts';
import { buildReceiveReceiptFromLines } from './receive-receipt.ts';
import { buildReceiveStockPlain } from './receive-slip.ts';
import {
  firstTransferError,
  linesOfPlace,
  offeredUom,
  previewTransferBalances,
  transferCompactDelta,
} from './transfer-lines.ts';
import { signedStockHeadline } from './unit-words.ts';

/**
 * A piece costs 5 inside a box and 6 when bought loose, so a total shows which pack's price was
 * used.
 */
const box = { id: 'box', label: 'Box 12', factor: 12, buyCostGhs: 60 };
const unit = { id: 'one', label: 'Unit', factor: 1, buyCostGhs: 6 };
const common = { sku: '', barcode: '', unitCostGhs: 6, unitPriceGhs: 8, reorderFloor: 10 };
/**
 * The name holds a printer escape character, which the slip test expects to be gone from the
 * paper.
 */
const soap: BayloftProduct = { ...common, id: 'soap', name: 'Soap\x1b@', uoms: [unit, box] };
/**
 * Rice has no buying cost on its pack, which is how a line without a price comes about below.
 */
const rice: BayloftProduct = {
  ...common,
  id: 'rice',
  name: 'Rice',
  uoms: [{ id: 'kg', label: 'kg', factor: 1, isFractional: true }],
};
const products = [soap, rice];
const line = (productId: string, qtyByUom: QtyByUom) => ({ ...emptyReceiveLine(productId), productId, qtyByUom });

// A plus sign marks a remainder: 27 is two boxes and 3 over, 12 is exactly one. Half a unit of
// soap reads as 0, while rice keeps its fraction.
test.each<[BayloftProduct, number, string]>([
  [soap, 27, '2+ Boxes'],
  [soap, 12, '1 Box'],
  [soap, -13, '-1+ Boxes'],
  [soap, 0.5, '0'],
  [rice, 25.5, '25.5 kg'],
  [rice, -0.4, '-0.4 kg'],
])('stock reads in its packs (%#)', (product, quantity, text) =>
  expect(signedStockHeadline(product, quantity)).toBe(text),
);

test.each([
  [soap, 30, undefined, 'Variance: Perfect Match · ₵0.00'],
  [soap, 30, { box: 2, one: 3 }, 'Variance: 3 Units short · ₵-18.00 loss'],
  [soap, -2, undefined, 'Variance: +2 Units · +₵12.00 found'],
  [soap, 30, { box: Number.NaN, one: 3 }, '—'],
  [rice, 2.5, { kg: 2.7 }, 'Variance: +0.2 kg · +₵1.20 found'],
])('a count starts at the balance and names what differs (%#)', (product, system, typed, label) => {
  // The fields start at the record, so a case without typed figures is a perfect match. A record
  // of -2 starts at 0 instead, hence 2 found. For 30 on record, 2 boxes and 3 units are 27, and 3
  // short at 6 each is 18 lost.
  const filled = applyCountProduct(emptyCountLine('a'), product, system);
  const variance = countLineVariance(product, { ...filled, qtyByUom: typed ?? filled.qtyByUom }, system);
  expect(countVarianceBadgeLabel(variance)).toBe(label);
});

test.each([
  [false, { change: 24, isSold: 0 }, '24 Units came in since you added this line: 54 Units. Please look again.'],
  [false, { change: -2, isSold: 1 }, '2 Units sold since you added this line: 28 Units'],
  [true, { change: 24, isSold: 0 }, '24 Units came in since you counted: 54 Units'],
])('a line says what has moved while it is open (typed: %s, %o)', (isTyped, moved, text) => {
  const filled = applyCountProduct(emptyCountLine('a'), soap, 30);
  // An untouched line is filled again with the new balance and asks for another look; a typed one
  // keeps its figures. Either way shownAt stays that of the first filling.
  const line = isTyped ? typeCount(filled, filled.qtyByUom) : applyCountProduct(filled, soap, 30 + moved.change);
  expect(movedSinceText(soap, line, { ...moved, productId: 'soap', recountedAt: null })).toBe(text);
  expect(line.shownAt).toBe(filled.shownAt);
});

// An empty shelf offers the largest pack. 7 fills no box and shows units alone, while 30 needs
// both fields for 2 boxes and 6 units.
test.each([
  [soap, 0, ['box']],
  [soap, 7, ['one']],
  [soap, 30, ['box', 'one']],
  [rice, 120.5, ['kg']],
])('the fields of a count hold what is on record (%#)', (product, system, uomIds) =>
  expect(applyCountProduct(emptyCountLine('a'), product, system)).toMatchObject({ uomIds }),
);

test('once a pack is counted, the smaller ones are what is counted of them, not what the record has', () => {
  const filled = applyCountProduct(emptyCountLine('a'), soap, 30);
  // Typing the boxes clears the 6 units that came from the record. The count is then 24, and
  // against 43 that leaves 19, which is 1 box and 7 units.
  const boxes = typeCount(filled, { ...filled.qtyByUom, box: 2 }, 'box');
  expect(boxes).toMatchObject({ qtyByUom: { box: 2, one: 0 }, uomIds: ['box', 'one'] });
  expect(countLineVariance(soap, boxes, 43).absHeadline).toBe('1 Box + 7 Units');
  expect(typeCount(boxes, { ...boxes.qtyByUom, one: 5 }, 'one').qtyByUom).toEqual({ box: 2, one: 5 });
  // Typing the smallest pack leaves the boxes from the record standing: 24 and 3 are 27, so 3
  // short of 30.
  const loose = typeCount(filled, { ...filled.qtyByUom, one: 3 }, 'one');
  expect(countLineVariance(soap, loose, 30)).toMatchObject({ varianceQty: -3 });
});

test.each([
  [1.5, 18, null],
  [1.3, 12, /whole units only/],
])('%s boxes of a dozen are %s pieces', (box, pieces, refusal) => {
  const counted = [line('soap', { box })];
  // 1.3 boxes would be 15.6 pieces. The map still gives 12 for them, so its figures may be used
  // only after firstCountError has returned null.
  expect(countedMapFromLines(counted, products)).toEqual({ soap: pieces });
  expect(firstCountError(counted, products)).toEqual(refusal && expect.stringMatching(refusal));
});

test.each([
  [soap, 40, 'box', { one: 4 }, '40 Units → 36 Units'],
  [soap, 40, 'box', { box: 1 }, '3 Boxes + 4 Units → 2 Boxes + 4 Units'],
  [soap, 7, 'one', { one: 9 }, '7 Units → -2 Units'],
  [rice, 91.25, 'kg', { kg: 1 }, '91.25 kg → 90.25 kg'],
])(
  'a transfer is offered in what is there, and shown in what is typed (%#)',
  (product, onHand, unitId, typed, source) => {
    // The offer follows the balance, the wording follows what was typed: 40 is offered in boxes,
    // but reads in units once units are entered. The preview may go below zero, as 7 less 9 shows.
    const moving = uomQtyToBase(product, typed);
    const preview = previewTransferBalances({ fromCurrent: onHand, toCurrent: 0, moving });
    expect(offeredUom(product, onHand).id).toBe(unitId);
    expect(transferCompactDelta(product, preview, typed).source).toBe(source);
  },
);

// The last case passes NaN through JSON, which turns it into null, and the line must still be
// refused and not read as an empty field.
test.each([
  [[line('', {})], /at least one product/],
  [[line('soap', {}), { ...line('soap', {}), key: 'b' }], /appear once/],
  [[line('soap', { one: 2.5 })], /whole units only/],
  [[line('soap', { one: 6031000000137 })], /too large/],
  // A colleague has removed the carton since.
  [[line('soap', { carton: 3 })], /no longer there/],
  // What was typed was no number, and the sheet was loaded again since.
  [[line('soap', JSON.parse(JSON.stringify({ one: Number.NaN })))], /Enter a number/],
])('a count is held back (%#)', (lines, reason) => expect(firstCountError(lines, products)).toMatch(reason));

// The order of the checks shows here: a missing quantity is reported before a missing supplier. A
// line without a product is refused if it has a quantity and ignored if it has none. Half a
// kilogram of rice has no smaller pack to go to.
test.each([
  [[line('soap', {})], '', 'Add at least one qty.'],
  [[line('soap', { box: 1 })], '', 'Supplier is required.'],
  [[{ ...line('soap', { box: 1 }), placeId: 'gone' }], 'tema', 'Pick Floor or a warehouse.'],
  [[line('soap', { box: 1 }), line('', { box: 1 })], 'tema', 'Pick a product.'],
  [[line('rice', { kg: 2.5 })], 'tema', 'Receive whole packs only.'],
  [[line('soap', { box: 1 }), line('', {})], 'tema', null],
])('a delivery is checked (%#)', (lines, supplier, reason) =>
  expect(firstReceiveError(lines, products, undefined, supplier)).toBe(reason),
);

test('half a carton is received as its pieces', () => {
  expect(firstReceiveError([line('soap', { box: 2.5 })], products, undefined, 'tema')).toBeNull();
  // Half a box is 6 pieces, and with the loose one that makes 7 beside 2 whole boxes. 2.3 boxes
  // would be 27.6 pieces and are refused.
  expect(flattenReceiveLines([line('soap', { box: 2.5, one: 1 })], products)).toMatchObject([
    { uomId: 'one', qty: 7 },
    { uomId: 'box', qty: 2 },
  ]);
  expect(receiveQtyError(soap, { box: 2.3 })).toBe('Receive whole packs only.');
});

test('what a supplier asks for a pack is the cost of its pieces too, also where none was known', () => {
  const lines = [
    { ...line('soap', { box: 2, one: 3 }), paidGhs: 66 },
    { ...line('rice', { kg: 4 }), paidGhs: 9.5 },
  ];
  // 66 for a box of 12 makes 5.5 for a piece. The soap comes to 132 and 16.5, the rice to 38,
  // together 186.5.
  expect(flattenReceiveLines(lines, products).map(({ unitCostGhs }) => unitCostGhs)).toEqual([5.5, 66, 9.5]);
  expect(receiveGrandTotalGhs(lines, products)).toBe(186.5);
  const loose = priceReceiveLine(soap, line('soap', { one: 10 }), 5.25);
  expect([receiveLineUnitCostGhs(soap, loose), receiveLineTotalGhs(soap, loose)]).toEqual([5.25, 52.5]);
});

// 5 of an unknown pack become 5 boxes. Beside a real entry they are dropped, since adding them
// could count the same goods twice.
test('counts under a lost unit move to the largest pack only when nothing else was entered', () => {
  expect(reconcileReceiveQtyByUom(soap, { bale: 5 })).toEqual({ box: 5, one: 0 });
  expect(reconcileReceiveQtyByUom(soap, { bale: 5, one: 1 })).toEqual({ box: 0, one: 1 });
});

test('the slip sums the lines that have a cost, cut to the paper and without commands', () => {
  const lines = [line('soap', { box: 2, one: 3 }), line('rice', { kg: 4 })];
  // Rice alone has no cost, and its total is null and not 0. With soap the sum is 2 times 60 and 3
  // times 6, so 138, and the rice shows a dash.
  expect(receiveGrandTotalGhs(lines.slice(1), products)).toBeNull();
  const saved = { id: 'c1', invoiceRef: 'W-7', actor: 'Abena', receivedAt: '2026-12-21T10:00:00', lines, products };
  const slip = buildReceiveStockPlain({ receipt: buildReceiveReceiptFromLines(saved), storeName: 'x'.repeat(40) });
  expect(slip.split('\n').filter((text) => !text.startsWith('--'))).toEqual([
    `${'x'.repeat(31)}…`,
    'GOODS RECEIVED',
    'Invoice: W-7',
    '21/12/2026, 10:00:00',
    'Received by: Abena',
    'Supplier: Supplier',
    'Into: Floor',
    'Soap@',
    '2 Box 12 · 3 Unit · 27 units',
    '₵138.00',
    'Rice',
    '4 kg · 4 kg',
    '—',
    'Grand total ₵138.00',
  ]);
});

test('what goes back from a van is all that lies there, in whole packs', () => {
  const balances = { soap: { van: 27, floor: 5 }, rice: { van: 2.5 }, gone: { van: 3 } };
  // 27 makes 2 boxes and 3 units, and 2.5 kg is proposed as 2 because a transfer takes whole
  // packs. What is no longer a product, and a balance below zero, give no line.
  const proposed = linesOfPlace(products, balances, 'van');
  expect(proposed).toMatchObject([{ qtyByUom: { box: 2, one: 3 } }, { qtyByUom: { kg: 2 } }]);
  expect(firstTransferError(proposed, 'van', 'floor', products, balances)).toBeNull();
  expect(linesOfPlace(products, { soap: { van: -2 } }, 'van')).toEqual([]);
});
