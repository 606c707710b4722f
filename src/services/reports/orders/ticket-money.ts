// The Received and Outstanding of the sales history, and the tickets behind each.
import { nonNegativeCents } from '#lib/money.ts';
import { creditSpentAtTillCents } from '#lib/trade/money/ledger-rows.ts';
import { BY_PROVIDER, HELD_IN_ESCROW, IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { refundedCents, UNDECIDED } from '#lib/trade/money/refunds.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { sumBy } from '#lib/values.ts';
import {
  type LinkedLedgers,
  linkedCollectionCentsFromRows,
  type SaleLinkedLedger,
} from '#services/sales/allocations/linked-ledger.ts';
import type { StoreFundsState } from '#services/sales/records/money-status.ts';
import type { SumLine } from '../sum-lines.ts';
import type { OrderTicket } from './tickets.ts';

type Paid = 'amountPaidCents' | 'creditAppliedCents' | 'valueCents' | 'storeFundsState' | 'areFundsReversed';
type Kind = 'paymentMethod' | 'metadata' | 'displayStatusKey' | 'origin' | 'saleChannel';

/** What is read of a ticket to tell what it has brought. */
export type PaidTicket = Pick<OrderTicket, 'id' | 'totalCents'> & Partial<Pick<OrderTicket, Paid | Kind>>;

export type MoneyTicket = PaidTicket & Pick<OrderTicket, 'dueCents'>;

/** Store credit is no money, and what waits for a decision is still in the shop. */
const HANDED_BACK = wordGroup(...IN_CASH.words, ...BY_PROVIDER.words);

const NOT_YET = wordGroup(UNDECIDED);

const handedBackCents = ({ paymentMethod, totalCents, metadata }: PaidTicket, ways = HANDED_BACK): number =>
  refundedCents({ payment_method: paymentMethod, total_cents: totalCents, metadata }, ways);

/** What its buyer has paid, also where a provider still holds it. Below zero for a refund. */
export function salesTicketClearedReceivedCents(ticket: PaidTicket, ledgers: LinkedLedgers): number {
  // Its rows still show what was paid or promised, but that has been given back.
  if (ticket.displayStatusKey === 'cancelled') return 0;
  if (ticket.totalCents < 0) return 0 - handedBackCents(ticket);
  const ledger = ledgers.get(ticket.id);
  // A paid sale shows its whole total as paid, also the part that store credit covered.
  const creditCents = Math.max(
    nonNegativeCents(ticket.creditAppliedCents),
    nonNegativeCents(ledger?.creditSettledCents) + creditSpentAtTillCents(ledger?.rows ?? []),
  );
  // What was packed short is not asked for, but a settled sale shows its whole total as paid.
  const payableCents = nonNegativeCents(ticket.valueCents ?? ticket.totalCents);
  // The cloud adds collections to the amount paid, so the two overlap.
  const paidCents = Math.max(nonNegativeCents(ticket.amountPaidCents), nonNegativeCents(ledger?.collectedCents));
  return Math.min(paidCents, payableCents, Math.max(0, nonNegativeCents(ticket.totalCents) - creditCents));
}

export const salesReceivedHeaderCents = (tickets: readonly PaidTicket[], ledgers: LinkedLedgers): number =>
  sumBy(tickets, (ticket) => salesTicketClearedReceivedCents(ticket, ledgers));

const HELD: readonly (StoreFundsState | undefined)[] = [
  'held_in_escrow',
  'awaiting_buyer_confirmation',
  'queued',
  'disputed',
  'failed',
];

/** What the provider of such a sale does not hold: it was paid on the customer's account, in the shop. */
const paidInShopCents = ({ rows, allocatedOutsideLedgerCents, creditSettledCents }: SaleLinkedLedger): number =>
  linkedCollectionCentsFromRows(rows.filter((row) => !HELD_IN_ESCROW.includes(row.type))) +
  allocatedOutsideLedgerCents -
  creditSettledCents;

/** Of what was received: what has not been paid out to the outlet yet. */
export function salesHeldHeaderCents(tickets: readonly PaidTicket[], ledgers: LinkedLedgers): number {
  const refunds = Map.groupBy(
    tickets.filter((ticket) => ticket.totalCents < 0 && ticket.displayStatusKey !== 'cancelled'),
    ({ metadata }) => metadata?.originalTransactionId,
  );
  return sumBy(tickets, (ticket) => {
    if (!HELD.includes(ticket.storeFundsState) || ticket.areFundsReversed || ticket.totalCents < 0) return 0;
    const ledger = ledgers.get(ticket.id);
    const sentBack = sumBy(refunds.get(ticket.id) ?? [], (refund) => handedBackCents(refund, HELD_IN_ESCROW));
    const paid = salesTicketClearedReceivedCents(ticket, ledgers) - (ledger ? paidInShopCents(ledger) : 0);
    return Math.max(0, paid - sentBack);
  });
}

export const salesOutstandingHeaderCents = (tickets: readonly MoneyTicket[]): number =>
  sumBy(tickets, (ticket) => ticket.dueCents);

/**
 * Sold, less returned, is what was received, what is outstanding, and what went over the customers' store credit, less what
 * is still to be given back.
 */
export interface TicketSums {
  soldCents: number;
  returnedCents: number;
  receivedCents: number;
  outstandingCents: number;
  /** Below zero where more of the returns was kept for the customers than they spent. */
  byCreditCents: number;
  /** Of the returns, what somebody has yet to decide about. It is among the received. */
  undecidedCents: number;
}

export function soldAndReturned(
  tickets: readonly (Pick<PaidTicket, 'displayStatusKey'> & Pick<OrderTicket, 'valueCents'>)[],
): Pick<TicketSums, 'soldCents' | 'returnedCents'> {
  const values = tickets.filter((ticket) => ticket.displayStatusKey !== 'cancelled').map((ticket) => ticket.valueCents);
  const soldCents = sumBy(values, (cents) => Math.max(0, cents));
  return { soldCents, returnedCents: soldCents - sumBy(values, (cents) => cents) };
}

export function ticketSums(
  tickets: readonly (MoneyTicket & Pick<OrderTicket, 'valueCents'>)[],
  ledgers: LinkedLedgers,
): TicketSums {
  const { soldCents, returnedCents } = soldAndReturned(tickets);
  const receivedCents = salesReceivedHeaderCents(tickets, ledgers);
  const outstandingCents = salesOutstandingHeaderCents(tickets);
  const undecidedCents = sumBy(
    tickets.filter((ticket) => ticket.totalCents < 0 && ticket.displayStatusKey !== 'cancelled'),
    (ticket) => handedBackCents(ticket, NOT_YET),
  );
  const byCreditCents = soldCents - returnedCents + undecidedCents - receivedCents - outstandingCents;
  return { soldCents, returnedCents, receivedCents, outstandingCents, byCreditCents, undecidedCents };
}

/** From the net of `soldLines` to what came in for it. */
export const receivedLines = (sums: TicketSums): SumLine[] => [
  { label: 'Outstanding', cents: 0 - sums.outstandingCents },
  { label: sums.byCreditCents > 0 ? 'Paid by store credit' : 'Kept for customers', cents: 0 - sums.byCreditCents },
  { label: 'Not refunded yet', cents: sums.undecidedCents },
  { label: 'Received', cents: sums.receivedCents, isTotal: true },
];

/** Each figure opens the tickets that it adds up. One that is paid in part is behind both. */
export const filterSalesListRows = <T extends MoneyTicket>(
  tickets: readonly T[],
  view: 'all' | 'received' | 'outstanding',
  ledgers: LinkedLedgers,
): T[] =>
  tickets.filter((ticket) => {
    if (view === 'all') return true;
    return view === 'received' ? salesTicketClearedReceivedCents(ticket, ledgers) !== 0 : ticket.dueCents > 0;
  });
