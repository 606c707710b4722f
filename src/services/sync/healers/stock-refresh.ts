// Floor stock that has drifted from the cloud's, at outlets of either stock authority.
import type { LocalDb } from '#db/types.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import { findFloorLocationId } from '#services/inventory/floor-stock.ts';
import { countLedgerInventoryMismatch } from '#services/inventory/ledger-reconcile.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN, sqlOutboxStillSending } from '#services/outbox/rules.ts';
import { lastConfirmedMovement } from '../apply/confirmed-stock.ts';
import { readLocalWork } from '../apply/local-work.ts';
import { readFloors, unsentOnFloor } from '../apply/tables/stock.ts';
import { applyServerBalancesSnapshot, applyServerInventorySnapshot } from '../download/snapshot-refresh.ts';
import { differs, type RefreshOptions, type RefreshOutcome, refreshFromSnapshot } from './refresh.ts';
import type { ServerCounts } from './server-counts.ts';

/**
 * SQLite's total() gives 0.0 over no rows, where sum() would give null, so the sum is a number
 * even for an empty table. The key fills the one placeholder in `from`; a null key matches no row,
 * since nothing equals NULL in SQL, and measures as 0 rows with sum 0. `column` and `from` go into
 * the statement as they are, so pass them only fixed text.
 */
async function measure(db: LocalDb, column: string, from: string, key: string | null) {
  const sql = `SELECT count(*) AS count, total(${column}) AS sum FROM ${from}`;
  return (await db.first<{ count: number; sum: number }>(sql, [key])) ?? { count: 0, sum: 0 };
}

/**
 * An entity id belongs to the outlet when it begins with the outlet's id and a colon, which is
 * what instr() = 1 tests. Unlike LIKE, instr() takes % and _ literally. `state` is spliced in as
 * SQL and must hold no placeholder, as only the prefix is bound.
 */
const hasMovement = async (storeId: string, state: string): Promise<boolean> =>
  (await countOutboxRows(`entity_type = 'inventory' AND ${state} AND instr(entity_id, ?) = 1`, [`${storeId}:`])) > 0;

/**
 * Reads the device's side once and sets it against the counts. A figure the cloud did not send
 * yields no mismatch, so without any counts only the ledger can speak for drift.
 */
export async function detectServerInventoryDrift(db: LocalDb, storeId: string, counts?: ServerCounts | null) {
  const local = await measure(db, 'quantity', 'inventory WHERE store_id = ? AND deleted_at IS NULL', storeId);
  // The cloud's sum lacks them. One that waits in Review would pass for drift for as long as it stays there.
  const unsent = unsentOnFloor((await readLocalWork(db)).movements, storeId, await readFloors(db));
  // Taking the unsent changes back out gives the figure the cloud should have: a floor of 7 after
  // an unsent change of -3 is 7 - (-3) = 10, and agrees with a cloud sum of 10.
  const localQuantitySum = local.sum - sumBy([...unsent.values()], (change) => change);
  const serverQuantitySum = firstNumber(counts?.inventory_quantity_sum);
  return {
    // It counts only where the cloud gives no sum.
    ledgerMismatch:
      serverQuantitySum === null
        ? await countLedgerInventoryMismatch(db, storeId, await lastConfirmedMovement(db, storeId))
        : 0,
    localInventoryRows: local.count,
    localQuantitySum,
    serverInventoryRows: counts?.inventory ?? null,
    serverQuantitySum,
    serverCountMismatch: differs(counts?.inventory, local.count),
    serverQuantityMismatch: differs(serverQuantitySum, localQuantitySum),
  };
}

export function refreshFloorInventoryFromServer(
  storeId: string,
  options: RefreshOptions = {},
): Promise<RefreshOutcome> {
  // Kept from the check for the log line in write(). A forced refresh skips the check, so it logs
  // undefined here.
  let drift: Awaited<ReturnType<typeof detectServerInventoryDrift>> | undefined;
  return refreshFromSnapshot(storeId, options, {
    stampKey: 'local_integrity:last_server_inventory_refresh',
    lists: ['inventory', 'inventory_adjustments'],
    // A movement that waits in Review does not hold this refresh back; the drift check has already
    // taken unsent movements out of the local sum.
    hasUnsentWork: () => hasMovement(storeId, sqlOutboxStillSending()),
    async hasDrifted(db) {
      drift = await detectServerInventoryDrift(db, storeId, options.serverCounts);
      return drift.serverCountMismatch || drift.serverQuantityMismatch || drift.ledgerMismatch > 0;
    },
    // An empty list becomes null and is reported as an empty snapshot, so nothing is written over
    // the floor on the strength of it. The mark of the attempt then stays, and the next unforced
    // try waits out the throttle.
    async write(snapshot) {
      if (snapshot.inventory.length === 0) return null;
      const rows = await applyServerInventorySnapshot(storeId, snapshot);
      console.info('[serverInventoryRefresh] Applied server inventory snapshot', { storeId, rows, drift });
      return rows;
    },
  });
}

/**
 * Takes nothing off for unsent movements, so the figures mean something only when none are open;
 * both callers see to that first. The cloud's raw figures go to differs(), because one that is no
 * number has to count as different, while firstNumber() would make it null and so agree.
 */
export async function detectServerBalancesDrift(db: LocalDb, storeId: string, counts?: ServerCounts | null) {
  const floorId = await findFloorLocationId(db, storeId);
  const local = await measure(db, 'quantity_base', 'inventory_balances WHERE location_id = ?', floorId);
  const [rows, sum] = [counts?.inventory_balances_floor_count, counts?.inventory_balances_floor_quantity_sum];
  return {
    localFloorRows: local.count,
    localFloorQuantitySum: local.sum,
    serverFloorRows: firstNumber(rows),
    serverFloorQuantitySum: firstNumber(sum),
    serverCountMismatch: differs(rows, local.count),
    serverQuantityMismatch: differs(sum, local.sum),
  };
}

/**
 * The throttle stamp is kept per outlet here, so a refresh of one outlet does not delay another's.
 * A null from the writer passes straight through as a snapshot that lacks the rows.
 */
export const refreshBalancesFromServer = (storeId: string, options: RefreshOptions = {}): Promise<RefreshOutcome> =>
  refreshFromSnapshot(storeId, options, {
    stampKey: `local_integrity:last_server_balances_refresh:${storeId}`,
    lists: ['inventory_balances'],
    // Also for a movement in Review: the writer would refuse, and the outlet be downloaded in vain at every cycle.
    hasUnsentWork: () => hasMovement(storeId, SQL_OPEN),
    async hasDrifted(db) {
      const drift = await detectServerBalancesDrift(db, storeId, options.serverCounts);
      return drift.serverCountMismatch || drift.serverQuantityMismatch;
    },
    write: (snapshot) => applyServerBalancesSnapshot(storeId, snapshot.inventory_balances),
  });
