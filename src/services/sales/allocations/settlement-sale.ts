/*
 * Loads a sale with the payment status of the transaction that has the same id, and judges from
 * the two statuses whether the sale is settled.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { normalizeTransactionPaymentStatus, PAID_BY_BUYER } from '#lib/trade/money/payment-status.ts';

/** `payment_status` is its transaction's. */
export type SettlementSale = Row<'sales'> & { payment_status: string | null };

/**
 * The left join keeps a sale that has no transaction; its `payment_status` is then null.
 */
export function loadSettlementSale(saleId: string, db?: LocalDb): Promise<SettlementSale | null> {
  const sql = 'SELECT s.*, t.payment_status FROM sales s LEFT JOIN transactions t ON t.id = s.id WHERE s.id = ?';
  return withLocalDb((db) => db.first<SettlementSale>(sql, [saleId]), db);
}

/**
 * One of the two statuses is enough, so a sale can be settled while the other still lags.
 */
export const isSaleSettled = (sale: { buyer_payment_status?: string | null; payment_status?: string | null }) =>
  PAID_BY_BUYER.includes(sale.buyer_payment_status) ||
  normalizeTransactionPaymentStatus(sale.payment_status) === 'completed';
