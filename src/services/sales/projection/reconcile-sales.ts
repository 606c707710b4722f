// Sets right what a `sales` row has missed of its order or its transaction. Each returns how many rows it changed.
import { withLocalDb } from '#db/connection.ts';
import { ONLINE_SALE_WITHOUT_STAGE } from '#db/schema/index-conditions.ts';
import { createSlicedCheck, type Reach } from '#db/slices.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { lifecycleOfStageSql, METADATA_STAGE_SQL, metadataTextSql } from './stages.ts';

/**
 * Hands the count through so that callers can return it directly, and stays silent at 0.
 */
function logged(count: number, before: string, after: string): number {
  if (count > 0) console.info(`${before} ${count} ${after}`);
  return count;
}

/**
 * Null when the row is missing or its stage is blank or `NOT_REQUIRED`, so that the surrounding
 * `COALESCE` moves on to the next source.
 */
const realStage = (stage: string, from: string) =>
  `(SELECT ${stage} FROM ${from} t WHERE t.id = sales.id AND lower(${stage}) NOT IN ('', '${NOT_REQUIRED}'))`;

/**
 * Asks the order first, then the transaction's metadata, and settles on `placed`. A lifecycle that
 * is already set is kept.
 */
const RESTORE_ONLINE_STAGES = `UPDATE sales SET updated_at = ?,
    fulfillment_status = COALESCE(${realStage('trim(t.fulfillment_status)', 'orders')},
      ${realStage(metadataTextSql('fulfillmentStatus'), 'transactions')}, 'placed'),
    lifecycle_status = COALESCE(NULLIF(lifecycle_status, ''), 'open')
  WHERE ${ONLINE_SALE_WITHOUT_STAGE}`;

export async function reconcileOnlineSaleFulfillment(db?: LocalDb): Promise<number> {
  const { changes } = await withLocalDb((db) => db.run(RESTORE_ONLINE_STAGES, [nowIso()]), db);
  return logged(changes, '[reconcileOnlineSaleFulfillment] Restored packing status on', 'marketplace sale(s)');
}

/**
 * Without a noted stage the last comparison is null and the sale stays untouched. That comparison
 * also leaves out sales already aligned, so a repeated run counts 0. A stage that says nothing
 * about the lifecycle keeps the old one.
 */
const ALIGN_TILL_STAGES = `UPDATE sales SET fulfillment_status = noted.stage, updated_at = ?,
    lifecycle_status = COALESCE(${lifecycleOfStageSql('noted.stage')}, lifecycle_status)
  FROM (SELECT t.id, ${METADATA_STAGE_SQL} AS stage FROM transactions t WHERE t.rowid BETWEEN ? AND ?) noted
  WHERE sales.id = noted.id AND channel = 'in_store' AND origin_platform = 'pos' AND NOT ${UNDONE.sql('lifecycle_status')}
    AND lower(trim(COALESCE(fulfillment_status, ''))) <> lower(noted.stage)`;

const checkTransactions = createSlicedCheck('transactions');

/**
 * The time must come before the slice, whose two values fill the `rowid` bounds, since the
 * placeholders are matched by position.
 */
export async function reconcilePosFulfillmentFromMetadata(db?: LocalDb, reach: Reach = 'all'): Promise<number> {
  const align = (db: LocalDb) =>
    checkTransactions(db, reach, async (slice) => (await db.run(ALIGN_TILL_STAGES, [nowIso(), ...slice])).changes);
  const count = await withLocalDb(align, db);
  return logged(count, '[reconcilePosFulfillment] Aligned', 'POS sale(s) to transaction metadata');
}

/**
 * For `s:t`, `instr` gives 2 and `substr` starts at 3, leaving `t`; without a colon it gives 0 and
 * the whole id is kept. The `+` keeps SQLite from using an index for `entity_type`.
 */
const MARK_SENT_SALES = `UPDATE sales SET synced = 1, updated_at = ?
  WHERE synced = 0 AND EXISTS (SELECT 1 FROM transactions t WHERE t.id = sales.id AND t.synced = 1)
    AND id NOT IN (SELECT substr(entity_id, instr(entity_id, ':') + 1) FROM sync_queue
      WHERE ${SQL_OPEN} AND +entity_type IN ('transactions', 'sales', 'orders', 'order_cancellations'))`;

export async function reconcileSalesSyncedFlag(db?: LocalDb): Promise<number> {
  const { changes } = await withLocalDb((db) => db.run(MARK_SENT_SALES, [nowIso()]), db);
  return logged(changes, '[reconcileSalesSynced] Cleared stuck sales.synced on', 'row(s)');
}
