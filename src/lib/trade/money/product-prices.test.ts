/*
 * Gives couponByLine only the coupon's total and expects it to find each line's part again.
 */
import { expect, test } from 'vitest';
import { sumBy } from '../../values.ts';
import { couponByLine } from './product-prices.ts';

const line = (cents: number, publicCents: number) => ({
  quantity: 10,
  subtotal_cents: 10 * cents,
  public_unit_price_cents: publicCents,
});

// A tenth of the public price each, where that is less than the book's.
test.each([
  ['has no such line', [line(3200, 3200), line(1900, 1900)], [3200, 1900]],
  ["has one that their partner's book makes cheaper than that", [line(2560, 3200), line(1900, 1900)], [0, 1900]],
  ['has one that costs more by the book', [line(3360, 3200), line(1900, 1900)], [4800, 1900]],
])('a coupon takes off each line what it would by itself: a basket %s', (_, lines, off) => {
  // In the second basket, flour alone sets the share: 17100 / 19000 = 0.9. Rice at 25600 already
  // lies under 0.9 × 32000, so it gets nothing.
  const offOf = couponByLine(
    lines,
    sumBy(off, (cents) => cents),
  );
  expect(lines.map((each) => Math.round(offOf(each)))).toEqual(off);
});
