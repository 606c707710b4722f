// What is still open on a customer's orders, by the rule that the tills go by, and what a payment pays of it.
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { MAY_STAY_OPEN } from '#lib/trade/money/ledger-rows.ts';
import { PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import {
  EARLIER_CHARGE,
  isOnAccount,
  type OpenOrder,
  openCents,
  openOrdersOf,
  owingSince,
} from '#lib/trade/orders/open-orders.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { create } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { clearedByReturns } from '../sales/returns.ts';
import { balanceOf, entriesNaming, type LedgerRow } from './ledger.ts';

type Sale = Row<'sales'>;

/** What is sold on account or on delivery and paid for owes no more; of money that clears later only the account knows. */
const MAY_BE_OPEN = `SELECT * FROM sales WHERE customer_id = ?1 AND deleted_at IS NULL AND (buyer_payment_status <> 'paid'
  OR NOT payment_method IN ${PAID_LATER.list} AND id IN
    (SELECT transaction_id FROM credit_transactions WHERE customer_id = ?1 AND type IN ${MAY_STAY_OPEN.list}))`;

/**
 * With no matching charge, `min` still gives one row, whose `since` is null.
 */
const EARLIEST_CHARGE = `SELECT min(created_at) AS since FROM credit_transactions entry
  WHERE customer_id = ? AND created_at < ? AND ${EARLIER_CHARGE}`;

const dueOf = (cloud: Cloud, customerId: string): number => readBalance(balanceOf(cloud, customerId)).dueCents;

/**
 * Gathers what the rules for open orders need to know of one sale: its ledger rows, the payments
 * and credits shared out to it, and what returns have cleared. Returns are looked up only where
 * the rows do not put the sale on account; otherwise that part is zero.
 */
export function withAccount(cloud: Cloud, sale: Sale) {
  const rows = entriesNaming(cloud, sale.id);
  return {
    sale,
    account: {
      rows,
      shares: cloud.db.where('payment_allocations', { sale_id: sale.id, deleted_at: null }),
      credits: cloud.db.where('use_credit_allocations', { sale_id: sale.id, deleted_at: null }),
      clearedCents: isOnAccount({ rows }) ? 0 : clearedByReturns(cloud, sale.id),
    },
  };
}

/** The oldest first. */
export const openOrdersOfCustomer = (cloud: Cloud, customerId: string): OpenOrder[] =>
  openOrdersOf(
    cloud.db.all<Sale>(MAY_BE_OPEN, customerId).map((sale) => withAccount(cloud, sale)),
    dueOf(cloud, customerId),
  );

/**
 * For a known customer the order is read out of the whole list, because what they owe is weighed
 * against all their orders together. A sale without a customer, one of a walk-in, or one that
 * `MAY_BE_OPEN` leaves out is judged alone, with null for the amount due.
 */
export function openOrder(cloud: Cloud, sale: Sale): OpenOrder {
  const customer = cloud.db.get('customers', sale.customer_id);
  const all = customer && !isWalkInCustomer(customer) ? openOrdersOfCustomer(cloud, customer.id) : [];
  return all.find(({ id }) => id === sale.id) ?? (openOrdersOf([withAccount(cloud, sale)], null)[0] as OpenOrder);
}

/**
 * Made by `partsPaidBy` and written by `shareOut`, which picks the table by whether `saleId` is
 * null.
 */
export interface PaidPart {
  /** Null is what is owed on no order. */
  saleId: string | null;
  cents: number;
}

/** The orders as they stood before `until`: without the money that came later, and not yet paid or called off. */
function openOrdersBefore(cloud: Cloud, customer_id: string, until: string, dueCents: number): OpenOrder[] {
  const ledger = cloud.db.where('credit_transactions', { customer_id, deleted_at: null });
  // A cheque counts from when it cleared, other entries from when they were made. One taken on 1
  // March and cleared on 9 March is not yet counted for an `until` of 5 March. The times are
  // compared as text, so they must share one format.
  const counted = new Set(
    ledger
      .filter((row) => (firstText(asRecord(row.cheque_details).cleared_at) ?? row.created_at) < until)
      .map(({ id }) => id),
  );
  const sales = cloud.db
    .where('sales', { customer_id, deleted_at: null })
    .filter(({ created_at }) => created_at < until);
  const orders = sales.map((sale) => {
    const { rows, shares, credits } = withAccount(cloud, sale).account;
    // Today's statuses may already reflect later payments, so they are reset on a copy and the
    // order is judged by the money counted up to then. Nothing here is saved.
    return {
      sale: { ...sale, lifecycle_status: 'open', buyer_payment_status: 'pending', store_funds_status: 'not_received' },
      account: {
        rows: rows.filter(({ id }) => counted.has(id)),
        shares: shares.filter((share) => share.created_at < until && counted.has(share.credit_transaction_id)),
        credits: credits.filter(({ created_at }) => created_at < until),
      },
    };
  });
  // The amount due is the caller's figure for that moment; today's balance would include what came
  // later.
  return openOrdersOf(orders, dueCents);
}

/** Since when they had owed what they owed at `until`. */
export function customerOwingSince(
  cloud: Cloud,
  customerId: string,
  { until, dueCents }: { until: string; dueCents: number },
): string | null {
  // Only a moment before now needs the past rebuilt. From now on, the present orders serve.
  const isPast = until < cloud.nowIso();
  const orders = isPast
    ? openOrdersBefore(cloud, customerId, until, dueCents)
    : openOrdersOfCustomer(cloud, customerId);
  // The earliest charge is passed as a function, so its query runs only if `owingSince` asks for
  // it.
  return owingSince(
    orders,
    dueCents,
    () => cloud.db.first<{ since: string | null }>(EARLIEST_CHARGE, customerId, until)?.since,
  );
}

/** The order that it was taken for, then the oldest debt. Ask before the payment is on the ledger. */
export function partsPaidBy(cloud: Cloud, customerId: string, cents: number, forSaleId?: string | null): PaidPart[] {
  const orders = openOrdersOfCustomer(cloud, customerId).filter((order) => order.isOnAccount);
  const own = orders.filter(({ id }) => id === forSaleId);
  const others = orders.filter(({ id }) => id !== forSaleId);
  // What is due beyond the open orders on account belongs to no order. With 10000 due and orders
  // open for 3000 and 4000, that is 3000; it never falls below zero.
  const earlier = Math.max(0, dueOf(cloud, customerId) - sumBy(orders, openCents));
  const owed = [
    ...own.map((order) => ({ saleId: order.id, cents: order.pickableCents })),
    { saleId: null, cents: earlier },
    ...others.map((order) => ({ saleId: order.id, cents: order.pickableCents })),
  ];
  // `left` runs down as the parts are walked, so their order decides who is paid. Take 8000 for
  // the order of 4000 in that example, with all of both orders pickable: it gets 4000, the earlier
  // debt 3000, and the other order the last 1000.
  let left = cents;
  const parts = owed.map((part) => {
    const paid = Math.min(left, part.cents);
    left -= paid;
    return { ...part, cents: paid };
  });
  // Parts that got nothing are dropped. Money beyond all that is owed appears in no part, so the
  // sum can be less than `cents`.
  return parts.filter((part) => part.cents > 0);
}

export function shareOut(cloud: Cloud, payment: LedgerRow, parts: readonly PaidPart[]): void {
  const { id: credit_transaction_id, store_id, customer_id, recorded_by, created_at } = payment;
  for (const { saleId: sale_id, cents: amount_cents } of parts) {
    // The shares carry the payment's own time, not the time of writing, so `openOrdersBefore`
    // dates them like the payment they belong to.
    const share = { store_id, customer_id, credit_transaction_id, recorded_by, amount_cents, created_at };
    if (sale_id) create(cloud, 'payment_allocations', { ...share, sale_id });
    else create(cloud, 'payment_balance_allocations', share);
  }
}
