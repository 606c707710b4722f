import { expect, test } from 'vitest';
import { ago, areTaken, cashier, cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { change, LATER, ofSale, operation, sale, shortRefundOf } from '../testing/operations.ts';

test.each([
  ['written_off', 1],
  ['came_back', 0],
])('cash that was paid out twice and is closed as %s is read about %i times', async (end, count) => {
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
  await cashier.push(sale('order', 5, { created_at: ago(0), ...LATER }));
  const decided = change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } });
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
