// What waits for a visit is the payment that was taken on it, and not whatever stands under its id by then.

import { expect, test } from 'vitest';
import { codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ago, cashier, cloud, inDrawer, pass, readBy, rep, visit } from '#tests/adum.ts';
import { AKUA, AT_DOOR, ledgerRow, sale } from '../testing/operations.ts';

const PLACES = "SELECT place FROM money_movements WHERE sale_id = 'order' AND kind = 'payment'";

// In the second case the Sales Rep's 100 and the counter's 32,000 share one id. As the visit
// comes, whose payment it is must be told by the person and not by the id alone, or the counter's
// cash would pass to the rep.
test.each([
  ['a Sales Rep has taken on a visit that is still to come', false, 'rep'],
  ['the counter has taken, under an id that a Sales Rep had used for another payment', true, 'drawer'],
])('cash for an order that %s', async (_, isOthers, place) => {
  await cashier.push(sale('order', 10, { ...AT_DOOR, ...AKUA }));
  const id = codCollectCreditIdForSale('order', 0);
  const payment = ledgerRow('payment', -32_000, { id, transaction_id: 'order' });
  if (isOthers) await rep.push(ledgerRow('payment', -100, { id, visit_id: 'visit' }));
  if (isOthers) await cashier.push(payment);
  else await rep.push({ ...payment, payload: { ...payment.payload, visit_id: 'visit' } });
  await rep.push(visit('visit'));
  expect(cloud.cloud.db.column(PLACES)).toEqual([place]);
});

test.each([
  ['days', 72, 1],
  ['an hour', 1, 0],
])(
  'cash that goes from a drawer to a Sales Rep, as the visit comes %s later, is read about once that is counted',
  async (_, hours, count) => {
    // The time is taken before the clock moves, so with 72 hours the payment is three days old
    // when its visit comes.
    const paid = { visit_id: 'visit', created_at: ago(0) };
    await rep.push(ledgerRow('payment', -32_000, paid));
    await pass(hours);
    await rep.pull();
    // By now `ago(hours)` is the moment of the payment: the visit began six minutes before it and
    // ended with it.
    await rep.push(visit('visit', { started_at: ago(hours + 0.1), ended_at: ago(hours), status: 'ended' }));
    const told = await readBy(await cloud.signIn('abena'), 'earlier_day');
    expect(told.flatMap((text) => text.match(/payment of ₵320.00, taken on .*/g) ?? [])).toHaveLength(count);
  },
);

test.each([
  ['the counter was paid for an order stays in the drawer', () => cashier, 16_000],
  ['its Sales Rep was paid for it is with them', () => rep, 0],
])('what %s, though the visit on which it was booked comes only then', async (_, taker, left) => {
  await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
  await taker().push(sale('order', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }));
  // Until the visit is here the 16,000 count in the drawer, whichever of the two took them.
  expect(inDrawer('order')).toBe(16_000);
  await rep.push(visit('visit'));
  // The sale gets its visit in both cases. Only the money differs: linkToVisit puts no visit on a
  // transaction that somebody other than the visit's rep was paid for.
  expect([inDrawer('order'), (await cloud.row('sales', 'order')).visit_id]).toEqual([left, 'visit']);
});
