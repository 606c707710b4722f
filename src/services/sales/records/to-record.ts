// Rows of either table of sales, as the one record that screens show.
import type { Row } from '#db/schema/index.ts';
import { normalizeTransactionPaymentStatus, WAS_PAID } from '#lib/trade/money/payment-status.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { latestStatus } from '#lib/trade/orders/fulfillment-stage.ts';
import { missingTaxCents } from '#lib/trade/orders/short-supply.ts';
import { asRecord, firstNumber, firstText, isFlagOn, statusWord } from '#lib/values.ts';
import { creditAppliedCentsFromMetadata, saleBalanceDueCents } from '../part-paid.ts';
import { originFromVisitId } from '../sale-origin.ts';
import { visitIdFromLedgerRow } from '../visit-id.ts';
import { moneyStatusLabelFor, resolveStoreFundsState, storeFundsStatusToState } from './money-status.ts';
import {
  type ParsedTransactionMetadata,
  parseTransactionMetadata,
  saleChannelLabel,
  saleChannelOfRow,
} from './sale-metadata.ts';
import type { SaleItemRecord, SaleItemRow, SalesRecord } from './types.ts';

/**
 * The query on `transactions` selects each of these as `order_` plus its name, and the type below
 * is built from the same list, so a column added here reaches both. `id` is needed to tell whether
 * an order was joined at all.
 */
export const ORDER_COLUMNS = [
  'id',
  'payment_method',
  'payment_confirmed_at',
  'revenue_recognized',
  'escrow_status',
  'payout_status',
  'escrow_hold_reason',
  'escrow_dispute_reason',
  'buyer_confirmation_required',
  'buyer_confirmed_at',
  'buyer_confirmed_by',
  'delivery_confirmation_status',
  'delivery_confirmation_expires_at',
  'institution_name',
] as const;

/**
 * Null is added to each type because a sale without an order gets nulls from the left join.
 */
type OrderColumns = { [C in (typeof ORDER_COLUMNS)[number] as `order_${C}`]: Row<'orders'>[C] | null };

interface Joined extends Pick<Row<'transactions'>, 'metadata' | 'payment_ref'> {
  cashier_name: string | null;
  customer_name: string | null;
  customer_phone: string | null;
  delivery_address: string | null;
  item_count: number;
  line_count: number;
}

type ProjectedRow = Row<'sales'> & Joined & { order_fulfillment_status: string | null };
type LegacyRow = Row<'transactions'> & Joined & OrderColumns;
/**
 * `toSalesRecord` tells the two apart by the key `buyer_payment_status`, which must therefore stay
 * absent from the `transactions` row.
 */
export type SaleListRow = ProjectedRow | LegacyRow;

/**
 * Rows from `sales` pass an empty object and get the defaults, as their query selects none of
 * these columns.
 */
const escrowDetails = (order: Partial<OrderColumns>) => ({
  escrowHoldReason: order.order_escrow_hold_reason ?? null,
  escrowDisputeReason: order.order_escrow_dispute_reason ?? null,
  buyerConfirmationRequired: order.order_buyer_confirmation_required === 1,
  buyerConfirmedAt: order.order_buyer_confirmed_at ?? null,
  buyerConfirmedBy: order.order_buyer_confirmed_by ?? null,
  deliveryConfirmationStatus: order.order_delivery_confirmation_status ?? 'not_generated',
  deliveryConfirmationExpiresAt: order.order_delivery_confirmation_expires_at ?? null,
});

function projectedPayment(row: ProjectedRow, creditApplied: number) {
  // Credit can close what a part payment leaves: 3000 paid and 7000 in credit on a total of 10000
  // leave 0 due, and the sale counts as completed.
  const isCovered =
    statusWord(row.buyer_payment_status) === 'partially_paid' &&
    saleBalanceDueCents(row.total_cents, row.amount_paid_cents, creditApplied) === 0;
  const status = isCovered ? 'completed' : normalizeTransactionPaymentStatus(row.buyer_payment_status);
  // A refund outlives a call-off, so a cancelled sale whose money went back still reads
  // `refunded`. `buyerPaid` is taken from the status before cancelling, so it can be true on a
  // cancelled sale.
  const isCancelled = status !== 'refunded' && CALLED_OFF.includes(row.lifecycle_status);
  return {
    paymentStatus: isCancelled ? ('cancelled' as const) : status,
    buyerPaymentStatus: isCancelled ? 'cancelled' : row.buyer_payment_status,
    buyerPaid: WAS_PAID.includes(status),
  };
}

function projectedFields(row: ProjectedRow, meta: ParsedTransactionMetadata) {
  const storeFundsState = storeFundsStatusToState(row.store_funds_status);
  const storeFundsReceived = storeFundsState === 'paid_out';
  // Only the two held states pass on as the escrow status; a disputed or queued one gives
  // `not_applicable` there and shows in `storeFundsState`.
  const isHeld = storeFundsState === 'held_in_escrow' || storeFundsState === 'awaiting_buyer_confirmation';
  return {
    ...projectedPayment(row, creditAppliedCentsFromMetadata(meta.raw)),
    ...escrowDetails({}),
    totalCents: row.total_cents,
    amountReceivedCents: row.amount_paid_cents ?? meta.amountReceivedCents,
    paymentMethod: firstText(row.payment_method) ?? 'cash',
    storeFundsState,
    storeFundsReceived,
    escrowStatus: isHeld ? storeFundsState : 'not_applicable',
    payoutStatus: storeFundsReceived ? 'paid' : 'not_ready',
    fulfillmentStatus: latestStatus(row.fulfillment_status, row.order_fulfillment_status, meta.fulfillmentStatus),
    fulfillmentBatchId: row.fulfillment_batch_id,
    institutionName: meta.institutionName,
    saleChannel: saleChannelOfRow(row),
    shortSupplyGoodsCents: row.short_supply_goods_cents,
    shortSupplyTaxCents: missingTaxCents(row),
    shortSupplyShippingCents: row.short_supply_shipping_cents,
    createdAt: row.placed_at || row.created_at,
  };
}

function legacyFields(row: LegacyRow, meta: ParsedTransactionMetadata) {
  const status = normalizeTransactionPaymentStatus(row.payment_status);
  const revenueRecognized = row.order_revenue_recognized === 1;
  // Any one of the three proves payment. A status left at pending, processing or failed is then
  // raised to `completed`, so a confirmed order does not read as unpaid.
  const buyerPaid = WAS_PAID.includes(status) || !!row.order_payment_confirmed_at || revenueRecognized;
  const escrow = {
    escrowStatus: row.order_escrow_status ?? 'not_applicable',
    payoutStatus: row.order_payout_status ?? 'not_ready',
  };
  // The defaults filled in above are used here too: a missing escrow status becomes
  // `not_applicable`, which leaves `paid_out` or `unpaid` to the buyer's payment.
  const storeFundsState = resolveStoreFundsState({ hasOrder: !!row.order_id, buyerPaid, revenueRecognized, ...escrow });
  // Once the sale is paid, the order's method goes first; until then the transaction's does. With
  // `cod` on the transaction and `card` on the order, a paid sale shows `card`.
  const methods = [row.payment_method, row.order_payment_method];
  return {
    ...escrow,
    ...escrowDetails(row),
    totalCents: row.total_amount_cents ?? row.total_cents,
    amountReceivedCents: meta.amountReceivedCents,
    paymentMethod: firstText(...(buyerPaid ? methods.toReversed() : methods)) ?? 'cash',
    paymentStatus: buyerPaid && ['pending', 'processing', 'failed'].includes(status) ? ('completed' as const) : status,
    buyerPaymentStatus: null,
    buyerPaid,
    storeFundsState,
    storeFundsReceived: revenueRecognized || storeFundsState === 'paid_out',
    fulfillmentStatus: meta.fulfillmentStatus,
    fulfillmentBatchId: null,
    institutionName: firstText(row.order_institution_name, meta.institutionName),
    saleChannel: meta.saleChannel,
    createdAt: row.created_at,
  };
}

/**
 * Either kind of row is first turned into one set of fields, and the rest is common to both. On a
 * `sales` row, `source` is spread over the transaction's metadata, so a key in both takes its
 * value from `source`.
 */
export function toSalesRecord(row: SaleListRow): SalesRecord {
  // Testing for the key and not its value keeps a `sales` row with a null payment status on its
  // own branch.
  const isProjected = 'buyer_payment_status' in row;
  // The cloud's `source` is brief; what the till noted about the tender stays in the transaction.
  const meta = parseTransactionMetadata(
    isProjected ? { ...asRecord(row.metadata), ...asRecord(row.source) } : row.metadata,
  );
  const own = isProjected ? projectedFields(row, meta) : legacyFields(row, meta);
  const visitId = visitIdFromLedgerRow(row);
  // `own` goes first because some keys below replace its values. A paid sale with no stage and no
  // customer becomes `fulfilled`; with a customer the stage stays null. The money label is given
  // plain `paid` or `unpaid`, so a part payment closed by credit is not passed on as partly paid.
  return {
    ...own,
    id: row.id,
    storeId: row.store_id,
    cashierId: row.cashier_id,
    cashierName: row.cashier_name,
    customerId: row.customer_id,
    customerName: row.customer_name,
    customerPhone: row.customer_phone,
    deliveryAddress: row.delivery_address,
    subtotalCents: row.subtotal_cents,
    taxCents: row.tax_cents,
    changeDueCents: meta.changeDueCents,
    paymentRef: row.payment_ref,
    moneyStatusLabel: moneyStatusLabelFor({
      ...own,
      buyerPaymentStatus: own.buyerPaid ? 'paid' : 'unpaid',
      amountPaidCents: own.amountReceivedCents,
      creditAppliedCents: creditAppliedCentsFromMetadata(meta.raw),
    }),
    fulfillmentStatus: own.fulfillmentStatus ?? (own.buyerPaid && !row.customer_id ? 'fulfilled' : null),
    fulfillmentBatchId: firstText(own.fulfillmentBatchId, meta.raw?.fulfillmentBatchId, meta.raw?.fulfillment_batch_id),
    fulfillmentBatchCode: firstText(meta.raw?.fulfillmentBatchCode, meta.raw?.fulfillment_batch_code),
    expectedDeliveryAt: meta.expectedDeliveryAt,
    deliveredAt: meta.deliveredAt,
    saleChannelLabel: saleChannelLabel(own.saleChannel),
    visitId,
    origin: originFromVisitId(visitId),
    itemCount: row.item_count,
    lineItemCount: row.line_count,
    notes: row.notes,
    metadata: meta.raw,
    updatedAt: row.updated_at,
    synced: row.synced === 1,
  };
}

/**
 * Fills gaps in a stored line from quantity to selected quantity to base quantity, so each needs
 * the one before it. The sale's id is passed in because the two line tables name that column
 * differently.
 */
export function toSaleItemRecord(row: SaleItemRow, saleId: string): SaleItemRecord {
  const metadata = asRecord(row.metadata);
  const quantity = firstNumber(row.quantity) ?? 0;
  const selectedQuantity = row.selected_quantity ?? quantity;
  // A factor of 0 or null becomes 1. With no stored base quantity, 2 selected at a factor of 12
  // gives 24; a stored 0 gives way to the selected quantity.
  const conversionFactor = row.conversion_factor || 1;
  return {
    id: row.id,
    transactionId: saleId,
    productId: row.product_id,
    productName: row.product_name,
    quantity,
    selectedQuantity,
    conversionFactor,
    baseQuantity: (row.base_quantity ?? selectedQuantity * conversionFactor) || selectedQuantity,
    selectedUomId: row.selected_uom_id,
    selectedUomName: row.selected_uom_name,
    selectedUomAbbreviation: row.selected_uom_abbreviation,
    isFractional: isFlagOn(metadata.is_fractional ?? metadata.isFractional),
    minSellQuantity: firstNumber(metadata.min_sell_quantity, metadata.minSellQuantity),
    unitPriceCents: row.unit_price_cents,
    subtotalCents: row.subtotal_cents,
    taxCents: row.tax_cents,
    metadata,
    fulfilledSelectedQuantity: row.fulfilled_selected_quantity ?? null,
    unavailableSelectedQuantity: row.unavailable_selected_quantity ?? 0,
    shortReason: row.short_reason ?? null,
    createdAt: row.created_at,
  };
}
