// Several tills may pack one order, and each writes the same down: the goods that left, those that were missing, and their
// money. So these rows have ids that follow from the order's, and a till that finds one of them here leaves its own out.
// Anybody can work them out, which is why they are kept for the order from the start.

import { missingLineId, packedLineId } from '#lib/trade/goods/movement-ids.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { giveWay } from '../stock/movements.ts';
import { orderedLinesOf } from './lines.ts';

/** Call with each new row that names `saleId`. */
export function assertNotKept(cloud: Cloud, id: string, saleId: string | null): void {
  const kept = cloud.db.get('kept_ids', id);
  if (kept && kept.sale_id !== saleId) throw conflict('This id belongs to another record.');
}

/** Call once an order has its lines. Whoever books it could have used them before. */
export function keepIds(cloud: Cloud, saleId: string): void {
  const { db } = cloud;
  const [refundId, creditId] = [shortRefundIdForSale(saleId), codShortSupplyCreditIdForSale(saleId)];
  const movementIds = orderedLinesOf(cloud, saleId).flatMap(({ id }) => [packedLineId(saleId, id), missingLineId(id)]);
  for (const id of [refundId, creditId, ...movementIds]) save(cloud, 'kept_ids', { id, sale_id: saleId });

  const refund = db.get('transactions', refundId);
  if (refund) assertNotKept(cloud, refundId, refund.payment_ref);
  const credit = db.get('credit_transactions', creditId);
  if (credit) assertNotKept(cloud, creditId, credit.transaction_id);
  for (const id of movementIds) {
    const movement = db.get('inventory_adjustments', id);
    if (movement && movement.reference_id !== saleId) giveWay(cloud, movement);
  }
}
