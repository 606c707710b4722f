/*
 * Checks the return log against a test database: which returns and lines are read, how they add
 * up, and how the log is searched. One test stores four returns with the same three lines and
 * expects a single one in the log.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { NewRow } from '#db/schema/index.ts';
import { useTestDatabase } from '#tests/database.ts';
import { buildProductReturnSummaries, buildReturnLog, filterReturnLog, queryReturnLines } from './return-log.ts';

useTestDatabase();

async function bringBack(id: string, more: Partial<NewRow<'transactions'>> = {}) {
  const head = { store_id: 'adum', total_cents: -900, notes: 'Return: wrong size', metadata: '{"type":"return"}' };
  await insertRow('transactions', { id, ...head, ...more });
  // Salt has a positive quantity, so it is not something that came back and must show up nowhere.
  for (const [product_name, quantity, condition] of [
    ['Rice', -2, 'sellable'],
    ['Oil', -1, 'damaged'],
    ['Salt', 1, 'sellable'],
  ] as const) {
    const metadata = JSON.stringify({ condition });
    await insertRow('transaction_items', {
      id: id + product_name,
      transaction_id: id,
      product_name,
      quantity,
      metadata,
    });
  }
}

test('the log holds what came back in returns that stand', async () => {
  await bringBack('kept');
  await bringBack('cancelled', { payment_status: 'cancelled' });
  await bringBack('refused', { notes: 'Return: x [rejected: too late]', outcome: 'refused' });
  await bringBack('never packed', { metadata: '{"type":"return","returnedItems":[]}' });
  // The outbox names a return as store id, colon, return id, and the query has to build the same
  // text to find it.
  await insertRow('sync_queue', { id: 'op', entity_type: 'transactions', entity_id: 'adum:kept', operation: 'create' });

  const lines = await queryReturnLines('adum');
  const log = buildReturnLog(lines);
  // Rice 2 and Oil 1 make 3 units, of which only the sellable Rice was restocked.
  expect(log).toMatchObject([
    { id: 'kept', reason: 'wrong size', unitCount: 3, restockedUnits: 2, refundAmountCents: 900, hasPendingSync: true },
  ]);
  expect(buildProductReturnSummaries(lines).map((row) => row.productName)).toEqual(['Rice', 'Oil']);
  expect([filterReturnLog(log, 'SIZE', 'Oil').length, filterReturnLog(log, '', 'Salt').length]).toEqual([1, 0]);
});
