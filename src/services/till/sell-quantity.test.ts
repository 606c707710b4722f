/*
 * Fixes the arithmetic of sell quantities in tables: the limits a unit sets, what a stock allows,
 * where a step lands and what becomes of typed text. Whole and loose units are set side by side,
 * because the same number is often cut, refused or kept depending on is_fractional.
 */
import { expect, test } from 'vitest';
import {
  getMaxQuantityFromStock,
  getMaxSellQuantity,
  getMinSellQuantity,
  getPosSellOptionUnsupportedReason,
  stepSellQuantity,
} from '#lib/trade/goods/sell-quantity.ts';
import { nextSellQuantityDraft, parseCartQtyInput } from './offered.ts';

const loose = { is_fractional: true };

// Limits of whole units become whole: a minimum of 2.2 rises to 3, and a maximum of 0.6 leaves no
// usable limit. A loose unit's minimum of 1 gives way to 0.25, while 0.5 is kept, and a maximum
// may arrive as text.
test.each([
  [loose, 0.25, null],
  [{ ...loose, min_sell_quantity: 1, max_sell_quantity: '2.5' }, 0.25, 2.5],
  [{ ...loose, min_sell_quantity: 0.5 }, 0.5, null],
  [{ min_sell_quantity: 2.2, max_sell_quantity: 0.6 }, 3, null],
  [null, 1, null],
])('%j sells from %d to %s', (unit, min, max) => {
  expect([getMinSellQuantity(unit), getMaxSellQuantity(unit)]).toEqual([min, max]);
});

// Results are cut, not rounded: 8 / 12 gives 0.6666, since 0.6667 would need more than the 8 in
// stock. In floating point 0.3 / 0.1 falls just short of 3, and plain flooring would lose one.
// Zero stock allows 0, but a negative stock or a zero factor gives null.
test.each([
  [{ conversion_factor: 3 }, 10, 3],
  [{ ...loose, conversion_factor: 3 }, 10, 3.3333],
  [{ ...loose, conversion_factor: 12 }, 8, 0.6666],
  [loose, 0.29, 0.29],
  [{ conversion_factor: 0.1 }, 0.3, 3],
  [{}, 0, 0],
  [{}, -1, null],
  [{ conversion_factor: 0 }, 5, null],
])('%j with a stock of %d allows %s', (unit, stock, cap) => {
  expect(getMaxQuantityFromStock(unit, stock)).toBe(cap);
});

// Null means that no step is possible. From 0.3 a minus lands on 0.25 and not on 0.05; only from
// the minimum itself does it go to 0.
test.each([
  [0.25, -1, loose, null, 0],
  [0.3, -1, loose, null, 0.25],
  [0.25, 1, loose, null, 0.5],
  [0, 1, { min_sell_quantity: 6 }, null, 6],
  [0, -1, {}, null, null],
  [3, 1, {}, 3, null],
])('a step from %d by %d of %j up to %s gives %s', (from, direction, unit, max, next) => {
  expect(stepSellQuantity(from, direction, unit, max)).toBe(next);
});

test('says how much a pack needs of the stock', () => {
  const stock = { availableBaseQuantity: 5, unitDisplayName: 'Box', baseUnitLabel: 'Pieces' };
  expect(getPosSellOptionUnsupportedReason({ conversion_factor: 12 }, stock)).toBe(
    'Only 5 pieces in stock, need 12 for Box',
  );
  expect(getPosSellOptionUnsupportedReason({ conversion_factor: 12 }, { ...stock, isWhatIsLeft: true })).toBe(
    'Only 5 pieces left, need 12 for Box',
  );
  expect(getPosSellOptionUnsupportedReason({ conversion_factor: 5 }, stock)).toBeNull();
});

// A fraction typed for a whole unit brings back the last valid value, 7, instead of becoming 1. An
// unfinished "0." stays in the field as typed, with 7 still remembered behind it.
test.each([
  ['1,000', {}, null, { value: '1000' }],
  ['1.5', {}, null, { value: '7', rejectedWholeOnly: true }],
  ['2.56789', loose, null, { value: '2.5678' }],
  ['12', {}, 4.5, { value: '4', clampedToMax: true }],
  ['0.', loose, null, { value: '0.', lastValidValue: '7' }],
])('typing %s for %j up to %s', (text, source, maxQuantity, draft) => {
  expect(nextSellQuantityDraft({ source, text, maxQuantity, lastValidValue: '7' })).toMatchObject(draft);
});

test('a fraction of a whole unit is refused, not rounded', () => {
  expect([parseCartQtyInput('1.5', {}), parseCartQtyInput('1.5', loose), parseCartQtyInput('abc', loose)]).toEqual([
    null,
    1.5,
    null,
  ]);
});
