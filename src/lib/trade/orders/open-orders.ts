// What is still open on each order of a customer. Till and cloud reckon it alike, from the same rows.

import { nonNegativeCents } from '../../money.ts';
import { statusWord, sumBy } from '../../values.ts';
import { isBeyondSale } from '../money/ledger-cause.ts';
import { codShortSupplyCreditIdForSale } from '../money/ledger-ids.ts';
import {
  creditSpentAtTillCents,
  isBookingDebit,
  isDebit,
  type LedgerEntry,
  linkedLedgerBalanceCentsFromRows,
  openChequeCents,
} from '../money/ledger-rows.ts';
import { PAID_LATER } from '../money/payment-methods.ts';
import { isSaleCalledOff } from './called-off.ts';
import { shortSupplyCents } from './short-supply.ts';

/** Of its row of `sales`. */
export interface OrderFacts {
  id: string;
  placed_at: string;
  payment_method: string;
  total_cents: number;
  amount_paid_cents: number;
  short_supply_goods_cents: number;
  short_supply_shipping_cents: number;
  buyer_payment_status: string;
  store_funds_status: string;
  lifecycle_status: string;
  fulfillment_status: string | null;
}

interface Share {
  amount_cents: number;
  status: string;
  created_at?: string;
}

/** All that names the order on the customer's account; shares of every status. */
export interface OrderAccount {
  rows: readonly (LedgerEntry & { id: string; created_at?: string })[];
  shares: readonly (Share & { credit_transaction_id: string })[];
  /** Store credit that settled it later. */
  credits: readonly Share[];
  /** What goods that came back took off the order. On an account, rows of its own say that. */
  clearedCents?: number;
}

export interface OpenAmounts {
  /** What may be asked for. */
  pickableCents: number;
  /** What a cheque that has not cleared is to pay. */
  awaitingCents: number;
}

export interface OpenOrder extends OpenAmounts {
  id: string;
  createdAt: string | null;
  /** Paid by money on the account that names no order. */
  coveredCents: number;
  /** What might be asked for if that money did not count. Store credit may settle it. */
  uncoveredCents: number;
  /** Part of what the customer owes, as against money that is still to come at the door or from a provider. */
  isOnAccount: boolean;
}

export const NOTHING_OPEN: Omit<OpenOrder, 'id'> = {
  createdAt: null,
  pickableCents: 0,
  awaitingCents: 0,
  uncoveredCents: 0,
  coveredCents: 0,
  isOnAccount: false,
};

export const openCents = ({ pickableCents, awaitingCents }: OpenAmounts): number => pickableCents + awaitingCents;

export const centsWithStatus = (shares: readonly Share[], status: string): number =>
  sumBy(shares, (share) => (statusWord(share.status) === status ? nonNegativeCents(share.amount_cents) : 0));

export const countsAsPaid = (sale: Pick<OrderFacts, 'buyer_payment_status' | 'store_funds_status'>): boolean =>
  statusWord(sale.store_funds_status) === 'received' || statusWord(sale.buyer_payment_status) === 'paid';

/** Ledger rows that no share of the order stands for. */
export const rowsWithoutShares = ({ rows, shares }: Pick<OrderAccount, 'rows' | 'shares'>) =>
  rows.filter((row) => !isBeyondSale(row) && !shares.some((share) => share.credit_transaction_id === row.id));

/** Goods missing from a cash-on-delivery order come off its debt by a row of their own, which may be late. */
export function shortSupplyCredit(sale: OrderFacts, rows: OrderAccount['rows']) {
  const debitCents = sumBy(rows.filter(isDebit), (row) => nonNegativeCents(row.amount_cents));
  const short = nonNegativeCents(sale.short_supply_goods_cents) + nonNegativeCents(sale.short_supply_shipping_cents);
  const booked = rows.find(({ id }) => id === codShortSupplyCreditIdForSale(sale.id));
  const targetCents = Math.min(short, debitCents);
  return { targetCents, unbookedCents: targetCents + Number(booked?.amount_cents ?? 0), isBooked: Boolean(booked) };
}

const paidCents = ({ shares, credits }: Pick<OrderAccount, 'shares' | 'credits'>): number =>
  centsWithStatus(shares, 'applied') + centsWithStatus(credits, 'applied');

/** What the order has added to the customer's debt. Below 0, more was taken off it than it owed. */
export function accountNetCents(sale: OrderFacts, account: OrderAccount): number {
  const unbooked = sale.payment_method === 'cod' ? shortSupplyCredit(sale, account.rows).unbookedCents : 0;
  const booked = linkedLedgerBalanceCentsFromRows(rowsWithoutShares(account)) - creditSpentAtTillCents(account.rows);
  return booked - unbooked - paidCents(account);
}

/** Its customer has been charged for it. Otherwise what it costs is still to come, at the door or from a provider. */
export const isOnAccount = ({ rows }: Pick<OrderAccount, 'rows'>): boolean => rows.some(isBookingDebit);

/**
 * By the money that names the order, whatever its state says. Of 100 on account, with 40 paid and a cheque for 25, 35
 * may be asked for.
 */
export function openByOwnMoney(sale: OrderFacts, account: OrderAccount): OpenAmounts & { isOnAccount: boolean } {
  const total = nonNegativeCents(sale.total_cents);
  if (!isOnAccount(account)) {
    const short = shortSupplyCents(sale);
    // What is on account has its debit there, or is owed to nobody.
    const owed = sale.payment_method === 'on_account' ? 0 : total - short;
    const received = Math.max(nonNegativeCents(sale.amount_paid_cents), paidCents(account));
    const off = creditSpentAtTillCents(account.rows) + (account.clearedCents ?? 0);
    return { pickableCents: Math.max(0, owed - off - received), awaitingCents: 0, isOnAccount: false };
  }
  const open = Math.min(total, Math.max(0, accountNetCents(sale, account)));
  const awaiting = openChequeCents(rowsWithoutShares(account)) + centsWithStatus(account.shares, 'pending');
  const awaitingCents = Math.min(open, awaiting);
  return { pickableCents: open - awaitingCents, awaitingCents, isOnAccount: true };
}

/** The till has closed such a sale. Of its part payment or cheque only the account knows whether the rest has come. */
export const isBookedAtTill = ({ isOnAccount }: Pick<OpenOrder, 'isOnAccount'>, paymentMethod: string): boolean =>
  isOnAccount && !PAID_LATER.includes(paymentMethod);

function openOnOrder(sale: OrderFacts, account: OrderAccount): OpenOrder {
  const own = openByOwnMoney(sale, account);
  const isReturned = statusWord(sale.buyer_payment_status).endsWith('refunded');
  const isSettled =
    !isBookedAtTill(own, sale.payment_method) && (countsAsPaid(sale) || (isReturned && !own.isOnAccount));
  const isOpen = !isSettled && !isSaleCalledOff(sale);
  const { pickableCents, awaitingCents } = isOpen ? own : NOTHING_OPEN;
  const { isOnAccount } = own;
  return {
    id: sale.id,
    createdAt: sale.placed_at,
    isOnAccount,
    pickableCents,
    awaitingCents,
    uncoveredCents: pickableCents,
    coveredCents: 0,
  };
}

/** Over a ledger row `entry`: a charge that is on no order. */
export const EARLIER_CHARGE = `(entry.type = 'debit' AND entry.amount_cents > 0 AND entry.deleted_at IS NULL
  AND NOT EXISTS (SELECT 1 FROM sales WHERE id = entry.transaction_id))`;

/**
 * Since when a customer has owed: since their oldest order that is still open. Charges that are on no order count only
 * where the orders come to less than the Due. `orders` are all of theirs, the oldest first.
 */
export function owingSince(
  orders: readonly OpenOrder[],
  dueCents: number,
  readEarlierCharge: () => string | null | undefined,
): string | null {
  const open = orders.filter((order) => order.isOnAccount && openCents(order) > 0);
  const earlier = dueCents > sumBy(open, openCents) ? readEarlierCharge() : null;
  return [open[0]?.createdAt, earlier].filter((date) => date != null).sort()[0] ?? null;
}

/** Trims the first entries until all together are no more than the Due. 30 and 40 with a Due of 50 become 10 and 40. */
export function applyCustomerDueCover<T extends OpenAmounts>(entries: readonly T[], dueCents: number) {
  let excess = Math.max(0, sumBy(entries, openCents) - nonNegativeCents(dueCents));
  return entries.map((entry) => {
    const coveredCents = Math.min(excess, openCents(entry));
    excess -= coveredCents;
    const awaitingCents = Math.max(0, entry.awaitingCents - coveredCents);
    return { ...entry, coveredCents, awaitingCents, pickableCents: openCents(entry) - coveredCents - awaitingCents };
  });
}

/**
 * All orders of one customer, the oldest first. Money on their account that names no order pays the oldest, so that the
 * orders never come to more than the Due. Without an account `dueCents` is null.
 *
 * What is open on an order is the same without the older ones: money pays those first, so it has what the newer orders leave
 * of the Due.
 */
export function openOrdersOf(
  orders: readonly { sale: OrderFacts; account: OrderAccount }[],
  dueCents: number | null,
): OpenOrder[] {
  const sorted = orders.toSorted(
    (a, b) => a.sale.placed_at.localeCompare(b.sale.placed_at) || a.sale.id.localeCompare(b.sale.id),
  );
  const open = sorted.map(({ sale, account }) => openOnOrder(sale, account));
  const booked = open.filter((order) => order.isOnAccount);
  const covered = new Map(
    (dueCents === null ? [] : applyCustomerDueCover(booked, dueCents)).map((order) => [order.id, order]),
  );
  return open.map((order) => covered.get(order.id) ?? order);
}
