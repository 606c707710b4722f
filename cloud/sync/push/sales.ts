import { parseTimeMs } from '#lib/time.ts';
import { isShortRefund } from '#lib/trade/short-supply.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { conflict } from '../../core/refusal.ts';
import { survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { wire } from '../../core/wire.ts';
import { cancelOrder, letVoidReplaceCancellation } from '../../sales/cancellation.ts';
import { updateFulfillment } from '../../sales/fulfillment.ts';
import { evenOutCalledOffStock, evenOutChangedStock } from '../../sales/order-stock.ts';
import {
  foundNothing,
  isMissingPaidTwice,
  isVoidPaidTwice,
  letRefundReplaceCancellation,
} from '../../sales/paid-back.ts';
import { isReturn, isVoided } from '../../sales/returns.ts';
import { isCalledOff, type Sale } from '../../sales/sale-state.ts';
import { hasShortPickDecision } from '../../sales/short-pick.ts';
import { correctShortRefund, settleShortPick } from '../../sales/short-refund.ts';
import { saveTransaction } from '../../sales/transactions.ts';
import { isSampleSale, removeSampleSale } from '../../stores/sample-data.ts';
import { noteUnseenRemoval, wasRemovedUnseen } from './late-edits.ts';
import { type EntityHandler, ownRow, requireRightTo, rowIdOf, type Work, waitFor } from './operation.ts';

function saleOf(work: Work): Sale {
  const sale = ownRow(work, 'sales', firstText(work.payload.sale_id, work.payload.saleId) ?? rowIdOf(work));
  if (!sale) throw waitFor('sale_missing', 'The sale of this change has not arrived yet.');
  return sale;
}

/** The only sale that is ever deleted is one of sample goods alone. */
function deleteSale(work: Work, id: string): undefined {
  requireRightTo(work, 'clear sample data', 'products:delete');
  if (!isSampleSale(work.cloud, id)) throw conflict('A sale cannot be deleted. Void it instead.');
  if (work.cloud.db.get('transactions', id)) removeSampleSale(work.cloud, id);
  else noteUnseenRemoval(work, id);
}

/** What a till offers only to those who may: taking back a sale, or goods of one. */
function requireRightToCorrect(work: Work, known: Row<'transactions'> | undefined, sent: JsonRecord): void {
  const isVoid = isVoided(sent);
  if (isReturn(known ?? sent)) {
    // Packing an order short refunds what is missing.
    if (!known && !isVoid)
      requireRightTo(
        work,
        'take goods back',
        'orders:refund',
        isShortRefund(sent) ? 'orders:fulfill' : 'orders:refund',
      );
  } else if (known && isVoid && !isVoided(known)) requireRightTo(work, 'void sales', 'sales:void');
}

export const transactions: EntityHandler = {
  apply(work) {
    const { cloud, actor, payload } = work;
    const sent = asRecord(payload.transaction ?? payload);
    const id = firstText(sent.id) ?? rowIdOf(work);
    const known = ownRow(work, 'transactions', id);
    if (work.kind === 'delete') return deleteSale(work, id);
    requireRightToCorrect(work, known, sent);
    ownRow(work, 'customers', survivorId(cloud, firstText(sent.customer_id)));
    const isPaidTwice = known && isVoided(sent) && isVoidPaidTwice(cloud, known, sent.metadata);
    saveTransaction(cloud, actor.store, {
      transaction: { ...sent, id },
      lines: asRecords(payload.items ?? sent.items),
      idempotencyKey: firstText(payload.idempotency_key),
    });
    letVoidReplaceCancellation(cloud, id);
    evenOutCalledOffStock(cloud, id);
    if (isShortRefund(sent)) correctShortRefund(cloud, firstText(sent.payment_ref));
    if (wasRemovedUnseen(work, id) && isSampleSale(cloud, id)) removeSampleSale(cloud, id);
    // Two tills packed the order short. The first refund stands, and the second till must learn that it paid another.
    const isSecond = known && isShortRefund(known) && parseTimeMs(known.created_at) !== parseTimeMs(sent.created_at);
    return isSecond || isPaidTwice ? { server_row: wire(cloud.db, 'transactions', known) } : undefined;
  },
};

/** An assignment comes twice, in the transaction and here, so one that changes nothing is no refusal. */
export const sales: EntityHandler = {
  apply(work) {
    const { cloud, payload } = work;
    const sale = saleOf(work);
    const wasDecided = hasShortPickDecision(cloud, sale.id);
    const isNothing = foundNothing(cloud, sale, payload.metadata);
    const answer =
      isNothing && isMissingPaidTwice(cloud, sale) ? { server_row: wire(cloud.db, 'sales', sale) } : undefined;
    if (isNothing && isCalledOff(sale)) {
      letRefundReplaceCancellation(cloud, sale);
      return answer;
    }
    updateFulfillment(cloud, sale, payload);
    evenOutChangedStock(cloud, sale.id);
    if (!wasDecided) settleShortPick(cloud, sale.id, payload.short_supply_goods_cents);
    return answer;
  },
};

export const orders: EntityHandler = {
  apply(work) {
    if (updateFulfillment(work.cloud, saleOf(work), work.payload)) return undefined;
    throw conflict('fulfillment_already_applied: this order is already at that stage.', 'fulfillment_already_applied');
  },
};

export const order_cancellations: EntityHandler = {
  apply(work) {
    requireRightTo(work, 'cancel orders', 'orders:cancel');
    return cancelOrder(work.cloud, work.actor, saleOf(work), firstText(work.payload.reason) ?? 'Cancelled');
  },
};
