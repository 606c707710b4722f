import { asRecord, asRecords, firstText } from '#lib/values.ts';
import { conflict } from '../../core/refusal.ts';
import { survivorId } from '../../core/rows.ts';
import { cancelOrder } from '../../sales/cancellation.ts';
import { updateFulfilment } from '../../sales/fulfilment.ts';
import { evenOutCalledOffStock, evenOutChangedStock } from '../../sales/order-stock.ts';
import type { Sale } from '../../sales/sale-state.ts';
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

export const transactions: EntityHandler = {
  apply(work) {
    const { cloud, actor, payload } = work;
    const sent = asRecord(payload.transaction ?? payload);
    const id = firstText(sent.id) ?? rowIdOf(work);
    ownRow(work, 'transactions', id);
    if (work.kind === 'delete') return deleteSale(work, id);
    ownRow(work, 'customers', survivorId(cloud, firstText(sent.customer_id)));
    saveTransaction(cloud, actor.store, {
      transaction: { ...sent, id },
      lines: asRecords(payload.items ?? sent.items),
      idempotencyKey: firstText(payload.idempotency_key),
    });
    evenOutCalledOffStock(cloud, id);
    if (wasRemovedUnseen(work, id) && isSampleSale(cloud, id)) removeSampleSale(cloud, id);
  },
};

/** An assignment comes twice, in the transaction and here, so one that changes nothing is no refusal. */
export const sales: EntityHandler = {
  apply(work) {
    const sale = saleOf(work);
    updateFulfilment(work.cloud, sale, work.payload);
    evenOutChangedStock(work.cloud, sale.id);
  },
};

export const orders: EntityHandler = {
  apply(work) {
    if (updateFulfilment(work.cloud, saleOf(work), work.payload)) return undefined;
    throw conflict('fulfillment_already_applied: this order is already at that stage.', 'fulfillment_already_applied');
  },
};

export const order_cancellations: EntityHandler = {
  apply: (work) => cancelOrder(work.cloud, work.actor, saleOf(work), firstText(work.payload.reason) ?? 'Cancelled'),
};
