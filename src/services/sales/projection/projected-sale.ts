// The `sales` row that a transaction, and its order if it has one, stand for.

import type { Row } from '#db/schema/index.ts';
import { normalizeTransactionPaymentStatus, PAID_BY_BUYER } from '#lib/trade/money/payment-status.ts';
import { paidWhenRungUp } from '#lib/trade/money/tender-at-till.ts';
import { CANCELLED, VOIDED } from '#lib/trade/orders/called-off.ts';
import { NOT_REQUIRED, storedStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { lifecycleOf } from '#lib/trade/orders/lifecycle.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { resolveStoreFundsState, type StoreFundsState } from '../records/money-status.ts';

/**
 * The whole row is passed on with its `payment_status` and `metadata` as stored, so each helper
 * below normalises what it reads.
 */
type Transaction = Row<'transactions'>;
type Order = Row<'orders'> | undefined;

/**
 * Looks at the platform inside the order's `source`, not at the order's type or channel. Without
 * an order the source is empty and the answer is false.
 */
export const isMarketplaceOrder = (order: Order): boolean =>
  statusWord(asRecord(order?.source).platform) === 'marketplace';

/**
 * The default flips with the order. An order has to show that it came from a till, by platform
 * `pos` or by type `account_collect` or `till`, and one without a platform becomes `api`. A
 * transaction alone is taken for a till's unless its metadata says `marketplace`, so blank
 * metadata gives `pos` and `in_store`.
 */
function originOf(order: Order, metadata: JsonRecord) {
  const source = asRecord(order ? order.source : metadata.source);
  const platform = statusWord(source.platform);
  const isTill = order
    ? platform === 'pos' || ['account_collect', 'till'].includes(statusWord(source.type))
    : platform !== 'marketplace';
  if (isTill) return { origin_platform: 'pos', channel: 'in_store' };
  const isB2b = statusWord(source.variant) === 'b2b' || ['b2b', 'online_b2b'].includes(statusWord(source.channel));
  return { origin_platform: platform || 'api', channel: isB2b ? 'online_b2b' : 'online_b2c' };
}

/**
 * The order of the checks decides. Refunds come first, since a refunded order can still carry
 * `payment_confirmed_at` and would otherwise read as paid. Next, the order's own proof of payment
 * outranks the transaction: a `pending` payment whose order has `revenue_recognized` 1 is `paid`.
 */
function buyerStatusOf(transaction: Transaction, order: Order, method: string): string {
  const status = normalizeTransactionPaymentStatus(transaction.payment_status);
  if (status === 'refunded' || status === 'partially_refunded') return status;
  if (status === 'completed' || order?.payment_confirmed_at || order?.revenue_recognized === 1) return 'paid';
  // Tests the stored word, not the normalised one. Cash on delivery is `unpaid` here because no
  // payment is under way until the goods arrive.
  const isAwaited = ['pending', 'processing', 'initiated'].includes(statusWord(transaction.payment_status));
  if (isAwaited || order?.status === 'pending') return method === 'cod' ? 'unpaid' : 'pending';
  return status === 'failed' ? 'failed' : 'unpaid';
}

/**
 * Typed by `StoreFundsState`, so a state added there without a word here fails the type check.
 * `unpaid` and `not_applicable` share one word, so the state can't be read back from the column.
 */
const FUNDS_STATUS: Record<StoreFundsState, string> = {
  paid_out: 'received',
  disputed: 'held',
  failed: 'failed_payout',
  queued: 'payout_queued',
  awaiting_buyer_confirmation: 'awaiting_buyer_confirmation',
  held_in_escrow: 'in_escrow',
  unpaid: 'not_received',
  not_applicable: 'not_received',
};

/**
 * Falls from the surest source to a guess: the order, a stage noted in the metadata, the delivery
 * mode, then the customer. With an order the metadata is not consulted at all. `deliver_later`
 * must be tested before the missing customer, or a walk-in's later delivery would become
 * `NOT_REQUIRED`.
 */
function stageOf(transaction: Transaction, order: Order, metadata: JsonRecord, buyerPaid: boolean): string {
  if (order) return storedStage(order.fulfillment_status);
  const noted = firstText(metadata.fulfillmentStatus, metadata.fulfillment_status);
  if (noted) return storedStage(noted);
  if (statusWord(metadata.fulfillmentMode, metadata.fulfillment_mode) === 'deliver_later') return 'placed';
  if (!transaction.customer_id) return NOT_REQUIRED;
  return buyerPaid ? 'delivered' : 'pending';
}

/**
 * A full refund outranks cancelling and voiding, so a refunded sale that was also cancelled is
 * still a return. A partial refund is no return: it counts as done, and the stage settles the
 * rest.
 */
function projectedLifecycle(status: string, stage: string, buyerStatus: string): string {
  const isReturned = buyerStatus === 'refunded';
  if (!isReturned && (CANCELLED.includes(status) || CANCELLED.includes(stage))) return 'cancelled';
  if (!isReturned && VOIDED.includes(status)) return 'voided';
  const isDone = ['completed', 'delivered', 'success', 'succeeded', 'partially_refunded'].includes(status);
  return lifecycleOf({ isReturned, isOwed: !isDone, stage });
}

/**
 * Spread order matters: the projected platform and channel replace the old ones, while other keys
 * of the old source survive. `JSON.stringify` drops keys that are undefined, which is how
 * `cheque_details` and an absent `calc_version` leave the text.
 */
function sourceOf(metadata: JsonRecord, { origin_platform, channel }: ReturnType<typeof originOf>): string {
  const old = asRecord(metadata.source);
  const marks = { local_backfill: true, calc_version: metadata.calc_version || old.calc_version || undefined };
  const source = { ...old, platform: origin_platform, channel, ...marks };
  // Every list reads this column, so a cheque and its photo stay with the transaction.
  return JSON.stringify({ ...metadata, ...marks, source, cheque_details: undefined });
}

/**
 * The order's figure wins even when it is 0, because of `??`. The discount uses `||` instead, so a
 * coupon of 0 on the order still lets the metadata's discount through. Shipping is known only from
 * an order.
 */
function amountsOf(transaction: Transaction, order: Order, metadata: JsonRecord) {
  return {
    subtotal_cents: order?.subtotal_cents ?? transaction.subtotal_cents,
    tax_cents: order?.tax_cents ?? transaction.tax_cents,
    shipping_cents: order?.shipping_cents ?? 0,
    discount_cents: order?.coupon_discount_cents || (firstNumber(metadata.discount_cents, metadata.discountCents) ?? 0),
    total_cents: order?.total_cents ?? transaction.total_amount_cents ?? transaction.total_cents,
    tax_breakdown: metadata.tax_breakdown ? JSON.stringify(asRecord(metadata.tax_breakdown)) : undefined,
  };
}

/**
 * Each step feeds the next: the tender can correct the buyer's status, that status decides
 * `buyerPaid`, and `buyerPaid` shapes the funds, the stage and the amount paid. Moving the tender
 * check lower would let a cheque count as money received.
 */
export function projectSale(transaction: Transaction, order: Order, currency: string) {
  const metadata = asRecord(transaction.metadata);
  const origin = originOf(order, metadata);
  const amounts = amountsOf(transaction, order, metadata);
  const method = firstText(order?.payment_method, transaction.payment_method) ?? 'cash';
  const status = buyerStatusOf(transaction, order, method);
  // The tender is consulted only without an order, and only for a paid or `pending` transaction,
  // so a refund or a failure keeps its status.
  const isAsRungUp = !order && (status === 'paid' || transaction.payment_status === 'pending');
  // The resolved total replaces the row's own, so the tender is measured against the total that
  // the sale will show. Of 900 with 200 received and 300 in store credit, it yields
  // `partially_paid` and 200.
  const rungUp = isAsRungUp && paidWhenRungUp({ ...transaction, total_cents: amounts.total_cents, metadata });
  const buyerStatus = rungUp ? rungUp.buyer_payment_status : status;
  const buyerPaid = PAID_BY_BUYER.includes(buyerStatus);
  const funds = resolveStoreFundsState({
    hasOrder: Boolean(order),
    buyerPaid,
    revenueRecognized: order?.revenue_recognized === 1,
    escrowStatus: order?.escrow_status,
    payoutStatus: order?.payout_status,
  });
  const stage = stageOf(transaction, order, metadata, buyerPaid);
  const placedAt = order?.created_at || transaction.created_at;
  // Undefined and null differ here: an undefined column keeps its stored value, while null
  // overwrites it, so a `deleted_at` of null clears an earlier one. Where the tender gave no
  // amount, the buyer has paid the whole total or 0.
  return {
    ...origin,
    ...amounts,
    id: transaction.id,
    store_id: transaction.store_id,
    // Left out, the stored value stays.
    cashier_id: transaction.cashier_id === '' ? undefined : transaction.cashier_id,
    visit_id: transaction.visit_id ?? undefined,
    partner_id: transaction.partner_id ?? undefined,
    price_book_id: transaction.price_book_id ?? undefined,
    customer_id: firstText(transaction.customer_id, order?.customer_id),
    shopper_account_id: order?.user_id ?? null,
    currency,
    payment_method: method,
    buyer_payment_status: buyerStatus,
    amount_paid_cents: rungUp ? rungUp.amount_paid_cents : buyerPaid ? amounts.total_cents : 0,
    store_funds_status: FUNDS_STATUS[funds],
    fulfillment_status: stage,
    lifecycle_status: projectedLifecycle(statusWord(order?.status, transaction.payment_status), stage, buyerStatus),
    placed_at: placedAt,
    buyer_paid_at: order ? order.payment_confirmed_at : buyerPaid ? transaction.created_at : null,
    store_funds_received_at: funds === 'paid_out' ? order?.updated_at || transaction.updated_at || placedAt : null,
    source: sourceOf(metadata, origin),
    notes: transaction.notes || order?.notes || null,
    version: transaction.version || order?.version || 1,
    deleted_at: transaction.deleted_at || order?.deleted_at || null,
    legacy_transaction_id: transaction.id,
    legacy_order_id: order?.id ?? null,
    created_at: transaction.created_at,
    updated_at: transaction.updated_at,
    synced: 1,
  } satisfies Partial<Row<'sales'>>;
}
