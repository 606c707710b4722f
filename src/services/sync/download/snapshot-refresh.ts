// Sets one kind of figure right from a snapshot, when it has drifted from the cloud's. Each is one transaction.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { JsonRecord } from '#lib/values.ts';
import { openApplyContext } from '../apply/apply-change.ts';
import { settleArrivedMovements } from '../apply/arrived-movements.ts';
import { applyMappedRows } from '../apply/mapped-row.ts';
import { textOf, valuesOf } from '../apply/stored-rows.ts';
import type { AllocationTable } from '../apply/tables/ledger.ts';
import { balanceKeyOf, readFloors, writeBalances } from '../apply/tables/stock.ts';
import { type ImportRun, type Rows, withStore } from './import/import-run.ts';
import { importPaymentAllocationSnapshot, replaceCreditLedger } from './import/ledger.ts';
import { importMovements, parkProvisional, replaceInventory } from './import/stock.ts';

/**
 * The context is opened inside the transaction, so the unsent work that it lists can't change
 * before the rows are written. If `work` throws, the steps before it are undone with it.
 */
function refresh<T>(storeId: string, work: (run: ImportRun) => Promise<T>): Promise<T> {
  return withDbTransaction(async (db) => work({ ...(await openApplyContext(db, storeId)), storeId }), {
    source: 'background-sync',
    reason: 'snapshot-refresh',
  });
}

/** Of a customer who is already here only the cloud's own figures are taken; names and contacts stay. */
async function writeCustomerSummaries({ db, storeId, now, work }: ImportRun, customers: Rows): Promise<void> {
  const named = withStore(customers, storeId).filter((customer) => customer.id);
  // All ids travel as one bound list, so the number of customers does not run into SQLite's limit
  // on parameters.
  const stored = await db.all<JsonRecord>(`SELECT * FROM customers WHERE id IN ${SQL_LIST}`, [
    listOf(valuesOf(named, 'id')),
  ]);
  const storedById = new Map(stored.map((customer) => [customer.id, customer]));
  // A customer who is new here is taken whole, with a stand-by name if none was sent. One who is
  // known starts from the local row, over which the three purchase figures are laid.
  const rows = named.map((sent) => {
    const local = storedById.get(sent.id);
    if (!local) return { ...sent, name: sent.name ?? 'Unknown Customer' };
    const { total_purchases_cents, total_visits, last_purchase_at, updated_at, deleted_at } = sent;
    const figures = { ...local, total_purchases_cents, total_visits, last_purchase_at };
    // An edit of this customer still waits to be sent, so owner, `updated_at` and `deleted_at`
    // stay as they are here.
    if (work.idsOf('customers').has(textOf(sent.id))) return figures;
    // The defaults step in for undefined but not for null: a missing `created_by` keeps the local
    // one, while a `primary_owner_id` of null clears it.
    const { created_by = local.created_by, primary_owner_id = local.primary_owner_id } = sent;
    return { ...figures, created_by, primary_owner_id, updated_at, deleted_at };
  });
  await applyMappedRows(db, 'customers', rows, {}, now);
}

/** Returns the number of customers given. */
export async function applyServerCreditSnapshot(
  storeId: string,
  customers: Rows,
  creditRows: Rows,
  allocations: Partial<Record<AllocationTable, Rows>> = {},
): Promise<number> {
  // An empty list means nothing to do. It does not reach `replaceCreditLedger`, so it can't clear
  // anything.
  if (!storeId || customers.length === 0) return 0;
  await refresh(storeId, async (run) => {
    await writeCustomerSummaries(run, customers);
    await replaceCreditLedger(run, customers, creditRows);
    await importPaymentAllocationSnapshot(run, allocations);
  });
  return customers.length;
}

/** Returns the number of stock rows given. */
export async function applyServerInventorySnapshot(
  storeId: string,
  { inventory, inventory_adjustments = [] }: { inventory: Rows; inventory_adjustments?: Rows },
): Promise<number> {
  if (!storeId || inventory.length === 0) return 0;
  await refresh(storeId, async (opened) => {
    // The later steps must use the run that comes back from here and not `opened`, which still has
    // the context from before the arrived movements were settled.
    const run = await settleArrivedMovements(opened, inventory_adjustments);
    await replaceInventory(run, inventory);
    await parkProvisional(run, 'inventory', inventory);
    await importMovements(run, inventory_adjustments);
  });
  return inventory.length;
}

/** Does nothing while the outlet has unsent stock changes. Returns the rows written plus those deleted. */
export async function applyServerBalancesSnapshot(storeId: string, rows: Rows): Promise<number> {
  if (!storeId) return 0;
  return refresh(storeId, async (run) => {
    // Stock entries begin with their outlet's id, so waiting changes of another outlet don't block
    // this one. The cloud's figures lack the unsent movements, and writing them would lose these.
    if ([...run.work.idsOf('inventory')].some((entityId) => entityId.startsWith(`${storeId}:`))) return 0;
    const own = withStore(rows, storeId).filter((row) => row.store_id === storeId && balanceKeyOf(row));
    // Of several rows with the same key the last one wins: 10 and then 12 for one product leaves
    // 12, and counts as one row.
    const kept = [...new Map(own.map((row) => [balanceKeyOf(row), row])).values()];
    await writeBalances(kept, run);

    const floorId = (await readFloors(run.db)).get(storeId);
    // Every kept row was written, but only the floor is pruned below; balances at other locations
    // stay even if the snapshot lacks them.
    const onFloor = kept.filter((row) => row.location_id === floorId);
    const { changes } = await run.db.run(
      `DELETE FROM inventory_balances WHERE store_id = ? AND location_id = ? AND product_id NOT IN ${SQL_LIST}`,
      [storeId, floorId, listOf(valuesOf(onFloor, 'product_id'))],
    );
    return kept.length + changes;
  });
}
