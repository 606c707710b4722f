import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { resolveAndValidateCreditTransactionScope } from '#services/customers/ledger/credit-scope.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { refreshSalePaidStateForAllocations } from '#services/sales/allocations/paid-state.ts';
import { type Applier, type ApplyContext, deleteRows, findChangedHere, keyFrom, mirror } from '../applier.ts';
import { applyMappedRows, type RowMapping } from '../mapped-row.ts';
import { readStored, runForEach, textOf, valuesOf } from '../stored-rows.ts';
import { ledgerEffect } from './customers.ts';

const factOf = (name: 'tender' | 'cause' | 'request_key') => (entry: JsonRecord) =>
  withFactsFromNotes('credit_transactions', entry)[name];

export const CREDIT_MAPPING: RowMapping<'credit_transactions'> = {
  from: {
    updated_at: (entry, now) => entry.updated_at || entry.created_at || now,
    tender: factOf('tender'),
    cause: factOf('cause'),
    request_key: factOf('request_key'),
  },
  // Another row may have stood under this id, somebody's cheque for one. Nothing else of it stays.
  preserveIfMissing: ['tender', 'cause', 'request_key'],
  blankIsMissing: true,
  isDatedByCloud: true,
};

export async function readLedgerEntries(db: LocalDb, ids: string[]): Promise<JsonRecord[]> {
  const columns = ['customer_id', 'type', 'amount_cents', 'cheque_details', 'deleted_at'] as const;
  return [...(await readStored(db, 'credit_transactions', ids, columns)).values()];
}

/** Takes `before` off its customers' balances and puts `after` on. A merge moves a row to another customer. */
export async function moveBalances(db: LocalDb, before: readonly JsonRecord[], after: readonly JsonRecord[]) {
  const moves = new Map<unknown, number>();
  const count = (entry: JsonRecord, sign: number) =>
    moves.set(entry.customer_id, (moves.get(entry.customer_id) ?? 0) + sign * ledgerEffect(entry));
  for (const entry of before) count(entry, -1);
  for (const entry of after) count(entry, 1);
  const moved = [...moves].filter(([, cents]) => cents !== 0).map(([id, cents]) => ({ id, cents }));
  const sql = 'UPDATE customers SET credit_balance_cents = credit_balance_cents + ? WHERE id = ?';
  await runForEach(db, sql, moved, ['cents', 'id']);
}

async function withBalancesInStep(rows: readonly JsonRecord[], db: LocalDb, write: () => Promise<void>) {
  const ids = valuesOf(rows, 'id');
  const before = await readLedgerEntries(db, ids);
  await write();
  await moveBalances(db, before, await readLedgerEntries(db, ids));
}

async function withCheckedStore(rows: readonly JsonRecord[], { db, storeId }: ApplyContext): Promise<JsonRecord[]> {
  const customers = await readStored(db, 'customers', valuesOf(rows, 'customer_id'), ['store_id']);
  const stores = new Set((await db.all<{ id: string }>('SELECT id FROM stores')).map((store) => store.id));
  return rows.map((row) => {
    const customer = customers.get(textOf(row.customer_id));
    const scope = resolveAndValidateCreditTransactionScope({ ...row, contextStoreId: storeId, customer }, stores);
    if (!scope.ok) throw new Error(`[${scope.error.code}] ${scope.error.message}`);
    return { ...row, store_id: scope.storeId };
  });
}

/**
 * A sale that was marked as paid here falls back when its payment turns out not to count, as when a colleague has seen
 * the cheque bounce. The cloud's sale need not come along: there it may never have been paid.
 */
async function recheckPaidMarks(saleIds: readonly string[], db: LocalDb): Promise<void> {
  const marked = await db.all<{ sale_id: string; store_id: string }>(
    `SELECT sale_id, store_id FROM sale_allocation_paid_marks WHERE sale_id IN ${SQL_LIST}`,
    [listOf(saleIds)],
  );
  for (const [storeId, marks] of Map.groupBy(marked, (mark) => mark.store_id)) {
    await refreshSalePaidStateForAllocations(
      storeId,
      marks.map((mark) => mark.sale_id),
      db,
    );
  }
}

const UNSENT_DEBTS = `SELECT DISTINCT transaction_id FROM credit_transactions
  WHERE type = 'debit' AND transaction_id IS NOT NULL
    AND id IN (SELECT entity_id FROM sync_queue WHERE entity_type = 'credit_transactions' AND ${SQL_OPEN})`;

/**
 * The cloud books a sale's debt itself where it does not come. While that debt waits here, perhaps in Review, the cloud's row
 * stays out: it would count twice, and a void would give it back twice.
 */
export async function readStandInsForUnsent(db: LocalDb): Promise<ReadonlySet<string>> {
  const debts = await db.all<{ transaction_id: string }>(UNSENT_DEBTS);
  return new Set(debts.map((debt) => missingDebtIdForSale(debt.transaction_id)));
}

const creditTransactions = mirror('credit_transactions', {
  touches: ['customers'],
  ageColumn: 'version',
  async findHeld(rows, context) {
    const { work, ownSaves, db } = context;
    // It is taken back once the debts have come, which may be told on a later page than these.
    const mayBeOver = ({ id, transaction_id }: JsonRecord) =>
      ownSaves !== undefined && id === missingDebtIdForSale(textOf(transaction_id));
    if (work.idsOf('credit_transactions').size === 0) return mayBeOver;
    const isChangedHere = await findChangedHere('credit_transactions', keyFrom('id'), rows, context);
    const standIns = await readStandInsForUnsent(db);
    return (row) => isChangedHere(row) || standIns.has(textOf(row.id)) || mayBeOver(row);
  },
  async write(rows, context) {
    const { db, now } = context;
    const entries = await withCheckedStore(rows, context);
    await withBalancesInStep(rows, db, () => applyMappedRows(db, 'credit_transactions', entries, CREDIT_MAPPING, now));
    await recheckPaidMarks(valuesOf(entries, 'transaction_id'), db);
  },
  // An order that is packed here may need its id.
  remove: (rows, context) =>
    withBalancesInStep(rows, context.db, () => deleteRows('credit_transactions')(rows, context)),
});

export const ALLOCATION_TABLES = [
  'payment_allocations',
  'payment_balance_allocations',
  'use_credit_allocations',
] as const;

export type AllocationTable = (typeof ALLOCATION_TABLES)[number];

export function upsertAllocationRows(db: LocalDb, table: AllocationTable, rows: readonly JsonRecord[]): Promise<void> {
  return applyMappedRows(db, table, rows, {
    from: {
      store_id: (row) => row.tenant_id ?? row.store_id,
      updated_at: (row, now) => row.updated_at || row.created_at || now,
      version: (row) => Math.max(1, firstNumber(row.version) ?? 1),
    },
    skipOnUpdate: ['store_id'],
    preserveIfMissing: ['recorded_by'],
    blankIsMissing: true,
  });
}

export const LEDGER_APPLIERS: Applier[] = [
  creditTransactions,
  ...ALLOCATION_TABLES.map((table) =>
    mirror(table, {
      async write(rows, { db }) {
        await upsertAllocationRows(db, table, rows);
        await recheckPaidMarks(valuesOf(rows, 'sale_id'), db);
      },
    }),
  ),
];
