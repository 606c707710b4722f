import { withoutDust } from '#lib/quantity.ts';
import { cancelCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { CANCELLED, VOIDED } from '#lib/trade/orders/called-off.ts';
import { knownStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import { entryOf, type LedgerRow, saveLedgerRow } from '../customers/ledger.ts';
import { type Actor, can } from '../members/access.ts';
import { requireLocation } from '../stock/locations.ts';
import { countedSince, moveStock } from '../stock/movements.ts';
import { mayHaveAccount } from './account-debts.ts';
import { notePaidUnheard } from './late-payments.ts';
import { hasShortPickDecision } from './lines.ts';
import { endCasesOfPacked, notePaidTwice } from './paid-twice.ts';
import { isVoided, takeReturnCreditsBack } from './returns.ts';
import { coveredCents } from './sale-money.ts';
import type { Sale } from './sale-state.ts';
import { stageMetadata } from './stages.ts';
import { recountPurchases } from './transactions.ts';

function giveMoneyBack(cloud: Cloud, sale: Sale, reason: unknown, recorded_by?: string): void {
  const covered = coveredCents(cloud, sale, [cancelCreditIdForSale(sale.id)]);
  if (covered <= 0) return;
  // Somebody unknown here is named all the same: their till still has them in Review.
  if (!sale.customer_id || !mayHaveAccount(cloud, sale.customer_id)) {
    throw conflict(
      'This order is paid. Name its customer, so that the money can go to their account.',
      'PAID_CANCEL_NEEDS_CUSTOMER',
    );
  }
  saveLedgerRow(cloud, {
    id: cancelCreditIdForSale(sale.id),
    customer_id: sale.customer_id,
    store_id: sale.store_id,
    transaction_id: sale.id,
    amount_cents: -covered,
    type: 'adjustment',
    notes: `Order cancelled: ${reason}`,
    recorded_by,
  });
}

/** A debt that waited in Review at its till may arrive after its order was cancelled. */
export function giveLateDebtBack(cloud: Cloud, { type, transaction_id }: LedgerRow): void {
  const sale = type === 'debit' ? cloud.db.get('sales', transaction_id) : undefined;
  if (!sale || !CANCELLED.includes(sale.lifecycle_status)) return;
  giveMoneyBack(cloud, sale, asRecord(cloud.db.get('transactions', sale.id)?.metadata).cancelReason);
}

/**
 * A till that has not heard of the cancellation may void the order, and then gives the money back itself. `paidOutCents`: of an
 * order of which it found nothing, it has given back no more than that.
 */
export function letVoidReplaceCancellation(cloud: Cloud, saleId: string, paidOutCents = Infinity): void {
  const [sale, voided] = [cloud.db.get('sales', saleId), cloud.db.get('transactions', saleId)];
  if (!sale || !CANCELLED.includes(sale.lifecycle_status) || voided?.outcome !== 'voided') return;
  takeReturnCreditsBack(cloud, saleId);
  // None was given where the debt has yet to arrive.
  const credit = entryOf(cloud, { id: cancelCreditIdForSale(saleId), store_id: sale.store_id, type: 'adjustment' });
  if (credit)
    saveLedgerRow(cloud, {
      ...pick(credit, ['customer_id', 'store_id', 'transaction_id', 'type']),
      id: cloudId(cloud, 'void-offset', credit.id),
      amount_cents: Math.min(-credit.amount_cents, paidOutCents),
      notes: 'Given back when the order was voided',
    });
  save(cloud, 'sales', { id: saleId, lifecycle_status: 'voided' });
  notePaidUnheard(cloud, voided);
}

/**
 * Whoever has counted since the order was cancelled has seen its goods, however late the cloud hears of that. What nobody
 * had packed was on its shelf all along, so whoever has counted since it "left" has missed it.
 */
function giveStockBack(cloud: Cloud, actor: Actor, sale: Sale, cancelledAt: string): void {
  const wasPacked = sale.fulfillment_status !== 'placed';
  const taken = cloud.db.all<{ product_id: string; location_id: string | null; change: number; left_at: string }>(
    `SELECT product_id, location_id, sum(quantity_change) AS change, max(created_at) AS left_at
     FROM inventory_adjustments WHERE reference_id = ?
     GROUP BY product_id, location_id, iif(?, '', created_at) HAVING iif(?, change < 0, change <> 0)`,
    ...[sale.id, Number(wasPacked), Number(wasPacked)],
  );
  for (const { product_id, location_id, change, left_at } of taken) {
    const shelf = requireLocation(cloud, actor.store, location_id);
    // Packed goods may still have stood there as somebody counted.
    const ofThem = { product_id, quantity: 0 - change, since: left_at };
    const backAt = wasPacked && left_at < cancelledAt ? (countedSince(cloud, shelf, ofThem) ?? cancelledAt) : left_at;
    moveStock(cloud, shelf, {
      product_id,
      location_id,
      quantity_change: withoutDust(-change),
      adjustment_type: 'return',
      reason: 'Order cancelled',
      adjusted_by: actor.userId,
      reference_type: 'void',
      reference_id: sale.id,
      created_at: backAt,
    });
  }
}

/** Whoever packs says what was missing before they hand out its money. Else somebody has to ask who had it. */
function noteUndecidedRefund(cloud: Cloud, saleId: string): void {
  const refund = cloud.db.get('transactions', shortRefundIdForSale(saleId));
  if (!refund || isVoided(refund) || hasShortPickDecision(cloud, saleId)) return;
  notePaidTwice(cloud, refund.id, {
    at: refund.created_at,
    by: refund.cashier_id,
    cents: refundedCents(refund, IN_CASH),
  });
}

function assertCancellable(actor: Actor, sale: Sale): void {
  if (VOIDED.includes(sale.lifecycle_status)) throw conflict('This sale was voided.', 'SALE_VOIDED');
  const stage = knownStage(sale.fulfillment_status);
  if (!stage || stage === 'delivered' || sale.buyer_payment_status.endsWith('refunded')) {
    throw conflict('These goods were handed over. Record a return instead.', 'DELIVERED_USE_RETURNS');
  }
  if (stage !== 'placed' && !can(actor, OWNER_OR_MANAGER)) {
    throw conflict(
      'Work on this order has started. Only the owner or a manager can cancel it.',
      'CANCEL_FULFILLMENT_STARTED',
    );
  }
  if (!['not_received', 'received'].includes(sale.store_funds_status)) {
    throw conflict('This order was paid online and must be refunded.', 'PAID_CANCEL_REQUIRES_REFUND');
  }
}

interface Cancelled {
  reason: string;
  at?: string;
  /** When its goods were back. */
  backAt?: string;
}

export function cancelOrder(
  cloud: Cloud,
  actor: Actor,
  sale: Sale,
  { reason, at: cancelledAt = cloud.nowIso(), backAt = cancelledAt }: Cancelled,
): { alreadyCancelled: boolean } {
  const { id } = sale;
  if (CANCELLED.includes(sale.lifecycle_status)) return { alreadyCancelled: true };
  assertCancellable(actor, sale);
  noteUndecidedRefund(cloud, id);
  endCasesOfPacked(cloud, id);
  giveMoneyBack(cloud, sale, reason, actor.userId);
  giveStockBack(cloud, actor, sale, backAt);
  const metadata = {
    ...asRecord(cloud.db.get('transactions', id)?.metadata),
    ...stageMetadata('cancelled'),
    cancelReason: reason,
    cancelledAt,
  };
  save(cloud, 'transactions', { id, payment_status: 'cancelled', metadata });
  save(cloud, 'sales', { id, lifecycle_status: 'cancelled', fulfillment_status: 'cancelled' });
  if (cloud.db.get('orders', id)) save(cloud, 'orders', { id, status: 'cancelled', fulfillment_status: 'cancelled' });
  recountPurchases(cloud, sale.customer_id);
  return { alreadyCancelled: false };
}
