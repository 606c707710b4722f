import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { resolveAndValidateCreditTransactionScope } from '#services/customers/ledger/credit-scope.ts';
import { sqlOutboxStillSending } from '#services/outbox/rules.ts';
import { applyMappedRows } from '../../apply/mapped-row.ts';
import { readStored, runForEach, textOf, valuesOf } from '../../apply/stored-rows.ts';
import {
  ALLOCATION_TABLES,
  type AllocationTable,
  CREDIT_MAPPING,
  moveBalances,
  readLedgerEntries,
  readStandInsForUnsent,
  upsertAllocationRows,
} from '../../apply/tables/ledger.ts';
import { clearOutletRows, type ImportRun, importRows, inSteps, type Rows } from './import-run.ts';

/** Each customer owes the cloud's figure, with this device's unsent ledger rows in place of the cloud's copies. */
async function setBalances({ db, work }: ImportRun, customers: Rows, entries: Rows): Promise<void> {
  const balances = customers.map(({ id, credit_balance_cents }) => ({
    id,
    cents: Math.round(firstNumber(credit_balance_cents) ?? 0),
  }));
  const sql = 'UPDATE customers SET credit_balance_cents = ?1 WHERE id = ?2 AND credit_balance_cents <> ?1';
  await runForEach(db, sql, balances, ['cents', 'id']);

  const unsent = work.idsOf('credit_transactions');
  const listed = new Set<unknown>(valuesOf(customers, 'id'));
  const isOfListed = (entry: JsonRecord) => listed.has(entry.customer_id);
  const standIns = await readStandInsForUnsent(db);
  const inCloud = entries.filter(({ id }) => unsent.has(textOf(id)) || standIns.has(textOf(id)));
  const here = await readLedgerEntries(db, [...unsent]);
  await moveBalances(db, inCloud.filter(isOfListed), here.filter(isOfListed));
}

/** The ledger rows of customers who are here and not in the snapshot. The cloud may have merged one into another. */
const readUnlistedEntries = ({ db, storeId }: ImportRun, customers: Rows) =>
  db.all<JsonRecord>(
    `SELECT customer_id, type, amount_cents, cheque_details, deleted_at FROM credit_transactions
     WHERE customer_id IN (SELECT id FROM customers WHERE store_id = ? AND id NOT IN ${SQL_LIST})`,
    [storeId, listOf(valuesOf(customers, 'id'))],
  );

/**
 * A ledger row may arrive before its customer or sale. It is kept: the feed brings those later, but not this row again.
 */
export async function replaceCreditLedger(run: ImportRun, customers: Rows, entries: Rows): Promise<void> {
  const { db, storeId, now } = run;
  const stores = new Set([storeId]);
  const usable = entries.flatMap((entry) => {
    if (!entry.customer_id) return [];
    const scope = resolveAndValidateCreditTransactionScope({ ...entry, contextStoreId: storeId }, stores);
    if (!scope.ok) {
      console.warn('[LocalStoreService] Skipping credit row with invalid scope', entry.id, scope.error);
      return [];
    }
    return [{ ...entry, store_id: scope.storeId }];
  });

  const unlistedBefore = await readUnlistedEntries(run, customers);
  await clearOutletRows(run, 'credit_transactions');
  await importRows(run, 'credit_transactions', 'customer accounts', usable, (rows) =>
    applyMappedRows(db, 'credit_transactions', rows, CREDIT_MAPPING, now),
  );
  await setBalances(run, customers, usable);
  await moveBalances(db, unlistedBefore, await readUnlistedEntries(run, customers));
}

const PARENT_TABLES = {
  credit_transaction_id: 'credit_transactions',
  sale_id: 'transactions',
} as const;

const PARENT_COLUMNS: Record<AllocationTable, (keyof typeof PARENT_TABLES)[]> = {
  payment_allocations: ['credit_transaction_id', 'sale_id'],
  payment_balance_allocations: ['credit_transaction_id'],
  use_credit_allocations: ['sale_id'],
};

/** Writes those that are this outlet's, are not on their way up, and whose payment and sale are here. */
export async function importPaymentAllocationSnapshot(
  run: ImportRun,
  snapshot: Partial<Record<AllocationTable, Rows>>,
): Promise<void> {
  const { db, storeId } = run;
  for (const table of ALLOCATION_TABLES) {
    const listed = snapshot[table];
    if (!listed) continue;
    await clearOutletRows(run, table);
    // A repair brings back the outbox row of a share, and the share itself comes from here.
    const sql = `SELECT share.id FROM sync_queue q JOIN ${table} share ON share.id = q.entity_id
      WHERE q.entity_type = ? AND ${sqlOutboxStillSending('q')}`;
    const sending = new Set<unknown>(valuesOf(await db.all<JsonRecord>(sql, [table]), 'id'));
    let rows = listed.filter((row) => row.id && (row.tenant_id ?? row.store_id) === storeId && !sending.has(row.id));
    for (const column of PARENT_COLUMNS[table]) {
      const parents = await readStored(db, PARENT_TABLES[column], valuesOf(rows, column));
      rows = rows.filter((row) => parents.has(textOf(row[column])));
    }
    await inSteps(run, 'payments', rows, (part) => upsertAllocationRows(db, table, part));
  }
}
