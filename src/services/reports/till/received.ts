import type { LocalDb } from '#db/types.ts';
import { sumBy } from '#lib/values.ts';
import { receivedLines, salesHeldHeaderCents, type TicketSums, ticketSums } from '../orders/ticket-money.ts';
import { readMoneyOf } from '../orders/ticket-sums.ts';
import { type SumLine, soldLines } from '../sum-lines.ts';
import { type CashDrawer, EMPTY_DRAWER, KEPT, TO_COUNT, VOIDED, WITH_REPS } from './cash-drawer.ts';
import { type AnySale, countedSales, type DayClose } from './day-close.ts';
import { type HandIn, NO_HAND_IN } from './hand-in.ts';

/** Money that a provider has taken for the shop, and still holds. */
export const NOT_PAID_OUT = 'Not paid out to you yet';

/** What the buyers have paid, less refunds, as the sales history has it. */
export interface Received extends TicketSums {
  /** Of that, what a provider has not paid out yet. */
  heldCents: number;
}

export interface DayMoney {
  drawer: CashDrawer;
  handIn: HandIn;
  received: Received;
}

export const NO_MONEY: DayMoney = {
  drawer: EMPTY_DRAWER,
  handIn: NO_HAND_IN,
  received: { ...ticketSums([], new Map()), heldCents: 0 },
};

/** Of the sales and returns that the day close counts. */
export async function loadReceived(sales: readonly AnySale[], close: DayClose, db?: LocalDb): Promise<Received> {
  const counted = countedSales(sales, close.timezone, close.businessDates);
  const { moneyOf, ledgers } = await readMoneyOf(counted, db);
  const tickets = counted.map(moneyOf);
  return { ...ticketSums(tickets, ledgers), heldCents: salesHeldHeaderCents(tickets, ledgers) };
}

const otherMoney = (drawer: CashDrawer): SumLine[] => [
  { label: WITH_REPS, cents: 0 - drawer.repOwnCents },
  { label: 'Debts of earlier days', cents: drawer.earlierCents },
  { label: KEPT, cents: drawer.keptCents },
  { label: VOIDED, cents: 0 - drawer.voidedCents },
];

/** Of the received. */
export const notInDrawerCents = (received: Received, drawer: CashDrawer): number =>
  received.receivedCents + sumBy(otherMoney(drawer), ({ cents }) => cents) - drawer.totalCents;

/** Says of no line that is not there. */
export const netToCashNote = ({ received, drawer }: DayMoney): string =>
  [
    '“Received” is what the buyers have paid, less refunds, as on Sales.',
    notInDrawerCents(received, drawer) !== 0 &&
      '“Not in the drawer” came by card, mobile money or cheque, or was paid on other days.',
  ]
    .filter(Boolean)
    .join(' ');

/** Leads from the day's sales to the cash that lies in the drawer. */
export function fromNetToCash(received: Received, drawer: CashDrawer): SumLine[] {
  const lines: SumLine[] = [
    soldLines(received)[2],
    ...receivedLines(received),
    { label: 'Not in the drawer', cents: 0 - notInDrawerCents(received, drawer) },
    ...otherMoney(drawer),
    { label: TO_COUNT, cents: drawer.totalCents, isTotal: true },
  ];
  return lines.filter(({ cents, isTotal }) => isTotal || cents !== 0);
}
