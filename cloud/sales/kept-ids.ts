// Several tills may pack one order, and each writes the same down: the goods that left, those that were missing, and their
// money. So these rows have ids that follow from the order's, and a till that finds one of them here leaves its own out.
// Anybody can work them out, which is why they are kept for the order from the start.

import { newSyncUuid } from '#lib/ids.ts';
import { missingLineId, packedLineId } from '#lib/trade/goods/movement-ids.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { hasColumn, TABLE_NAMES } from '../core/tables.ts';
import { moveEntryAside } from '../customers/ledger.ts';
import { giveWay } from '../stock/movements.ts';
import { orderedLinesOf } from './lines.ts';

const SALE_TABLES = ['transactions', 'sales', 'sale_returns'] as const;
const NAMES_SALE = ['id', 'sale_id', 'transaction_id', 'legacy_transaction_id', 'payment_ref', 'reference_id'];
const NAMING_SALES = TABLE_NAMES.flatMap((table) =>
  NAMES_SALE.filter((name) => hasColumn(table, name)).map((name) => ({ table, name })),
);

/** Call with each new row that names `saleId`. */
export function assertNotKept(cloud: Cloud, id: string, saleId: string | null): void {
  const kept = cloud.db.get('kept_ids', id);
  if (kept && kept.sale_id !== saleId) throw conflict('This id belongs to another record.');
}

/** What another outlet has sold under such an id goes on under a new one, with all that names it. */
function moveSaleAside(cloud: Cloud, before: string): void {
  const after = newSyncUuid();
  for (const table of SALE_TABLES) {
    const row = cloud.db.get(table, before);
    if (row) cloud.noteChange({ table, operation: 'delete', row: { ...row, deleted_at: cloud.nowIso() } });
  }
  cloud.logChanges();
  for (const { table, name } of NAMING_SALES)
    cloud.db.run(`UPDATE ${table} SET ${name} = ? WHERE ${name} = ?`, after, before);
  for (const table of SALE_TABLES) if (cloud.db.get(table, after)) save(cloud, table, { id: after }, { touch: true });
}

/** Call once an order has its lines. Whoever books it could have used them before. */
export function keepIds(cloud: Cloud, saleId: string): void {
  const { db } = cloud;
  const [refundId, creditId] = [shortRefundIdForSale(saleId), codShortSupplyCreditIdForSale(saleId)];
  const [refund, credit] = [db.get('transactions', refundId), db.get('credit_transactions', creditId)];
  const isOthers = (row: { store_id: string }) => row.store_id !== db.get('transactions', saleId)?.store_id;
  if (refund && isOthers(refund)) moveSaleAside(cloud, refundId);
  if (credit && isOthers(credit)) moveEntryAside(cloud, credit);

  const movementIds = orderedLinesOf(cloud, saleId).flatMap(({ id }) => [packedLineId(saleId, id), missingLineId(id)]);
  for (const id of [refundId, creditId, ...movementIds]) save(cloud, 'kept_ids', { id, sale_id: saleId });
  if (refund && !isOthers(refund)) assertNotKept(cloud, refundId, refund.payment_ref);
  if (credit && !isOthers(credit)) assertNotKept(cloud, creditId, credit.transaction_id);
  for (const id of movementIds) {
    const movement = db.get('inventory_adjustments', id);
    if (movement && movement.reference_id !== saleId) giveWay(cloud, movement);
  }
}
