/*
 * Checks that a coupon's discount follows the lines of a changed order, at the share it had before
 * rounding to cents.
 */
import { expect, test } from 'vitest';
import { besidesLinesCents } from './booking-changes.ts';

const line = (quantity: number, public_unit_price_cents: number) => ({
  quantity,
  public_unit_price_cents,
  subtotal_cents: quantity * public_unit_price_cents,
});
const [sachets, rice] = [line(3, 350), line(100, 3200)];

// 79 off 1050 is taken for 7.5 %, so 321,050 gets 24,079 off, not 24,155. No percentage fits
// 12,345 off 320,000: a tenth of the goods keeps 1234.5, rounded up.
test.each([
  ['7.5 %, rounded on three sachets', 971, [sachets], [sachets, rice], -24_079],
  ['the same of an order that stays as it is', 971, [sachets], [sachets], -79],
  ['7.5 % of an order that is cut', 296_971, [sachets, rice], [sachets], -79],
  ['a sum that is no plain percentage', 320_000 - 12_345, [rice], [line(10, 3200)], -1235],
])('a coupon takes off an order what it would by itself: %s', (_, totalCents, booked, next, cents) => {
  expect(besidesLinesCents(totalCents, booked, next)).toBe(cents);
});
