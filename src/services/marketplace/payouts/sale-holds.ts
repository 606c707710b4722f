// The outlet's sales as holds. The order report calls every paid mobile-money sale "held", for its whole total.
import { nowIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { isCancelledTicket, isReturnTicket, type OrderTicket, readTickets } from '#services/reports/orders/tickets.ts';
import type { StoreFundsState } from '#services/sales/records/money-status.ts';
import { type EscrowActivityEvent, isEscrowActivityIngressEvent, type PayoutRange } from './escrow-history.ts';
import { isMarketplaceHold } from './hold-rules.ts';
import { isInPayoutRange } from './ledger.ts';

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
  if (funds === 'failed' && (isCancelledTicket(sale) || sale.paymentStatus === 'refunded'))
    return { escrowStatus: 'refunded' };
  return STANDING[funds];
}

/** Store credit, and what is still owed, never reached the wallet. */
function amountsOf(sale: OrderTicket, takenCents?: number) {
  if (isMarketplaceHold(sale)) return undefined;
  const { totalCents, creditAppliedCents, amountPaidCents } = sale;
  const cents = takenCents ?? Math.max(0, Math.min(totalCents - creditAppliedCents, amountPaidCents || totalCents));
  return { marketplaceNetPayoutCents: sale.marketplaceNetPayoutCents ?? cents, totalCents: cents + creditAppliedCents };
}

/** Every open hold, and the paid-out ones of the period. `activity` is that period's, and names sales that were paid by phone later. */
export async function loadSaleHolds(
  storeId: string,
  range: PayoutRange,
  activity: readonly EscrowActivityEvent[] = [],
): Promise<OrderTicket[]> {
  const payments = Map.groupBy(
    activity.filter((event) => event.saleId && isEscrowActivityIngressEvent(event.eventType)),
    (event) => event.saleId,
  );
  const escrow = { start: range.start ?? null, end: range.end ?? null };
  const { orders } = await readTickets({ storeId, escrow, includeSaleIds: [...payments.keys()] });
  return orders
    .filter((sale) => !isReturnTicket(sale))
    .map((sale) => {
      const own = payments.get(sale.id);
      // Only a period that runs from the sale until now holds all of its payments.
      const isWhole = own && isInPayoutRange(sale.orderDate, range) && isInPayoutRange(nowIso(), range);
      const takenCents = isWhole ? sumBy(own, (event) => event.amountCents ?? 0) : 0;
      return { ...sale, ...standingOf(sale, Boolean(own)), ...amountsOf(sale, takenCents || undefined) };
    });
}
