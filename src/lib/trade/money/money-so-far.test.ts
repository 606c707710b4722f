/*
 * Checks that what moneySoFar reports of a sale for 1000 with a return of 300 stays the same once
 * the sale is called off. A case builds its return with `back`, reads the sums while the sale
 * stands, then asks again with the sale voided and compares the two whole results.
 */
import { expect, test } from 'vitest';
import { moneySoFar } from './money-so-far.ts';
import type { TradeFacts } from './movements.ts';
import { paidOutCents } from './refunds.ts';

const AT = '2026-12-01T09:00:00.000Z';

const trade = (id: string, total_cents: number, metadata: object, more: Partial<TradeFacts> = {}): TradeFacts => ({
  id,
  created_at: AT,
  deleted_at: null,
  visit_id: null,
  customer_id: null,
  cashier_id: null,
  total_cents,
  payment_method: 'cash',
  payment_status: 'completed',
  outcome: null,
  metadata,
  ...more,
});

const back = (refundedBy: object, more: object = {}) => trade('back', -300, { refundedBy, ...more });
const CALLED_OFF = { payment_status: 'cancelled', outcome: 'voided' } as const;

/** Of a sale for 10.00. */
test.each<[string, TradeFacts[], number]>([
  ['in cash and as store credit', [back({ cash: 100, store_credit: 200 })], 100],
  ['nobody has decided how', [back({ finance_review: 300 })], 300],
  [
    'decided days later',
    [back({ cash: 300 }, { decidedRefund: { at: '2026-12-04T09:00:00.000Z', way: 'cash', cents: 300 } })],
    300,
  ],
  ['handed over twice', [back({ cash: 300 }, { paidTwice: { [AT]: { cents: 300, apart: true } } })], 300],
])('what has gone back: %s', (_, returns, cents) => {
  const sold = moneySoFar({ sale: trade('sold', 1000, {}), returns, entries: [] });
  expect([sold.tender.moneyCents, paidOutCents(sold.refunds)]).toEqual([1000, cents]);
  // Its void names 1000 in cash as handed back, yet none of that may show up: moneySoFar clears
  // the outcome before it works out the movements.
  const voided = trade('sold', 1000, { void: { at: AT, refundedBy: { cash: 1000 } } }, CALLED_OFF);
  expect(moneySoFar({ sale: voided, returns, entries: [] })).toEqual(sold);
});
