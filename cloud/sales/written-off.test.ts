/*
 * Follows cash that has moved twice for one sale, from the second push to the texts that people
 * read about it. Each test pushes the same money twice and takes the key that the cloud has put
 * under `paidTwice`, by which a manager can close that very entry. The texts are counted last,
 * after a further `pass` and a push by the cashier, and are found by the amount in them.
 */
import { expect, test } from 'vitest';
import { ago, areTaken, cashier, cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { AT_DOOR, change, LATER, ofSale, operation, sale, shortRefundOf } from '../testing/operations.ts';

test.each([
  ['written_off', 1],
  ['came_back', 0],
])('cash that was paid out twice and is closed as %s is read about %i times', async (end, count) => {
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
  await cashier.push(sale('order', 5, { created_at: ago(0), ...LATER }));
  const decided = change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } });
  // Five are sold for 160.00, so one is 32.00. Three were fulfilled, and the other two are paid
  // back: 2 × 32.00 is the 64.00 that is looked for below.
  await rep.push(decided, ofSale('order', -3), shortRefundOf('order', 2, { created_at: ago(0) }));
  await pass(1);
  const again = shortRefundOf('order', 2, { created_at: ago(0) });
  await rep.push(again);
  const { id, store_id } = again.payload.transaction;
  const [at = ''] = Object.keys((await cloud.row('transactions', id)).metadata.paidTwice);
  const closing = { id, store_id, metadata: { paidTwice: { [at]: { closedAt: ago(0), end } } } };
  expect(await areTaken(manager, operation('transactions', { transaction: closing }, 'update'))).toEqual([true]);
  await pass(24);
  await cashier.push();
  const owner = await cloud.signIn('abena');
  for (const reader of [owner, manager])
    expect((await readBy(reader)).filter((text) => text.includes('64.00'))).toHaveLength(count);
});

test.each([
  ['that it never came in', { end: 'written_off' }, 1],
  ['nothing yet', null, 0],
])(
  'of cash that a customer has paid a second time, and of which a manager’s till says %s, people read %i times',
  async (_, closed, count) => {
    const of = (metadata: object, more = {}) =>
      operation(
        'transactions',
        { transaction: { id: 'order', store_id: manager.storeId, metadata, ...more } },
        'update',
      );
    // The sum is the whole price of the five, not an addition to what was paid before. It is a
    // function so that `ago(0)` is asked anew for the second push.
    const paid = () => of({ cash_paid_cents: 16_000 }, { payment_status: 'completed', updated_at: ago(0) });
    await cashier.push(sale('order', 5, { ...AT_DOOR, created_at: ago(0) }));
    await cashier.push(paid());
    await pass(1);
    await rep.push(paid());
    const [at = ''] = Object.keys((await cloud.row('transactions', 'order')).metadata.paidTwice);
    if (closed)
      expect(await areTaken(manager, of({ paidTwice: { [at]: { closedAt: ago(0), ...closed } } }))).toEqual([true]);
    await pass(24);
    await cashier.push();
    const owner = await cloud.signIn('abena');
    expect((await readBy(owner)).filter((text) => text.includes('160.00'))).toHaveLength(count);
  },
);
