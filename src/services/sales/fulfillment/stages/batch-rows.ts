// Pick batches as the device keeps them.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, updateRow, upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { sqliteOrderableTimestamp } from '#db/timestamps.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import type { FulfillmentStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { inBothStyles, readOrderRows, writeOrderChange } from '../orders/order-rows.ts';
import { writeSaleTransition } from './transition.ts';

export type FulfillmentBatch = Row<'fulfillment_batches'>;

export const BATCH_TABLES = ['fulfillment_batches', 'fulfillment_batch_items'] as const;

export type SaleSyncState = 'all_synced' | 'all_unsynced' | 'mixed' | 'unknown';

/**
 * Asks `sales` first and `transactions` second, and the first table that holds every id decides.
 * With three ids of which `sales` has only two, its rows are ignored and `transactions` is asked.
 * The set drops repeated ids, without which the row count could never reach the number of ids. An
 * empty list, or ids that neither table holds in full, gives 'unknown'.
 */
export function getSaleSyncState(storeId: string, saleIds: readonly string[], db?: LocalDb): Promise<SaleSyncState> {
  const ids = new Set(saleIds);
  return withLocalDb(async (db) => {
    for (const table of ['sales', 'transactions']) {
      // The unary plus keeps SQLite from using an index on `store_id`, which leaves the lookup to
      // the id list.
      const sql = `SELECT synced FROM ${table} WHERE +store_id = ? AND id IN ${SQL_LIST}`;
      const rows = await db.all<{ synced: number }>(sql, [storeId, listOf(ids)]);
      if (ids.size === 0 || rows.length < ids.size) continue;
      const uploaded = rows.filter(({ synced }) => synced === 1).length;
      if (uploaded === 0) return 'all_unsynced';
      // Two synced rows out of three ids make 'mixed', three out of three 'all_synced'.
      return uploaded === ids.size ? 'all_synced' : 'mixed';
    }
    return 'unknown';
  }, db);
}

/** Without sale ids the batch keeps those it has: a listed batch comes without them. */
export function storeBatch(batch: FulfillmentBatch, saleIds: readonly string[], db?: LocalDb): Promise<void> {
  const store = async (db: LocalDb) => {
    await upsertRow('fulfillment_batches', batch, db);
    if (saleIds.length === 0) return;
    // Clears the batch's old items and also takes these sales out of whichever batch had them, so
    // a sale is in one batch at a time. If batch A holds sales 1 and 2, storing batch B with 2 and
    // 3 leaves A with sale 1 alone.
    await db.run(`DELETE FROM fulfillment_batch_items WHERE batch_id = ? OR sale_id IN ${SQL_LIST}`, [
      batch.id,
      listOf(saleIds),
    ]);
    // DISTINCT turns a sale id that was passed twice into a single item row.
    await db.run('INSERT INTO fulfillment_batch_items (batch_id, sale_id) SELECT DISTINCT ?, value FROM json_each(?)', [
      batch.id,
      listOf(saleIds),
    ]);
  };
  return withDbTransaction(store, { db, reason: 'fulfillment-batch' });
}

export async function saleIdsOfBatch(batchId: string, db?: LocalDb): Promise<string[]> {
  const sql = 'SELECT sale_id FROM fulfillment_batch_items WHERE batch_id = ?';
  return (await withLocalDb((db) => db.all<{ sale_id: string }>(sql, [batchId]), db)).map((item) => item.sale_id);
}

export interface UnsentBatch {
  batch: FulfillmentBatch;
  saleIds: string[];
}

/** The batches that only this device has, as they go from a database that is wiped to the next one. */
export async function readUnsentBatches(db: LocalDb): Promise<UnsentBatch[]> {
  const batches = await db.all<FulfillmentBatch>('SELECT * FROM fulfillment_batches WHERE synced = 0');
  return Promise.all(batches.map(async (batch) => ({ batch, saleIds: await saleIdsOfBatch(batch.id, db) })));
}

export async function putBackUnsentBatches(unsent: readonly UnsentBatch[], db: LocalDb): Promise<void> {
  for (const { batch, saleIds } of unsent) {
    // One that is there has been worked on since.
    if (!(await getRow('fulfillment_batches', batch.id, db))) await storeBatch(batch, saleIds, db);
  }
}

/**
 * `order_count` comes from the item rows on the device, so it is 0 for a batch that was stored
 * without sale ids and had none before. A batch whose status is anything but the three named here,
 * such as 'closed', drops out of the list and so out of uploading too.
 */
export const listLocalFulfillmentBatches = (storeId: string, db?: LocalDb) =>
  withLocalDb(
    (db) =>
      db.all<FulfillmentBatch & { order_count: number }>(
        `SELECT *, (SELECT count(*) FROM fulfillment_batch_items WHERE batch_id = batch.id) AS order_count
       FROM fulfillment_batches batch WHERE store_id = ? AND status IN ('processing', 'packing', 'packed')
       ORDER BY ${sqliteOrderableTimestamp('created_at')} DESC`,
        [storeId],
      ),
    db,
  );

/**
 * The item rows are left alone here. The caller needs to store the orders under another batch if
 * they are to move.
 */
export const closeBatch = (batchId: string, db: LocalDb) =>
  updateRow('fulfillment_batches', batchId, { status: 'closed', updated_at: nowIso() }, db);

interface BatchUpdate {
  saleIds: readonly string[];
  fulfillmentStatus: FulfillmentStage;
  batchId?: string;
  batchCode?: string;
  actorId?: string | null;
  /** For a batch that the cloud does not know: the orders carry the step up themselves. */
  upload?: boolean;
}

/** Orders that are further on, or cancelled, keep their stage. */
export function applyLocalFulfillmentBatchUpdates(update: BatchUpdate, db?: LocalDb): Promise<void> {
  const { fulfillmentStatus: stage, batchId, batchCode, actorId = null, upload = false } = update;
  const apply = async (db: LocalDb) => {
    for (const saleId of update.saleIds) {
      const rows = await readOrderRows(saleId, db);
      // Either row can name the store. With neither there is nothing to write to.
      const storeId = (rows.sale ?? rows.transaction)?.store_id;
      // The cloud's batch may hold an order that has not come down yet.
      if (!storeId) continue;
      // An uploaded batch needs no outbox entry, because the cloud has taken the step itself.
      const push = { kind: upload ? 'outbox' : 'none' } as const;
      const batch = { id: batchId, code: batchCode };
      const { applied } = await writeSaleTransition({ saleId, storeId, actorId, stage, batch, push }, db);
      // An applied transition has already written the batch onto the order. The rest is for an
      // order that kept its stage: one that is packed while its batch goes to 'packing' still gets
      // its link to the batch, unless it has that link or no batch was named.
      if (applied || !batchId || rows.sale?.fulfillment_batch_id === batchId) continue;
      const details = inBothStyles({ fulfillmentBatchId: batchId, fulfillmentBatchCode: batchCode });
      const link = { at: nowIso(), details, sale: { fulfillment_batch_id: batchId }, upload };
      // The rows are read again because the transition may have captured stock even though it left
      // the stage as it was.
      await writeOrderChange(db, await readOrderRows(saleId, db), link);
    }
  };
  return withDbTransaction(apply, { db, reason: 'fulfillment-batch' });
}
