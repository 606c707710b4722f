// A sale's payment and lifecycle are never taken from a device: they follow from its tender, allocations and returns.

import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import { BY_PROVIDER, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { lifecycleOf } from '#lib/trade/orders/lifecycle.ts';
import { isOnAccount } from '#lib/trade/orders/open-orders.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming } from '../customers/ledger.ts';
import { clearedByReturns, returnState } from './returns.ts';

export type Sale = Row<'sales'>;

export const PAYMENT_SHARE_TABLES = ['payment_allocations', 'payment_balance_allocations'] as const;

const SALE_ALLOCATION_TABLES = ['payment_allocations', 'use_credit_allocations'] as const;

export const isCalledOff = ({ lifecycle_status }: Sale): boolean => CALLED_OFF.includes(lifecycle_status);

export const isTakenHome = (cloud: Cloud, saleId: string | null): boolean =>
  cloud.db.get('sale_tenders', saleId)?.take_now === 1;

/** Whoever has handed it to its customer. */
export const delivererOf = (cloud: Cloud, { id, cashier_id }: Sale): string | null =>
  cloud.db.get('sale_tenders', id)?.delivered_by ?? cashier_id;

/** Goods that were packed short are not paid for. */
export const payableCents = (sale: Sale): number => sale.total_cents - sale.short_supply_goods_cents;

export const allocationsOf = (cloud: Cloud, saleId: string) =>
  SALE_ALLOCATION_TABLES.flatMap((table) => cloud.db.where(table, { sale_id: saleId, deleted_at: null }));

/** What others have of a payment that has no share of this sale yet. Null once it has one, and counts by that. */
function sharedElsewhere(cloud: Cloud, credit_transaction_id: string, sale_id: string): number | null {
  const shares = { credit_transaction_id, deleted_at: null };
  if (cloud.db.find('payment_allocations', { ...shares, sale_id })) return null;
  const others = PAYMENT_SHARE_TABLES.flatMap((table) => cloud.db.where(table, shares));
  return sumBy(others, ({ status, amount_cents }) => (status === 'reversed' ? 0 : amount_cents));
}

/** Payments that name the sale, ahead of their shares or without any. */
function unsharedCents(cloud: Cloud, saleId: string, exceptPaymentId?: string): number {
  const customer_id = cloud.db.get('sales', saleId)?.customer_id;
  if (!customer_id) return 0;
  const payments = entriesNaming(cloud, saleId)
    .filter((row) => row.customer_id === customer_id)
    .filter((row) => PAYMENT_ENTRIES.includes(row.type) && !isBeyondSale(row) && row.id !== exceptPaymentId);
  return sumBy(payments, (row) => {
    const elsewhere = sharedElsewhere(cloud, row.id, saleId);
    return elsewhere === null ? 0 : Math.max(0, 0 - creditRowBalanceAmount(row) - elsewhere);
  });
}

/** Without the payment `exceptPaymentId`, as far as no share of it is here. */
export function moneyOf(cloud: Cloud, saleId: string, exceptPaymentId?: string) {
  const tender = cloud.db.get('sale_tenders', saleId);
  const allocated = sumBy(allocationsOf(cloud, saleId), (each) => (each.status === 'applied' ? each.amount_cents : 0));
  const paid = (tender?.tender_cents ?? 0) + allocated + unsharedCents(cloud, saleId, exceptPaymentId);
  return {
    paid,
    /** With the store credit that was spent at the till. */
    received: paid + (tender?.store_credit_cents ?? 0),
    isSettled: tender?.settled === 1,
    tillStatus: tender?.till_status ?? 'pending',
  };
}

/** What is still to come in for it. Nobody pays for goods that came back before that. */
export function leftToPay(cloud: Cloud, sale: Sale, receivedCents = moneyOf(cloud, sale.id).received): number {
  const left = payableCents(sale) - receivedCents;
  return left > 0 ? left - clearedByReturns(cloud, sale.id) : left;
}

/** Also where some of it has gone back since. */
export const isPaidFor = (cloud: Cloud, sale: Sale, { isSettled, received } = moneyOf(cloud, sale.id)): boolean =>
  isSettled || leftToPay(cloud, sale, received) <= 0;

/** What came by wallet or card lies in no drawer. */
export const cashAtTill = (sale: Row<'transactions'>): number =>
  BY_PROVIDER.includes(sale.payment_method) ? 0 : tenderAtTill(sale).moneyCents;

function buyerStatus(sale: Sale, isPaid: boolean, received: number): string {
  if (isPaid) return 'paid';
  if (received > 0) return 'partially_paid';
  return sale.payment_method === 'cod' ? 'unpaid' : 'pending';
}

/** Of a customer who is here. A debt of somebody who never came is asked of nobody. */
function standsOnAccount(cloud: Cloud, saleId: string): boolean {
  return isOnAccount({
    rows: entriesNaming(cloud, saleId).filter(({ customer_id }) => cloud.db.get('customers', customer_id)),
  });
}

export function refreshSale(cloud: Cloud, id: string | null): void {
  const sale = cloud.db.get('sales', id);
  if (!sale || isCalledOff(sale)) return;
  const money = moneyOf(cloud, sale.id);
  const { paid, received, tillStatus, isSettled } = money;
  const isPaid = isPaidFor(cloud, sale, money);
  // What came back of it unpaid has brought nothing.
  const hasComeIn = isSettled || received >= payableCents(sale);
  const refund = returnState(cloud, sale.id, !isPaid && !standsOnAccount(cloud, sale.id));
  const paidAt = isPaid ? (sale.buyer_paid_at ?? cloud.nowIso()) : null;
  // Money that the platform holds has its own way to the outlet.
  const isHeld = !['not_received', 'received'].includes(sale.store_funds_status);

  save(cloud, 'transactions', { id, payment_status: refund ?? (isPaid ? 'completed' : tillStatus) });
  save(cloud, 'sales', {
    id,
    buyer_payment_status: refund ?? buyerStatus(sale, isPaid, received),
    amount_paid_cents: isPaid ? sale.total_cents - clearedByReturns(cloud, sale.id) : paid,
    buyer_paid_at: paidAt,
    lifecycle_status: lifecycleOf({
      isReturned: refund === 'refunded',
      isOwed: !isPaid,
      stage: sale.fulfillment_status,
    }),
    ...(!isHeld && {
      store_funds_status: hasComeIn ? 'received' : 'not_received',
      store_funds_received_at: hasComeIn ? paidAt : null,
    }),
  });
}
