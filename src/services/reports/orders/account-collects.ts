// Payments on account that have no sale, as rows of the order report.
import { nowIso } from '#lib/time.ts';
import type { CollectedPayment } from '#services/sales/payments/online/escrow.ts';
import { originFromVisitId } from '#services/sales/sale-origin.ts';
import type { OrderTicket } from './tickets.ts';

/**
 * Serves as the status label and the source label, and as the customer's name where the payment
 * has none.
 */
const LABEL = 'Account collect';

/**
 * Builds a ticket out of a payment alone. With no sale to name it, the payment reference becomes
 * both `id` and `paymentRef`. The one amount fills total, value, subtotal, paid and net payout: a
 * payment of 5000 reads 5000 in each of them, with nothing due and no items. The buyer counts as
 * having paid while the store's funds are still held.
 */
function toAccountCollectRow(storeId: string, payment: CollectedPayment): OrderTicket {
  const { payment_ref, amount_cents: cents } = payment;
  // `||` passes over an empty string as well as null. With neither time given, the row is dated at
  // the moment of the call, so a later load would date it anew.
  const orderDate = payment.created_at || payment.updated_at || nowIso();
  return {
    id: payment_ref,
    paymentRef: payment_ref,
    storeId,
    cashierId: null,
    cashierName: null,
    institutionName: null,
    departmentName: null,
    customerId: payment.customer_id,
    customerName: payment.customer_name || LABEL,
    customerPhone: payment.customer_phone,
    deliveryAddress: null,
    orderStatus: 'completed',
    fulfillmentStatus: 'not_required',
    ...({ statusKey: 'others', displayStatusKey: 'others', displayStatusLabel: LABEL } as const),
    ...({ saleChannel: 'pos', sourceLabel: LABEL } as const),
    visitId: payment.visit_id,
    origin: originFromVisitId(payment.visit_id),
    paymentMethod: 'mobile_money',
    paymentStatus: 'completed',
    buyerPaid: true,
    storeFundsReceived: false,
    areFundsReversed: false,
    ...({ storeFundsState: 'held_in_escrow', moneyStatusLabel: 'In escrow' } as const),
    escrowStatus: payment.escrow_status || 'held_in_escrow',
    payoutStatus: payment.payout_status || 'held',
    escrowHoldReason: null,
    escrowDisputeReason: null,
    couponDiscountCents: 0,
    marketplaceCommissionCents: 0,
    creditAppliedCents: 0,
    taxCents: 0,
    shippingCents: 0,
    feeTakenCents: 0,
    marketplaceNetPayoutCents: cents,
    totalCents: cents,
    valueCents: cents,
    amountPaidCents: cents,
    subtotalCents: cents,
    ...({ deliverySettlement: 'unset', deliveryPaymentStatus: 'not_applicable', deliveryDateLocked: false } as const),
    expectedDeliveryAt: null,
    proposedDeliveryAt: null,
    deliveredAt: null,
    fulfillmentBatchId: null,
    fulfillmentBatchCode: null,
    orderDate,
    createdAt: orderDate,
    updatedAt: payment.updated_at ?? orderDate,
    itemCount: 0,
    quantityTotal: 0,
    items: [],
    dueCents: 0,
    awaitingCents: 0,
    synced: true,
    metadata: {
      account_collect: true,
      payment_only: true,
      collect_escrow: true,
      payment_ref,
      hubtel_flow: 'direct_receive',
    },
  };
}

/**
 * Keeps the order and number of the payments. Nothing is merged here, so two payments with one
 * reference give two rows with the same `id`.
 */
export const collectPaymentsToRecords = (storeId: string, payments: readonly CollectedPayment[]): OrderTicket[] =>
  payments.map((payment) => toAccountCollectRow(storeId, payment));
