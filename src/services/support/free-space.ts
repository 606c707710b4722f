// Housekeeping that deletes only what the cloud holds. A refusal is an error with the text for the user.
import { readSize, WORTH_IT_BYTES } from '#db/compact.ts';
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { sqliteOrderableTimestamp, sqliteOrderableTimestampSql } from '#db/timestamps.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { DAY_MS, nowIso, nowMs, toIso } from '#lib/time.ts';
import { FUNDS_SETTLED } from '#lib/trade/money/store-funds.ts';
import { CALLED_OFF, UNDONE } from '#lib/trade/orders/called-off.ts';
import { HANDED_OVER } from '#lib/trade/orders/fulfillment-stage.ts';
import { UserError } from '#lib/user-error.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { deleteOldMovements } from '#services/inventory/old-movements.ts';
import { purgeSynced } from '#services/outbox/purge.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { isSyncInProgress } from '#services/outbox/triggers.ts';
import { packFileLater } from '#services/sync/engine/packing.ts';
import { readLastSuccessfulSyncAt } from '#services/sync/pull/pull-cursor.ts';
import { useCartStore } from '#state/cart-store.ts';

/**
 * Exported so that other code can show or recognise the same text.
 */
export const SYNC_IN_PROGRESS = 'Sync is in progress. Wait for it to finish, then try again.';

/**
 * The default age in days; freeUpDeviceSpace takes another through keepDays.
 */
const KEEP_DAYS = 180;

/** A debt, an open order or money to pay out would not be pulled again, so it stays however old it is. */
const OLD_SETTLED_SALES = `
  SELECT t.id FROM transactions t LEFT JOIN sales s ON s.id = t.id
  WHERE t.store_id = ? AND t.deleted_at IS NULL AND t.synced = 1
    AND ${sqliteOrderableTimestamp('t.created_at')} < ${sqliteOrderableTimestampSql('?')}
    AND (s.id IS NULL OR ${FUNDS_SETTLED.sql('s.store_funds_status')})
    AND CASE
      WHEN s.id IS NULL THEN t.total_cents < 0 OR ${CALLED_OFF.sql('t.payment_status')}
        OR (t.payment_status <> 'pending' AND t.payment_method <> 'on_account')
      WHEN ${UNDONE.sql('s.lifecycle_status')} THEN s.synced = 1
      ELSE s.synced = 1
        AND (s.buyer_payment_status IN ('paid', 'refunded') OR s.amount_paid_cents >= s.total_cents)
        AND (s.fulfillment_status IS NULL OR s.fulfillment_status IN ${HANDED_OVER.list} OR ${CALLED_OFF.sql('s.fulfillment_status')})
    END`;

/**
 * The argument ends the sentence shown to the user, so pass a phrase such as 'freeing space',
 * without a full stop.
 */
export function assertNoOpenSale(before: string): void {
  if (useCartStore.getState().items.length > 0) throw new UserError(`Finish or clear the open sale before ${before}.`);
}

function assertTillIsIdle(before: string): void {
  if (isSyncInProgress()) throw new UserError(SYNC_IN_PROGRESS);
  assertNoOpenSale(before);
}

/**
 * Inside a transaction, pass its db so that the count is made on the same connection as the
 * deletes.
 */
async function assertOutboxIsEmpty(db?: LocalDb): Promise<void> {
  if ((await countOutboxRows(SQL_OPEN, [], db)) === 0) return;
  throw new UserError('Sync queue still has pending, failed, or processing items. Sync first.');
}

export async function clearSyncedQueueNow(): Promise<number> {
  assertTillIsIdle('clearing the sync queue');
  // With the cutoff at this moment and room for 0 synced rows, no sent row is held back for its
  // age or for a quota. Unsent rows stay.
  return purgeSynced(nowIso(), { maxSyncedRows: 0 });
}

/**
 * Has to run inside a transaction, whose handle is db. The cutoff is an ISO time; sales created
 * before it may go.
 */
async function deleteOldSales(storeId: string, cutoff: string, db: LocalDb) {
  // Asked again in here: a sale may have been voided since, and no row that an upload names may go.
  await assertOutboxIsEmpty(db);
  // The ids are fixed before anything is deleted, because the query joins sales: once those rows
  // were gone, a transaction would be judged as one without a sale. Such a one goes by its own
  // columns: a total of -300 qualifies, a pending payment or one on account does not, unless
  // called off.
  const ids = listOf((await db.all<{ id: string }>(OLD_SETTLED_SALES, [storeId, cutoff])).map(({ id }) => id));
  // The table and column go into the SQL as text, so pass literals. The ids are bound as one
  // parameter, however many there are, and the result is the number of rows deleted.
  const remove = async (table: string, column = 'id') =>
    (await db.run(`DELETE FROM ${table} WHERE ${column} IN ${SQL_LIST}`, [ids])).changes;
  // The item rows go first, then the rows they belong to, with transactions last.
  await remove('transaction_items', 'transaction_id');
  await remove('sale_items', 'sale_id');
  const trimmedSales = await remove('sales');
  const trimmedOrderRows = await remove('orders');
  const trimmedMovements = await deleteOldMovements(storeId, db);
  return { trimmedTransactions: await remove('transactions'), trimmedSales, trimmedOrderRows, trimmedMovements };
}

/**
 * Checks run from cheapest to dearest, and nothing is deleted until they have all passed. Each
 * refusal is a UserError; a store that has no recorded sync is refused just like one whose sync is
 * too old.
 */
export async function freeUpDeviceSpace({ keepDays = KEEP_DAYS } = {}) {
  assertTillIsIdle('freeing space');
  await assertOutboxIsEmpty();
  const storeId = await secureStorage.getCurrentStoreId();
  const lastSync = await readLastSuccessfulSyncAt(storeId);
  if (lastSync === null || nowMs() - lastSync > DAY_MS) {
    throw new UserError('Last successful sync must be within 24 hours before freeing space.');
  }
  if (!storeId) throw new UserError('No active store selected.');

  // SQLite keeps the room of deleted rows inside the file as free space, so the gain is the
  // difference in freeBytes: 2 MB before and 9 MB after make 7 MB. Other writes may use room in
  // between, hence the floor of 0.
  const before = await withLocalDb(readSize);
  const trimmed = await withDbTransaction((db) => deleteOldSales(storeId, toIso(nowMs() - keepDays * DAY_MS), db), {
    label: 'free-up-space',
  });
  // New sales take this room at once.
  const bytesFreed = Math.max(0, (await withLocalDb(readSize)).freeBytes - before.freeBytes);
  // Below this threshold the file isn't packed, and the free room simply waits to be reused.
  if (bytesFreed >= WORTH_IT_BYTES) await packFileLater();
  // Only a phone app keeps pictures as files.
  return { ...trimmed, bytesFreed, imagesCleaned: 0, imagesLruFreed: 0 };
}
