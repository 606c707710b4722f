// The Received and Outstanding of the sales history, and the tickets behind each.
import { nonNegativeCents } from '#lib/money.ts';
import { creditSpentAtTillCents } from '#lib/trade/ledger-rows.ts';
import { BY_PROVIDER, IN_CASH } from '#lib/trade/payment-methods.ts';
import { refundedCents } from '#lib/trade/refunds.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { sumBy } from '#lib/values.ts';
import type { LinkedLedgers } from '#services/sales/allocations/linked-ledger.ts';
import { COVERED_BY_CREDIT_LABEL } from '#services/sales/records/linked-money.ts';
import { matchesSalesMoneyView } from '#services/sales/records/money-status.ts';
import type { OrderTicket } from './tickets.ts';

export type MoneyTicket = Pick<OrderTicket, 'id' | 'totalCents' | 'dueCents'> &
  Partial<
    Pick<
      OrderTicket,
      | ('amountPaidCents' | 'creditAppliedCents' | 'valueCents' | 'storeFundsReceived')
      | ('paymentMethod' | 'metadata' | 'paymentStatus' | 'displayStatusKey' | 'orderStatus' | 'moneyStatusLabel')
    >
  >;

/** Store credit is no money, and what waits for a decision is still in the shop. */
const HANDED_BACK = wordGroup(...IN_CASH.words, ...BY_PROVIDER.words);

const handedBackCents = ({ paymentMethod, totalCents, metadata }: MoneyTicket): number =>
  refundedCents({ payment_method: paymentMethod, total_cents: totalCents, metadata }, HANDED_BACK);

export function salesTicketClearedReceivedCents(ticket: MoneyTicket, ledgers: LinkedLedgers): number {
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
  const paidCents = Math.max(
    Math.min(nonNegativeCents(ticket.amountPaidCents), payableCents),
    nonNegativeCents(ledger?.collectedCents),
  );
  return Math.min(paidCents, Math.max(0, nonNegativeCents(ticket.totalCents) - creditCents));
}

export const salesReceivedHeaderCents = (tickets: readonly MoneyTicket[], ledgers: LinkedLedgers): number =>
  sumBy(tickets, (ticket) => salesTicketClearedReceivedCents(ticket, ledgers));

export const salesOutstandingHeaderCents = (tickets: readonly MoneyTicket[]): number =>
  sumBy(tickets, (ticket) => ticket.dueCents);

/** As when goods came off a debt, or were paid back in store credit. */
const isReturnWithoutMoney = (ticket: MoneyTicket): boolean =>
  (ticket.valueCents ?? ticket.totalCents) < 0 && handedBackCents(ticket) === 0;

/** A sale by cheque is closed at the till, and stays outstanding until the cheque clears. */
export const filterSalesListRows = <T extends MoneyTicket>(
  tickets: readonly T[],
  view: Parameters<typeof matchesSalesMoneyView>[1],
): T[] =>
  tickets.filter((ticket) => {
    const isInView = matchesSalesMoneyView(Boolean(ticket.storeFundsReceived), view, ticket);
    if (view === 'received') return isInView && ticket.dueCents === 0 && !isReturnWithoutMoney(ticket);
    if (view !== 'outstanding') return isInView;
    return ticket.dueCents > 0 || (isInView && ticket.moneyStatusLabel !== COVERED_BY_CREDIT_LABEL);
  });
