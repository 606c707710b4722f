// What a till says it has paid back. Goods and money have changed hands, so the return is kept, but the drawer is expected
// to hold whatever the goods did not cost or nobody had paid for them.

import { allocateCents, nonNegativeCents } from '#lib/money.ts';
import { HANDS_BACK } from '#lib/trade/money/money-back.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { BY_PROVIDER, IN_CASH, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { inAllCents, type Refunds, refundedCents, refundsOf, UNDECIDED } from '#lib/trade/money/refunds.ts';
import { isShortRefund, NOTHING_SHORT } from '#lib/trade/orders/short-supply.ts';
import { type WordGroup, wordGroup } from '#lib/trade/word-group.ts';
import { asRecord, firstNumber, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { survivorId } from '../core/rows.ts';
import { entriesNaming } from '../customers/ledger.ts';
import { accountHolderOf } from './account-debts.ts';
import { costliestOf } from './lines.ts';
import { isOutdatedRefund, isVoided, returnedSaleId, returnsOf } from './returns.ts';
import { saleMoney } from './sale-money.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

/** Payments that name the sale, on the account of somebody else: they stay there, whatever becomes of the sale. */
function paidByOthersCents(cloud: Cloud, { id, customer_id }: Sale): number {
  const holderId = survivorId(cloud, 'customers', customer_id);
  const byOthers = entriesNaming(cloud, id).filter(
    (row) => PAYMENT_ENTRIES.includes(row.type) && survivorId(cloud, 'customers', row.customer_id) !== holderId,
  );
  return sumBy(byOthers, (row) => nonNegativeCents(-row.amount_cents));
}

/**
 * All that a sale has ever brought. Its till may not have heard of what another has paid back or credited since: where
 * both together gave back more than that, the shop must see the loss. Nothing is lost where it gave store credit for what
 * is still owed here: a deposit had paid that, as far as the till knew, and another sale has taken it.
 */
export function broughtCents(cloud: Cloud, saleId: string, { store_credit = 0 }: Refunds): number {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return Infinity;
  // What was not packed was paid for all the same.
  const money = saleMoney(cloud, { ...sale, ...NOTHING_SHORT });
  const stillOwed = money.isOnAccount ? Math.min(store_credit, money.owedCents) : 0;
  // Nobody who is here has had the store credit, or owes the rest: neither goes back as money.
  const unpaid = money.brought.filter(({ way, isLater, entry }) => way === 'store_credit' || (isLater && !entry));
  const ofNobody = accountHolderOf(cloud, sale) ? 0 : Math.max(0, sumBy(unpaid, ({ cents }) => cents) - store_credit);
  const cents = money.broughtCents - ofNobody + money.beyondCents + stillOwed - paidByOthersCents(cloud, sale);
  return Math.max(0, cents);
}

/**
 * Store credit goes back to the account: handed out in cash, it would be gone from there, and nobody but its owner would miss
 * it.
 */
export function mostCash(cloud: Cloud, saleId: string, road: 'return' | 'shortPick' = 'return'): number {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return Infinity;
  const money = saleMoney(cloud, { ...sale, ...NOTHING_SHORT });
  const paid = money.brought.filter((part) => part.way !== 'store_credit' && HANDS_BACK[road](part));
  return sumBy(paid, ({ cents }) => cents) + money.beyondCents;
}

/** Whoever packs hands out no payments on the account, which a Sales Rep is paid by. */
const mostCashOfReturn = (cloud: Cloud, refund: JsonRecord): number =>
  mostCash(cloud, String(returnedSaleId(refund)), isShortRefund(refund) ? 'shortPick' : 'return') +
  notDueCents(cloud, refund);

/** Whatever leaves the shop for missing goods: a wallet that is paid for them takes as much from there as cash does. */
const PAID_OUT = wordGroup(...IN_CASH.words, ...BY_PROVIDER.words, UNDECIDED);

/** By which ways a refund gives back no more than `mostCash`. */
const limitedWays = (refund: JsonRecord): WordGroup => (isShortRefund(refund) ? PAID_OUT : IN_CASH);

/** What is not cash has yet to go back, from here, where all is known that went back before. */
const goneBeforeCents = (cloud: Cloud, saleId: string, refund: JsonRecord): number =>
  Object.keys(refundsOf(refund)).every(isSentLater)
    ? sumBy(returnsOf(cloud, saleId), (before) => inAllCents(refundsOf(before)))
    : 0;

/**
 * Paid without being due, and not given back: a till that was paid so, and whose return was refused, has handed it out with the
 * goods. Nobody else gives anything back on the word that there was such a payment.
 */
const notDueCents = ({ db }: Cloud, refund: JsonRecord): number =>
  sumBy(isVoided(refund) ? paidTwiceOf(db.get('transactions', returnedSaleId(refund)) ?? {}) : [], (paid) =>
    paid.byCustomer && !paid.closed ? paid.cents : 0,
  );

/** Payments on the account had paid it, as the till of an undone return knew. With the void they stand there by themselves. */
const paidBeforeVoidCents = (cloud: Cloud, sale_id: string): number =>
  sumBy(cloud.db.where('payment_allocations', { sale_id, status: 'reversed', deleted_at: null }), (share) =>
    cloud.db.get('credit_transactions', share.credit_transaction_id) ? share.amount_cents : 0,
  );

function mostOf(cloud: Cloud, refund: JsonRecord, lines: JsonRecord[]): number {
  const sale = cloud.db.get('sales', returnedSaleId(refund));
  if (!sale) return Infinity;
  const mostBack = () =>
    Math.min(
      Math.max(0, broughtCents(cloud, sale.id, refundsOf(refund)) - goneBeforeCents(cloud, sale.id, refund)),
      inAllCents(refundsOf(refund)) - refundedCents(refund, limitedWays(refund)) + mostCashOfReturn(cloud, refund),
    );
  if (isOutdatedRefund(cloud, refund)) return mostBack();
  const worth = lines.length > 0 ? costliestOf(cloud, sale.id, lines) : sale.total_cents;
  // Its money may have gone back with the sale that was called off.
  if (isCalledOff(sale) || isVoided(refund)) {
    const before = isVoided(refund) ? paidBeforeVoidCents(cloud, sale.id) : 0;
    return Math.min(worth, broughtCents(cloud, sale.id, refundsOf(refund)) + before + notDueCents(cloud, refund));
  }
  // Whoever paid once the order was packed has paid for nothing that was missing.
  const paidCents = isShortRefund(refund) ? saleMoney(cloud, sale).broughtCents - (sale.total_cents - worth) : worth;
  return Math.min(Math.max(0, paidCents), worth, mostBack());
}

/** A provider sends it back, or somebody has yet to decide about it. */
export const isSentLater = (way: string | null): boolean => BY_PROVIDER.includes(way) || way === UNDECIDED;

const cashFirst = ([a]: [string, unknown], [b]: [string, unknown]) =>
  Number(IN_CASH.includes(b)) - Number(IN_CASH.includes(a));

/** Cash has been handed over, and all else can still be put right. `limited`: the ways that give back at most `mostCash`. */
export function refundsWithin(refunds: Refunds, most: number, mostCash = most, limited: WordGroup = IN_CASH): Refunds {
  if (inAllCents(refunds) <= most) return refunds;
  let left = most;
  const paid = Object.entries(refunds)
    .sort(cashFirst)
    .map(([way, asked]) => {
      const cents = Math.min(left, nonNegativeCents(asked), limited.includes(way) ? mostCash : Infinity);
      left -= cents;
      return [way, cents] as const;
    });
  return Object.fromEntries(paid);
}

/** Its total is what went back by all its ways. `roundedCents`: by so much that may be above `most`. */
export function refundUpTo(refund: JsonRecord, most: number, roundedCents = 0, mostCash = most): JsonRecord {
  const [metadata, ways] = [asRecord(refund.metadata), refundsOf(refund)];
  const decided = asRecord(metadata.decidedRefund);
  const [saidCents, paidCents] = [Math.abs(firstNumber(refund.total_cents) ?? 0), inAllCents(ways)];
  const asked = Math.max(saidCents, paidCents, nonNegativeCents(decided.cents));
  if (asked <= most + roundedCents && paidCents <= saidCents) return refund;

  const refundedBy = refundsWithin(ways, most, mostCash, limitedWays(refund));
  const total = inAllCents(refundedBy);
  const tax = allocateCents(Math.abs(firstNumber(refund.tax_cents) ?? 0), total, asked);
  const decidedRefund = { ...decided, cents: Math.min(nonNegativeCents(decided.cents), total) };
  return {
    ...refund,
    total_cents: 0 - total,
    total_amount_cents: 0 - total,
    tax_cents: 0 - tax,
    subtotal_cents: tax - total,
    metadata: { ...metadata, refundedBy, ...(metadata.decidedRefund !== undefined && { decidedRefund }) },
  };
}

/** A new return, with at most what may have gone back for its goods. */
export const withFittingRefund = (cloud: Cloud, refund: JsonRecord, lines: JsonRecord[]): JsonRecord =>
  refundUpTo(refund, mostOf(cloud, refund, lines), 0, mostCashOfReturn(cloud, refund));
