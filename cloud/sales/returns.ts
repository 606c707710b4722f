import { parseTimeMs } from '#lib/time.ts';
import { decidedRefundCreditId, returnCreditTakenBackId } from '#lib/trade/money/ledger-ids.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import { clearedDebtCents, inAllCents, refundedCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF, CANCELLED } from '#lib/trade/orders/called-off.ts';
import { isShortRefund, shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import { asRecord, clamp, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { entryOf, saveLedgerRow } from '../customers/ledger.ts';
import { costliestOf, linesOf, orderedLinesOf, quantitiesOf, soldOf, TOLERANCE } from './lines.ts';

/** Of goods that were never paid for, or were exchanged, nothing goes back. */
export const isReturn = ({ total_cents, metadata }: JsonRecord): boolean =>
  Number(total_cents) < 0 || (!(Number(total_cents) > 0) && asRecord(metadata).type === 'return');

/** Or, of a return, refused. */
export const isVoided = ({ payment_status }: JsonRecord): boolean => CALLED_OFF.includes(payment_status);

/** The same goods go out again, and no money. */
export const isExchange = ({ payment_method, metadata }: JsonRecord): boolean =>
  [payment_method, asRecord(metadata).refundMethod].includes('replacement');

export const returnedSaleId = (transaction: JsonRecord): string | null =>
  firstText(asRecord(transaction.metadata).originalTransactionId, transaction.payment_ref);

/**
 * The store credit that the ledger row of this id gives with a return, or with what somebody has decided about a refund.
 * What went back by another way is none besides.
 */
export function creditGivenBy(refund: Row<'transactions'>, id: string): number {
  const { way, cents } = asRecord(asRecord(refund.metadata).decidedRefund);
  const decided = way === 'store_credit' ? Number(cents) : 0;
  if (id === decidedRefundCreditId(refund.id)) return decided;
  return isReturn(refund) && id === refund.id ? (refundsOf(refund).store_credit ?? 0) - decided : 0;
}

/** What a return took off its customer's debt: at most what its goods cost and was not paid out. */
export function clearedByReturn(cloud: Cloud, saleId: string, refund: Row<'transactions'>): number {
  const most = costliestOf(cloud, saleId, linesOf(cloud, refund.id)) - inAllCents(refundsOf(refund));
  return clamp(clearedDebtCents(refund), 0, Math.max(0, most));
}

/** Those that were taken, with the refund for goods that were packed short. */
export const returnsOf = ({ db }: Cloud, saleId: string): Row<'transactions'>[] =>
  db
    .where('sale_returns', { sale_id: saleId, status: 'completed' })
    .flatMap(({ id }) => db.get('transactions', id) ?? []);

/** What came off a sale with goods that came back, whoever's debt it was. Those that it was packed without never left. */
export const clearedByReturns = (cloud: Cloud, saleId: string): number =>
  sumBy(returnsOf(cloud, saleId), (refund) => (isShortRefund(refund) ? 0 : clearedByReturn(cloud, saleId, refund)));

/** The refund for goods that were packed short brings none back. `isKept`: what was exchanged went out again. */
export const returnedOf = (cloud: Cloud, saleId: string, isKept = false) =>
  quantitiesOf(
    cloud,
    returnsOf(cloud, saleId)
      .filter((refund) => refund.id !== shortRefundIdForSale(saleId) && !(isKept && isExchange(refund)))
      .flatMap(({ id }) => linesOf(cloud, id)),
    saleId,
  );

const neverSuppliedOf = (cloud: Cloud, saleId: string) =>
  quantitiesOf(
    cloud,
    orderedLinesOf(cloud, saleId).map((line) => ({
      ...line,
      base_quantity: null,
      quantity: line.unavailable_selected_quantity,
    })),
  );

/** `isUnpaid`: nothing has paid the sale, and no account holds its debt. Somebody still has to ask for it. */
export function returnState(cloud: Cloud, saleId: string, isUnpaid = false): 'refunded' | 'partially_refunded' | null {
  const returned = returnedOf(cloud, saleId, isUnpaid);
  if (returned.size === 0) return null;
  const missing = neverSuppliedOf(cloud, saleId);
  const isAllBack = [...soldOf(cloud, saleId)].every(
    ([goods, sold]) => (returned.get(goods) ?? 0) + (missing.get(goods) ?? 0) > sold - TOLERANCE,
  );
  if (isAllBack) return 'refunded';
  return isUnpaid ? null : 'partially_refunded';
}

const takenBack = ({ id, store_id }: Row<'transactions'>) => ({
  id: returnCreditTakenBackId(id),
  store_id,
  transaction_id: id,
  type: 'debit',
});

/** A void gives the whole sale back, and its till may not have heard of the store credit that a return gave already. */
export function takeReturnCreditsBack(cloud: Cloud, saleId: string): void {
  for (const refund of returnsOf(cloud, saleId)) {
    const { customer_id } = refund;
    const cents = refundsOf(refund).store_credit;
    if (!customer_id || !cents) continue;
    const entry = takenBack(refund);
    if (entryOf(cloud, entry)) continue;
    saveLedgerRow(cloud, {
      ...entry,
      customer_id,
      amount_cents: cents,
      cause: 'sale_voided',
      notes: 'Void: Revert store credit of a return',
    });
  }
}

/** Once the sale is voided: what somebody has decided to give as store credit since, and so stays with its customer. */
export const creditSinceVoidCents = (cloud: Cloud, saleId: string): number =>
  sumBy(returnsOf(cloud, saleId), (refund) =>
    entryOf(cloud, takenBack(refund)) ? 0 : (refundsOf(refund).store_credit ?? 0),
  );

/** A cancellation gives back all but what was packed short: the till has refunded that, and may report it later. */
function isLeftToTheTill(cloud: Cloud, transaction: JsonRecord): boolean {
  const sale = isShortRefund(transaction) && cloud.db.get('sales', returnedSaleId(transaction));
  if (!sale || !CANCELLED.includes(sale.lifecycle_status)) return false;
  // Of an order of which nothing was found, another till has paid back everything.
  return sale.short_supply_goods_cents > 0 && sale.short_supply_goods_cents < sale.total_cents;
}

/** A till may have packed the order as it stood before a change. Its refund is put right instead. */
export const isOutdatedRefund = (cloud: Cloud, refund: JsonRecord): boolean =>
  isShortRefund(refund) &&
  Boolean(asRecord(cloud.db.get('transactions', returnedSaleId(refund))?.metadata).bookingChangedAt);

/** Also where it was refused and undone: the cash that it paid out would leave the drawer that the sale has filled. */
export function assertSoldHere(cloud: Cloud, storeId: string, transaction: JsonRecord): void {
  const original = cloud.db.get('transactions', returnedSaleId(transaction));
  if (original && (original.store_id !== storeId || isReturn(original)))
    throw conflict('This sale cannot be returned here.', 'INELIGIBLE_SALE');
}

/**
 * A till counts its own copy of a sale as version 1, so it has a later one from here: the cloud was set back since. Whoever
 * has sold that may send it again for as long as tills keep it.
 */
function lostSaleRefusal(cloud: Cloud, { metadata, created_at }: JsonRecord) {
  const isToldHere = (firstNumber(asRecord(metadata).saleVersion) ?? 0) > 1;
  const sentence = 'The sale of this return was not found.';
  return isToldHere && cloud.now() - (parseTimeMs(created_at) ?? 0) < SENT_KEPT_FOR_MS
    ? conflict(sentence, undefined, { reason: 'sale_missing', retriable: true })
    : conflict(sentence, 'SALE_NOT_FOUND');
}

/** Nobody returns more than was sold, over all devices. */
export function assertReturnable(cloud: Cloud, transaction: JsonRecord, lines: JsonRecord[]): void {
  const original = cloud.db.get('transactions', returnedSaleId(transaction));
  if (!original) throw lostSaleRefusal(cloud, transaction);
  if (isVoided(original) && !isLeftToTheTill(cloud, transaction)) {
    throw conflict('This sale was voided.', 'SALE_VOIDED');
  }
  const isShort = isShortRefund(transaction);
  if (original.payment_status === 'refunded' && !isShort)
    throw conflict('Everything of this sale was already returned.', 'SALE_FULLY_REFUNDED');
  if (lines.length === 0) throw conflict('This return names no item of the sale.', 'MISSING_ORIGINAL_LINE');

  const sold = soldOf(cloud, original.id);
  // What was missing never left, so nothing of it has come back.
  const before = isShort ? [] : [returnedOf(cloud, original.id), neverSuppliedOf(cloud, original.id)];
  for (const [goods, quantity] of isOutdatedRefund(cloud, transaction) ? [] : quantitiesOf(cloud, lines, original.id)) {
    const soldQuantity = sold.get(goods);
    if (soldQuantity === undefined) throw conflict('This item was not part of the sale.', 'MISSING_ORIGINAL_LINE');
    if (quantity + sumBy(before, (gone) => gone.get(goods) ?? 0) > soldQuantity + TOLERANCE) {
      throw conflict('More would be returned than was sold.', 'OVER_RETURN');
    }
  }
  if (refundedCents(transaction, BY_PROVIDER) > 0 && !cloud.settings.provider_refunds) {
    throw conflict('This payment cannot be refunded through its provider.', 'PROVIDER_REFUND_UNSUPPORTED');
  }
}
