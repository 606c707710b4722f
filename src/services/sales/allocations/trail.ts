// Which payments paid a sale, and where a payment went.

import { withLocalDb } from '#db/connection.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { EARLIER_BALANCE_LINE_ID } from './lines.ts';

export interface SalePayment {
  creditTransactionId: string;
  amountCents: number;
  paymentCreatedAt: string;
  paymentType: string;
  recordedByLabel: string | null;
}

export interface LegacySalePayment extends SalePayment {
  requestKey: string | null;
}

export interface SalePaymentApplication extends SalePayment {
  allocationId: string;
  status: string;
}

export interface PaymentShare {
  saleId: string;
  orderRef: string | null;
  amountCents: number;
  status: string;
}

const all = <T>(sql: string, params: SqlParams, db?: LocalDb) => withLocalDb((db) => db.all<T>(sql, params), db);

const paymentColumns = (recorder: string) => `payment.id AS creditTransactionId,
  payment.created_at AS paymentCreatedAt, payment.type AS paymentType,
  COALESCE((SELECT COALESCE(${personNameSql('users')}, email, phone) FROM users WHERE id = ${recorder}),
    ${recorder}) AS recordedByLabel`;

/** Shares of every status, the oldest payment first. */
export const listSalePaymentApplications = (saleId: string, db?: LocalDb): Promise<SalePaymentApplication[]> =>
  all(
    `SELECT share.id AS allocationId, share.amount_cents AS amountCents, lower(trim(share.status)) AS status,
       ${paymentColumns('share.recorded_by')}
     FROM payment_allocations share JOIN credit_transactions payment ON payment.id = share.credit_transaction_id
     WHERE share.sale_id = ? AND share.deleted_at IS NULL AND payment.deleted_at IS NULL
     ORDER BY payment.created_at, share.created_at`,
    [saleId],
    db,
  );

/** For whoever is about to take the money once more. A walk-in's payment names nobody. */
export async function paidInWords(saleId: string, db?: LocalDb): Promise<string> {
  const payments = await listSalePaymentApplications(saleId, db);
  const by = payments.findLast(({ status }) => status === 'applied')?.recordedByLabel;
  return by ? `The order is paid: ${by} took the money.` : 'The order is paid.';
}

/** Money that was booked on the sale without a share. What was given beyond its total paid something else. */
export async function listLegacySaleLinkedLedgerPayments(saleId: string, db?: LocalDb): Promise<LegacySalePayment[]> {
  const rows = await all<LegacySalePayment & { cause: string | null }>(
    `SELECT abs(payment.amount_cents) AS amountCents, payment.cause, payment.request_key AS requestKey,
       ${paymentColumns('payment.recorded_by')}
     FROM credit_transactions payment
     WHERE transaction_id = ?1 AND deleted_at IS NULL AND amount_cents < 0
       AND type IN ${PAYMENT_ENTRIES.list}
       AND id NOT IN (SELECT credit_transaction_id FROM payment_allocations WHERE sale_id = ?1 AND deleted_at IS NULL)
     ORDER BY created_at`,
    [saleId],
    db,
  );
  return rows.filter((row) => !isBeyondSale(row));
}

/**
 * Two tills that were both paid for one order write that down as one payment. It paid the order once: the other till's
 * share, which was reversed, tells nothing of it.
 */
const IS_OTHER_TILLS = `lower(trim(share.status)) = 'reversed' AND EXISTS (SELECT 1 FROM payment_allocations other
  WHERE other.credit_transaction_id = share.credit_transaction_id AND other.sale_id = share.sale_id
    AND other.deleted_at IS NULL AND lower(trim(other.status)) <> 'reversed')`;

export const listCreditTransactionAllocations = (paymentId: string, db?: LocalDb): Promise<PaymentShare[]> =>
  all(
    `SELECT saleId, orderRef, amount_cents AS amountCents, lower(trim(status)) AS status FROM (
       SELECT sale_id AS saleId, (SELECT NULLIF(trim(payment_ref), '') FROM transactions WHERE id = sale_id) AS orderRef,
         amount_cents, status, created_at
       FROM payment_allocations share
       WHERE credit_transaction_id = ?1 AND deleted_at IS NULL AND NOT (${IS_OTHER_TILLS})
       UNION ALL SELECT ?2, NULL, amount_cents, status, created_at
       FROM payment_balance_allocations WHERE credit_transaction_id = ?1 AND deleted_at IS NULL
     ) ORDER BY created_at`,
    [paymentId, EARLIER_BALANCE_LINE_ID],
    db,
  );

/** Deleted shares count: the payment was split once. */
export async function creditTransactionHasAllocationRows(paymentId: string, db?: LocalDb): Promise<boolean> {
  const sql = `SELECT 1 FROM payment_allocations WHERE credit_transaction_id = ?1
    UNION SELECT 1 FROM payment_balance_allocations WHERE credit_transaction_id = ?1`;
  return (await all(sql, [paymentId], db)).length > 0;
}
