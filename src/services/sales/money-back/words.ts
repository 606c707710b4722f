// The one sentence about the money, before something is undone and after it.
import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import {
  type MoneyBack,
  providerCents,
  refundCents,
  type SaleMoney,
  type VoidOnAccount,
} from '#lib/trade/money/money-back.ts';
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
  cashFrom?: CashFrom;
}

/** Whose cash goes back, where a Sales Rep has taken it on a visit. The reports of cash go by the same. */
export type CashFrom = 'drawer' | { rep: string };

/** Whoever takes goods back, or finds them missing, pays from the shop's drawer. */
export const fromDrawer = ({ takenBy }: Pick<SaleMoney, 'takenBy'>): CashFrom | undefined =>
  takenBy === undefined ? undefined : 'drawer';

/** A void undoes what the rep has sold, with the rep's own cash. */
export const fromSeller = ({ takenBy }: Pick<SaleMoney, 'takenBy'>): CashFrom | undefined =>
  takenBy === undefined ? undefined : { rep: takenBy };

const repOf = (cashFrom: CashFrom | undefined): string | null => (typeof cashFrom === 'object' ? cashFrom.rep : null);

export const isFromDrawer = ({ back, cashFrom }: Pick<Refunded, 'back' | 'cashFrom'>): boolean =>
  back.cash > 0 && repOf(cashFrom) === null;

function handBack(cash: string, cashFrom: CashFrom | undefined): string {
  const rep = repOf(cashFrom);
  if (rep) return `Hand back ${cash} in cash from what ${rep} has collected, not from the drawer.`;
  return `Hand back ${cash} in cash${cashFrom ? ' from the drawer' : ''}.`;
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

export const keptInWords = (keptCents: number, money: (cents: number) => string, cashFrom?: CashFrom): string | null =>
  keptCents > 0
    ? `${money(keptCents)} stays ${repOf(cashFrom) ? `with ${repOf(cashFrom)}` : 'in the drawer'}, for store credit that was spent.`
    : null;

export const thenOwes = (owesCents: number | undefined, money: (cents: number) => string): string | null =>
  owesCents ? `The customer then owes ${money(owesCents)}.` : null;

/** What whoever stands at the till must do about the money, or must not. */
export function moneyBackInWords(refunded: Refunded, currency: string): string {
  const { back, tender, otherDebtCents = 0, refundedCents = 0, cashFrom } = refunded;
  const { keptCents = 0, creditTakenCents = 0, creditGivenCents = back.store_credit, owesCents } = refunded;
  if (tender?.method === 'replacement') return 'Hand over the same goods again. No money goes back.';
  const given: MoneyBack = { ...back, store_credit: creditGivenCents };
  const money = (cents: number) => formatCurrency(cents, currency);
  const isWaiting = tender?.status === 'finance_review' || tender?.status === 'needs_override';
  const online = providerCents(back);
  const goesBack = refundCents(back) + keptCents > 0;
  const sentences = [
    refundedCents > 0 && `${money(refundedCents)} was refunded before.`,
    back.cash > 0 && handBack(money(back.cash), cashFrom),
    keptInWords(keptCents, money, cashFrom),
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
