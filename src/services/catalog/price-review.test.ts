/*
 * Checks which old prices are grouped as corrections and when one counts as a pack price.
 */
import { expect, test } from 'vitest';
import { groupCorrections } from './price-review.ts';

const correction = (old_price_cents: number) => ({
  id: 'c',
  product_id: 'p',
  product_name: 'Cola',
  unit_name: 'Bottle',
  unit_price_cents: 500,
  old_price_cents,
  kind: 'product_price',
  status: 'open',
  store_name: null,
});

// 6000 is exactly 12 times 500. 6030 gives 12.06 and 750 gives 1.5, both too far from a whole
// number.
test.each([
  [[500], []],
  [[6000, 6000], [{ packOf: 12, oldPrices: [{ cents: 6000 }] }]],
  [[6030, 750], [{ packOf: null, oldPrices: [{ cents: 6030 }, { cents: 750 }] }]],
])('old prices %j against 500', (oldPrices, groups) => {
  expect(groupCorrections(oldPrices.map(correction))).toMatchObject(groups);
});
