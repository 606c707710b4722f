// A movement counts as unsent until its upload is answered. The answer may be lost, refused or cut off after the cloud
// has saved it, and two tills that void one sale make the same movement. What the cloud sends down has arrived: its
// figures hold it, and adding it again would count the goods twice.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { readStockAuthority } from '#services/inventory/floor-stock.ts';
import type { UnsentMovement } from '#services/inventory/unsent-stock.ts';
import { FRESH_START, patchOutboxRows } from '#services/outbox/marks.ts';
import type { ApplyContext } from './applier.ts';
import { PROVISIONAL, SAVED_SINCE } from './dead-letters.ts';
import { runForEach, textOf } from './stored-rows.ts';
import { onFloorOf, readFloors } from './tables/stock.ts';

/** A legacy outlet's floor counts each unsent movement as a version of its own. The cloud's version now includes it. */
async function giveBackVersions({ db }: ApplyContext, arrived: readonly UnsentMovement[]): Promise<void> {
  const floors = await readFloors(db);
  for (const storeId of new Set(arrived.map((movement) => movement.storeId))) {
    if ((await readStockAuthority(db, storeId)) !== 'legacy') continue;
    const moved = onFloorOf(arrived, storeId, floors).map(({ productId }) => ({ productId, storeId }));
    const sql = 'UPDATE inventory SET version = version - 1 WHERE product_id = ? AND store_id = ?';
    await runForEach(db, sql, moved, ['productId', 'storeId']);
  }
}

/**
 * What was never sent from here another till has done too, as when both void a sale. Its figure came ahead of its row,
 * perhaps before the same was done here on top of it.
 */
async function takeOffRepeated({ db }: ApplyContext, arrived: readonly UnsentMovement[]): Promise<void> {
  const sql = `SELECT id FROM sync_queue WHERE id IN ${SQL_LIST} AND sync_status = 'pending' AND last_error IS NULL`;
  const neverSent = new Set(
    (await db.all<{ id: string }>(sql, [listOf(arrived.map(({ queueId }) => queueId))])).map(({ id }) => id),
  );
  const repeated = arrived.filter(({ queueId, change }) => neverSent.has(queueId) && change !== 0);
  if (repeated.length === 0) return;
  const floors = await readFloors(db);
  const moved = repeated.map((movement) => ({
    ...movement,
    place: movement.locationId ?? floors.get(movement.storeId),
  }));
  const onFloor = moved.filter(({ place, storeId }) => place === floors.get(storeId));
  const less = (table: string, column: string, where: string) =>
    `UPDATE ${table} SET ${column} = round(${column} - ?, 6) WHERE ${where}`;
  const ofPlace = less('inventory_balances', 'quantity_base', 'product_id = ? AND location_id = ?');
  await runForEach(db, ofPlace, moved, ['change', 'productId', 'place']);
  const ofOutlet = less('inventory', 'quantity', 'product_id = ? AND store_id = ?');
  await runForEach(db, ofOutlet, onFloor, ['change', 'productId', 'storeId']);
  await runForEach(db, less('products', 'stock_quantity', 'id = ?'), onFloor, ['change', 'productId']);
}

/** A figure that came before what it holds has unsent movements on top. It is written again once the cloud has sent all. */
async function rewriteFigures(db: LocalDb, productIds: readonly string[]): Promise<void> {
  await db.run(
    `UPDATE sync_dead_letters SET error_message = '${SAVED_SINCE}' WHERE error_message = '${PROVISIONAL}'
       AND table_name IN ('inventory', 'inventory_balances') AND payload ->> '$.data.product_id' IN ${SQL_LIST}`,
    [listOf(productIds)],
  );
}

/** Whoever counted has seen what was moved here before, so it no longer stands on top of the figure. Call with ledger rows. */
export async function settleCounted(
  db: LocalDb,
  ledgerRows: readonly (JsonRecord | null | undefined)[],
): Promise<void> {
  const counted = ledgerRows.flatMap((row) => (row?.reference_type === 'count' ? textOf(row.product_id) : []));
  if (counted.length > 0) await rewriteFigures(db, counted);
}

/**
 * Another till has done the same, but later. Whoever counted in between has seen what was done here, so the cloud must
 * still hear of it.
 */
const isEarlierHere = ({ madeAt }: UnsentMovement, arrivedAt: unknown): boolean =>
  (parseTimeMs(arrivedAt) ?? 0) > (parseTimeMs(madeAt) ?? 0);

/** Call before the figures that come with these ledger rows are written. */
export async function settleArrivedMovements<Context extends ApplyContext>(
  context: Context,
  ledgerRows: readonly JsonRecord[],
): Promise<Context> {
  const { db, work } = context;
  if (work.movements.length === 0 || ledgerRows.length === 0) return context;
  const known = new Map(ledgerRows.map(({ id, created_at }) => [id, created_at]));
  const [arrived, movements] = [
    work.movements.filter(({ adjustmentId }) => known.has(adjustmentId)),
    work.movements.filter(({ adjustmentId }) => !known.has(adjustmentId)),
  ];
  if (arrived.length === 0) return context;
  await takeOffRepeated(context, arrived);
  const at = nowIso();
  for (const [isEarlier, ofRows] of Map.groupBy(arrived, (each) => isEarlierHere(each, known.get(each.adjustmentId)))) {
    const state = isEarlier ? { server_timestamp: at } : ({ sync_status: 'synced', synced_at: at } as const);
    const ids = ofRows.map(({ queueId }) => queueId);
    await patchOutboxRows(ids, { ...FRESH_START, ...state }, db);
  }
  await giveBackVersions(context, arrived);
  await rewriteFigures(
    db,
    arrived.map(({ productId }) => productId),
  );
  return { ...context, work: { ...work, movements } };
}
