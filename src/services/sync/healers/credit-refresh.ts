// The feed moves a balance only by its ledger rows. One that the cloud holds without them comes this way.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { findParkedRow } from '../apply/dead-letters.ts';
import { readStored, textOf, valuesOf } from '../apply/stored-rows.ts';
import { ledgerEffect } from '../apply/tables/customers.ts';
import { ALLOCATION_TABLES, readLedgerEntries, readStandInsForUnsent } from '../apply/tables/ledger.ts';
import { applyServerCreditSnapshot } from '../download/snapshot-refresh.ts';
import { SQL_ON_ITS_WAY } from '../push/turns.ts';
import { differs, type RefreshOptions, type RefreshOutcome, refreshFromSnapshot } from './refresh.ts';
import type { ServerCounts } from './server-counts.ts';

const CREDIT_OUTBOX_TYPES = ['customers', 'credit_transactions', ...ALLOCATION_TABLES];

/** Two ranges of the index, so that customers who owe nothing are not read. */
const balancesSql = (sign: string) =>
  `SELECT credit_balance_cents AS cents FROM customers WHERE store_id = ?1 AND credit_balance_cents ${sign} 0 AND deleted_at IS NULL`;

/**
 * What the ledger rows in the outbox add to the outlet's figures. The cloud's lack them: taken for drift, a payment that
 * waits in Review would have the outlet downloaded every few minutes, all day.
 */
async function measureUnsentCredit(db: LocalDb, storeId: string) {
  // These rows may belong to any outlet; the customer's own `store_id` sorts them out further
  // down.
  const unsent = await selectOutboxRows(`entity_type = 'credit_transactions' AND ${SQL_OPEN}`, [], db);
  const waiting = await readLedgerEntries(
    db,
    unsent.map((row) => row.entity_id),
  );
  // These are in the cloud's figures alone.
  const standIns = await Promise.all(
    Array.from(await readStandInsForUnsent(db), (id) => findParkedRow(db, 'credit_transactions', id)),
  );
  // The sign is turned because these amounts are missing from the local balance, not added to it.
  // Subtracting the negative effect later puts them in, as the cloud has them. Ids without a
  // parked row are dropped.
  const left = standIns.flatMap((row): JsonRecord[] =>
    row ? [{ ...row, amount_cents: -Number(row.amount_cents) }] : [],
  );
  const entries = [...waiting, ...left];
  const ids = valuesOf(entries, 'customer_id');
  const customers = await readStored(db, 'customers', ids, ['store_id', 'deleted_at', 'credit_balance_cents']);
  // Grouped by customer because whether someone owes depends on all their entries together, not on
  // each one.
  const changes = [...Map.groupBy(entries, (entry) => textOf(entry.customer_id))].flatMap(([id, rows]) => {
    const customer = customers.get(id);
    // Skips customers of other outlets, deleted ones and those not stored here, to match the rows
    // that the local totals are taken from.
    if (customer?.store_id !== storeId || customer.deleted_at) return [];
    // The balance already includes the unsent entries, so taking their effect off gives the
    // balance before them. With 0 now and an effect of -300, it was 300: one customer fewer owes,
    // and `due` is -1. With 200 now it was 500, and `due` is 0.
    const [after, cents] = [customer.credit_balance_cents ?? 0, sumBy(rows, ledgerEffect)];
    return [{ cents, due: Number(after > 0) - Number(after - cents > 0) }];
  });
  return { sum: sumBy(changes, ({ cents }) => cents), due: sumBy(changes, ({ due }) => due) };
}

export async function detectServerCreditDrift(db: LocalDb, storeId: string, counts?: ServerCounts | null) {
  // `total` gives 0 where `sum` would give NULL for no rows, and `cents > 0` counts 1 for each
  // customer who owes. Negative balances enter the sum but not that count. `?1` stands in both
  // halves, so the outlet is bound once.
  const local = await db.first<{ sum: number; due: number }>(
    `SELECT total(cents) AS sum, total(cents > 0) AS due FROM (${balancesSql('>')} UNION ALL ${balancesSql('<')})`,
    [storeId],
  );
  const unsent = await measureUnsentCredit(db, storeId);
  // Subtracting leaves what the cloud should hold: 700 here with an unsent effect of -300 is
  // compared as 1000.
  const localCreditBalanceSum = (local?.sum ?? 0) - unsent.sum;
  const localCustomersWithDue = (local?.due ?? 0) - unsent.due;
  const serverCreditBalanceSum = firstNumber(counts?.customers_credit_balance_sum);
  const serverCustomersWithDue = firstNumber(counts?.customers_with_due);
  return {
    localCreditBalanceSum,
    localCustomersWithDue,
    serverCreditBalanceSum,
    serverCustomersWithDue,
    serverBalanceMismatch: differs(serverCreditBalanceSum, localCreditBalanceSum),
    serverDueCountMismatch: differs(serverCustomersWithDue, localCustomersWithDue),
  };
}

/** A row whose outlet can't be told counts as this one's. */
async function isSendingCredit(storeId: string): Promise<boolean> {
  const rows = await selectOutboxRows(`entity_type IN ${SQL_LIST} AND ${SQL_ON_ITS_WAY}`, [
    listOf(CREDIT_OUTBOX_TYPES),
  ]);
  return rows.some(({ entity_id, payload }) => {
    // The outlet may be named in the payload itself or in its `data`, and the first name found
    // counts. An entity id that starts with the outlet's id is enough, whatever the payload says.
    const records = [asRecord(payload), asRecord(asRecord(payload).data)];
    const named = firstText(...records.flatMap((record) => [record.store_id, record.storeId, record.tenant_id]));
    return entity_id.startsWith(`${storeId}:`) || (named ?? storeId) === storeId;
  });
}

export function refreshCreditFromServer(storeId: string, options: RefreshOptions = {}): Promise<RefreshOutcome> {
  // Shared by the two callbacks below, so that the log can show what the check found. It stays
  // undefined if `hasDrifted` was never called.
  let drift: Awaited<ReturnType<typeof detectServerCreditDrift>> | undefined;
  return refreshFromSnapshot(storeId, options, {
    stampKey: 'local_integrity:last_server_credit_refresh',
    lists: ['customers', 'credit_transactions', ...ALLOCATION_TABLES],
    hasUnsentWork: () => isSendingCredit(storeId),
    async hasDrifted(db) {
      drift = await detectServerCreditDrift(db, storeId, options.serverCounts);
      return drift.serverBalanceMismatch || drift.serverDueCountMismatch;
    },
    async write(snapshot) {
      const { customers, credit_transactions: entries } = snapshot;
      // A snapshot without customers is not applied, and null is returned in place of a count.
      if (customers.length === 0) return null;
      const applied = await applyServerCreditSnapshot(storeId, customers, entries, snapshot);
      const facts = { storeId, applied, creditTransactions: entries.length, drift };
      console.info('[serverCreditRefresh] Applied server credit snapshot', facts);
      return applied;
    },
  });
}
