import { cents, flag, index, integer, json, key, method, NOW, oneOf, table, text, time, versioned } from './declare.ts';
import { goods, lineVersion, supply } from './lines.ts';

/**
 * The order side of a marketplace sale, with the id of its `sales` and `transactions` rows; written from the
 * cloud, then by packing, dispatch, delivery and fee edits. Outbox: `orders`; also sent down.
 */
export const orders = table({
  id: key,
  store_id: text,
  customer_id: text.orNull,
  user_id: text.orNull, // the buyer's account
  status: oneOf('pending', 'processing', 'shipped', 'completed', 'cancelled').orNull.default('pending'),
  source: json.orNull, // platform, type, variant, channel
  subtotal_cents: cents.default(0),
  tax_cents: cents.default(0),
  shipping_cents: cents.default(0), // delivery fee, never part of the total
  total_cents: cents.default(0), // goods and tax less discount
  revenue_recognized: flag.default(0),
  payment_confirmed_at: time.orNull,
  payment_intent_id: text.orNull,
  shipping_address: json.orNull,
  fulfillment_status: text.orNull, // stages as in `sales`
  expected_delivery_at: time.orNull,
  delivered_at: time.orNull,
  escrow_status: oneOf(
    'not_applicable',
    'awaiting_payment',
    'held_in_escrow',
    'held_manual',
    'funds_captured',
    'awaiting_buyer_confirmation',
    'release_queued',
    'released',
    'release_failed',
    'disputed',
    'refunded',
  ).orNull.default('not_applicable'),
  payout_status: oneOf(
    'not_ready',
    'held',
    'queued',
    'submitting',
    'processing',
    'unknown',
    'paid',
    'failed',
    'on_hold',
  ).orNull.default('not_ready'),
  escrow_hold_reason: text.orNull,
  escrow_dispute_reason: text.orNull,
  buyer_confirmation_required: flag.orNull.default(0),
  buyer_confirmed_at: time.orNull,
  buyer_confirmed_by: text.orNull,
  delivery_confirmation_status: text.orNull.default('not_generated'),
  delivery_confirmation_expires_at: time.orNull,
  delivery_settlement: text.default('unset'), // as in `sales`
  delivery_payment_status: text.default('not_applicable'), // as in `sales`
  coupon_discount_cents: cents.default(0),
  marketplace_commission_cents: cents.orNull,
  marketplace_net_payout_cents: cents.orNull,
  short_supply_goods_cents: cents.default(0), // not delivered
  short_supply_shipping_cents: cents.default(0),
  customer_name: text.orNull,
  customer_email: text.orNull,
  customer_phone: text.orNull,
  customer_address: text.orNull,
  institution_id: text.orNull,
  institution_name: text.orNull,
  department_id: text.orNull,
  department_name: text.orNull,
  payment_method: method.orNull,
  notes: text.orNull,
  visit_id: text.orNull, // field visit
  metadata: json.orNull,
  order_date: time,
  ...versioned,
}).with(
  index('idx_orders_visit', 'visit_id'),
  index('idx_orders_store_created', 'store_id, created_at'),
  index('idx_orders_customer', 'customer_id'),
);

/** A line of an order; written from the cloud and by short picks. No outbox; sent down. */
export const order_items = table({
  id: key,
  order_id: text,
  ...goods,
  unit_price_cents: cents.orNull, // per chosen unit
  subtotal_cents: cents.orNull,
  metadata: json.orNull,
  ...supply,
  ...lineVersion,
}).with(index('idx_order_items_order', 'order_id'), index('idx_order_items_product', 'product_id'));

/**
 * Orders picked and packed together; made by the cloud, or here when none of its sales is uploaded yet. No outbox,
 * not in the feed.
 */
export const fulfillment_batches = table({
  id: key,
  store_id: text,
  // Read aloud and written on bags, not unique: YYMMDDhhmm-RR-SS, of the UTC time, two random hex digits and two letters of
  // the outlet's name
  code: text,
  status: oneOf('processing', 'packing', 'packed', 'closed', 'cancelled').default('processing'),
  assigned_to: text.orNull,
  assigned_to_name: text.orNull,
  assigned_to_username: text.orNull,
  assigned_at: time.orNull,
  notes: text.orNull, // for whoever picks it
  created_by: text.orNull,
  synced: flag.default(1), // 0 = made here, unknown to the cloud
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
}).with(index('idx_fulfillment_batches_store_status', 'store_id, status, created_at'));

/** A sale in a batch; written with the batch. The number of rows is the batch's order count. */
export const fulfillment_batch_items = table({
  batch_id: key, // both columns together
  sale_id: key,
}).with(index('idx_fulfillment_batch_items_sale', 'sale_id'));
