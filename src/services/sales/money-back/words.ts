// The one sentence about the money, before something is undone and after it.
import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import { type MoneyBack, providerCents, refundCents, type VoidOnAccount } from '#lib/trade/money/money-back.ts';
import { clearedDebtCents, type InPlaceOfCash, refundsOf, WAYS_IN_PLACE } from '#lib/trade/money/refunds.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import { methodLabel } from '../payments/policy/methods.ts';
import type { RefundTender } from '../returns/refund-tender.ts';

interface Refunded extends Partial<VoidOnAccount> {
  back: MoneyBack;
  /** What earlier returns have paid back. */
  refundedCents?: number;
  /** What the customer owed besides, when it was reckoned. */
  otherDebtCents?: number;
  tender?: Pick<RefundTender, 'method' | 'status'> | null;
}

/** What is left on an account pays what is owed there, and only the rest is store credit. */
export function leftOnAccount(cents: number, otherDebtCents: number, currency: string): string {
  const paid = Math.min(cents, otherDebtCents);
  const sentences = [
    paid > 0 && `${formatCurrency(paid, currency)} is taken off what the customer owes.`,
    cents > paid && `${formatCurrency(cents - paid, currency)} goes to the customer's store credit.`,
  ];
  return sentences.filter(Boolean).join(' ');
}

/** What to do about what a customer takes in place of cash. */
const TAKEN_IN_PLACE: Record<InPlaceOfCash, typeof leftOnAccount> = { store_credit: leftOnAccount };

/** Beside a text that speaks of store credit alone. */
export function partOffDebt(cents: number, otherDebtCents = 0, money: (cents: number) => string): string | null {
  const paid = Math.min(cents, otherDebtCents);
  return paid > 0 ? `${money(paid)} of it comes off what they owe already` : null;
}

export const keptInWords = (keptCents: number, money: (cents: number) => string): string | null =>
  keptCents > 0 ? `${money(keptCents)} stays in the drawer, for store credit that was spent.` : null;

export const thenOwes = (owesCents: number | undefined, money: (cents: number) => string): string | null =>
  owesCents ? `The customer then owes ${money(owesCents)}.` : null;

/** What whoever stands at the till must do about the money, or must not. */
export function moneyBackInWords(refunded: Refunded, currency: string): string {
  const { back, tender, otherDebtCents = 0, refundedCents = 0 } = refunded;
  const { keptCents = 0, creditTakenCents = 0, creditGivenCents = back.store_credit, owesCents } = refunded;
  if (tender?.method === 'replacement') return 'Hand over the same goods again. No money goes back.';
  const given: MoneyBack = { ...back, store_credit: creditGivenCents };
  const money = (cents: number) => formatCurrency(cents, currency);
  const isWaiting = tender?.status === 'finance_review' || tender?.status === 'needs_override';
  const online = providerCents(back);
  const goesBack = refundCents(back) + keptCents > 0;
  const sentences = [
    refundedCents > 0 && `${money(refundedCents)} was refunded before.`,
    back.cash > 0 && `Hand back ${money(back.cash)} in cash.`,
    keptInWords(keptCents, money),
    back.cheque > 0 && `Give the cheque for ${money(back.cheque)} back.`,
    online > 0 &&
      (isWaiting
        ? `The payment provider can't send ${money(online)} back: decide under Payment issues how the customer gets it.`
        : `${money(online)} goes back through the payment provider.`),
    ...WAYS_IN_PLACE.map((way) => TAKEN_IN_PLACE[way](given[way] ?? 0, otherDebtCents, currency)),
    creditTakenCents > 0 && `${money(creditTakenCents)} of store credit is taken back.`,
    back.owed > 0 && `${money(back.owed)} is no longer owed.`,
    !goesBack && back.owed === 0 && 'No money goes back.',
    goesBack && back.cash === 0 && 'Hand back no cash.',
    owesCents === 0 && keptCents > 0 && 'The customer then owes nothing.',
    thenOwes(owesCents, money),
  ];
  return sentences.filter(Boolean).join(' ');
}

type Refund = Parameters<typeof refundsOf>[0];

/** By which ways a return or a void gave its money back. `sale` is either, as it is stored. */
export function givenBackBy(sale: Refund): { way: string; cents: number }[] {
  const { type, void: voided, decidedRefund } = asRecord(sale.metadata);
  const refunds = refundsOf(type === 'return' ? sale : { metadata: voided });
  const keptCents = sumBy([voided, decidedRefund], (money) => nonNegativeCents(asRecord(money).keptCents));
  return Object.entries(refunds).flatMap(([way, gross = 0]) => {
    const cents = way === 'cash' ? gross - keptCents : gross;
    return cents > 0 ? { way: methodLabel(way), cents } : [];
  });
}

/** For whoever looks it up later. Null where nothing went back and nothing was owed. */
export function refundInWords(sale: Refund, currency: string): string | null {
  const [parts, cleared] = [givenBackBy(sale), clearedDebtCents(sale)];
  const sentences = [
    parts.length > 0 &&
      `Given back: ${parts.map(({ way, cents }) => `${formatCurrency(cents, currency)} · ${way}`).join(', ')}`,
    cleared > 0 && `No longer owed: ${formatCurrency(cleared, currency)}`,
  ];
  return sentences.filter(Boolean).join('. ') || null;
}

/** In a list of sales, where these have their tender. */
export const refundMethodLabel = (refund: Refund & { payment_method: string | null }): string =>
  [...givenBackBy(refund).map(({ way }) => way), clearedDebtCents(refund) > 0 && 'No longer owed']
    .filter(Boolean)
    .join(', ') || methodLabel(refund.payment_method);
