// The Received and Outstanding of the sales history, and the tickets behind each.
import { withLocalDb } from '#db/connection.ts';
import { queryInChunks } from '#db/in-chunks.ts';
import { parseStoreInstant } from '#lib/calendar/index.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { customerDueCents } from '#services/customers/collecting/collect-rules.ts';
import { applyCustomerDueCover } from '#services/sales/allocations/debt-lines.ts';
import {
  creditSpentAtTillCents,
  distinctIds,
  type LinkedLedgers,
  openChequeCents,
} from '#services/sales/allocations/linked-ledger.ts';
import { paymentFollowUpDueCents, type SaleTicket } from '#services/sales/allocations/ticket-due.ts';
import { matchesSalesMoneyView } from '#services/sales/records/money-status.ts';
import type { OrderReportRow } from './order-row.ts';

export const COVERED_BY_CREDIT_LABEL = 'Covered by credit';

export type MoneyTicket = SaleTicket &
  Partial<
    Pick<OrderReportRow, 'customerId' | 'paymentStatus' | 'displayStatusKey' | 'orderStatus' | 'leftBehindCents'>
  > & {
    moneyStatusLabel?: string;
    createdAt?: string | number;
  };

export interface CreditCover {
  remainingCents: number;
  coveredCents: number;
  coveredByCredit: boolean;
}

type MoneyView = Parameters<typeof matchesSalesMoneyView>[1];

const isInView = (ticket: MoneyTicket, view: MoneyView): boolean =>
  matchesSalesMoneyView(Boolean(ticket.storeFundsReceived), view, ticket);

/** Its rows still show what was paid or promised, but that has been given back. */
const isCancelled = (ticket: MoneyTicket): boolean => ticket.displayStatusKey === 'cancelled';

const hasOpenCheque = (ticket: MoneyTicket, ledgers: LinkedLedgers): boolean =>
  !isCancelled(ticket) && openChequeCents(ledgers.get(ticket.id)) > 0;

export function salesTicketClearedReceivedCents(ticket: MoneyTicket, ledgers: LinkedLedgers): number {
  if (isCancelled(ticket)) return 0;
  const ledger = ledgers.get(ticket.id);
  // A paid sale shows its whole total as paid, also the part that store credit covered.
  const creditCents = Math.max(
    nonNegativeCents(ticket.creditAppliedCents),
    nonNegativeCents(ledger?.creditSettledCents) + creditSpentAtTillCents(ledger?.rows ?? []),
  );
  // What was packed short is not asked for, but a settled sale shows its whole total as paid.
  const payableCents = nonNegativeCents(ticket.totalCents) - nonNegativeCents(ticket.leftBehindCents);
  // The cloud adds collections to the amount paid, so the two overlap.
  const paidCents = Math.max(
    Math.min(nonNegativeCents(ticket.amountPaidCents), payableCents),
    nonNegativeCents(ledger?.collectedCents),
  );
  return Math.min(paidCents, Math.max(0, nonNegativeCents(ticket.totalCents) - creditCents));
}

export const salesReceivedHeaderCents = (tickets: readonly MoneyTicket[], ledgers: LinkedLedgers): number =>
  sumBy(tickets, (ticket) => salesTicketClearedReceivedCents(ticket, ledgers));

export const salesTicketCountsAsOutstanding = (ticket: MoneyTicket, ledgers: LinkedLedgers): boolean =>
  hasOpenCheque(ticket, ledgers) || isInView(ticket, 'outstanding');

export const salesOutstandingHeaderCents = (
  tickets: readonly MoneyTicket[],
  ledgers: LinkedLedgers,
  cover?: ReadonlyMap<string, CreditCover> | null,
): number =>
  sumBy(tickets, (ticket) => {
    if (!salesTicketCountsAsOutstanding(ticket, ledgers)) return 0;
    const covered = hasOpenCheque(ticket, ledgers) ? undefined : cover?.get(ticket.id);
    return covered?.remainingCents ?? paymentFollowUpDueCents(ticket, ledgers);
  });

export async function loadCustomerDueCentsById(
  customerIds: readonly (string | null | undefined)[],
): Promise<Map<string, number>> {
  const read = (ids: string[], placeholders: string) =>
    withLocalDb((db) =>
      db.all<{ id: string; credit_balance_cents: number }>(
        `SELECT id, credit_balance_cents FROM customers WHERE id IN (${placeholders})`,
        ids,
      ),
    );
  const rows = await queryInChunks(distinctIds(customerIds.map((id) => firstText(id))), read, 200);
  return new Map(rows.map((row) => [row.id, customerDueCents(row.credit_balance_cents)]));
}

const createdMs = (ticket: MoneyTicket): number => parseStoreInstant(ticket.createdAt)?.getTime() ?? 0;

const isSettledOnAccount = (ticket: MoneyTicket, ledgers: LinkedLedgers): boolean =>
  nonNegativeCents(ticket.totalCents) > 0 &&
  ticket.paymentMethod === 'on_account' &&
  !hasOpenCheque(ticket, ledgers) &&
  salesTicketClearedReceivedCents(ticket, ledgers) === 0;

/** What a customer's tickets ask beyond their Due has been covered by credit, the oldest ticket first. */
export function salesCreditCoverByTicket(
  tickets: readonly MoneyTicket[],
  ledgers: LinkedLedgers,
  dueByCustomer: ReadonlyMap<string, number>,
): Map<string, CreditCover> {
  const cover = new Map<string, CreditCover>();
  const outstanding = tickets
    .filter((ticket) => isInView(ticket, 'outstanding'))
    .sort((a, b) => createdMs(a) - createdMs(b) || a.id.localeCompare(b.id));
  for (const [customerId, own] of Map.groupBy(outstanding, (ticket) => firstText(ticket.customerId) ?? '')) {
    const customerDue = dueByCustomer.get(customerId);
    if (customerDue === undefined) continue;
    const lines = [];
    for (const ticket of own) {
      const [id, due] = [ticket.id, paymentFollowUpDueCents(ticket, ledgers)];
      if (due > 0) lines.push({ id, pickableCents: due, awaitingCents: 0 });
      else if (customerDue <= 0 && isSettledOnAccount(ticket, ledgers))
        cover.set(id, { remainingCents: 0, coveredCents: nonNegativeCents(ticket.totalCents), coveredByCredit: true });
    }
    for (const { id, pickableCents, coveredCents } of applyCustomerDueCover(lines, customerDue)) {
      cover.set(id, { remainingCents: pickableCents, coveredCents, coveredByCredit: pickableCents === 0 });
    }
  }
  return cover;
}

export const salesTicketMoneyLabel = (moneyStatusLabel: string, cover?: CreditCover | null): string =>
  cover?.coveredByCredit ? COVERED_BY_CREDIT_LABEL : moneyStatusLabel;

/** Give the tickets their `salesTicketMoneyLabel` first: a covered one is known by that text. */
export const filterSalesListRows = <T extends MoneyTicket>(
  tickets: readonly T[],
  view: MoneyView,
  ledgers: LinkedLedgers,
): T[] =>
  tickets.filter((ticket) => {
    if (view === 'outstanding')
      return ticket.moneyStatusLabel !== COVERED_BY_CREDIT_LABEL && salesTicketCountsAsOutstanding(ticket, ledgers);
    return isInView(ticket, view) && !(view === 'received' && hasOpenCheque(ticket, ledgers));
  });
