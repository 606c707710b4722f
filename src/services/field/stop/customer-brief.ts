/*
 * Gathers what is known of a shop from the local database and turns it into short texts for a rep
 * at the stop. loadStopHubCustomerBrief runs four queries together, for the account, the goods
 * orders, the payments and the charges, and then labels the orders by what is still open on them.
 * The smaller functions at the end format single values and read nothing from the database.
 */
import type { LocalDb } from '#db/types.ts';
// Where a shop stands, from the device alone: balance, terms, and its last orders, payments and charges.

import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import { formatStoreDay } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { SOLD_CENTS } from '#lib/trade/field/work-sql.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { firstText, statusWord } from '#lib/values.ts';
import { formatCustomerDirectoryId } from '#services/customers/account/history-csv.ts';
import { readOpenOrders } from '#services/sales/allocations/open-orders.ts';
import { PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';
import { moneyLabelOf } from '#services/sales/records/linked-money.ts';
import { RETURNED_LABELS } from '#services/sales/records/money-status.ts';

const STOP_HUB_HISTORY_LIMIT = 5;
const STOP_HUB_CHARGE_TYPES = ['debit', 'credit', 'adjustment'];

/**
 * SQLite raises an error when ->> meets malformed JSON, so a source that is not JSON reads as NULL
 * instead. The path goes into the SQL as it stands, so pass fixed names and no input.
 */
const inSource = (path: string) => `iif(json_valid(s.source), s.source ->> '$.${path}', NULL)`;

/**
 * Keeps sales of goods and drops those that just carry money. The COALESCE calls matter: NULL NOT
 * IN (...) is NULL in SQL, so an ordinary sale without these keys would vanish from the list.
 */
const STOP_HUB_GOODS_ORDER_SQL = `s.deleted_at IS NULL
  AND NOT ${NEVER_COUNTED.sql('s.lifecycle_status')}
  AND COALESCE(${inSource('payment_only')}, 0) NOT IN (1, 'true', '1')
  AND lower(COALESCE(${inSource('type')}, ${inSource('source.type')}, '')) <> 'account_collect'`;

const ITEMS = 'FROM sale_items i WHERE i.sale_id = s.id AND i.deleted_at IS NULL';

const ORDERS_SQL = `
  SELECT s.id, s.placed_at AS placedAt, COALESCE(${SOLD_CENTS}, 0) AS totalCents,
    COALESCE(s.fulfillment_status, 'placed') AS fulfillmentStatus, s.payment_method AS paymentMethod,
    s.buyer_payment_status AS buyerPaymentStatus, (SELECT COUNT(*) ${ITEMS}) AS itemCount,
    (SELECT i.product_name ${ITEMS} ORDER BY i.created_at, i.rowid LIMIT 1) AS firstItemName
  FROM sales s WHERE s.store_id = ? AND s.customer_id = ? AND ${STOP_HUB_GOODS_ORDER_SQL}
  ORDER BY s.placed_at DESC LIMIT ${STOP_HUB_HISTORY_LIMIT}`;

/**
 * The types come as one JSON array in the third placeholder, so the same text serves payments and
 * charges, and neither list uses up the other's limit of five.
 */
const LEDGER_SQL = `
  SELECT * FROM credit_transactions
  WHERE store_id = ? AND customer_id = ? AND deleted_at IS NULL AND type IN (SELECT value FROM json_each(?))
  ORDER BY created_at DESC LIMIT ${STOP_HUB_HISTORY_LIMIT}`;

/**
 * The conditions on the profile stand in the join and not in WHERE, so a customer without a live
 * business profile still has a balance, with null for limit and terms.
 */
const ACCOUNT_SQL = `
  SELECT COALESCE(c.credit_balance_cents, 0) AS creditBalanceCents, p.credit_limit_cents AS creditLimitCents,
    p.payment_terms_days AS paymentTermsDays
  FROM customers c
  LEFT JOIN customer_profiles p ON p.id = c.profile_id AND c.party_type = 'business' AND p.deleted_at IS NULL
  WHERE c.store_id = ? AND c.id = ?`;

interface Account {
  creditBalanceCents: number;
  creditLimitCents: number | null;
  paymentTermsDays: number | null;
}

interface OrderRow {
  id: string;
  placedAt: string | null;
  totalCents: number;
  fulfillmentStatus: string;
  paymentMethod: string | null;
  buyerPaymentStatus: string | null;
  itemCount: number;
  firstItemName: string | null;
}

export interface StopHubCustomerBrief extends Account {
  orders: (OrderRow & { moneyLabel: string })[];
  payments: Row<'credit_transactions'>[];
  charges: Row<'credit_transactions'>[];
}

const MONEY_LABELS = new Map([
  ...RETURNED_LABELS,
  ['partially_paid', PART_PAID_MONEY_LABEL],
  ['partial', PART_PAID_MONEY_LABEL],
  ['paid', 'Paid'],
  ['completed', 'Paid'],
]);

async function withMoneyLabels(orders: readonly OrderRow[], db?: LocalDb) {
  const openOf = await readOpenOrders(
    orders.map(({ id }) => id),
    db,
  );
  return orders.map((order) => {
    const unpaid = order.paymentMethod === 'on_account' ? 'On account' : 'Unpaid';
    // A status without a label falls back on how the sale was paid. This is passed on together
    // with what is still open on the order.
    const own = MONEY_LABELS.get(statusWord(order.buyerPaymentStatus)) ?? unpaid;
    const sale = { moneyStatusLabel: own, paymentMethod: order.paymentMethod };
    return { ...order, moneyLabel: moneyLabelOf(sale, openOf(order.id), order.totalCents) };
  });
}

export async function loadStopHubCustomerBrief(
  storeId: string,
  customerId: string,
  db?: LocalDb,
): Promise<StopHubCustomerBrief> {
  const ids = [storeId, customerId];
  const [account, orders, payments, charges] = await withLocalDb((db) => {
    const ledger = (types: readonly string[]) =>
      db.all<Row<'credit_transactions'>>(LEDGER_SQL, [...ids, JSON.stringify(types)]);
    return Promise.all([
      db.first<Account>(ACCOUNT_SQL, ids),
      db.all<OrderRow>(ORDERS_SQL, ids),
      ledger(PAYMENT_ENTRIES.words),
      ledger(STOP_HUB_CHARGE_TYPES),
    ]);
  }, db);
  // A customer who is not on the device gets a zero balance without limit or terms, not an error.
  return {
    ...(account ?? { creditBalanceCents: 0, creditLimitCents: null, paymentTermsDays: null }),
    orders: await withMoneyLabels(orders, db),
    payments,
    charges,
  };
}

/**
 * A positive balance is owed by the shop, a negative one is its credit and loses the sign: -500
 * gives 'Store credit' with 500.
 */
export function owingHeadline(balanceCents: number) {
  const cents = wholeCents(balanceCents);
  if (cents === 0) return { label: 'Settled', cents };
  return { label: cents > 0 ? 'Due' : 'Store credit', cents: Math.abs(cents) };
}

/**
 * Counts lines and not pieces: three lines give "Paste · +2".
 */
export function orderItemSubtitle(firstItemName: string | null, itemCount: number): string | null {
  const name = firstText(firstItemName);
  if (name) return itemCount > 1 ? `${name} · +${itemCount - 1}` : name;
  return itemCount > 0 ? counted(itemCount, 'item') : null;
}

/** "5 Mar", and in another year "5 Mar 2026". */
export const stopHubWhenLabel = (iso: string | null | undefined, today = new Date(nowMs())): string =>
  formatStoreDay(iso, today) || '—';

export const stopHubShortId = formatCustomerDirectoryId;
