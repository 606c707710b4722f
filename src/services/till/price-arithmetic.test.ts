/*
 * Carts written as text, such as "3x1000 1x25" for quantity by unit price in cents, go through the
 * agreed-price sums. The tables build on each other: proportional spreading first, then the search
 * for unit prices that hit the target, then line totals that absorb what no unit price can reach.
 * The last table covers the slider's range and the margin.
 */
import { expect, test } from 'vitest';
import { sumBy } from '#lib/values.ts';
import {
  agreedLineCents,
  agreedLines,
  agreedPriceSliderBounds,
  marginPercent,
  pricesForTotal,
  spreadTargetTotalAcrossLines,
} from './price-arithmetic.ts';

function linesOf(cart: string) {
  return cart.split(' ').map((line, at) => {
    const [quantity = 0, unitPriceCents = 0] = line.split('x').map(Number);
    return { id: `line-${at}`, quantity, unitPriceCents };
  });
}

// Halving "3x333 1x1" to 500 first gives 167 and 1, which is 502. The correction, -2 / 3 rounded
// to -1, goes to the larger line: 166. That still makes 499, since this step promises only to come
// close. Equal lines give the correction to the first.
test.each([
  ['2x500 1x1000', 1500, [375, 750]],
  ['3x333 1x1', 500, [166, 1]],
  ['1x100 1x100 1x100', 100, [34, 33, 33]],
  ['0.5x1000 0x70', 400, [800, 70]],
  // 2.75 x 13.82 is 38.005, for which the customer pays 38.01.
  ['2.75x1400 1x62000', 65000, [1382, 61199]],
  ['2x500 1x1000', 2500, [500, 1000]],
  ['2x500', 0, [500]],
])('%s for a total of %i', (cart, target, prices) => {
  expect(Object.values(spreadTargetTotalAcrossLines(linesOf(cart), target))).toEqual(prices);
});

// In the last case the lines must lose 5 together, but they can only drop in steps of 3 and 7.
// Losing 6 is nearest, so the tins go to 4598 and the total is 34094.
test.each([
  ['a line that is sold once takes the rest', '3x333 1x100', 500, [152, 44]],
  ['but costs no more than before', '3x1000 1x1', 2999, [999, 1]],
  ['two take two', '3x1000 2x500', 3001, [751, 374]],
  ['so does what is weighed', '3x4600 0.35x1400', 14100, [4539, 1380]],
  ['with none that can, it stays', '3x1000', 2000, [667]],
  ['and comes as near as it can', '3x4600 7x2900', 34095, [4598, 2900]],
])('what a target total is missed by: %s', (_, cart, target, prices) => {
  expect(Object.values(pricesForTotal(linesOf(cart), target))).toEqual(prices);
});

test.each([
  ['three tins', '3x1000', 2000],
  ['a thousand sachets', '1000x25', 20400],
  ['tins and packs', '3x4600 7x2900', 34095],
  ['what is weighed', '2.75x1400 0.35x900', 4000],
  ['pieces of almost nothing', '100x1 100x1', 1],
])('%s cost the agreed total to the pesewa, also when it is agreed again', (_, cart, targetCents) => {
  const lines = linesOf(cart).map((line) => ({ ...line, totalCents: null }));
  const agreed = agreedLines(lines, { drafts: {}, targetCents });
  expect(sumBy(agreed, agreedLineCents)).toBe(targetCents);
  // Agreeing again must change nothing: a target equal to the agreed total, or one above it,
  // returns the lines with their own totals kept.
  for (const more of [0, 1]) {
    const again = agreedLines(agreed, { drafts: {}, targetCents: targetCents + more });
    expect(sumBy(again, agreedLineCents)).toBe(targetCents);
  }
});

// A cost above the price is capped at the price, which leaves the slider no room.
test.each([
  [1000, 750, 750, 25],
  [1000, 1200, 1000, -20],
  [1000, null, 0, null],
  [0, 600, 0, null],
])('a price of %i at a cost of %s slides down to %i, with a margin of %s', (price, cost, minCents, margin) => {
  expect(agreedPriceSliderBounds(price, cost)).toEqual({ minCents, maxCents: price });
  expect(marginPercent(price, cost)).toBe(margin);
});
