// Several tills may pack one order, and each writes the same down: the goods that left, those that were missing, and their
// money. So these rows have ids that follow from the order's, and a till that finds one of them here leaves its own out.
// Anybody can work them out, which is why they are kept for the order from the start.

import { newSyncUuid } from '#lib/ids.ts';
import { missingLineId, packedLineId } from '#lib/trade/goods/movement-ids.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { isSentDown } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict } from '../core/refusal.ts';
import { moveAside, save } from '../core/rows.ts';
import { hasColumn, TABLE_NAMES } from '../core/tables.ts';
import { giveIdBack } from '../customers/ledger.ts';
import { keepSenders } from '../members/members.ts';
import { cashNewsOf } from '../messages/earlier-figures.ts';
import { renameNews } from '../messages/gathered.ts';
import { tellOfMadeUpId } from '../messages/made-up.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { giveWay } from '../stock/movements.ts';
import { orderedLinesOf } from './lines.ts';
import { isReturn, returnedSaleId } from './returns.ts';

const SALE_TABLES = ['transactions', 'sales', 'sale_returns'] as const;
const KEPT_OF_SALES = ['sale_tenders', 'awaited_goods', 'unknown_debtors'] as const;
const NAMES_SALE = ['sale_id', 'transaction_id', 'legacy_transaction_id', 'payment_ref', 'reference_id'];
const NAMING_SALES = TABLE_NAMES.flatMap((table) =>
  NAMES_SALE.filter((name) => hasColumn(table, name)).map((name) => ({ table, name })),
);
const NEWS_OF_SALES = [
  'earlier_prices',
  'earlier_pay:order',
  'sold_before',
  'unknown_goods',
  'unpaid_goods',
  'paid_at_door',
  'not_handed_over',
];

/** Of each who has packed it. */
const packedNewsOf = ({ db }: Cloud, saleId: string): string[] =>
  db
    .where('gathered_news', { kind: 'delivered_in_vain', about: saleId })
    .map(({ kind, user_id }) => `${kind}:${user_id}`);

/** Call with each new row that names `saleId`. */
export function assertNotKept(cloud: Cloud, id: string, saleId: string | null): void {
  const kept = cloud.db.get('kept_ids', id);
  if (kept && kept.sale_id !== saleId) throw conflict('This id belongs to another record.');
}

/** What was sold under such an id goes on under a new one, with all that names it and what is still to be told of it. */
function moveSaleAside(cloud: Cloud, before: string): void {
  const after = newSyncUuid();
  const untold = NAMING_SALES.filter(({ table }) => !isSentDown(table));
  for (const { table, name } of [...untold, ...KEPT_OF_SALES.map((table) => ({ table, name: 'id' }))])
    cloud.db.run(`UPDATE ${table} SET ${name} = ? WHERE ${name} = ?`, after, before);
  cloud.db.run('UPDATE awaited_visits SET id = ? WHERE id = ? AND is_payment = 0', after, before);
  for (const table of SALE_TABLES) {
    const row = cloud.db.get(table, before);
    if (row) moveAside(cloud, table, row, after);
  }
  for (const { table, name } of NAMING_SALES.filter((naming) => !untold.includes(naming)))
    for (const { id } of cloud.db.where(table, { [name]: before }) as { id: string }[])
      save(cloud, table, { id, [name]: after });
  renameNews(cloud, [...NEWS_OF_SALES, ...cashNewsOf(cloud, before), ...packedNewsOf(cloud, before)], before, after);
  keepSenders(cloud, 'transactions', before, after);
}

/** Call once an order has its lines. Whoever books it could have used them before. */
export function keepIds(cloud: Cloud, saleId: string): void {
  const { db } = cloud;
  const [refundId, creditId] = [shortRefundIdForSale(saleId), codShortSupplyCreditIdForSale(saleId)];
  const [refund, credit] = [db.get('transactions', refundId), db.get('credit_transactions', creditId)];
  const store_id = db.get('transactions', saleId)?.store_id ?? '';
  const isOthers = (row: { store_id: string }) => row.store_id !== store_id;
  if (refund && (isOthers(refund) || !isReturn(refund) || returnedSaleId(refund) !== saleId)) {
    const line = `sale ${saleNumber(cloud, refundId)}, under the id of another record`;
    tellOfMadeUpId(cloud, 'transactions', { id: refundId, store_id, by: refund.cashier_id, line });
    moveSaleAside(cloud, refundId);
  }
  if (credit && (isOthers(credit) || credit.transaction_id !== saleId)) giveIdBack(cloud, credit, store_id);

  const movementIds = orderedLinesOf(cloud, saleId).flatMap(({ id }) => [packedLineId(saleId, id), missingLineId(id)]);
  for (const id of [refundId, creditId, ...movementIds]) save(cloud, 'kept_ids', { id, sale_id: saleId });
  for (const id of movementIds) {
    const movement = db.get('inventory_adjustments', id);
    if (movement && movement.reference_id !== saleId) giveWay(cloud, movement, store_id);
  }
}
