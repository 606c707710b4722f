// A customer's account. The balance on the customer's row moves in the same transaction as the row that explains it.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { deleteRow, getRow, insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { type LedgerCause, tenderOfEntry } from '#lib/trade/money/ledger-cause.ts';
import { creditRowBalanceAmount, movesBalanceSql } from '#lib/trade/money/ledger-rows.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { VOID_OF } from '#services/outbox/edit-payload.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { markServerWins } from '#services/outbox/marks.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_WAITING, sqlSendable } from '#services/outbox/rules.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { BookScope } from '../books/scope.ts';
import { type ChequeDetails, serializeChequeDetails } from '../cheques/details.ts';
import { queryStoreOutstandingCredit } from '../collecting/debtors.ts';
import type { CreditTransaction, CreditTransactionType } from '../types.ts';

interface CreditTransactionOptions {
  id?: string;
  /** The sale that the row belongs to. */
  transactionId?: string | null;
  /** The sale whose void writes it. */
  voidOf?: string;
  /** Where the type leaves it open: a `payment` is cash. */
  tender?: PaymentMethodId;
  cause?: LedgerCause | null;
  /** Of the settlement that it is saved by. */
  requestKey?: string | null;
  notes?: string | null;
  recordedBy?: string | null;
  visitId?: string | null;
  chequeDetails?: ChequeDetails | null;
}

/** An increment, never a total from memory, so that two writers can't lose each other's change. */
export async function moveBalance(customerId: string, cents: number, at: string, db: LocalDb): Promise<void> {
  if (cents === 0) return;
  const sql = 'UPDATE customers SET credit_balance_cents = credit_balance_cents + ?, updated_at = ? WHERE id = ?';
  await db.run(sql, [cents, at, customerId]);
}

/** What the ledger rows that have arrived ahead of their customer come to, by customer. */
export async function readEarlyBalances(customerIds: readonly string[], db: LocalDb): Promise<Map<string, number>> {
  const sql = `SELECT customer_id AS id, SUM(amount_cents) AS cents FROM credit_transactions entry
    WHERE customer_id IN (SELECT value FROM ${SQL_LIST} WHERE value NOT IN (SELECT id FROM customers))
      AND ${movesBalanceSql('entry')} GROUP BY customer_id`;
  const found = await db.all<{ id: string; cents: number }>(sql, [listOf(customerIds)]);
  return new Map(found.map(({ id, cents }) => [id, cents]));
}

const createPayload = (entry: CreditTransaction, { chequeDetails = null, voidOf }: CreditTransactionOptions) => ({
  ...entry,
  [VOID_OF]: voidOf,
  transaction_id: entry.transaction_id ?? undefined,
  notes: entry.notes ?? undefined,
  recorded_by: entry.recorded_by ?? undefined,
  cheque_details: chequeDetails,
});

/** `amountCents` above 0 raises what the customer owes. The caller has checked the amount and the customer. */
export function recordCreditTransaction(
  customerId: string,
  storeId: string,
  amountCents: number,
  type: CreditTransactionType,
  options: CreditTransactionOptions = {},
  db?: LocalDb,
): Promise<CreditTransaction> {
  const write = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    const entry: CreditTransaction = {
      id: options.id ?? newOutletId(storeId),
      customer_id: customerId,
      store_id: storeId,
      transaction_id: options.transactionId ?? null,
      amount_cents: Math.round(amountCents),
      type,
      tender: options.tender ?? tenderOfEntry(type),
      cause: options.cause ?? null,
      request_key: options.requestKey ?? null,
      notes: options.notes ?? null,
      recorded_by: options.recordedBy ?? null,
      visit_id: options.visitId ?? null,
      cheque_details: serializeChequeDetails(options.chequeDetails),
      created_at: nowIso(),
    };
    await insertRow('credit_transactions', entry, db);
    await moveBalance(customerId, creditRowBalanceAmount(entry), entry.created_at, db);
    const payload = createPayload(entry, options);
    await enqueue({ entityType: 'credit_transactions', entityId: entry.id, operation: 'create', payload }, db);
    requestSync(db);
    return entry;
  };
  return withDbTransaction(write, {
    db,
    changed: ['customers', 'credit_transactions'],
    reason: 'credit-transaction',
    label: `recordCreditTransaction:${customerId}`,
  });
}

/**
 * Takes back a row that the cloud never took. False where it may have it: then only another row makes up for it. Whoever is
 * told to send a row again can't know what became of an earlier try that nobody answered.
 */
export async function takeBackUnsentEntry(id: string, db: LocalDb): Promise<boolean> {
  const where = `entity_type = 'credit_transactions' AND entity_id = ? AND ${SQL_WAITING}
    AND NOT (last_error IS NOT NULL AND ${sqlSendable()})`;
  const [entry, [unsent]] = [await getRow('credit_transactions', id, db), await selectOutboxRows(where, [id], db)];
  if (!entry || !unsent) return false;
  await markServerWins(unsent.id, null, db);
  await deleteRow('credit_transactions', id, db);
  await moveBalance(entry.customer_id, 0 - creditRowBalanceAmount(entry), nowIso(), db);
  return true;
}

/** Newest first. A null limit gives every row. */
export function getCreditHistory(
  customerId: string,
  limit: number | null = 50,
  db?: LocalDb,
): Promise<Row<'credit_transactions'>[]> {
  // A sale's debt and the money taken with it can share an instant, and arrive in either order. The debt came first.
  const sql = `SELECT * FROM credit_transactions WHERE customer_id = ?
    ORDER BY created_at DESC, type = 'debit', rowid DESC LIMIT ${limit ?? -1}`;
  return withLocalDb((db) => db.all<Row<'credit_transactions'>>(sql, [customerId]), db);
}

/** What the customers in the viewer's book owe together. Store credit of others doesn't lower it. */
export const getTotalOutstandingCredit = async (storeId: string, scope?: BookScope, db?: LocalDb): Promise<number> =>
  (await queryStoreOutstandingCredit(storeId, scope, db)).outstandingCents;
