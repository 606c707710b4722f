// The outlet's sales as holds. The order report calls every paid mobile-money sale "held", for its whole total.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { storeInstantMillis } from '#lib/calendar/index.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { isReturnTicket, type OrderTicket, readTickets } from '#services/reports/orders/tickets.ts';
import type { StoreFundsState } from '#services/sales/records/money-status.ts';
import { isAwaitedPayout, isPaidOutEvent } from './activity.ts';
import {
  type EscrowActivityEvent,
  type EscrowHistoryResult,
  escrowHistoryService,
  isEscrowActivityIngressEvent,
  type PayoutRange,
} from './escrow-history.ts';
import { hasFailedPayout, isMarketplaceHold, payoutOpenBucket } from './hold-rules.ts';
import { isInPayoutRange } from './ledger.ts';

/** Neither disputed, held back nor refunded. */
const ORDINARY = ['held_in_escrow', 'release_queued', 'release_failed', 'released'];

const HELD = { escrowStatus: 'held_in_escrow', payoutStatus: 'held' };
const RELEASED = { escrowStatus: 'released', payoutStatus: 'paid' };

const STANDING: Partial<Record<StoreFundsState, Pick<OrderTicket, 'escrowStatus' | 'payoutStatus'>>> = {
  queued: { escrowStatus: 'release_queued', payoutStatus: 'queued' },
  failed: { escrowStatus: 'release_failed', payoutStatus: 'failed' },
  disputed: { escrowStatus: 'disputed', payoutStatus: 'on_hold' },
};

/** A till's sale has no order to carry an escrow status: only its funds say what became of the money. */
function standingOf(sale: OrderTicket, cameIn: boolean) {
  const { storeFundsState: funds } = sale;
  if (sale.escrowStatus === 'refunded') return undefined;
  // A part payment that was paid out leaves the sale's funds "unpaid" again.
  if (funds === 'paid_out' || (funds === 'unpaid' && cameIn && sale.amountPaidCents)) return RELEASED;
  if (sale.payoutStatus !== 'not_ready') return undefined;
  // Reversed funds read "failed" too, but there is nothing to send again.
  if (sale.areFundsReversed || (funds === 'failed' && sale.paymentStatus === 'refunded'))
    return { escrowStatus: 'refunded' };
  return STANDING[funds];
}

/** Store credit, and what is still owed, never reached the wallet. */
function takenCentsOf({ totalCents, creditAppliedCents, amountPaidCents }: OrderTicket): number {
  return Math.max(0, Math.min(totalCents - creditAppliedCents, amountPaidCents || totalCents));
}

function amountsOf(sale: OrderTicket, refundedCents: number, takenCents = takenCentsOf(sale)) {
  const isMarketplace = isMarketplaceHold(sale);
  // Until the marketplace names the outlet's share, only a refund is known to lower it.
  if (isMarketplace && refundedCents === 0) return undefined;
  const [cents, totalCents] = isMarketplace
    ? [sale.totalCents, sale.totalCents]
    : [takenCents, takenCents + sale.creditAppliedCents];
  const marketplaceNetPayoutCents = sale.marketplaceNetPayoutCents ?? Math.max(0, cents - refundedCents);
  const isAllBack = refundedCents > 0 && marketplaceNetPayoutCents === 0;
  return { marketplaceNetPayoutCents, totalCents, ...(isAllBack && { escrowStatus: 'refunded' }) };
}

const SENT_BACK = `SELECT sale_id AS id, 0 - sum(cents) AS cents FROM money_movements
  WHERE sale_id IN ${SQL_LIST} AND place = 'provider' AND kind = 'refund' GROUP BY 1`;

/** Money that returns sent back the way it came, by sale. Cash from the drawer leaves the hold as it is. */
async function readSentBack(sales: readonly OrderTicket[], db?: LocalDb) {
  await bookRemainingMoney(db);
  const ids = listOf(sales.map(({ id }) => id));
  const rows = await withLocalDb((db) => db.all<{ id: string; cents: number }>(SENT_BACK, [ids]), db);
  const bySale = new Map(rows.map(({ id, cents }) => [id, cents]));
  return (id: string): number => bySale.get(id) ?? 0;
}

/** What the events moved, by sale. */
function centsBySale(events: readonly EscrowActivityEvent[]) {
  const shares = events.flatMap<{ id: string; amountCents: number }>(({ items, saleId, amountCents }) =>
    items.length > 0 ? items : { id: saleId ?? '', amountCents: amountCents ?? 0 },
  );
  const bySale = Map.groupBy(shares, ({ id }) => id);
  return (id: string): number => sumBy(bySale.get(id) ?? [], (share) => share.amountCents);
}

type Movement = 'taken' | 'refunded' | 'paid' | 'underWay';

/** A sale that was paid by phone again after a payout has money in several places, and a row for each. */
function partsOf(sale: OrderTicket, { taken, refunded, paid, underWay }: Record<Movement, number>): OrderTicket[] {
  const parts = [
    { cents: taken - refunded - paid - underWay, ...(hasFailedPayout(sale) ? STANDING.failed : HELD) },
    { cents: underWay, ...STANDING.queued },
    { cents: paid, ...RELEASED },
  ].filter(({ cents }) => cents > 0);
  return parts.map(({ cents, ...standing }, at) => ({
    ...sale,
    ...standing,
    marketplaceNetPayoutCents: cents,
    totalCents: cents + (at === 0 ? sale.creditAppliedCents + refunded : 0),
    ...(at > 0 && { creditAppliedCents: 0, dueCents: 0, metadata: { ...sale.metadata, hold_part: at } }),
  }));
}

/** All that happened from `since` until now, and perhaps more. */
export type EscrowLog = EscrowHistoryResult<EscrowActivityEvent> & { since?: string | null };

/** Every open hold, and the paid-out ones of the period. Without the log, amounts are worked out from the sales alone. */
export async function loadSaleHolds(
  storeId: string,
  range: PayoutRange,
  log?: EscrowLog,
  db?: LocalDb,
): Promise<OrderTicket[]> {
  const events = log?.rows ?? [];
  const payments = events.filter((event) => event.saleId && isEscrowActivityIngressEvent(event.eventType));
  const takenOf = centsBySale(payments);
  const paidOf = centsBySale(events.filter(isPaidOutEvent));
  const reversedOf = centsBySale(events.filter(({ eventType }) => eventType === 'payout_reversed'));
  const underWayOf = centsBySale(events.filter(isAwaitedPayout));
  const escrow = { start: range.start ?? null, end: range.end ?? null };
  const { orders } = await readTickets({ storeId, escrow, includeSaleIds: payments.map(({ saleId }) => saleId) }, db);
  const sales = orders.filter((sale) => !isReturnTicket(sale));
  const refundedOf = await readSentBack(sales, db);
  return sales.flatMap((sale) => {
    const [taken, refunded] = [takenOf(sale.id), refundedOf(sale.id)];
    const isKnown = taken > 0 && isInPayoutRange(sale.orderDate, { start: log?.since });
    const hold = {
      ...sale,
      ...standingOf(sale, taken > 0),
      ...amountsOf(sale, refunded, isKnown ? taken : undefined),
    };
    const [paid, underWay] = [Math.max(0, paidOf(sale.id) - reversedOf(sale.id)), underWayOf(sale.id)];
    const isOrdinary = !isMarketplaceHold(hold) && ORDINARY.includes(hold.escrowStatus);
    return isKnown && isOrdinary && paid + underWay > 0 ? partsOf(hold, { taken, refunded, paid, underWay }) : hold;
  });
}

/**
 * Only the log says how much of a sale was paid by phone, and that may be days after the sale. So it is read until
 * now, and back to the oldest hold that is open or named in it.
 */
export async function loadEscrowLog(storeId: string, { start }: PayoutRange, db?: LocalDb): Promise<EscrowLog> {
  if (!start) return escrowHistoryService.listActivity(storeId);
  // A wallet is charged before its sale is made.
  const from = Date.parse(start) - DAY_MS;
  const log = { ...(await escrowHistoryService.listActivity(storeId, { start: toIso(from) })), since: start };
  if (!log.success) return log;
  const named = new Set(log.rows.map(({ saleId }) => saleId));
  const holds = await attempt('[Payouts] Could not read the sales:', () => loadSaleHolds(storeId, { start }, log, db));
  const oldest = (holds ?? [])
    .filter((hold) => !isMarketplaceHold(hold) && (payoutOpenBucket(hold) || named.has(hold.id)))
    .reduce((least, hold) => Math.min(least, storeInstantMillis(hold.orderDate) || least), Date.parse(start));
  if (oldest === Date.parse(start)) return log;
  const before = await escrowHistoryService.listActivity(storeId, {
    start: toIso(oldest - DAY_MS),
    end: toIso(from - 1),
  });
  return before.success ? { ...log, rows: [...log.rows, ...before.rows], since: toIso(oldest) } : before;
}
