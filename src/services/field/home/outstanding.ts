// What the customers in a rep's book still owe: one ticket for each whole balance.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { isInBusinessDateSet, tillBusinessRange } from '#lib/calendar/index.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { nowMs } from '#lib/time.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { type CollectionDueRow, formatCollectionAge } from '#services/customers/collecting/debtors.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { formatPaymentFollowUpMethodLabel } from '#services/sales/allocations/follow-up.ts';

/**
 * Works out what a rep's customers owe, with one ticket for each customer. Loading looks in the
 * local queue first: with money still unsent it reads the local database, and otherwise it asks
 * the cloud and falls back to the local read when no answer comes. Both sources deliver the same
 * kind of row and pass through one function, which drops empty balances and then adds up. The
 * filters at the end work on finished tickets and return only a list, so a total for the filtered
 * list needs summarizeFieldRepOutstandingTickets again.
 */
export interface FieldRepOutstandingTicket {
  /** The customer's id, as the ticket stands for their whole balance. */
  saleId: string;
  customerId: string;
  customerName: string;
  paymentMethod: string | null;
  /** Empty when the cloud gave the balance. */
  orderDate: string;
  dueCents: number;
  statusLabel: string;
  statusTone: 'warning';
}

type Tickets = readonly FieldRepOutstandingTicket[];

export interface FieldRepOutstanding {
  orderCount: number;
  outstandingCents: number;
  tickets: Tickets;
}

export const EMPTY_FIELD_REP_OUTSTANDING: FieldRepOutstanding = { orderCount: 0, outstandingCents: 0, tickets: [] };

/**
 * A due amount that is NaN counts as 0 here, so that one bad ticket does not spoil the sum.
 */
export const summarizeFieldRepOutstandingTickets = (tickets: Tickets) => ({
  count: tickets.length,
  dueCents: sumBy(tickets, (ticket) => ticket.dueCents || 0),
});

function fieldRepOutstandingFromCustomerBalances(rows: readonly CollectionDueRow[]): FieldRepOutstanding {
  // The id is trimmed before the filter, so a row whose id is only spaces drops out, as does one
  // with nothing due.
  const tickets = rows
    .map(
      (row): FieldRepOutstandingTicket => ({
        saleId: row.customerId.trim(),
        customerId: row.customerId.trim(),
        customerName: firstText(row.name) ?? 'Customer',
        paymentMethod: null,
        orderDate: row.openSince ?? '',
        dueCents: wholeCents(row.dueCents),
        statusLabel: 'Due',
        statusTone: 'warning',
      }),
    )
    .filter((ticket) => ticket.customerId && ticket.dueCents > 0);
  // Counted after the filter: rows due 500, 0 and 250 give 2 tickets and 750 cents.
  const { count, dueCents } = summarizeFieldRepOutstandingTickets(tickets);
  return { orderCount: count, outstandingCents: dueCents, tickets };
}

/**
 * The amount is left unknown so that an odd value for one customer does not make the whole reply
 * invalid; nonNegativeCents deals with it later.
 */
const Outstanding = v.looseObject({
  customers: v.array(v.looseObject({ id: v.string(), name: textOrNull, due_cents: v.optional(v.unknown()) })),
});

/** Of the signed-in rep. Null without a usable answer, which on the road is nothing to report. */
async function fetchFieldRepOutstandingFromServer(storeId: string): Promise<CollectionDueRow[] | null> {
  const asked = apiClient.get(apiPath`/stores/${storeId}/customers/outstanding`, undefined, {
    suppressPermissionDenied: true,
  });
  // A failed request and a reply of the wrong shape both end as null, which sends the caller to
  // the local figures.
  const reply = await checked(Outstanding, asked).catch(() => null);
  if (!reply) return null;
  // The cloud gives no opening date, so openSince is null and the age is formatted from null too.
  return reply.customers.map(({ id, name, due_cents }) => ({
    customerId: id,
    name: name ?? 'Customer',
    dueCents: nonNegativeCents(due_cents),
    openSince: null,
    ...formatCollectionAge(null),
  }));
}

async function hasUnsentMoney(db?: LocalDb): Promise<boolean> {
  // Looks for credit entries and transactions alike. One open row is enough to set the cloud's
  // balances aside, hence the limit of 1.
  const sql = `SELECT 1 FROM sync_queue WHERE entity_type IN ('credit_transactions', 'transactions') AND ${SQL_OPEN}`;
  return (await withLocalDb((db) => db.first(`${sql} LIMIT 1`), db)) !== null;
}

type Rep = { storeId: string; agentUserId: string };

/**
 * Takes the ids as they come, whereas loadFieldRepOutstanding trims them first.
 */
export const readLocalFieldRepOutstanding = async (
  { storeId, agentUserId }: Rep,
  db?: LocalDb,
): Promise<FieldRepOutstanding> =>
  fieldRepOutstandingFromCustomerBalances(
    await listCollectionsDue(storeId, nowMs(), { salesRepViewerId: agentUserId }, db),
  );

export async function loadFieldRepOutstanding(rep: Rep, db?: LocalDb): Promise<FieldRepOutstanding> {
  // A blank store or rep ends here, before the database or the cloud is asked.
  const [storeId, agentUserId] = [rep.storeId.trim(), rep.agentUserId.trim()];
  if (!storeId || !agentUserId) return EMPTY_FIELD_REP_OUTSTANDING;
  // The cloud has not heard of money that was just collected, and would have the rep ask for it again.
  const rows = (await hasUnsentMoney(db)) ? null : await fetchFieldRepOutstandingFromServer(storeId);
  // An empty list from the cloud is still an answer and gives a total of 0. Only null leads to the
  // local read.
  return rows
    ? fieldRepOutstandingFromCustomerBalances(rows)
    : readLocalFieldRepOutstanding({ storeId, agentUserId }, db);
}

/** A ticket without a date never passes. */
export function filterFieldRepOutstandingTicketsByPreset(
  tickets: Tickets,
  preset: string,
  timezone: string,
  now?: Date | number,
) {
  // The preset is turned into its business dates once, and every ticket is then checked against
  // that set in the same timezone.
  const dates = new Set(tillBusinessRange(preset, timezone, now).dates);
  return tickets.filter((ticket) => isInBusinessDateSet(ticket.orderDate, timezone, dates));
}

/**
 * Searches the payment method by its formatted label and not by the stored value, so the rep can
 * type what the label says.
 */
export const filterFieldRepOutstandingTickets = (tickets: Tickets, search: string) =>
  tickets.filter(({ customerName, paymentMethod, statusLabel }) =>
    holdsSearch(search, customerName, formatPaymentFollowUpMethodLabel(paymentMethod), statusLabel),
  );
