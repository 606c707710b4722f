import {
  cents,
  flag,
  index,
  integer,
  json,
  key,
  method,
  NOW,
  oneOf,
  sharedIndex,
  table,
  text,
  time,
  versioned,
} from './declare.ts';

/**
 * A line of a customer's account: charge, payment, cheque or correction; written by sales, collections, returns
 * and voids. Outbox: `credit_transactions`; also sent down.
 */
export const credit_transactions = table({
  id: key,
  customer_id: text,
  store_id: text,
  transaction_id: text.orNull, // the sale; null = on no sale
  amount_cents: cents, // signed: above 0 raises the debt
  type: oneOf('debit', 'payment', 'mobile_money', 'cheque', 'credit', 'adjustment').default('payment'),
  tender: method.orNull, // how money came in: cash, card, mobile_money, cheque; a `payment` without one is cash
  // Where money hangs on why the row stands here: credit_spent (a debit: store credit spent with a sale), debts_cleared and
  // change_kept (payments: given beyond a sale's total), added_to_credit, credit_used, goods_returned, return_refused,
  // sale_voided, order_changed, refunded_twice, opening_balance
  cause: text.orNull,
  request_key: text.orNull, // of the settlement that it was saved by; a second save finds it
  notes: text.orNull, // for people, and for builds that know no `cause`
  recorded_by: text.orNull,
  visit_id: text.orNull, // field visit
  cheque_details: json.orNull, // a cheque counts once its status is "cleared"
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.orNull,
  deleted_at: time.orNull,
}).with(
  index('idx_credit_transactions_visit', 'visit_id'),
  index('idx_credit_transactions_sale', 'transaction_id'),
  index('idx_credit_transactions_customer', 'customer_id, created_at'),
  index('idx_credit_transactions_store_type', 'store_id, type'),
  index('idx_credit_transactions_debits', 'store_id, created_at', "type = 'debit'"),
  sharedIndex('idx_credit_transactions_road', 'store_id, created_at', 'visit_id IS NOT NULL'),
);

/**
 * The share of a customer's payment that pays one sale; written with the payment. Outbox: `payment_allocations`;
 * also sent down.
 */
export const payment_allocations = table({
  id: key,
  store_id: text,
  customer_id: text,
  credit_transaction_id: text, // the payment
  sale_id: text, // never the earlier-balance line
  amount_cents: cents, // above 0
  status: oneOf('applied', 'pending', 'reversed').default('applied'), // pending = its cheque has not cleared
  recorded_by: text.orNull,
  ...versioned,
}).with(
  index('idx_payment_allocations_sale', 'sale_id'),
  index('idx_payment_allocations_payment', 'credit_transaction_id'),
  index('idx_payment_allocations_customer', 'customer_id'),
);

/**
 * The share of a customer's payment that pays what they owed before, on no sale. Outbox:
 * `payment_balance_allocations`; also sent down.
 */
export const payment_balance_allocations = table({
  id: key,
  store_id: text,
  customer_id: text,
  credit_transaction_id: text, // the payment
  amount_cents: cents, // above 0
  status: text.default('applied'), // as in `payment_allocations`
  recorded_by: text.orNull,
  version: integer.default(1), // plus 1 at each status change
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull,
}).with(
  index('idx_payment_balance_allocations_payment', 'credit_transaction_id'),
  index('idx_payment_balance_allocations_customer', 'customer_id'),
);

/**
 * Store credit that settles one sale; written by a customer settlement. Outbox: `use_credit_allocations`; also
 * sent down.
 */
export const use_credit_allocations = table({
  id: key,
  store_id: text,
  customer_id: text,
  sale_id: text,
  amount_cents: cents, // above 0
  idempotency_key: text.orNull, // the settlement's; one live row per key and sale
  status: text.default('applied'), // only applied rows count
  recorded_by: text.orNull,
  ...versioned,
}).with(
  index('idx_use_credit_allocations_sale', 'sale_id'),
  index('idx_use_credit_allocations_customer', 'customer_id, created_at'),
  index('idx_use_credit_allocations_key', 'idempotency_key, sale_id'),
);

/**
 * What a sale's payment state was before allocations marked it paid, to put it back when one stops counting;
 * written by the allocation service. Local only.
 */
export const sale_allocation_paid_marks = table({
  sale_id: key,
  store_id: text,
  prior_amount_paid_cents: cents.default(0),
  prior_buyer_payment_status: text.orNull,
  prior_store_funds_status: text.orNull,
  prior_payment_status: text.orNull, // of the transaction
  prior_lifecycle_status: text.orNull,
  marked_at: time,
  marked_payment_method: method.orNull,
});

/**
 * The money that came in and went out, each sum dated by itself: what `movementsOf` makes of the rows that caused it. Every
 * transaction that writes such rows makes these anew, on each side for itself.
 */
export const money_movements = table({
  sale_id: key.deviceOnly, // of a payment on no sale, that payment
  part: key.deviceOnly, // which of its movements
  store_id: text.deviceOnly,
  kind: text.deviceOnly, // sale, payment, payment_back, refund, void, fee
  place: text.deviceOnly, // drawer, rep, provider, bank, account, fees
  tender: text.deviceOnly, // a payment method, or how else it went back
  cents: cents.deviceOnly, // below 0, it went out
  at: time.deviceOnly,
  visit_id: text.orNull.deviceOnly,
  party_id: text.orNull.deviceOnly, // the customer
  made_by: text.orNull.deviceOnly,
  entry_id: text.orNull.deviceOnly, // the ledger row of a payment
}).with(
  index('idx_money_movements_store', 'store_id, at'),
  sharedIndex('idx_money_movements_road', 'store_id, at', 'visit_id IS NOT NULL'),
);

/**
 * Which money on a customer's account has paid which sale, and for how long: what `paidSalesOf` makes of the account. Nobody
 * writes it, and each side works it out for itself.
 */
export const paid_sales = table({
  party_id: key.deviceOnly, // the customer
  part: key.deviceOnly, // a number
  store_id: text.deviceOnly,
  sale_id: text.deviceOnly,
  entry_id: text.deviceOnly, // the ledger row of the money
  cents: cents.deviceOnly,
  since: time.deviceOnly,
  until: time.orNull.deviceOnly, // the sale was undone, or the money went back
  is_freed: flag.deviceOnly, // 1 = it had paid another sale before
}).with(
  index('idx_paid_sales_since', 'store_id, since'),
  sharedIndex('idx_paid_sales_until', 'store_id, until', 'until IS NOT NULL'),
  index('idx_paid_sales_sale', 'sale_id'),
  index('idx_paid_sales_entry', 'entry_id'),
);

/** Sales, returns and ledger rows whose movements are yet to be worked out, and customers whose paid sales are. */
export const money_to_book = table({
  turn: key.deviceOnly, // now = before the transaction ends; soon, then account and then later = in parts
  cause_id: key.deviceOnly,
});
