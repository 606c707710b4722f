/*
 * Checks that a typed price or cost replaces its stored counterpart, independently of the other,
 * before the two are compared.
 */
import { expect, test } from 'vitest';
import { losesMoney } from './loses-money.ts';

/**
 * Sells at 10.00 against a cost of 8.00, so any loss below comes from typing.
 */
const STORED = { sell_price_cents: 1000, buy_cost_cents: 800 };

test.each([
  ['neither', '', '', false],
  ['a price below the stored cost', '7.00', '', true],
  ['a cost above the stored price', '', '11.00', true],
  ['both, and the new price covers the new cost', '7.00', '6.00', false],
  ['both, and it does not', '12.00', '13.00', true],
])('with %s typed, "Below cost" goes by the newest of each', (_, sellDraft, costDraft, isLoss) => {
  expect(losesMoney({ ...STORED, sellDraft, costDraft })).toBe(isLoss);
});
