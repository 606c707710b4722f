// The movements of a return, forwards when it is recorded and backwards when the cloud refuses it.

import { withLocalDb } from '#db/connection.ts';
import { listOf } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, firstText } from '#lib/values.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { getIsolationLocationId } from '#services/inventory/locations.ts';
import { recordInventoryAdjustment, type StockMovementInput } from '#services/inventory/movements.ts';
import { baseQuantityBack } from '../transactions/sale-stock.ts';
import { destinationOf, type QuoteLine } from './quote.ts';

type Return = Row<'transactions'>;

export const returnedSaleIdOf = (row: Return): string =>
  firstText(asRecord(row.metadata).originalTransactionId, row.payment_ref) ?? '';

async function shelfFor(db: LocalDb, row: Return, condition: string) {
  if (condition === 'sellable') return {};
  // The return names its depot: after a repair it may be sent, and refused, before the outlet's locations are back.
  const locationId =
    firstText(asRecord(row.metadata).isolationLocationId) ?? (await getIsolationLocationId(row.store_id, db));
  // Without a place of their own, damaged goods would go back on sale.
  if (!locationId) throw new UserError('The Isolation Depot is not on this device yet. Sync, then try again.');
  return { locationId, skipFloorInventory: true };
}

export async function moveReturnStock(db: LocalDb, row: Return, way: 'record' | 'undo'): Promise<void> {
  const { returnedItems, refundMethod } = asRecord(row.metadata);
  const isUndo = way === 'undo';
  const about = { ...(isUndo && { compensatedReturnId: row.id }), originalTransactionId: returnedSaleIdOf(row) };
  const common = { storeId: row.store_id, adjustedBy: row.cashier_id, referenceType: 'return', referenceId: row.id };

  for (const [index, line] of asRecords(returnedItems).entries()) {
    const productId = firstText(line.productId, line.product_id);
    const delta = baseQuantityBack(line) * (isUndo ? -1 : 1);
    if (!productId || delta === 0) continue;
    const move = async (leg: 'goods' | 'replacement', movement: Omit<StockMovementInput, 'storeId' | 'productId'>) => {
      // An older backup can bring back a return that was undone already.
      const adjustmentId = isUndo ? seededUuid(`tavo:return-undo:${row.id}:${index}:${leg}`) : undefined;
      if (adjustmentId && (await getRow('inventory_adjustments', adjustmentId, db))) return;
      await recordInventoryAdjustment({ ...common, adjustmentId, productId, ...movement }, { db });
    };
    const condition = firstText(line.condition) ?? 'sellable';
    await move('goods', {
      ...(await shelfFor(db, row, condition)),
      delta,
      adjustmentType: isUndo ? 'correction' : 'return',
      reason: isUndo ? `Compensate rejected return ${row.id}` : `Return ${row.id}`,
      metadata: { ...about, condition, destination: destinationOf(condition) },
    });
    if (refundMethod !== 'replacement') continue;
    await move('replacement', {
      delta: -delta,
      adjustmentType: isUndo ? 'correction' : 'sale',
      reason: isUndo ? `Compensate rejected replacement ${row.id}` : `Replacement ${row.id}`,
      metadata: { ...about, action: isUndo ? 'reversal_replacement_outbound' : 'replacement_outbound' },
    });
  }
}

/**
 * Of goods that are to be exchanged, those that the floor can't replace. What comes back sellable may go straight out
 * again.
 */
export async function listMissingReplacements(
  storeId: string,
  lines: readonly QuoteLine[],
  db?: LocalDb,
): Promise<string[]> {
  const worn = lines.filter((line) => line.productId && line.condition !== 'sellable');
  const sql = `SELECT p.id, ${CANONICAL_FLOOR_STOCK_EXPR} AS quantity FROM products p ${floorStockJoinsSql('?1')}
    WHERE p.id IN (SELECT value FROM json_each(?2))`;
  const params = [storeId, listOf(worn.flatMap(({ productId }) => productId ?? []))];
  const shelf = await withLocalDb((db) => db.all<{ id: string; quantity: number }>(sql, params), db);
  const left = new Map(shelf.map(({ id, quantity }) => [id, quantity]));
  return worn
    .filter((line) => (left.get(line.productId ?? '') ?? 0) < line.baseQuantity)
    .map((line) => line.productName);
}
