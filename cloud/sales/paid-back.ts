// A void, and an order of which nothing is found, give the customer all their money back. A till that has not heard of
// another's refund pays it again, and somebody there has to learn of that.
import { NOTHING_SUPPLIED, voidedNotes } from '#lib/trade/order-notes.ts';
import { refundsOf } from '#lib/trade/refunds.ts';
import { planShortSupply } from '#lib/trade/short-supply.ts';
import { asRecord, firstNumber, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { letVoidReplaceCancellation } from './cancellation.ts';
import type { Sale } from './sale-state.ts';
import { hasShortPickDecision } from './short-pick.ts';

const wasPaidAtTill = (cloud: Cloud, saleId: string): boolean =>
  (cloud.db.get('sale_tenders', saleId)?.tender_cents ?? 0) > 0;

/** To store credit a return gives nothing that a void could pay again. */
const refundedCents = (cloud: Cloud, saleId: string): number =>
  sumBy(cloud.db.where('sale_returns', { sale_id: saleId, status: 'completed' }), ({ id }) => {
    const { store_credit = 0, ...paid } = refundsOf(cloud.db.get('transactions', id) ?? {});
    return sumBy(Object.values(paid), (cents) => cents ?? 0);
  });

const isPaidBack = (transaction: Row<'transactions'> | undefined): boolean => transaction?.outcome === 'voided';

/** `known`: the sale as it was before this void. */
export function isVoidPaidTwice(cloud: Cloud, known: Row<'transactions'>, metadata: unknown): boolean {
  const [before, sent] = [asRecord(asRecord(known.metadata).void), asRecord(asRecord(metadata).void)];
  // The same void may come again.
  if (!sent.at || sent.at === before.at || !wasPaidAtTill(cloud, known.id)) return false;
  return isPaidBack(known) || refundedCents(cloud, known.id) > (firstNumber(sent.refundedCents) ?? 0);
}

export function foundNothing(cloud: Cloud, sale: Sale, metadata: unknown): boolean {
  const { lines } = asRecord(asRecord(metadata).shortPick);
  const ordered = cloud.db.where('sale_items', { sale_id: sale.id, deleted_at: null });
  return Boolean(lines) && !planShortSupply(sale, ordered, lines).anythingShips;
}

/** Call before the decision of a till that found nothing is saved. */
export function isMissingPaidTwice(cloud: Cloud, sale: Sale): boolean {
  const isSettled = isPaidBack(cloud.db.get('transactions', sale.id)) || hasShortPickDecision(cloud, sale.id);
  return isSettled && wasPaidAtTill(cloud, sale.id);
}

/** The money of a cancelled order went to the account. A till that found nothing of it has paid it out instead. */
export function letRefundReplaceCancellation(cloud: Cloud, { id }: Sale): void {
  const transaction = cloud.db.get('transactions', id);
  if (isPaidBack(transaction) || !wasPaidAtTill(cloud, id)) return;
  save(cloud, 'transactions', { id, outcome: 'voided', notes: voidedNotes(transaction?.notes, NOTHING_SUPPLIED) });
  letVoidReplaceCancellation(cloud, id);
}
