// One ticket of the order reports, from its transaction, its order and its sale.

import { feesTaken } from '#lib/trade/money/delivery-fees.ts';
import { HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { normalizeTransactionPaymentStatus, WAS_PAID } from '#lib/trade/money/payment-status.ts';
import { clearedDebtCents } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { listedStage, NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { missingTaxCents } from '#lib/trade/orders/short-supply.ts';
import { firstNumber, firstText, type JsonRecord, statusWord, sumBy } from '#lib/values.ts';
import { isDeliverLaterMode } from '#services/sales/delivery-fields.ts';
import {
  normalizeDeliveryPaymentStatus,
  normalizeDeliverySettlement,
} from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { fulfillmentModeFromSource, isImmediateTillHandover } from '#services/sales/fulfillment/delivery/handover.ts';
import { fulfillmentStatusLabel, standingOf } from '#services/sales/fulfillment/stages/status-words.ts';
import { creditAppliedCentsFromMetadata } from '#services/sales/part-paid.ts';
import {
  moneyStatusLabelFor,
  resolveStoreFundsState,
  storeFundsStatusToState,
} from '#services/sales/records/money-status.ts';
import {
  type ParsedTransactionMetadata,
  parseTransactionMetadata,
  saleChannelLabel,
} from '#services/sales/records/sale-metadata.ts';
import { originFromVisitId } from '#services/sales/sale-origin.ts';
import { visitIdFromLedgerRow } from '#services/sales/visit-id.ts';
import type { OrderReportStatusKey } from './statuses.ts';
import type { OrderReportItem, StoredOrder } from './stored-rows.ts';

/**
 * Metadata may hold a flag as a boolean or as text in any case. A missing value becomes the text
 * "undefined" and so reads as false, as does the number 1.
 */
const readsTrue = (value: unknown): boolean => String(value).toLowerCase() === 'true';

/**
 * A confirmation on the order settles the matter, even while the transaction still says pending.
 */
function paymentStatusOf(row: StoredOrder): string {
  if (row.order_payment_confirmed_at) return 'completed';
  const known = normalizeTransactionPaymentStatus(row.payment_status);
  // A stored word that normalises to pending is kept as it stands, and only a missing one becomes
  // `pending`.
  return known === 'pending' ? statusWord(row.payment_status, known) : known;
}

/**
 * Finds how far the goods have come, as a raw stage that statusKeyOf maps to a listed one. It
 * needs the payment status first, because a ticket without any recorded stage is judged partly by
 * whether it was paid.
 */
function stageOf(row: StoredOrder, meta: ParsedTransactionMetadata, paymentStatus: string): string {
  if (statusWord(meta.fulfillmentStatus) === NOT_REQUIRED) return 'delivered';
  // The sale's own stage goes before the metadata's, and that before the order's.
  const stage = statusWord(row.sale_fulfillment_status, meta.fulfillmentStatus, row.order_fulfillment_status);
  // Only the words for delivered are folded into one. Others pass unchanged, so `shipped` stays in
  // `fulfillmentStatus` while the status key becomes `out_for_delivery`.
  if (stage) return listedStage(stage) === 'delivered' ? 'delivered' : stage;
  // Without a stage, a completed order counts as handed over, and so does a paid sale with no
  // customer on it.
  if (statusWord(row.order_status) === 'completed' || (!row.customer_id && paymentStatus === 'completed'))
    return 'delivered';
  // What remains is delivered unless it was booked for later: the old booking in the tests becomes
  // `placed` here and is listed as `new`.
  return isDeliverLaterMode(meta.raw?.fulfillmentMode ?? meta.raw?.fulfillment_mode) ? 'placed' : 'delivered';
}

/**
 * The first match wins: cancelled before closed, and closed before the stage. A cancelled order
 * that was already out for delivery therefore reads as cancelled.
 */
function statusKeyOf(
  row: StoredOrder,
  details: JsonRecord,
  paymentStatus: string,
  stage: string,
): OrderReportStatusKey {
  if (row.is_undone_return) return 'cancelled';
  const orderStatus = statusWord(row.order_status);
  // A till's order has no `orders` row, and may be cancelled in its sale alone.
  if ([orderStatus, paymentStatus, row.sale_lifecycle_status].some(CALLED_OFF.includes)) return 'cancelled';
  if (orderStatus === 'closed' || readsTrue(details.closed ?? details.isClosed)) return 'closed';
  // A stage without a listed counterpart falls back on the order: `closed` if that is completed,
  // otherwise `others`.
  return listedStage(stage) ?? (orderStatus === 'completed' ? 'closed' : 'others');
}

/**
 * Collects the amounts in cents, preferring the sale's columns to those of the order, the
 * transaction and the metadata.
 */
function amountsOf(row: StoredOrder, details: JsonRecord, items: readonly OrderReportItem[]) {
  // Only null or undefined moves on to the next source, so a stored subtotal of zero stands and
  // the items are not summed.
  const subtotalCents = row.sale_subtotal_cents ?? row.subtotal_cents ?? sumBy(items, (item) => item.subtotalCents);
  const taxCents = row.sale_tax_cents ?? row.tax_cents ?? 0;
  const { shippingCents, shipping_cents, amountReceivedCents, amount_received_cents } = details;
  // Null and zero both leave the two short supply fields out of the row altogether.
  const short = row.sale_short_supply_goods_cents;
  const totalCents =
    firstNumber(row.sale_total_cents, row.order_total_cents, row.total_amount_cents, row.total_cents) ??
    subtotalCents + taxCents;
  // `amountPaidCents` has no zero to fall back on, unlike shipping and the coupon discount, so an
  // unrecorded payment stays distinct from one of nothing.
  return {
    couponDiscountCents: row.order_coupon_discount_cents ?? 0,
    marketplaceCommissionCents: row.order_marketplace_commission_cents,
    marketplaceNetPayoutCents: row.order_marketplace_net_payout_cents,
    totalCents,
    /** What it adds to the day: without goods that were never supplied, and with what a return took off a debt. */
    valueCents: totalCents - row.left_behind_cents - clearedDebtCents({ metadata: details }),
    amountPaidCents: firstNumber(row.sale_amount_paid_cents, amountReceivedCents, amount_received_cents),
    creditAppliedCents: creditAppliedCentsFromMetadata(details),
    subtotalCents,
    taxCents,
    ...(short && {
      shortSupplyGoodsCents: short,
      shortSupplyTaxCents: missingTaxCents({
        total_cents: totalCents,
        tax_cents: taxCents,
        short_supply_goods_cents: short,
        short_supply_tax_cents: row.sale_short_supply_tax_cents,
      }),
    }),
    shippingCents: firstNumber(row.sale_shipping_cents, row.order_shipping_cents, shippingCents, shipping_cents) ?? 0,
    /** Of a delivery fee that was raised since. */
    feeTakenCents: sumBy(feesTaken(details), ({ cents }) => cents),
  };
}

/**
 * Lets what is known of the payment fill in an escrow status that the order has not recorded yet.
 */
function escrowStatusOf(row: StoredOrder, buyerPaid: boolean): string {
  const status = firstText(row.order_escrow_status) ?? 'not_applicable';
  const isHeld = buyerPaid && HELD_IN_ESCROW.includes(firstText(row.payment_method, row.order_payment_method));
  // Only the two statuses that say nothing was received give way to a paid, escrow-held method.
  // Any other recorded status stands.
  if (isHeld && ['not_applicable', 'awaiting_payment'].includes(status)) return 'held_in_escrow';
  // A sale whose store funds are in escrow counts as held too, but only where the order has no
  // status of its own.
  return row.sale_store_funds_status === 'in_escrow' && status === 'not_applicable' ? 'held_in_escrow' : status;
}

/**
 * Works out who holds the money. The escrow status depends on `buyerPaid`, and the store's state
 * may depend on both, so they are computed in that order.
 */
function moneyStateOf(row: StoredOrder, paymentStatus: string) {
  const [hasOrder, revenueRecognized] = [Boolean(row.order_id), row.order_revenue_recognized === 1];
  // Recognised revenue implies that the buyer paid, whatever the payment status says.
  const buyerPaid = WAS_PAID.includes(paymentStatus) || revenueRecognized;
  const escrowStatus = escrowStatusOf(row, buyerPaid);
  const payoutStatus = firstText(row.order_payout_status) ?? 'not_ready';
  // A store funds status on the sale decides alone. The order's escrow, payout and revenue are
  // consulted only when it is missing.
  const storeFundsState = row.sale_store_funds_status
    ? storeFundsStatusToState(row.sale_store_funds_status)
    : resolveStoreFundsState({ hasOrder, buyerPaid, revenueRecognized, escrowStatus, payoutStatus });
  // Recognised revenue counts as received only while the sale has no funds status, so a sale
  // marked otherwise is not overruled by its order.
  return {
    paymentMethod: firstText(row.order_payment_method, row.payment_method),
    paymentStatus,
    buyerPaid,
    storeFundsReceived: storeFundsState === 'paid_out' || (!row.sale_store_funds_status && revenueRecognized),
    storeFundsState,
    areFundsReversed: row.sale_store_funds_status === 'reversed',
    escrowStatus,
    payoutStatus,
    escrowHoldReason: row.order_escrow_hold_reason,
    escrowDisputeReason: row.order_escrow_dispute_reason,
  };
}

function deliveryOf(row: StoredOrder, meta: ParsedTransactionMetadata) {
  const details = meta.raw ?? {};
  // Worked out ahead of the result because the proposed date falls back on it. Dates pass through
  // as text without being parsed, so a booking that says `soon` proposes `soon`.
  const expectedDeliveryAt = firstText(meta.expectedDeliveryAt, row.order_expected_delivery_at);
  return {
    deliverySettlement: normalizeDeliverySettlement(row.sale_delivery_settlement ?? row.order_delivery_settlement),
    deliveryPaymentStatus: normalizeDeliveryPaymentStatus(
      row.sale_delivery_payment_status ?? row.order_delivery_payment_status,
    ),
    expectedDeliveryAt,
    proposedDeliveryAt: firstText(details.proposedDeliveryAt, details.proposed_delivery_at, expectedDeliveryAt),
    deliveryDateLocked: readsTrue(details.deliveryDateLocked) || details.delivery_date_locked === true,
    deliveredAt: firstText(meta.deliveredAt, row.order_delivered_at),
    fulfillmentBatchId: firstText(
      row.sale_fulfillment_batch_id,
      details.fulfillmentBatchId,
      details.fulfillment_batch_id,
    ),
    fulfillmentBatchCode: firstText(
      row.fulfillment_batch_code,
      details.fulfillmentBatchCode,
      details.fulfillment_batch_code,
    ),
  };
}

/**
 * Derived from the function below, so a field added there reaches the filters and the snapshot
 * without a second declaration.
 */
export type OrderReportRow = ReturnType<typeof toOrderReportRow>;

/**
 * Builds the row in steps that feed each other: payment status, then stage, then status key, then
 * standing. A confirmed order that was shipped goes through `completed` and `shipped` to
 * `out_for_delivery`. The items are passed in already read, and may be needed for the subtotal.
 */
export function toOrderReportRow(row: StoredOrder, items: OrderReportItem[]) {
  const meta = parseTransactionMetadata(row.metadata);
  const details = meta.raw ?? {};
  const paymentStatus = paymentStatusOf(row);
  const fulfillmentStatus = stageOf(row, meta, paymentStatus);
  const statusKey = statusKeyOf(row, details, paymentStatus, fulfillmentStatus);
  const standing = standingOf(statusKey, paymentStatus);
  // Kept as one object because the money label is worked out from the same figures that are spread
  // into the row.
  const money = { ...moneyStateOf(row, paymentStatus), ...amountsOf(row, details, items) };
  // Comes before the till check, which takes the expected delivery date into account.
  const delivery = deliveryOf(row, meta);
  // A voided sale must not read like one that stands.
  const isTillSale =
    statusKey !== 'cancelled' &&
    isImmediateTillHandover({
      saleChannel: meta.saleChannel,
      fulfillmentStatus: firstText(row.sale_fulfillment_status, meta.fulfillmentStatus),
      fulfillmentMode: fulfillmentModeFromSource(details),
      expectedDeliveryAt: delivery.expectedDeliveryAt,
    });
  // What a van sold comes off the van's sales, though it is taken back at the till.
  const visitId = visitIdFromLedgerRow(row) ?? row.returned_visit_id;
  // `itemCount` counts lines while `quantityTotal` adds up what they sold. The money label also
  // gets the payment status as stored, not the normalised one that the row shows.
  return {
    id: row.id,
    storeId: row.store_id,
    cashierId: row.cashier_id,
    cashierName: row.cashier_name,
    paymentRef: row.payment_ref,
    customerId: row.customer_id,
    customerName: row.customer_name,
    customerPhone: row.customer_phone,
    deliveryAddress: row.delivery_address,
    institutionName: firstText(row.order_institution_name, meta.institutionName),
    departmentName: firstText(row.order_department_name, meta.departmentName),
    orderStatus: row.order_status,
    fulfillmentStatus,
    /** As `displayStatusKey`, except that a sale handed over at the till keeps its own: filters match either. */
    statusKey,
    displayStatusKey: isTillSale ? ('others' as const) : statusKey,
    displayStatusLabel: isTillSale && standing !== 'returned' ? 'Sale' : fulfillmentStatusLabel(standing),
    saleChannel: meta.saleChannel,
    sourceLabel: saleChannelLabel(meta.saleChannel),
    visitId,
    origin: originFromVisitId(visitId),
    ...money,
    moneyStatusLabel: moneyStatusLabelFor({ ...money, buyerPaymentStatus: row.payment_status }),
    ...delivery,
    itemCount: items.length,
    quantityTotal: sumBy(items, (item) => item.soldQuantity),
    orderDate: row.created_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    synced: row.synced === 1,
    items,
    metadata: meta.raw,
  };
}
