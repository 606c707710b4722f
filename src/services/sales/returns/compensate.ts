// Undoes a return that the cloud has refused for good, mostly because another till took the same goods back first.
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import type { LedgerCause } from '#lib/trade/money/ledger-cause.ts';
import { returnClearedDebtId, returnCreditTakenBackId } from '#lib/trade/money/ledger-ids.ts';
import { REFUSED_RETURN_NOTE_PREFIX } from '#lib/trade/money/ledger-notes.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { type InPlaceOfCash, refundedCents, refundsOf, WAYS_IN_PLACE } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { liftOfflineReadOnly } from '#services/auth/session/offline-read-only.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { recordCreditTransaction, takeBackUnsentEntry } from '#services/customers/ledger/ledger.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { getTransaction, readOrderNumber } from '../transactions/stored-sale.ts';
import { queueTransaction } from '../transactions/upload.ts';
import { moveReturnStock, returnedSaleIdOf } from './return-stock.ts';
import { refreshOriginalReturnStatus } from './returned-so-far.ts';

interface Why {
  cause: LedgerCause;
  notes: string;
  voidOf?: string;
}

async function oweAgain(db: LocalDb, row: Row<'transactions'>, why: Why) {
  const credit = await getRow('credit_transactions', returnClearedDebtId(row.id), db);
  if (!credit || (await takeBackUnsentEntry(credit.id, db))) return;
  const options = { ...why, transactionId: credit.transaction_id ?? row.id, recordedBy: row.cashier_id };
  await recordCreditTransaction(credit.customer_id, row.store_id, Math.abs(credit.amount_cents), 'debit', options, db);
}

/** Once, however many tills and reasons there are for it. */
export async function takeStoreCreditBack(db: LocalDb, row: Row<'transactions'>, why: Why): Promise<void> {
  const id = returnCreditTakenBackId(row.id);
  const [cents, holderId] = [refundsOf(row).store_credit ?? 0, await accountHolderId(row.customer_id, db)];
  if (!holderId || cents === 0 || (await getRow('credit_transactions', id, db))) return;
  const entry = { ...why, id, transactionId: row.id, recordedBy: row.cashier_id };
  await recordCreditTransaction(holderId, row.store_id, cents, 'debit', entry, db);
}

/**
 * A void has taken the store credit back before. The cloud may have that row without the credit, which then still has to go
 * up, or have lost the row as it was set back.
 */
async function sendTakenBackAgain(db: LocalDb, { id }: Row<'transactions'>): Promise<boolean> {
  const payload = await getRow('credit_transactions', returnCreditTakenBackId(id), db);
  if (payload)
    await enqueue({ entityType: 'credit_transactions', entityId: payload.id, operation: 'create', payload }, db);
  return payload !== null;
}

/** What the customer got in place of cash. Whoever can't take it back tells the cashier. */
const TAKE_BACK: Record<InPlaceOfCash, typeof takeStoreCreditBack> = { store_credit: takeStoreCreditBack };

async function refreshSale(db: LocalDb, row: Row<'transactions'>): Promise<void> {
  if (isShortRefund(row)) return;
  const sale = await getRow('sales', returnedSaleIdOf(row), db);
  const versionThen = firstNumber(asRecord(row.metadata).saleVersion) ?? Infinity;
  // A newer copy is the cloud's, which never counted this return and may count some that have not arrived here.
  if (sale && sale.version <= versionThen) await refreshOriginalReturnStatus(sale.id, db);
}

const CAUSES = new Map([
  ['OVER_RETURN', 'the goods had come back at another till already'],
  ['SALE_FULLY_REFUNDED', 'the goods had come back at another till already'],
  ['SALE_VOIDED', 'the sale had been voided at another till'],
]);

/** Undoing the return brings no cash back into the drawer, so somebody must know. */
async function tellOfPaidRefund(row: Row<'transactions'>, code: string, currency: string): Promise<void> {
  const cents = refundedCents(row, IN_CASH);
  if (cents === 0) return;
  const amount = formatCurrency(cents, currency);
  showInfo(
    `Return for order #${await readOrderNumber(returnedSaleIdOf(row))} was refused`,
    `${amount} was handed back in cash here, but ${CAUSES.get(code) ?? `the cloud refused the return (${code})`}. It stays under Payment issues until somebody says that it came back.`,
  );
}

export async function compensateRejectedReturn(returnId: string, code = 'OVER_RETURN'): Promise<void> {
  const undo = async (db: LocalDb) => {
    liftOfflineReadOnly(db);
    const row = await getRow('transactions', returnId, db);
    if (!row || asRecord(row.metadata).type !== 'return' || CALLED_OFF.includes(row.payment_status)) return null;
    await moveReturnStock(db, row, 'undo');
    const why = { cause: 'return_refused', notes: `${REFUSED_RETURN_NOTE_PREFIX} ${row.id}` } as const;
    const isTakenBack = await sendTakenBackAgain(db, row);
    if (!isTakenBack && !(await takeBackUnsentEntry(row.id, db)))
      for (const way of WAYS_IN_PLACE) await TAKE_BACK[way](db, row, why);
    await oweAgain(db, row, why);
    const notes = `${row.notes ?? ''} [rejected: ${code}]`;
    const changes = { payment_status: 'cancelled', outcome: 'refused', notes, updated_at: nowIso() };
    await updateRow('transactions', returnId, changes, db);
    // The other tills count the drawer too, and that cash is gone.
    const sent = refundedCents(row, IN_CASH) > 0 && (await getTransaction(returnId, db));
    if (sent) await queueTransaction(db, sent, { operation: 'create' });
    await attempt('[transactionService] Failed to refresh original status after compensate:', () =>
      withSavepoint(db, (db) => refreshSale(db, row)),
    );
    return { row, currency: (await getRow('sales', returnedSaleIdOf(row), db))?.currency };
  };
  const label = `compensateRejectedReturn:${returnId}`;
  const undone = await withDbTransaction(undo, { label });
  if (undone) await tellOfPaidRefund(undone.row, code, knownCurrency(undone.currency));
}
