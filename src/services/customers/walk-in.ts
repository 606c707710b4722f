// Every outlet has one walk-in customer. Two devices, or an old database, can leave more: they are folded into one.
import { withLocalDb } from '#db/connection.ts';
import { deleteRow, insertRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { sumBy } from '#lib/values.ts';
import { enqueue, enqueueEdit } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { requireCustomer } from './customer-list.ts';
import { repointCustomerRows, repointTillAfterCommit } from './server-merge.ts';
import type { Customer } from './types.ts';
import { DUPLICATE_DEFAULT_MERGE_REASON } from './upload-payloads.ts';

type CustomerRow = Row<'customers'>;

/** The one that survives comes first. */
function walkInRows(storeId: string, db?: LocalDb): Promise<CustomerRow[]> {
  // Finds rows by flag or by name. Defaults come first, then rows not deleted, then the oldest,
  // with the id as the last tie-break, so that the same rows give the same survivor on any device.
  const sql = `SELECT * FROM customers WHERE store_id = ? AND (is_default = 1 OR name = ?)
    ORDER BY is_default DESC, deleted_at IS NOT NULL, created_at, id`;
  return withLocalDb((db) => db.all<CustomerRow>(sql, [storeId, WALK_IN_CUSTOMER_NAME]), db);
}

/**
 * Null means there is work to do: no row, several rows, or a single one that has the name but not
 * the flag.
 */
const soleWalkInId = ([first, second]: CustomerRow[]): string | null =>
  first?.is_default && !second ? first.id : null;

/**
 * Stores the row and queues its upload on the same db, so that within the caller's transaction
 * both happen or neither does.
 */
async function createWalkIn(storeId: string, db: LocalDb): Promise<string> {
  const now = nowIso();
  const row = {
    id: newOutletId(storeId),
    store_id: storeId,
    name: WALK_IN_CUSTOMER_NAME,
    total_purchases_cents: 0,
    credit_balance_cents: 0,
    total_visits: 0,
    created_at: now,
    updated_at: now,
  };
  await insertRow('customers', { ...row, is_default: 1 }, db);
  // The upload carries the flags as booleans, where the table holds 1.
  const payload = { ...row, is_default: true, is_active: true };
  await enqueue({ entityType: 'customers', entityId: row.id, operation: 'create', payload }, db);
  return row.id;
}

/**
 * Moves the loser's rows to the survivor before deleting it, so that none are left pointing at a
 * missing customer. The delete is queued with merge_into_customer_id, which tells the receiver
 * that this is a merge and where the rows went. The till follows only after the commit, as a
 * rollback could not undo a change to a live cart.
 */
async function mergeAway(loser: CustomerRow, survivorId: string, db: LocalDb): Promise<void> {
  await repointCustomerRows(loser.id, survivorId, db);
  await deleteRow('customers', loser.id, db);
  const payload = {
    id: loser.id,
    store_id: loser.store_id,
    name: loser.name || null,
    phone: loser.phone || null,
    town: loser.town || null,
    merge_into_customer_id: survivorId,
    consolidation_reason: DUPLICATE_DEFAULT_MERGE_REASON,
    loser_is_default: loser.is_default === 1,
  };
  await enqueue({ entityType: 'customers', entityId: loser.id, operation: 'delete', payload }, db);
  repointTillAfterCommit(loser.id, survivorId, db);
}

async function consolidateCustomers(survivor: CustomerRow, losers: CustomerRow[], db: LocalDb): Promise<string> {
  const rows = [survivor, ...losers];
  console.warn('[CustomerService] Found duplicate/invalid default customers, consolidating...', rows.length);
  // The survivor takes over the figures of all the rows: balances of 500 and -200 leave it with
  // 300. They must be summed before the losers are deleted, and merging moves the ledger rows
  // without changing a balance again.
  const totals = {
    total_purchases_cents: sumBy(rows, (row) => row.total_purchases_cents),
    credit_balance_cents: sumBy(rows, (row) => row.credit_balance_cents),
    total_visits: sumBy(rows, (row) => row.total_visits),
  };
  // Also brings back a survivor that was deleted or inactive.
  const role = { is_default: 1, is_active: 1, deleted_at: null, updated_at: nowIso() };
  await updateRow('customers', survivor.id, { ...totals, ...role }, db);
  // Only the role is queued, not the totals, and only for a survivor that lacked the flag.
  if (!survivor.is_default) await enqueueEdit('customers', survivor, role, db);
  // One after another, as all the merges write through the same transaction.
  for (const loser of losers) await mergeAway(loser, survivor.id, db);
  return survivor.id;
}

/** Reads again inside the transaction, so that two callers at the first start make one row. */
async function settleWalkIn(storeId: string, db: LocalDb): Promise<string> {
  const rows = await walkInRows(storeId, db);
  const [first, ...others] = rows;
  requestSync(db);
  // A single row without the flag goes through consolidation with no losers, which just gives it
  // the role.
  return soleWalkInId(rows) ?? (first ? consolidateCustomers(first, others, db) : createWalkIn(storeId, db));
}

/**
 * The usual case, one flagged row, is answered by a plain read. A transaction is opened only when
 * something must be created or merged, and the customer is then read by id, so the caller sees the
 * merged totals.
 */
export async function getOrCreateDefaultCustomer(storeId: string, db?: LocalDb): Promise<Customer> {
  const id =
    soleWalkInId(await walkInRows(storeId, db)) ??
    (await withDbTransaction((db) => settleWalkIn(storeId, db), {
      db,
      label: `getOrCreateDefaultCustomer:${storeId}`,
    }));
  return requireCustomer(id, db);
}
