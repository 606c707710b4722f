// A movement counts as unsent until its upload is answered. The answer may be lost, refused or cut off after the cloud
// has saved it, and two tills that void one sale make the same movement. What the cloud sends down has arrived: its
// figures hold it, and adding it again would count the goods twice.
import { nowIso } from '#lib/time.ts';
import { readStockAuthority } from '#services/inventory/floor-stock.ts';
import { FRESH_START, patchOutboxRows } from '#services/outbox/marks.ts';
import type { ApplyContext } from './applier.ts';
import { PROVISIONAL, SAVED_SINCE } from './dead-letters.ts';
import type { UnsentMovement } from './local-work.ts';
import { runForEach } from './stored-rows.ts';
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

/** A figure that came some pages before its movements has them on top. It is written again once the cloud has sent all. */
async function rewriteFigures({ db }: ApplyContext, arrived: readonly UnsentMovement[]): Promise<void> {
  const sql = `UPDATE sync_dead_letters SET error_message = '${SAVED_SINCE}' WHERE error_message = '${PROVISIONAL}'
    AND table_name IN ('inventory', 'inventory_balances') AND payload ->> '$.data.product_id' = ?`;
  await runForEach(
    db,
    sql,
    arrived.map(({ productId }) => ({ productId })),
    ['productId'],
  );
}

/** Call before the figures that come with these ledger rows are written, with the ids of the rows. */
export async function settleArrivedMovements<Context extends ApplyContext>(
  context: Context,
  ledgerIds: readonly unknown[],
): Promise<Context> {
  const { db, work } = context;
  if (work.movements.length === 0 || ledgerIds.length === 0) return context;
  const known = new Set(ledgerIds);
  const [arrived, movements] = [
    work.movements.filter(({ adjustmentId }) => known.has(adjustmentId)),
    work.movements.filter(({ adjustmentId }) => !known.has(adjustmentId)),
  ];
  if (arrived.length === 0) return context;
  await patchOutboxRows(
    arrived.map(({ queueId }) => queueId),
    { ...FRESH_START, sync_status: 'synced', synced_at: nowIso() },
    db,
  );
  await giveBackVersions(context, arrived);
  await rewriteFigures(context, arrived);
  return { ...context, work: { ...work, movements } };
}
