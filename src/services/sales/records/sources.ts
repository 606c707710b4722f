// Sales are read from `sales`, or from `transactions` where that has none. Either is described in the same words,
// so that each query is written once. The sale is always `t`, its marketplace order `o`.

import { jsonOrEmpty } from '#db/json-sql.ts';
import { isOrderSql } from '#db/schema/index-conditions.ts';
import type { LocalDb, SqlValue } from '#db/types.ts';
import type { DateInput } from '#lib/dates.ts';
import { parseTimeMs } from '#lib/time.ts';
import { BUYER_PAID_SOMETHING, PAYMENT_STATUS_WORDS } from '#lib/trade/money/payment-status.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { IS_RETURN, SOLD_BY } from '../transactions/returns-sql.ts';
import { ORDER_COLUMNS } from './to-record.ts';
import type { SalesRecordQuery } from './types.ts';

export interface SaleSource {
  from: string;
  columns: string;
  lines: { table: string; saleId: string };
  time: string;
  /** Whose sale it is. */
  cashier: string;
  total: string;
  stage: string;
  /** The JSON that holds the delivery fields. */
  details: string;
  isSale: string;
  isOnline: string;
  isCancelled: string;
  isPaid: string;
  isAwaitingPayment: string;
  /** The buyer has paid all, or has everything back. What a part return leaves owed stands on the account. */
  isSettled: string;
  isReturned: string;
}

const oneOf = (column: string, words: readonly string[]): string => `${column} IN ('${words.join("', '")}')`;

const WORDS = PAYMENT_STATUS_WORDS;

export const PROJECTED: SaleSource = {
  // SQLite drops these joins from a query that reads nothing of them.
  from: 'sales t LEFT JOIN orders o ON o.id = t.id LEFT JOIN transactions tendered ON tendered.id = t.id',
  columns: 'tendered.metadata, tendered.payment_ref, o.fulfillment_status AS order_fulfillment_status',
  lines: { table: 'sale_items', saleId: 'sale_id' },
  time: 't.placed_at',
  cashier: 't.cashier_id',
  total: 't.total_cents',
  stage: 't.fulfillment_status',
  details: jsonOrEmpty('t.source'),
  isSale: 't.deleted_at IS NULL',
  isOnline: "t.channel <> 'in_store'",
  isCancelled: `(${CALLED_OFF.sql('t.lifecycle_status')} OR ${CALLED_OFF.sql('t.fulfillment_status')})`,
  isPaid: `t.buyer_payment_status IN ${BUYER_PAID_SOMETHING.list}`,
  isAwaitingPayment: oneOf('t.buyer_payment_status', ['pending', 'unpaid']),
  isSettled: `(${oneOf('t.buyer_payment_status', ['paid', 'refunded'])} OR t.buyer_payment_status = 'partially_refunded'
    AND NOT EXISTS (SELECT 1 FROM credit_transactions WHERE transaction_id = t.id AND type = 'debit' AND deleted_at IS NULL))`,
  isReturned: "t.buyer_payment_status = 'refunded'",
};

const METADATA = jsonOrEmpty('t.metadata');
const STATUS = "lower(trim(COALESCE(t.payment_status, '')))";
const IS_PAID = `(${oneOf(STATUS, [...WORDS.completed, ...WORDS.refunded, ...WORDS.partially_refunded])}
  OR o.payment_confirmed_at IS NOT NULL OR o.revenue_recognized IS 1)`;
const STAGE = `lower(COALESCE(${METADATA} ->> 'fulfillmentStatus', ${METADATA} ->> 'fulfillment_status', 'not_required'))`;

export const LEGACY: SaleSource = {
  from: 'transactions t LEFT JOIN orders o ON o.id = t.id',
  columns: ORDER_COLUMNS.map((column) => `o.${column} AS order_${column}`).join(', '),
  lines: { table: 'transaction_items', saleId: 'transaction_id' },
  time: 't.created_at',
  cashier: SOLD_BY,
  total: 'COALESCE(t.total_amount_cents, t.total_cents)',
  stage: STAGE,
  details: METADATA,
  isSale: `t.deleted_at IS NULL AND NOT (${IS_RETURN})`,
  isOnline: 'o.id IS NOT NULL',
  isCancelled: `(${CALLED_OFF.sql(STATUS)} OR ${CALLED_OFF.sql(STAGE)})`,
  isPaid: IS_PAID,
  isAwaitingPayment: oneOf(STATUS, ['pending', 'processing']),
  isSettled: IS_PAID,
  isReturned: oneOf(STATUS, WORDS.refunded),
};

export async function sourceOf(db: LocalDb, storeId: string): Promise<SaleSource> {
  return (await db.first('SELECT 1 FROM sales WHERE store_id = ? LIMIT 1', [storeId])) ? PROJECTED : LEGACY;
}

const isDelivered = (source: SaleSource): string => `${source.stage} IN ${DELIVERED.list}`;

export interface Filter {
  where: string;
  params: SqlValue[];
}

const isoOf = (date: DateInput): string => new Date(parseTimeMs(date) ?? date).toISOString();

/** Outlet, window and cashier. Times are compared as stored, so that the index serves. */
export function scopeFilter(query: SalesRecordQuery, { time, cashier }: Pick<SaleSource, 'time' | 'cashier'>): Filter {
  const isTheirs = query.includeUnassigned ? `COALESCE(${cashier}, '') IN (?, '')` : `${cashier} = ?`;
  const terms: [string, SqlValue][] = [['t.store_id = ?', query.storeId]];
  if (query.startDate) terms.push([`${time} >= ?`, isoOf(query.startDate)]);
  if (query.endDate) terms.push([`${time} <= ?`, isoOf(query.endDate)]);
  if (query.cashierId) terms.push([isTheirs, query.cashierId]);
  return { where: terms.map(([sql]) => sql).join(' AND '), params: terms.map(([, value]) => value) };
}

export function salesFilter(query: SalesRecordQuery, source: SaleSource): Filter {
  const { where, params } = scopeFilter(query, source);
  const terms = [
    where,
    source.isSale,
    // Where the money stands on its way to the outlet is for Payouts.
    query.excludeSettledClean && `NOT (${isDelivered(source)} AND ${source.isSettled} OR ${source.isReturned})`,
    query.excludeCancelled && `NOT ${source.isCancelled}`,
    query.fulfilmentQueueOnly && isOrderSql(source),
  ];
  return { where: terms.filter(Boolean).join(' AND '), params };
}
