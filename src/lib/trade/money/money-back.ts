// What a sale has brought, and what goes back to the customer when it is undone, in whole or in part, and by which way.
// Till and cloud reckon alike, from the same rows.

import { clamp, sumBy } from '../../values.ts';
import {
  accountNetCents,
  centsWithStatus,
  countsAsPaid,
  type OpenOrder,
  type OrderAccount,
  type OrderFacts,
  openByOwnMoney,
  openCents,
  rowsWithoutShares,
} from '../orders/open-orders.ts';
import { shortSupplyCents } from '../orders/short-supply.ts';
import { isBeyondSale, isCausedBy } from './ledger-cause.ts';
import { missingDebtIdForSale } from './ledger-ids.ts';
import {
  clearingOf,
  creditRowBalanceAmount,
  creditSpentAtTillCents,
  isBookingDebit,
  type LedgerEntry,
  linkedLedgerBalanceCentsFromRows,
} from './ledger-rows.ts';
import type { MoneySoFar } from './money-so-far.ts';
import {
  BY_PROVIDER,
  CLEARS_LATER,
  isPaymentMethod,
  PAYMENT_ENTRIES,
  type PaymentMethodId,
} from './payment-methods.ts';
import { type InPlaceOfCash, inAllCents, isInPlaceOfCash, paidOutCents, UNDECIDED, WAYS_IN_PLACE } from './refunds.ts';
import { changedCents } from './tender-at-till.ts';

type UsualWay = 'store_credit' | 'cash' | 'card' | 'mobile_money';

export type Way = UsualWay | InPlaceOfCash;

const WAYS: Way[] = ['cash', 'card', 'mobile_money', ...WAYS_IN_PLACE];

interface Paid {
  /** A cheque that has cleared, and money on the account that names no order, go back as store credit. */
  way: Way;
  /** Not with the sale, but onto the customer's account since. */
  isLater: boolean;
  cents: number;
  /** The ledger's word for a payment on the account. */
  entry?: unknown;
  /** By what it was paid there, where that is not how it goes back. */
  tender?: unknown;
  /** Paid on the account, and not asked for this sale: what became of the sale's own money says nothing of it. */
  isApart?: true;
}

/** What a sale has brought and not given back. All of it together is what the sale is worth. */
export interface SaleMoney {
  paid: readonly Paid[];
  /** Still open on it, also where a cheque is to pay it. */
  owedCents: number;
  /** What is owed is part of the customer's debt. Otherwise it is still to come at the door. */
  isOnAccount: boolean;
  /** Cash above the total, which paid older debts or stayed on the account. */
  beyondCents: number;
  /** Cheques that nobody has taken to the bank yet. They are to pay a part of what is owed. */
  chequeCents: number;
  /** Of `beyondCents`, what paid older debts. */
  clearedDebtCents?: number;
  /** Store credit that came of the sale: change that was kept, and refunds that are undone with it. */
  creditedCents?: number;
  /** What the customer's account stands at, above 0 where they owe. Left out for who has none. */
  balanceCents?: number;
  /** What the customer owes besides. What is left on their account meets that first. */
  otherDebtCents?: number;
  /** The Sales Rep who took its cash on a visit, and has it. */
  takenBy?: string;
}

/** With what has happened to its money before. */
export interface MoneyOfSale extends SaleMoney {
  /** All that has paid it, at whatever time and by whatever way. */
  broughtCents: number;
  /** Its parts. */
  brought: readonly Paid[];
  /** What left the shop again with returns. */
  refundedCents: number;
}

/** Cents by way: `owed` comes off the debt, `cheque` is the cheque itself. */
export type MoneyBack = Record<UsualWay | 'owed' | 'cheque', number> & Partial<Record<Way, number>>;

/**
 * What leaves the shop again. The rest stays on the customer's account: a cancelled or changed order hands back no
 * money, and what was paid on the account since the sale is store credit, unless its goods came back.
 */
export const HANDS_BACK = {
  return: () => true,
  void: ({ way, isLater }) => way !== 'cash' || !isLater,
  shortPick: ({ isLater }) => !isLater,
  cancel: () => false,
  edit: () => false,
} satisfies Record<string, (paid: Paid) => boolean>;

export type Road = keyof typeof HANDS_BACK;

/**
 * `cents` is what the undone goods are worth; a void and a cancellation undo all. The account comes first: what is owed,
 * then what store credit paid. Only the rest goes back as money, by each way at most what it brought. `cashAs`: what the
 * customer takes in place of cash.
 */
export function moneyBack(money: SaleMoney, road: Road, cents = Infinity, cashAs: Way = 'cash'): MoneyBack {
  const usual = { store_credit: 0, cash: 0, card: 0, mobile_money: 0 };
  const back: Omit<MoneyBack, 'cheque'> = { ...usual, owed: Math.min(cents, money.owedCents) };
  let left = cents - back.owed;
  for (const paid of money.paid) {
    const part = Math.min(left, paid.cents);
    const way = HANDS_BACK[road](paid) ? paid.way : 'store_credit';
    const taken = way === 'cash' ? cashAs : way;
    back[taken] = (back[taken] ?? 0) + part;
    left -= part;
  }
  if (road === 'void') back.cash += money.beyondCents;
  // Returned goods may leave the cheque nothing to pay.
  const endsDebt = road === 'return' && back.owed > 0 && back.owed === money.owedCents;
  return { ...back, cheque: road === 'void' || road === 'cancel' || endsDebt ? money.chequeCents : 0 };
}

/** All but what was never paid. */
export const refundCents = (back: MoneyBack): number => sumBy(WAYS, (way) => back[way] ?? 0);

export const providerCents = ({ card, mobile_money }: MoneyBack): number => card + mobile_money;

/** By how much the customer's account falls. */
export const offAccountCents = ({ isOnAccount }: SaleMoney, { owed, store_credit }: MoneyBack): number =>
  (isOnAccount ? owed : 0) + store_credit;

/** What the customer owes once that has gone back. */
export const owedAfterwards = (money: SaleMoney, back: MoneyBack): number | undefined =>
  money.balanceCents === undefined ? undefined : Math.max(0, money.balanceCents - offAccountCents(money, back));

export interface VoidOnAccount {
  /** With the cash that is handed over. */
  back: MoneyBack;
  /** Stays in the drawer, as a payment on the account. */
  keptCents: number;
  /** What had been spent beyond that. Money that waits for a decision may still pay it. */
  spentCents: number;
  /** Store credit that is still there, and goes. */
  creditTakenCents: number;
  /** Store credit that is new, without what an earlier return has given. */
  creditGivenCents: number;
  /** Afterwards. Left out for who has no account. */
  owesCents?: number;
}

/**
 * A void takes the store credit back that came of its sale. What has been spent of it is kept back from the cash: of 200
 * for goods of 95, with 105 kept as credit and spent, 95 goes back. A debt that the sale had cleared is owed again.
 */
export function voidOnAccount(money: SaleMoney, back: MoneyBack): VoidOnAccount {
  const { balanceCents, creditedCents = 0, clearedDebtCents = 0 } = money;
  if (balanceCents === undefined)
    return { back, keptCents: 0, spentCents: 0, creditTakenCents: 0, creditGivenCents: back.store_credit };
  const onAccount = back.owed + back.store_credit;
  const takenCents = Math.max(0, creditedCents - onAccount);
  const spentCents = clamp(balanceCents + takenCents, 0, takenCents);
  const keptCents = Math.min(back.cash, spentCents);
  return {
    back: { ...back, cash: back.cash - keptCents },
    keptCents,
    spentCents: spentCents - keptCents,
    creditTakenCents: takenCents - spentCents,
    creditGivenCents: Math.max(0, back.store_credit - creditedCents),
    owesCents: Math.max(0, balanceCents + clearedDebtCents + creditedCents - onAccount - keptCents),
  };
}

const WAY_BACK: Record<PaymentMethodId, Way> = {
  cash: 'cash',
  cod: 'cash',
  // The cash that came with it.
  cheque: 'cash',
  // Unless the account says otherwise.
  on_account: 'cash',
  card: 'card',
  mobile_money: 'mobile_money',
};

/** Of what a tender brought. */
export const wayOfTender = (method: string): Way => {
  if (isInPlaceOfCash(method)) return method;
  if (isPaymentMethod(method)) return WAY_BACK[method];
  return BY_PROVIDER.includes(method) ? 'card' : 'cash';
};

interface SaleFacts extends MoneySoFar {
  sale: OrderFacts;
  account: OrderAccount;
  /** The ledger rows that the order's shares are of. */
  payments: readonly (LedgerEntry & { id: string; transaction_id: string | null })[];
  order: OpenOrder;
  /** What wallets have paid for an order on no account. Only the cloud knows, and a till goes by what is still open. */
  walletCents?: number;
}

/** No provider knows of a card that has paid on an account: that was the shop's own terminal, whose money goes back in cash. */
function wayOfPayment({ type, tender }: LedgerEntry): Way {
  if (CLEARS_LATER.includes(type)) return 'store_credit';
  return tender === 'card' ? 'cash' : wayOfTender(String(tender ?? type));
}

/** What only the sale says: nobody's account knows of a delivery that a walk-in customer has paid for. */
function paidUnseen({ sale, account, order, refunds, walletCents }: SaleFacts, seen: readonly Paid[]): Paid[] {
  if (order.isOnAccount) {
    // Of a payment at another till the news comes first, and its rows with the next sync.
    const open = countsAsPaid(sale) ? openCents(openByOwnMoney(sale, account)) : 0;
    return [{ way: 'cash', isLater: true, cents: Math.max(0, open - openCents(order) - order.coveredCents) }];
  }
  if (walletCents !== undefined) return [{ way: 'mobile_money', isLater: false, cents: walletCents }];
  const refunded = sumBy(refunds, inAllCents);
  const short = Math.max(0, shortSupplyCents(sale) - refunded);
  const payable = sale.total_cents - short - (account.clearedCents ?? 0);
  const received = countsAsPaid(sale) ? payable : Math.min(payable, sale.amount_paid_cents);
  const way = sale.store_funds_status === 'in_escrow' ? 'mobile_money' : wayOfTender(sale.payment_method);
  return [{ way, isLater: false, cents: Math.max(0, received - sumBy(seen, ({ cents }) => cents)) }];
}

/** The first comes first. Each device has come by its rows in another order. */
const inOrder = <T extends { created_at?: string }>(rows: readonly T[], idOf: (row: T) => string): T[] =>
  rows.toSorted((a, b) => (a.created_at ?? '').localeCompare(b.created_at ?? '') || idOf(a).localeCompare(idOf(b)));

function paymentsOf({ sale, account, payments }: SaleFacts): Paid[] {
  const isLater = true;
  return [
    ...inOrder(account.shares, (share) => share.credit_transaction_id).map((share) => {
      const payment = payments.find(({ id }) => id === share.credit_transaction_id);
      return {
        way: wayOfPayment(payment ?? {}),
        entry: payment?.type,
        tender: payment?.tender,
        ...(payment?.transaction_id !== sale.id && { isApart: true as const }),
        isLater,
        cents: centsWithStatus([share], 'applied'),
      };
    }),
    ...inOrder(rowsWithoutShares(account), ({ id }) => id)
      .filter((row) => PAYMENT_ENTRIES.includes(row.type))
      .map((row) => ({
        way: wayOfPayment(row),
        entry: row.type,
        tender: row.tender,
        isLater,
        cents: 0 - creditRowBalanceAmount(row),
      })),
  ];
}

/** Takes what went back out of the way that it went, and what is left of it out of the others. */
function without(paid: readonly Paid[], cents: number, ...ways: string[]): Paid[] {
  const [own, others] = [paid.filter(({ way }) => ways.includes(way)), paid.filter(({ way }) => !ways.includes(way))];
  let left = cents;
  const rest = new Map(
    [...own, ...others].map((part) => {
      const taken = Math.min(left, part.cents);
      left -= taken;
      return [part, { ...part, cents: part.cents - taken }];
    }),
  );
  return paid.map((part) => rest.get(part) ?? part);
}

const isInHand = (row: LedgerEntry): boolean => clearingOf(row) === 'pending';

/** Where the cloud has booked the debts that have not come, credit that the sale says it spent is owed with them. */
function creditSpentCents({ sale, tender, account: { rows } }: SaleFacts): number {
  const isStoodIn = tender.creditCents > 0 && rows.some(({ id }) => id === missingDebtIdForSale(sale.id));
  return isStoodIn ? Math.min(tender.creditCents, creditSpentAtTillCents(rows)) : tender.creditCents;
}

/** A sale whose customer nobody knows yet counts as paid in cash after some days, though their account was charged for it. */
function handedOverCents({ sale, tender, account: { rows } }: SaleFacts): number {
  const debts = rows.filter((row) => isBookingDebit(row) && !isCausedBy(row, 'order_changed', 'return_refused'));
  const notOwedCents = sale.total_cents - changedCents(rows) - linkedLedgerBalanceCentsFromRows(debts);
  return Math.min(tender.moneyCents, Math.max(0, notOwedCents));
}

export function moneyOfSale(facts: SaleFacts): MoneyOfSale {
  const { sale, account, order } = facts;
  const creditedSince = centsWithStatus(account.credits, 'applied') + order.coveredCents;
  const spentCents = creditSpentCents(facts);
  // Of a colleague's sale, the rows of the account may still be on their way.
  const unheardCents = order.isOnAccount ? 0 : Math.max(0, spentCents - creditSpentAtTillCents(account.rows));
  const seen: Paid[] = [
    { way: 'store_credit', isLater: false, cents: spentCents },
    { way: 'store_credit', isLater: true, cents: creditedSince },
    ...paymentsOf(facts),
    { way: wayOfTender(sale.payment_method), isLater: false, cents: handedOverCents(facts) },
    // The shop hands it back in cash.
    { way: 'cash', isLater: false, cents: facts.terminalCents },
  ];
  const brought = [...seen, ...paidUnseen(facts, seen)];
  // What was taken off the order beyond its debt has become store credit.
  let paid = without(brought, Math.max(0, -accountNetCents(sale, account)), 'store_credit');
  for (const refund of facts.refunds) {
    for (const [way, cents = 0] of Object.entries(refund))
      paid = without(paid, cents, ...(way === UNDECIDED ? BY_PROVIDER.words : [way]));
  }
  const centsOf = (row: LedgerEntry) => Math.abs(creditRowBalanceAmount(row));
  const beyondCents = sumBy(account.rows.filter(isBeyondSale), centsOf);
  const keptChange = account.rows.filter((row) => isCausedBy(row, 'change_kept'));
  const creditedCents = sumBy(keptChange, centsOf);
  return {
    paid: paid.filter(({ cents }) => cents > 0),
    broughtCents: sumBy(brought, ({ cents }) => cents),
    brought,
    refundedCents: paidOutCents(facts.refunds),
    owedCents: Math.max(0, openCents(order) - unheardCents),
    isOnAccount: order.isOnAccount,
    beyondCents,
    clearedDebtCents: beyondCents - creditedCents,
    creditedCents,
    chequeCents: sumBy(account.rows.filter(isInHand), (row) => Math.abs(Number(row.amount_cents))),
  };
}
