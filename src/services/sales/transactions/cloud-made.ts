// What a card or a wallet has paid is booked in the cloud, and no till has ever sent it. A cloud that was set back gets it
// from the till on which its cashier works: sales with the goods and debts that they made, and payments on accounts.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import { omit, pick } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import type { OutboxEntry } from '#services/outbox/types.ts';
import { getTransaction } from './stored-sale.ts';
import { transactionEntry } from './upload.ts';

/**
 * Finds synced sales whose 'create' is not queued under either form of the id; a queued change of
 * another kind does not exclude them. `julianday` compares moments rather than text, so
 * differently written timestamps still compare correctly. Oldest sales come first.
 */
const MADE_IN_CLOUD = `SELECT id FROM transactions sale
  WHERE synced = 1 AND deleted_at IS NULL AND total_cents > 0 AND payment_method IN ${SQL_LIST}
    AND julianday(created_at) > julianday(?) AND cashier_id IN (SELECT user_id FROM user_passcodes)
    AND NOT EXISTS (SELECT 1 FROM sync_queue WHERE entity_type = 'transactions' AND operation = 'create'
      AND entity_id IN (sale.id, sale.store_id || ':' || sale.id))
  ORDER BY created_at`;

const SAID_OF_MOVEMENT = [
  'adjustment_type',
  'store_id',
  'product_id',
  'location_id',
  'quantity_before',
  'quantity_after',
  'quantity_change',
  'reason',
  'adjusted_by',
  'reference_type',
  'reference_id',
] as const;

/**
 * All movements of one product in a store share this entity id, so `adjustment_id` is what tells
 * them apart. A change of -7.5 goes out as 'update'; zero or more goes out as 'upsert'. The row's
 * own creation time is sent, not the time of queueing.
 */
const movementEntry = (row: Row<'inventory_adjustments'>): OutboxEntry => ({
  entityType: 'inventory',
  entityId: `${row.store_id}:${row.product_id}`,
  operation: row.quantity_change < 0 ? 'update' : 'upsert',
  payload: {
    type: 'inventory_adjustment',
    adjustment_id: row.id,
    ...pick(row, SAID_OF_MOVEMENT),
    timestamp: row.created_at,
  },
  clientTimestamp: row.created_at,
  assertPolicy: false,
});

const ledgerEntry = (row: Row<'credit_transactions'>): OutboxEntry => ({
  entityType: 'credit_transactions',
  entityId: row.id,
  operation: 'create',
  payload: omit(row, ['version', 'updated_at', 'deleted_at']),
  clientTimestamp: row.created_at,
  assertPolicy: false,
});

const PAID_BY_WALLET = `SELECT * FROM credit_transactions
  WHERE type = 'mobile_money' AND deleted_at IS NULL AND julianday(created_at) > julianday(?)
    AND recorded_by IN (SELECT user_id FROM user_passcodes)
  ORDER BY created_at`;

/** Call when all that this device has sent is queued again. Returns the ids of the new rows. */
export async function queueWhatCloudMade(since: string | null, db: LocalDb): Promise<string[]> {
  // Without a given start, the search reaches back `SENT_KEPT_FOR_MS` from now.
  const from = since ?? toIso(nowMs() - SENT_KEPT_FOR_MS);
  const rowIds: string[] = [];
  for (const { id } of await db.all<{ id: string }>(MADE_IN_CLOUD, [listOf(BY_PROVIDER.words), from])) {
    const sale = await getTransaction(id, db);
    if (!sale) continue;
    // Spread last into each entry below, so the sale, its movements and its debts are all queued
    // in the cashier's name.
    const author = { createdByUserId: sale.cashier_id };
    // The sale's id is the idempotency key, the same key that `writeSale` uses for a new sale, so
    // queueing it again does not give it a new identity.
    rowIds.push(
      await enqueue({ ...transactionEntry(sale, { operation: 'create', idempotencyKey: id }), ...author }, db),
    );
    // `?1` uses the one bound id in both places. Movements count only for products that are among
    // the sale's lines.
    const moved = await db.all<Row<'inventory_adjustments'>>(
      `SELECT * FROM inventory_adjustments WHERE reference_id = ?1 AND adjustment_type = 'sale'
         AND product_id IN (SELECT product_id FROM transaction_items WHERE transaction_id = ?1)`,
      [id],
    );
    const owed = await db.all<Row<'credit_transactions'>>(
      "SELECT * FROM credit_transactions WHERE transaction_id = ? AND type = 'debit' AND deleted_at IS NULL",
      [id],
    );
    // These follow the sale's own entry, because they name a sale that the cloud must know first.
    const entries = [...moved.map(movementEntry), ...owed.map(ledgerEntry)];
    for (const entry of entries) rowIds.push(await enqueue({ ...entry, ...author }, db));
  }
  // Payments on accounts belong to no sale in the loop above, so they are queued on their own, in
  // the name of whoever recorded them.
  for (const row of await db.all<Row<'credit_transactions'>>(PAID_BY_WALLET, [from]))
    rowIds.push(await enqueue({ ...ledgerEntry(row), createdByUserId: row.recorded_by }, db));
  return rowIds;
}
