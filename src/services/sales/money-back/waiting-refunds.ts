// Money that no provider sends back: it was paid out to the outlet already, or the provider has declined. A person
// decides how the customer gets it.
import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { deleteRow, updateRow } from '#db/rows.ts';
import { MAY_BE_PAID_BACK } from '#db/schema/index-conditions.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { decidedRefundCreditId, keptFromDecisionIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import { type Refunds, refundedCents, refundsOf, UNDECIDED } from '#lib/trade/money/refunds.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, isEqual, type JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { REFUND_DECLINED_MESSAGE } from '../returns/codes.ts';
import { IS_CALLED_OFF } from '../transactions/returns-sql.ts';
import { getTransaction, type TransactionWithItems } from '../transactions/stored-sale.ts';
import { queueTransaction, queueTransactionChange } from '../transactions/upload.ts';
import { keepSpentCredit } from './keep-spent-credit.ts';
import { OtherMoneyBack } from './other-money-back.ts';

export interface WaitingRefund {
  /** Of the return, or of the sale that was voided. */
  id: string;
  /**
   * Empty where a return names no sale in `payment_ref`.
   */
  saleId: string;
  customerName: string | null;
  /**
   * False without a customer and for the walk-in customer, neither of whom can hold store credit.
   */
  hasAccount: boolean;
  /** What the customer owes. Store credit pays that first. */
  debtCents: number;
  /**
   * The part that still waits for a decision, not all that was refunded.
   */
  cents: number;
  /** Of that, what stays here if it is paid in cash: store credit that the void took back was spent. */
  keptCents: number;
  /**
   * True where the upload of a return is parked because the provider declined; otherwise no way
   * was chosen yet.
   */
  isDeclined: boolean;
}

/** The parked row of a return that the provider has declined. One on its way again may yet be refunded. */
const DECLINED_ROW = `SELECT q.id FROM sync_queue q WHERE q.entity_type = 'transactions' AND q.sync_status = 'failed'
  AND q.retry_policy_reason = 'needs_review' AND q.last_error = ? AND q.entity_id = t.store_id || ':' || t.id`;

/**
 * A void without an undecided part yields NULL here, which is not above 0, so the row drops out.
 */
const WAITS_AFTER_VOID = `${jsonOrEmpty('t.metadata')} ->> '$.void.refundedBy.${UNDECIDED}' > 0`;

/**
 * The sign of the total picks the test. A return waits if its method is undecided or its upload is
 * parked, unless it was called off; anything else must be cancelled and hold undecided money. The
 * left join keeps sales without a customer.
 */
const WAITING = `SELECT t.*, (${DECLINED_ROW}) AS outboxId, customer.name AS customerName, customer.is_default AS isWalkIn,
    customer.credit_balance_cents AS balanceCents
  FROM transactions t LEFT JOIN customers customer ON customer.id = t.customer_id
  WHERE t.store_id = ? AND ${MAY_BE_PAID_BACK} AND t.deleted_at IS NULL AND iif(t.total_cents < 0,
    NOT ${IS_CALLED_OFF} AND (t.payment_method = '${UNDECIDED}' OR outboxId IS NOT NULL),
    t.payment_status = 'cancelled' AND ${WAITS_AFTER_VOID}) ORDER BY t.created_at`;

type Row = TransactionWithItems & {
  outboxId: string | null;
  customerName: string | null;
  isWalkIn: number | null;
  balanceCents: number | null;
};

/**
 * A voided sale keeps its positive total, while a return's is negative.
 */
const isVoid = ({ total_cents }: Pick<Row, 'total_cents'>): boolean => total_cents > 0;

/**
 * A void keeps its refunds under `metadata.void`, a return in its own metadata. Handing over the
 * void as if it were the metadata lets the same helpers read both.
 */
const refundOf = (row: Pick<Row, 'total_cents' | 'payment_method' | 'metadata'>) =>
  isVoid(row) ? { metadata: asRecord(row.metadata).void } : row;

/**
 * Which ways count as waiting: after a refusal it is those that go through the provider, otherwise
 * the undecided ones. `waitingRefundOf` adds them up and `decided` replaces them, so both must use
 * this list.
 */
const waysOf = ({ outboxId }: Pick<Row, 'outboxId'>) => (outboxId ? BY_PROVIDER : wordGroup(UNDECIDED));

/**
 * The message is bound first because `DECLINED_ROW` stands in the select list, ahead of the
 * store's placeholder.
 */
const readWaiting = (storeId: string, db: LocalDb) => db.all<Row>(WAITING, [REFUND_DECLINED_MESSAGE, storeId]);

/**
 * Serves both the list and the check in `decideWaitingRefund`, so that what was shown and what is
 * decided are reckoned alike.
 */
function waitingRefundOf(row: Row): WaitingRefund {
  const cents = refundedCents(refundOf(row), waysOf(row));
  const debtCents = readBalance(row.balanceCents, !row.isWalkIn).dueCents;
  const spentCents = isVoid(row) ? nonNegativeCents(asRecord(asRecord(row.metadata).void).spentCents) : 0;
  // No more is kept than the refund holds, than was spent, or than the customer owes. A refund of
  // 1000 with 300 spent and a debt of 200 keeps 200, and 800 is handed out.
  return {
    id: row.id,
    saleId: isVoid(row) ? row.id : (row.payment_ref ?? ''),
    customerName: row.customerName,
    hasAccount: row.customer_id !== null && !row.isWalkIn,
    debtCents,
    cents,
    keptCents: Math.min(cents, spentCents, debtCents),
    isDeclined: row.outboxId !== null,
  };
}

export const listWaitingRefunds = (storeId: string, db?: LocalDb): Promise<WaitingRefund[]> =>
  withLocalDb(async (db) => (await readWaiting(storeId, db)).map(waitingRefundOf), db);

/**
 * Used as the new `payment_method` of a return and as the key in `refundedBy`.
 */
type Decision = 'cash' | 'store_credit';

export interface DecidedRefund {
  id: string;
  saleId: string;
  customerName: string | null;
  /**
   * What the customer really got, after deducting what was kept.
   */
  cents: number;
  way: string;
  at: string;
}

/**
 * Sorted by the time of the decision, not of the sale, and cut off at 100.
 */
const DECIDED = `SELECT t.*, (SELECT name FROM customers WHERE id = t.customer_id) AS customerName FROM transactions t
  WHERE t.store_id = ? AND t.deleted_at IS NULL AND ${MAY_BE_PAID_BACK}
    AND ${jsonOrEmpty('t.metadata')} ->> '$.decidedRefund.at' IS NOT NULL
  ORDER BY ${jsonOrEmpty('t.metadata')} ->> '$.decidedRefund.at' DESC LIMIT 100`;

export const listDecidedRefunds = (storeId: string, db?: LocalDb): Promise<DecidedRefund[]> =>
  withLocalDb(async (db) => {
    const rows = await db.all<Row>(DECIDED, [storeId]);
    return rows.map((row) => {
      const { at, way, cents, keptCents } = asRecord(asRecord(row.metadata).decidedRefund);
      const saleId = isVoid(row) ? row.id : (row.payment_ref ?? '');
      const { id, customerName } = row;
      // The stored `cents` are gross: 1000 with 200 kept is listed as 800.
      return {
        id,
        saleId,
        customerName,
        cents: nonNegativeCents(cents) - nonNegativeCents(keptCents),
        way: String(way),
        at: String(at),
      };
    });
  }, db);

/** The money of `row` as it is recorded once it goes `way`. */
function decided(
  row: Row,
  way: Decision,
  { cents, keptCents }: WaitingRefund,
): { payment_method?: string; metadata: JsonRecord } {
  // Drops the ways that were waiting and keeps the parts already settled. If 300 went back in cash
  // and 700 waits, choosing cash leaves 300 here and records 1000 in `refundedBy`.
  const others = Object.entries(refundsOf(refundOf(row))).filter(([each]) => !waysOf(row).includes(each));
  const refunds: Refunds = Object.fromEntries(others);
  const refundedBy = { ...refunds, [way]: (refunds[way] ?? 0) + cents };
  const decidedRefund = { at: nowIso(), way, cents, ...(way === 'cash' && keptCents > 0 && { keptCents }) };
  // A void keeps its payment method, which tells how the sale was paid. The old void is spread
  // first, since whoever merges this replaces `void` as a whole and would lose its other fields.
  if (isVoid(row))
    return { metadata: { void: { ...asRecord(asRecord(row.metadata).void), refundedBy }, decidedRefund } };
  // The method is about to be overwritten, so the former one is kept as `declinedMethod`.
  const details = { refundMethod: way, refundStatus: 'completed', override: true, declinedMethod: row.payment_method };
  return { payment_method: way, metadata: { ...details, refundedBy, decidedRefund } };
}

/** On every till the case is closed with the first decision that reaches the cloud. `shown`: as whoever decides saw it. */
export function decideWaitingRefund(storeId: string, id: string, way: Decision, shown?: WaitingRefund): Promise<void> {
  const decide = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    // Read again inside the transaction: a decision made since the list was drawn must stop this
    // one before cash is paid twice.
    const waiting = (await readWaiting(storeId, db)).find((row) => row.id === id);
    const row = waiting && (await getTransaction(id, db));
    if (!waiting || !row) throw new UserError('This refund is no longer waiting. Hand back no cash.');
    const refund = waitingRefundOf(waiting);
    // If the amounts or the debt have changed since they were shown, nothing is written and the
    // error carries the new figures.
    if (shown && !isEqual(shown, refund)) throw new OtherMoneyBack(refund);
    const { cents, keptCents } = refund;
    const changes = { ...decided(waiting, way, refund), updated_at: nowIso() };
    // The row gets the whole metadata with the changes merged in at the top level, while `changes`
    // keeps just the new keys for the upload.
    const stored = { ...changes, metadata: JSON.stringify({ ...asRecord(row.metadata), ...changes.metadata }) };
    await updateRow('transactions', id, stored, db);
    // A declined return is parked as a failed upload. That entry is removed and the complete
    // transaction is queued as a create with the chosen way, under its own id as idempotency key.
    if (waiting.outboxId) {
      await deleteRow('sync_queue', waiting.outboxId, db);
      await queueTransaction(db, { ...row, ...stored }, { operation: 'create', idempotencyKey: id });
    } else {
      // Here only the changed metadata keys are sent, not the merged copy that was stored.
      await queueTransactionChange(db, row, { ...changes, metadata: JSON.stringify(changes.metadata) });
    }
    // Whoever decides pays from the drawer, also for a sale of a visit.
    if (way === 'cash')
      return keepSpentCredit(db, { ...row, visit_id: null }, keptFromDecisionIdForSale(id), keptCents);
    // Looked up after the row was updated and queued, so a missing holder must throw: that makes
    // the transaction fail as a whole instead of closing the case without any credit.
    const holderId = await accountHolderId(row.customer_id, db);
    if (!holderId) throw new UserError('Store credit needs a named customer. Pay in cash instead.');
    const entry = { id: decidedRefundCreditId(id), transactionId: id, notes: 'Refund as store credit' };
    // The full amount is booked as negative, so 1000 goes in as -1000. Nothing is held back on
    // this path; `keptCents` matters for cash alone.
    await recordCreditTransaction(holderId, storeId, -cents, 'credit', entry, db);
  };
  return withDbTransaction(decide, {
    reason: 'return-items',
    label: `decideWaitingRefund:${id}`,
  });
}
