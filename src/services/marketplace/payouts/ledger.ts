// The list behind the Payouts screen: each hold, where its money stands, and what the holds add up to.
import { storeInstantMillis } from '#lib/calendar/index.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { statusWord, sumBy } from '#lib/values.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { isPaidOutEvent, sentCentsFromActivity } from './activity.ts';
import type { EscrowActivityEvent, PayoutRange } from './escrow-history.ts';
import {
  canPayOutPosEscrowRow,
  type HoldStatus,
  hasFailedPayout,
  holdIdOf,
  isCollectEscrowRow,
  PAYOUT_ACCOUNT_BALANCE_LABEL,
  PAYOUT_PAID_OUT_LABEL,
  PAYOUT_PROCESSING_LABEL,
  payoutOpenBucket,
} from './hold-rules.ts';

export const PAYOUT_LEDGER_FILTERS = ['all', 'came_in', 'paid_out', 'held', 'in_progress', 'review'] as const;

/** These show how things stand now, whatever the period. */
export const PAYOUT_OPEN_FILTERS = ['held', 'in_progress', 'review', 'available', 'retry_failed'] as const;

export type PayoutLedgerFilter = (typeof PAYOUT_LEDGER_FILTERS | typeof PAYOUT_OPEN_FILTERS)[number];

/**
 * Any of these means that the money reached escrow, whatever became of it later.
 */
export const PAYOUT_CAME_IN_ESCROW_STATUSES = [
  'held_in_escrow',
  'release_queued',
  'release_failed',
  'held_manual',
  'disputed',
  'released',
];

const cameIn = (hold: HoldStatus): boolean => PAYOUT_CAME_IN_ESCROW_STATUSES.includes(statusWord(hold.escrowStatus));

/**
 * An open payout is enough for membership, even when the escrow status is not on the list.
 */
export const isPayoutLedgerMember = (hold: HoldStatus): boolean => cameIn(hold) || payoutOpenBucket(hold) !== null;

/**
 * Reads 'paid' from the absence of an open bucket, which holds only for ledger members. Of the
 * statuses that came in, 'released' alone is not open by itself, so a member without a bucket has
 * been released. Any other record without an open bucket would wrongly read as paid, so check
 * membership first.
 */
export const payoutLedgerState = (hold: HoldStatus) =>
  (({ review: 'review', progress: 'in_progress', held: 'held', none: 'paid' }) as const)[
    payoutOpenBucket(hold) ?? 'none'
  ];

function stateLabelOf(hold: HoldStatus): string {
  const state = payoutLedgerState(hold);
  if (state !== 'review')
    return { in_progress: PAYOUT_PROCESSING_LABEL, held: PAYOUT_ACCOUNT_BALANCE_LABEL, paid: PAYOUT_PAID_OUT_LABEL }[
      state
    ];
  // A dispute is named before a failure, in line with the labels in the hold rules.
  if (statusWord(hold.escrowStatus) === 'disputed') return 'Disputed';
  return hasFailedPayout(hold) ? 'Failed' : 'Needs review';
}

/**
 * Only a missing net falls back to the total, so a net of 0 stays 0.
 */
export const netCentsOf = (record: OrderTicket): number => record.marketplaceNetPayoutCents ?? record.totalCents;

/**
 * Expects a ledger member, because the state of any other record means nothing. The full record
 * travels along for the rules that need its original fields, such as whether it can be paid out.
 */
function toLedgerRow(record: OrderTicket) {
  const isCollect = isCollectEscrowRow(record);
  return {
    id: record.id,
    kind: isCollect ? ('collect' as const) : ('goods' as const),
    reference: isCollect ? record.id : orderNumber(record.id, record.paymentRef),
    customerName: record.customerName || (isCollect ? 'Account collect' : WALK_IN_CUSTOMER_NAME),
    grossCents: record.totalCents,
    netCents: netCentsOf(record),
    state: payoutLedgerState(record),
    stateLabel: stateLabelOf(record),
    escrowStatus: statusWord(record.escrowStatus),
    dateIso: record.orderDate,
    items: isCollect ? [] : record.items,
    saleChannel: record.saleChannel,
    record,
  };
}

export type PayoutLedgerRow = ReturnType<typeof toLedgerRow>;
type Rows = readonly PayoutLedgerRow[];

/** Of two records with one id the first holds. */
export function buildPayoutLedgerRows(
  sales: readonly OrderTicket[],
  collects: readonly OrderTicket[],
): PayoutLedgerRow[] {
  // Keyed by hold id, so parts of one sale are all kept. Sales come first and so win over collects
  // with the same id. Doubles go before membership is tested, so a first record that is no member
  // still shuts out a later one.
  const seen = new Set<string>();
  return [...sales, ...collects]
    .filter((record) => !seen.has(holdIdOf(record)) && seen.add(holdIdOf(record)))
    .filter(isPayoutLedgerMember)
    .map(toLedgerRow);
}

/**
 * The state alone is not enough, as disputed and held-back rows are in review too.
 */
export const isRetryableFailedPayout = (row: PayoutLedgerRow): boolean =>
  row.state === 'review' && canPayOutPosEscrowRow(row.record);

/**
 * Both ends are included, and an open end has no limit. Without a range every row passes, even one
 * without a date. A bound that can't be parsed becomes NaN, and then no row passes.
 */
export function isInPayoutRange(iso: string | null | undefined, { start, end }: PayoutRange): boolean {
  if (!start && !end) return true;
  const at = storeInstantMillis(iso);
  return at >= (start ? Date.parse(start) : -Infinity) && at <= (end ? Date.parse(end) : Infinity);
}

/**
 * The reference is offered with its '#', the way a user may type it.
 */
export const payoutRowMatchesSearch = (row: PayoutLedgerRow, search: string): boolean =>
  holdsSearch(search, row.customerName, `#${row.reference}`, row.stateLabel);

export function filterLedgerRows(rows: Rows, filter: PayoutLedgerFilter, range: PayoutRange): PayoutLedgerRow[] {
  return rows.filter((row) => {
    // Filters on the present state return before the range is looked at, so an old hold that is
    // still open is not lost when the period changes.
    if (filter === 'held' || filter === 'in_progress' || filter === 'review') return row.state === filter;
    // Includes failed payouts that can be sent again, so this filter overlaps with 'review'.
    if (filter === 'available') return row.state === 'held' || isRetryableFailedPayout(row);
    if (filter === 'retry_failed') return isRetryableFailedPayout(row);
    if (!isInPayoutRange(row.dateIso, range)) return false;
    // For 'all' both tests let the row through, so only the range limits it.
    return filter === 'came_in' ? cameIn(row) : filter !== 'paid_out' || row.state === 'paid';
  });
}

export interface PayoutCardTotal {
  cents: number;
  count: number;
}

/**
 * Leaving out activityRows means that the sent amount is not known, which is not the same as an
 * empty list.
 */
interface Figures {
  rows: Rows;
  range: PayoutRange;
  activityRows?: readonly EscrowActivityEvent[] | null;
}

/**
 * Counts the gross less the credit applied, not the net that the other cards use. A sale of 5000
 * cents with 1200 in credit brought in 3800, and a credit above the gross gives 0.
 */
const cameInCents = (row: PayoutLedgerRow): number =>
  Math.max(0, row.grossCents - nonNegativeCents(row.record.creditAppliedCents));

/**
 * Sent money is taken from the events and not from the ledger rows, and is dated by the event. A
 * hold that came in before the period can thus still count as paid out in it.
 */
export function buildPayoutCards({ rows, range, activityRows }: Figures) {
  function card(filter: PayoutLedgerFilter, centsOf = (row: PayoutLedgerRow) => row.netCents): PayoutCardTotal {
    const own = filterLedgerRows(rows, filter, range);
    return { cents: sumBy(own, centsOf), count: own.length };
  }
  // Stays null or undefined without events, which makes the sent card null rather than a zero.
  const sent = activityRows?.filter((event) => isPaidOutEvent(event) && isInPayoutRange(event.createdAt, range));
  return {
    cameIn: card('came_in', cameInCents),
    held: card('held'),
    retryableFailed: card('retry_failed'),
    inProgress: card('in_progress'),
    sent: sent ? { cents: sentCentsFromActivity(sent), count: sent.length } : null,
  };
}

export type PayoutCards = ReturnType<typeof buildPayoutCards>;

/** Only what came in and what was paid out follow the search. Of a batch, only the holds that were found count. */
export function payoutHeaderFigures({ rows, range, search = '', activityRows }: Figures & { search?: string }) {
  // Works on loaded rows only, so a search can't find a hold that the caller did not pass in.
  const found = rows.filter((row) => payoutRowMatchesSearch(row, search));
  // References are collected as well as ids, because an event may name its sale by either.
  const ids = new Set<string | null>(found.flatMap((row) => [row.id, row.reference]));
  const events = activityRows?.map((event) => {
    const { summary, paymentRef, saleId, items } = event;
    const isFound =
      holdsSearch(search, [summary, paymentRef, saleId].join(' ')) || ids.has(saleId) || ids.has(paymentRef);
    // An event that matches by itself keeps its full amount. Otherwise only the items found count:
    // in a batch of A with 300 cents and B with 500, a search that finds only A leaves 300. An
    // event with none left stays in the list at 0 cents, so only the sum is used below, not the
    // count.
    return isFound
      ? event
      : { ...event, amountCents: sumBy(items, (item) => (ids.has(item.id) ? item.amountCents : 0)) };
  });
  // The first set is built from all rows for the account balances, the second from the found rows
  // and adjusted events. The first gets no events, as its sent card is never read.
  const [now, period] = [
    buildPayoutCards({ rows, range }),
    buildPayoutCards({ rows: found, range, activityRows: events }),
  ];
  return {
    accountCents: now.held.cents,
    processingCents: now.inProgress.cents,
    cameInCents: period.cameIn.cents,
    paidOutCents: period.sent?.cents ?? null,
  };
}
