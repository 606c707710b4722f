import { FISCAL_MODES } from '#lib/trade/money/fiscal-mode.ts';
import { deliveredAtSql } from '#lib/trade/orders/delivery-time.ts';
import { STAGE_ORDER } from '#lib/trade/orders/fulfillment-stage.ts';
import { cents, flag, index, integer, json, key, method, NOW, oneOf, table, text, time, versioned } from './declare.ts';
import {
  MAY_BE_PAID_BACK,
  ONLINE_SALE_WITHOUT_STAGE,
  PAID_BACK_TWICE,
  SALE_IS_DELIVERED,
  SALE_IS_ORDER,
  SALE_MAY_OWE,
  SALE_WAS_CHANGED,
  SALE_WITHOUT_VISIT,
} from './index-conditions.ts';
import { goods, lineVersion, supply } from './lines.ts';

/**
 * A sale or a return as the till recorded it; written by checkout, returns and voids, and from the cloud. Outbox:
 * `transactions`, entity id "<store>:<id>"; also sent down.
 */
export const transactions = table({
  id: key, // also the id of its `sales` and `orders` rows
  store_id: text,
  cashier_id: text.orNull, // whose sale it is; null = unassigned
  customer_id: text.orNull, // null = walk-in
  visit_id: text.orNull, // field visit
  subtotal_cents: cents.default(0),
  tax_cents: cents.default(0),
  total_cents: cents.default(0), // negative on a return
  total_amount_cents: cents.orNull, // amount charged; readers take it before `total_cents`, so never fill it with 0
  payment_method: method.orNull, // cash, card, mobile_money, cheque, on_account, cod; returns also store_credit
  // cancelled = voided or refused
  payment_status: oneOf('completed', 'pending', 'cancelled', 'refunded', 'partially_refunded').orNull,
  // voided = its money was handed back, refused = a return that the cloud did not take; no later state takes it away
  outcome: oneOf('voided', 'refused').orNull,
  payment_ref: text.orNull, // tender reference; on a return the returned sale's id
  notes: text.orNull,
  // source {type, platform, channel, visit_id, fulfillment_mode, fulfillment_source_type, fulfillment_source_location_id},
  // fulfillmentStatus and fulfillment_status (always both), tax_breakdown, creditApplied, cheque_details,
  // cod_delivery_override; on returns type "return", originalTransactionId, refundMethod, reason, returnedItems [{productId,
  // condition, baseQuantity, returnQuantity}]
  metadata: json.orNull,
  partner_id: text.orNull,
  price_book_id: text.orNull,
  synced: flag.default(0), // 1 = the cloud holds this version
  upload_intent: flag.default(0), // 1 = made here and not yet accepted by the cloud
  ...versioned,
}).with(
  index('idx_transactions_visit', 'visit_id'),
  index('idx_transactions_store_created', 'store_id, created_at'),
  index('idx_transactions_customer', 'customer_id, created_at'),
  index('idx_transactions_payment_ref', 'payment_ref'),
  index('idx_transactions_unsynced', 'store_id, created_at', 'synced = 0'),
  index('idx_transactions_paid_twice', 'store_id', PAID_BACK_TWICE),
  index('idx_transactions_paid_back', 'store_id, created_at', MAY_BE_PAID_BACK),
);

/** A line of a transaction. No outbox and no feed of its own: it travels inside its transaction, both ways. */
export const transaction_items = table({
  id: key,
  transaction_id: text,
  ...goods,
  unit_price_cents: cents.default(0), // per chosen unit
  subtotal_cents: cents.default(0), // what the line costs; an agreed total need not be a multiple of the price
  tax_cents: cents.default(0),
  price_source: oneOf('public', 'price_book', 'agreed').orNull,
  public_unit_price_cents: cents.orNull, // when another price applied
  prior_unit_price_cents: cents.orNull, // before the agreed price
  unit_cost_cents: cents.orNull,
  agreed_approver_user_id: text.orNull,
  agreed_approved_at: time.orNull,
  // sku, barcode, tax_components [{code, name, rate_percent, cents}], tax_exempt, price_book_label; on returns
  // originalItemId, condition, reasonCode
  metadata: json.orNull,
  ...lineVersion,
}).with(
  index('idx_transaction_items_transaction', 'transaction_id'),
  index('idx_transaction_items_product', 'product_id'),
);

/**
 * A sale as lists, tickets and reports read it; written with its transaction, by fulfilment and payments, and from
 * the cloud. Returns have no row here. Outbox: `sales` (updates); also sent down.
 */
export const sales = table({
  id: key, // the transaction's id
  store_id: text,
  merchant_id: text.orNull,
  channel: oneOf('in_store', 'online_b2c', 'online_b2b').default('in_store'),
  origin_platform: text.default('pos'), // pos, marketplace, …
  cashier_id: text.orNull, // whose sale it is; null = unassigned
  customer_id: text.orNull, // null = walk-in
  shopper_account_id: text.orNull, // marketplace buyer
  visit_id: text.orNull, // field visit that made the sale
  fulfillment_visit_id: text.orNull, // field visit that delivered it
  subtotal_cents: cents.default(0),
  tax_cents: cents.default(0),
  shipping_cents: cents.default(0), // delivery fee, never part of the total
  discount_cents: cents.default(0),
  total_cents: cents.default(0), // goods and tax less discount
  currency: text.default('GHS'),
  payment_method: method.default('cash'),
  buyer_payment_status: oneOf(
    'unpaid',
    'pending',
    'partially_paid',
    'paid',
    'failed',
    'refunded',
    'partially_refunded',
  ).default('unpaid'),
  amount_paid_cents: cents.default(0),
  store_funds_status: oneOf(
    'not_received',
    'received',
    'in_escrow',
    'awaiting_buyer_confirmation',
    'payout_queued',
    'held',
    'failed_payout',
    'reversed',
  ).default('not_received'),
  fulfillment_status: oneOf('not_required', ...STAGE_ORDER, 'cancelled').orNull.default('not_required'),
  fulfillment_batch_id: text.orNull,
  // who pays the fee
  delivery_settlement: oneOf('unset', 'courier_direct', 'store_absorb', 'store_collect').default('unset'),
  // of the fee
  delivery_payment_status: oneOf('not_applicable', 'unpaid', 'collected', 'absorbed').default('not_applicable'),
  tax_breakdown: json.orNull.default('{}'), // pricing_mode, components
  lifecycle_status: oneOf('open', 'completed', 'cancelled', 'voided', 'returned').default('open'),
  placed_at: time, // the sale's time in lists and reports
  buyer_paid_at: time.orNull,
  store_funds_received_at: time.orNull,
  idempotency_key: text.orNull, // of the first upload
  // platform, type, payment_only, visit and delivery fields, creditApplied, useCreditSettledCents
  source: json.orNull.default('{}'),
  notes: text.orNull,
  legacy_transaction_id: text.orNull,
  legacy_order_id: text.orNull, // the marketplace order
  short_supply_goods_cents: cents.default(0), // not delivered
  short_supply_tax_cents: cents.orNull, // of the goods not delivered; null = not told apart
  short_supply_shipping_cents: cents.default(0),
  partner_id: text.orNull,
  price_book_id: text.orNull,
  synced: flag.default(0), // 1 = the cloud holds this version
  ...versioned,
}).with(
  index('idx_sales_visit', 'visit_id'),
  index('idx_sales_fulfillment_visit', 'fulfillment_visit_id'),
  index('idx_sales_store_placed', 'store_id, placed_at'),
  index('idx_sales_store_fulfillment', 'store_id, fulfillment_status'),
  index('idx_sales_orders', 'store_id, placed_at', SALE_IS_ORDER),
  index('idx_sales_owing', 'store_id', SALE_MAY_OWE),
  index('idx_sales_delivered', `store_id, ${deliveredAtSql()}`, SALE_IS_DELIVERED),
  index('idx_sales_changed', 'store_id', SALE_WAS_CHANGED),
  index('idx_sales_cashier', 'cashier_id', SALE_WITHOUT_VISIT),
  index('idx_sales_customer', 'customer_id, placed_at'),
  index('idx_sales_batch', 'fulfillment_batch_id'),
  index('idx_sales_unsynced', 'store_id', 'synced = 0'),
  index('idx_sales_online_without_stage', 'store_id', ONLINE_SALE_WITHOUT_STAGE),
);

/**
 * A line of a sale; written with the sale, by short picks, and from the cloud. No outbox; sent down, also inside
 * its sale.
 */
export const sale_items = table({
  id: key, // the id of its `transaction_items` row
  sale_id: text,
  ...goods,
  unit_price_cents: cents.default(0), // per chosen unit
  subtotal_cents: cents.default(0),
  tax_cents: cents.default(0),
  metadata: json.orNull, // as in `transaction_items`; also is_fractional, min_sell_quantity
  ...supply,
  ...lineVersion,
}).with(index('idx_sale_items_sale', 'sale_id'), index('idx_sale_items_product', 'product_id'));

/** A return in short, for the tax report and the metrics; made from its transaction. Local only. */
export const sale_returns = table({
  id: key, // the return's transaction id
  store_id: text,
  sale_id: text, // the returned sale
  status: text.default('completed'), // cancelled, voided and failed ones don't count
  refund_status: text.orNull, // read before `status`, same words
  total_refund_cents: cents.default(0), // above 0; with what came off a debt
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull,
}).with(index('idx_sale_returns_store', 'store_id, created_at'), index('idx_sale_returns_sale', 'sale_id'));

/**
 * A numbered receipt of a sale; the newest live one names the sale in payment reviews. Nothing issues numbers yet.
 * Local only.
 */
export const receipts = table({
  id: key,
  store_id: text,
  transaction_id: text,
  receipt_number: text.orNull,
  generated_at: time,
  deleted_at: time.orNull,
}).with(index('idx_receipts_transaction', 'transaction_id, generated_at'));

/**
 * A fiscal document of a sale, refund or credit note, with its stamp; fetched from the cloud for each sale and
 * updated by real-time events. No outbox, not in the feed.
 */
export const fiscal_events = table({
  id: key,
  store_id: text,
  doc_type: oneOf('sale', 'refund', 'credit_note').default('sale'),
  sale_id: text.orNull,
  return_id: text.orNull,
  credit_note_id: text.orNull,
  invoice_number: text.orNull,
  original_invoice_number: text.orNull, // the invoice that it corrects
  status: oneOf('queued', 'sent', 'stamped', 'failed', 'callback_needed').default('queued'),
  mode: oneOf(...FISCAL_MODES).default('simulator'),
  sdc_id: text.orNull,
  receipt_number: text.orNull,
  internal_data: text.orNull,
  signature: text.orNull,
  mrc: text.orNull,
  stamped_at: time.orNull,
  line_item_count: integer.orNull,
  qr_payload: text.orNull, // text of the QR code
  reprint_needed: flag.default(0),
  reprinted_at: time.orNull, // last put on paper with its stamp
  last_error: text.orNull,
  version: integer.default(1),
  created_at: time.orNull,
  updated_at: time.default(NOW), // the newest one is taken
  deleted_at: time.orNull,
}).with(
  index('idx_fiscal_events_sale', 'store_id, sale_id'),
  index('idx_fiscal_events_store_updated', 'store_id, updated_at'),
);
