// The money that a sale has moved, with its returns, its void and its rows on the customer's account. Each sum that came
// in or went out is a row, dated by itself, and every report of money adds them up.
import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecord, clamp, firstNumber, firstText, type JsonRecord, sumBy } from '../../values.ts';
import { CALLED_OFF } from '../orders/called-off.ts';
import { rungUpBy } from '../people/rung-up-by.ts';
import { wordGroup } from '../word-group.ts';
import { feesTaken } from './delivery-fees.ts';
import { isBeyondSale, isCausedBy } from './ledger-cause.ts';
import { clearingOf, isBookingDebit } from './ledger-rows.ts';
import { paidTwiceOf } from './paid-twice.ts';
import {
  CLEARS_LATER,
  IN_CASH,
  isPaymentMethod,
  type MoneyRoute,
  PAID_LATER,
  PAYMENT_ENTRIES,
  PAYMENT_METHODS,
} from './payment-methods.ts';
import { IN_PLACE_OF_CASH, inAllCents, isInPlaceOfCash, refundsOf, UNDECIDED } from './refunds.ts';
import { changedCents, tenderAtTill } from './tender-at-till.ts';
import { undoingOf } from './undoing.ts';

export type MovementKind =
  /** Handed over with the sale, part payments too, or spent of the customer's store credit. */
  | 'sale'
  /** Paid on a debt or a delivery, or left on the account. */
  | 'payment'
  /** Gone again: a cheque bounced, or change that was kept went back with its sale. */
  | 'payment_back'
  | 'refund'
  | 'void'
  /** For a delivery, beside all sums of the goods. */
  | 'fee';

/**
 * Where the money came to or went from. What is taken on a field visit stays with the Sales Rep, and a delivery fee with
 * whoever took it, as the courier may be paid out of it.
 */
export type MoneyPlace = MoneyRoute | 'rep' | 'fees';

export interface Movement {
  /** Names it among those of its sale, on every device alike. */
  part: string;
  kind: MovementKind;
  place: MoneyPlace;
  tender: string;
  /** Below zero, it went out. */
  cents: number;
  at: string;
  visit_id: string | null;
  /** The customer. */
  party_id: string | null;
  made_by: string | null;
  /** The row of the account by which a payment came. */
  entry_id: string | null;
  /** Cash that was handed over twice, by the shop or by its customer, which is a case of its own. */
  isAgain?: true;
}

/** Of a movement: what the slip of the shop's own card terminal has to show. No provider tells anybody of it. */
export const isOnTerminalSlip = ({ place, tender, kind }: Movement): boolean =>
  place === 'provider' && tender === 'card' && kind === 'payment';

/** SQL over a movement: the same. */
export const ON_TERMINAL_SLIP = "place = 'provider' AND tender = 'card' AND kind = 'payment'";

interface Caused {
  id: string;
  created_at: string;
  deleted_at: string | null;
  visit_id: string | null;
  customer_id: string | null;
}

/** A sale or a return. */
export interface TradeFacts extends Caused {
  cashier_id: string | null;
  total_cents: number;
  payment_method: string | null;
  payment_status: string | null;
  outcome: string | null;
  metadata: unknown;
}

export interface EntryFacts extends Caused {
  type: string;
  amount_cents: number;
  tender: string | null;
  cause: string | null;
  cheque_details: unknown;
  recorded_by: string | null;
}

export interface MoneyFacts {
  /** Null while it has not arrived, and of a payment that belongs to none. */
  sale: TradeFacts | null;
  returns: readonly TradeFacts[];
  entries: readonly EntryFacts[];
}

/** Other goods went out for it, or a person has yet to decide. */
const MOVES_NOTHING = wordGroup('replacement', UNDECIDED);

/** Rows name providers in many ways. */
function placeOf(tender: string, visitId: string | null): MoneyPlace {
  if (isInPlaceOfCash(tender)) return IN_PLACE_OF_CASH[tender].through;
  const place = isPaymentMethod(tender) ? PAYMENT_METHODS[tender].through : 'provider';
  return place === 'drawer' && visitId ? 'rep' : place;
}

interface Moved extends Pick<Movement, 'part' | 'kind' | 'tender' | 'cents' | 'isAgain'> {
  /** Where it is not the time of its cause. */
  at?: string | null;
  by?: string | null;
  entry?: string | null;
}

const rowOf = (cause: Caused, { tender, at, by = null, entry = null, ...moved }: Moved): Movement => ({
  ...moved,
  tender,
  place: placeOf(tender, cause.visit_id),
  at: at || cause.created_at,
  visit_id: cause.visit_id,
  party_id: cause.customer_id,
  made_by: by,
  entry_id: entry,
});

/** Whoever packs, or decides about a refund, pays from the shop's drawer, also for what a Sales Rep has sold on a visit. */
const inTheShop = (row: TradeFacts): TradeFacts => ({ ...row, visit_id: null });

const UNPAID = ['pending', 'processing', 'failed'];

const voidOf = ({ metadata }: TradeFacts): JsonRecord => asRecord(asRecord(metadata).void);

/** Nobody noted when its money went back, nor how much. */
const isGoneUnnoted = (sale: TradeFacts | null): boolean => {
  const undoing = undoingOf(sale);
  return undoing === 'cancelled' || undoing === 'old_void';
};

const isCorrection = ({ type }: EntryFacts): boolean => type === 'debit' || type === 'adjustment';

/** An order that nobody had paid yet has the same row, once it is voided, as one that was paid and not paid back. */
function wasNeverPaid(sale: TradeFacts, entries: readonly EntryFacts[], returned: readonly Movement[]): boolean {
  const undoing = undoingOf(sale);
  if (!undoing || isGoneUnnoted(sale) || changedCents(entries) !== 0) return false;
  if (returned.some(({ place }) => place !== 'account')) return false;
  const { refundedBy, refundedCents } = voidOf(sale);
  const { amountReceivedCents, paidAt } = asRecord(sale.metadata);
  if (undoing === 'nothing_found') return firstNumber(amountReceivedCents) === null && !paidAt;
  const { store_credit: _, ...money } = asRecord(refundedBy);
  return wholeCents(refundedCents) === 0 && sumBy(Object.values(money), nonNegativeCents) === 0;
}

/** Such a sale hands back what it cost in the end. What a cut had credited before stays on the account, and its money here. */
const keptCents = (entries: readonly EntryFacts[]): number =>
  Math.max(0, -sumBy(entries.filter(isCorrection), (row) => row.amount_cents));

function ofSale(sale: TradeFacts, entries: readonly EntryFacts[], returned: readonly Movement[]): Movement[] {
  const method = sale.payment_method;
  if (!method || sale.total_cents <= 0 || PAID_LATER.includes(method)) return [];
  if (UNPAID.includes(sale.payment_status ?? '') || wasNeverPaid(sale, entries, returned)) return [];
  const cents = isGoneUnnoted(sale) ? keptCents(entries) : tenderAtTill(sale, entries).moneyCents;
  // With a cheque comes what it leaves.
  const tender = CLEARS_LATER.includes(method) ? 'cash' : method;
  // An order may be paid days after it was placed.
  const at = firstText(asRecord(sale.metadata).paidAt);
  return [rowOf(sale, { part: 'sale', kind: 'sale', tender, cents, at, by: rungUpBy(sale) })];
}

/** What came with an order stays in the cash of its own day, wherever the rest was paid since. */
function byDay(sale: TradeFacts, brought: Movement): Movement[] {
  const { cents, visit_id } = asRecord(asRecord(sale.metadata).paidBefore);
  const before = Math.min(nonNegativeCents(cents), brought.cents);
  const first = { part: 'before', kind: 'sale', tender: 'cash', cents: before, by: brought.made_by } as const;
  return [rowOf({ ...sale, visit_id: firstText(visit_id) }, first), { ...brought, cents: brought.cents - before }];
}

/** Paid by the shop's card terminal, for an order that stood on no account then: on one, such a payment has a row. */
function ofTerminal(sale: TradeFacts, entries: readonly EntryFacts[]): Movement[] {
  const { card_paid_cents, paidAt, cardPaidAt, cardPaidBy } = asRecord(sale.metadata);
  const hasRow = !paidAt && entries.some((entry) => entry.tender === 'card' || isBookingDebit(entry));
  if (hasRow || isGoneUnnoted(sale) || UNPAID.includes(sale.payment_status ?? '')) return [];
  const { creditCents, moneyCents } = tenderAtTill(sale);
  const cents = Math.min(nonNegativeCents(card_paid_cents), Math.max(0, sale.total_cents - creditCents - moneyCents));
  const by = firstText(cardPaidBy) ?? rungUpBy(sale);
  const paid = { part: 'terminal', kind: 'payment', tender: 'card', cents, by } as const;
  return [rowOf(inTheShop(sale), { ...paid, at: firstText(paidAt, cardPaidAt) })];
}

export const onTerminalSlipCents = (sale: TradeFacts, entries: readonly EntryFacts[]): number =>
  sumBy(ofTerminal(sale, entries), ({ cents }) => cents);

/** Also where nothing else is paid yet. */
function ofSpentCredit(sale: TradeFacts, entries: readonly EntryFacts[]): Movement[] {
  if (sale.total_cents <= 0 || isGoneUnnoted(sale)) return [];
  const cents = tenderAtTill(sale, entries).creditCents;
  return [rowOf(sale, { part: 'credit', kind: 'sale', tender: 'store_credit', cents, by: rungUpBy(sale) })];
}

const ofFees = (sale: TradeFacts): Movement[] =>
  feesTaken(sale.metadata)
    .filter(({ at }) => at)
    .map(({ cents, at, by }, index) => ({
      ...rowOf(inTheShop(sale), { part: `fee ${index}`, kind: 'fee', tender: 'cash', cents, at, by }),
      place: 'fees',
    }));

interface Decision {
  at: string | null;
  way: string;
  cents: number;
}

/** What no provider could send back was paid when somebody decided so, which may be days later. */
function decisionOf({ metadata }: TradeFacts): Decision | null {
  const { at, way, cents } = asRecord(asRecord(metadata).decidedRefund);
  return way ? { at: firstText(at), way: String(way), cents: nonNegativeCents(cents) } : null;
}

/** One row for each way that money went back, with what a decision has paid since left to that. */
function waysBack(row: TradeFacts, refund: Parameters<typeof refundsOf>[0], moved: Omit<Moved, 'cents' | 'tender'>) {
  const decided = decisionOf(row);
  return Object.entries(refundsOf(refund))
    .filter(([way]) => !MOVES_NOTHING.includes(way))
    .map(([way, cents]) => {
      const since = decided?.way === way ? decided.cents : 0;
      return rowOf(row, {
        ...moved,
        part: `${moved.part} ${way}`,
        tender: way,
        cents: since - nonNegativeCents(cents),
      });
    });
}

/** With an old void all cash that its sale had brought is gone, also what a return had paid back by then. */
function ofDecision(row: TradeFacts, sale: TradeFacts | null): Movement[] {
  const decided = decisionOf(row);
  const isGoneInCash = undoingOf(sale) === 'old_void' && IN_CASH.includes(sale?.payment_method);
  const isGone = isGoneInCash && row.id !== sale?.id && row.outcome !== 'refused';
  if (!decided?.at || isGone) return [];
  const { at, way, cents } = decided;
  return [rowOf(inTheShop(row), { part: `decided ${row.id}`, kind: 'refund', tender: way, cents: 0 - cents, at })];
}

/** Cash that was handed over again by a till that had not heard of the refund, or by a customer who owed nothing any more. */
const ofPaidTwice = (row: TradeFacts): Movement[] =>
  paidTwiceOf(row).flatMap(({ at, cents, apart, onAccount, byCustomer, byCard, visit_id, by, closed }) => {
    if (onAccount) return [];
    const taken = { ...row, visit_id };
    const part = `again ${row.id} ${at}`;
    const again = { kind: byCustomer ? 'sale' : 'refund', tender: 'cash', isAgain: true } as const;
    const came = byCustomer ? cents : 0 - cents;
    const paid = byCard ? ({ ...again, kind: 'payment', tender: 'card', by } as const) : again;
    const back = { ...again, kind: 'refund', part: `${part} back`, cents: 0 - came } as const;
    return [
      ...(apart || (byCustomer && !byCard) ? [rowOf(taken, { ...paid, part, cents: came, at })] : []),
      ...(closed?.how === 'came_back' ? [rowOf(inTheShop(row), { ...back, at: closed.at })] : []),
      // Two tills had written down one payment.
      ...(byCustomer && closed?.how === 'written_off' ? [rowOf(taken, { ...back, ...(byCard && paid), at })] : []),
    ];
  });

/**
 * What the cloud refused afterwards had left the drawer all the same, besides whatever a void handed back. A sale for 100
 * is voided at another till while 30 of it is refunded here: 130 has gone out. All but cash was taken back.
 */
function ofReturn(row: TradeFacts, sale: TradeFacts | null): Movement[] {
  const isRefused = row.outcome === 'refused';
  if (!isRefused && (CALLED_OFF.includes(row.payment_status) || isGoneUnnoted(sale))) return [];
  const back = waysBack(row, row, { part: `returned ${row.id}`, kind: 'refund', by: row.cashier_id });
  // Of goods that were packed after all, the customer has paid again for what went back, whichever way that was.
  const isTakenBack = isRefused && !paidTwiceOf(row).some(({ packed }) => packed);
  return isTakenBack ? back.filter(({ tender }) => IN_CASH.includes(tender)) : back;
}

/** With the sale's money goes what was given beyond it. That had come as a payment, and goes back as one. */
function ofVoid(sale: TradeFacts, entries: readonly EntryFacts[]): Movement[] {
  const { at, refundedBy, paidAgain } = voidOf(sale);
  if (undoingOf(sale) !== 'void') return [];
  const back = { part: 'void', kind: 'void', at: String(at) } as const;
  const ways = { cash: 0, ...asRecord(refundedBy) };
  const beyond = entries.filter((row) => row.type === 'payment' && isBeyondSale(row));
  const left = wholeCents(ways.cash) + sumBy(beyond, (row) => row.amount_cents);
  return [
    ...waysBack(sale, { metadata: { refundedBy: left < 0 ? ways : { ...ways, cash: left } } }, back),
    ...(left < 0 ? [] : beyond).map((row) => rowOf(row, { ...paymentOf(row), ...goneAgain(row), at: back.at })),
    // By tills that voided it as well, before they heard of the first void.
    ...Object.entries(asRecord(paidAgain)).map(([time, cents]) =>
      rowOf(sale, { ...back, part: `void ${time}`, tender: 'cash', cents: 0 - nonNegativeCents(cents), at: time }),
    ),
  ];
}

/**
 * Nothing of the order was found: what it had brought, and no return has given back by whichever way, went back as it came.
 * What the card terminal has paid is handed back in cash.
 */
function ofNothingFound(sale: TradeFacts, entries: readonly EntryFacts[], returns: readonly TradeFacts[]): Movement[] {
  if (undoingOf(sale) !== 'nothing_found') return [];
  const at = firstText(asRecord(asRecord(sale.metadata).shortPick).decidedAt);
  const back = { kind: 'void', made_by: null } as const;
  const refunds = returns.flatMap((row) => ofReturn(row, sale));
  const given = returns.filter((row) => row.outcome !== 'refused').map(refundsOf);
  const givenCredit = sumBy(given, ({ store_credit }) => nonNegativeCents(store_credit));
  // Store credit that had paid for it went back as that, and what was given beyond it in place of money.
  const inPlace = Math.max(0, givenCredit - sumBy(ofSpentCredit(sale, entries), ({ cents }) => cents));
  const ofMoney = sumBy(given, inAllCents) - givenCredit + inPlace;
  return [
    ...ofSale(inTheShop(sale), entries, refunds).map((brought) => {
      const cents = keptCents(entries) + clamp(ofMoney, 0, brought.cents) - brought.cents;
      return { ...brought, ...back, part: 'void', cents, at: at ?? brought.at };
    }),
    // Said only afterwards, it has never gone back.
    ...(asRecord(sale.metadata).paidAt ? ofTerminal(sale, entries) : []).map((paid) => {
      const inCash = { tender: 'cash', place: placeOf('cash', null) };
      return { ...paid, ...back, ...inCash, part: 'void terminal', cents: 0 - paid.cents, at: at ?? paid.at };
    }),
  ];
}

const noted = (row: EntryFacts, key: string): string | null => firstText(asRecord(row.cheque_details)[key]);

const paymentOf = (row: EntryFacts) =>
  ({
    part: `paid ${row.id}`,
    kind: 'payment',
    tender: row.type === 'payment' ? (row.tender ?? 'cash') : row.type,
    cents: 0 - row.amount_cents,
    by: row.recorded_by,
    entry: row.id,
  }) satisfies Moved;

const goneAgain = (row: EntryFacts) =>
  ({ part: `back ${row.id}`, kind: 'payment_back', cents: row.amount_cents }) as const;

/** Two tills may settle a cheque differently, and then it came in before it bounced. */
function ofClearing(row: EntryFacts): Movement[] {
  const [clearing, clearedAt, bouncedAt] = [clearingOf(row), noted(row, 'cleared_at'), noted(row, 'bounced_at')];
  const came = rowOf(row, { ...paymentOf(row), at: clearedAt });
  if (clearing === 'cleared') return [came];
  if (clearing !== 'bounced' || !clearedAt || !bouncedAt || bouncedAt <= clearedAt) return [];
  return [came, rowOf(row, { ...paymentOf(row), ...goneAgain(row), at: bouncedAt })];
}

function ofEntry(row: EntryFacts, sale: TradeFacts | null): Movement[] {
  if (isCausedBy(row, 'refunded_twice'))
    return [
      rowOf(row, {
        part: `refunded ${row.id}`,
        kind: 'refund',
        tender: 'cash',
        cents: 0 - row.amount_cents,
        by: row.recorded_by,
      }),
    ];
  if (!PAYMENT_ENTRIES.includes(row.type)) return [];
  if (CLEARS_LATER.includes(row.type)) return ofClearing(row);
  // An old void took back the change that was left with the sale, and nobody noted when.
  const isGone = sale?.payment_method === 'cash' && undoingOf(sale) === 'old_void';
  return isGone && row.type === 'payment' ? [] : [rowOf(row, paymentOf(row))];
}

/** All that this sale, or this payment without one, has moved until now. */
export function movementsOf({ sale, returns, entries }: MoneyFacts): Movement[] {
  const standing = entries.filter((row) => !row.deleted_at);
  const sold = sale && !sale.deleted_at ? [sale] : [];
  const returned = returns.filter((row) => !row.deleted_at);
  const refunds = returned.flatMap((row) => ofReturn(row, sale));
  return [
    ...sold.flatMap((row) => [
      ...ofSale(row, standing, refunds).flatMap((brought) => byDay(row, brought)),
      ...ofTerminal(row, standing),
      ...ofSpentCredit(row, standing),
      ...ofFees(row),
      ...ofVoid(row, standing),
      ...ofNothingFound(row, standing, returned),
    ]),
    ...refunds,
    ...[...sold, ...returned].flatMap((row) => [...ofDecision(row, sale), ...ofPaidTwice(row)]),
    ...standing.flatMap((row) => ofEntry(row, sale)),
  ].filter(({ cents }) => cents !== 0);
}
