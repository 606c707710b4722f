// The stock that a sale takes, and what a void gives back.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import {
  planInventoryAdjustments,
  type StockMovementInput,
  type WriteMovements,
} from '#services/inventory/movements.ts';
import { getLocalAgentBagLocationId } from '#services/inventory/van-stock.ts';
import { readDeliveryFieldsFromSource } from '../delivery-fields.ts';
import { IS_STANDING_RETURN } from './returns-sql.ts';
import { baseQuantityOf } from './sale-rows.ts';
import type { TransactionWithItems } from './stored-sale.ts';
import type { LocalSaleLine } from './types.ts';

type Shelf = Pick<StockMovementInput, 'locationId' | 'skipFloorInventory'>;
type Quantities = Map<string, number>;

/** What of a sale says which goods move, and between whom. */
type SaleOfGoods = Pick<TransactionWithItems, 'id' | 'store_id' | 'cashier_id' | 'updated_at'> & { metadata: unknown };

const FLOOR: Shelf = {};

function sumByProduct(entries: [productId: string | null, quantity: number][]): Quantities {
  const sums: Quantities = new Map();
  for (const [productId, quantity] of entries) {
    if (productId) sums.set(productId, roundQuantity((sums.get(productId) ?? 0) + quantity));
  }
  return sums;
}

async function vanOf(db: LocalDb, sale: SaleOfGoods): Promise<string> {
  const vanId = await getLocalAgentBagLocationId(sale.store_id, sale.cashier_id, db);
  if (!vanId) throw new UserError('Ask a manager to assign Van Inventory.');
  return vanId;
}

/** Goods handed over at once come from the van or the floor; packed ones from where they were packed. */
async function shelfOf(db: LocalDb, sale: SaleOfGoods): Promise<Shelf> {
  const metadata = asRecord(sale.metadata);
  const fields = { ...asRecord(metadata.source), ...(metadata.stock_captured_at ? metadata : {}) };
  const delivery = readDeliveryFieldsFromSource(metadata);
  const locationId = delivery.fulfillment_source_location_id;
  if (statusWord(fields.fulfillment_source_type, fields.fulfillmentSourceType) === 'agent_bag') {
    return { locationId: locationId ?? (await vanOf(db, sale)), skipFloorInventory: true };
  }
  if (delivery.fulfillment_mode === 'take_now') return FLOOR;
  return { locationId, skipFloorInventory: delivery.fulfillment_source_type === 'warehouse' };
}

/** Reads what it takes, and answers how to write it. Null when nothing moves. */
async function planMove(
  db: LocalDb,
  sale: SaleOfGoods,
  quantities: Quantities,
  direction: 1 | -1,
  entry: Pick<StockMovementInput, 'adjustmentType' | 'reason' | 'referenceType'>,
  idOf?: (productId: string) => string,
): Promise<WriteMovements | null> {
  const moving = [...quantities].filter(([, quantity]) => quantity > 0);
  if (moving.length === 0) return null;
  return planInventoryAdjustments(
    db,
    {
      ...entry,
      ...(await shelfOf(db, sale)),
      storeId: sale.store_id,
      adjustedBy: sale.cashier_id,
      referenceId: sale.id,
      timestamp: sale.updated_at,
    },
    moving.map(([productId, quantity]) => ({
      adjustmentId: idOf?.(productId),
      productId,
      delta: direction * quantity,
    })),
  );
}

/** Answers how to take it, so that the sale's own rows can go first. */
export function planSaleStock(
  db: LocalDb,
  sale: SaleOfGoods,
  lines: readonly LocalSaleLine[],
): Promise<WriteMovements | null> {
  const sold = sumByProduct(lines.map((line) => [line.productId, baseQuantityOf(line)]));
  return planMove(db, sale, sold, -1, { adjustmentType: 'sale', reason: `Sale ${sale.id}`, referenceType: 'sale' });
}

/** An order that was never packed has taken nothing, and one that was packed short only what was supplied. */
async function quantitiesTaken(db: LocalDb, sale: TransactionWithItems): Promise<Quantities> {
  const delivery = readDeliveryFieldsFromSource(sale.metadata);
  if (delivery.fulfillment_mode === 'deliver_later' && !delivery.stock_captured_at) return new Map();
  const packed = await db.all<{ id: string; quantity: number | null }>(
    'SELECT id, fulfilled_selected_quantity * conversion_factor AS quantity FROM sale_items WHERE sale_id = ?',
    [sale.id],
  );
  const supplied = new Map(packed.map(({ id, quantity }) => [id, quantity]));
  return sumByProduct(
    sale.items.map((line) => [line.product_id, supplied.get(line.id) ?? line.base_quantity ?? line.quantity]),
  );
}

/** Of one line of a return's `returnedItems`. */
export const baseQuantityBack = (line: JsonRecord): number =>
  Math.abs(firstNumber(line.baseQuantity, line.base_quantity, line.returnQuantity, line.quantity) ?? 0);

async function quantitiesReturned(db: LocalDb, saleId: string): Promise<Quantities> {
  const returns = await db.all<{ metadata: string }>(
    `SELECT t.metadata FROM transactions t WHERE t.payment_ref = ? AND ${IS_STANDING_RETURN}`,
    [saleId],
  );
  return sumByProduct(
    returns
      // The customer left with as much as they brought.
      .filter(({ metadata }) => asRecord(metadata).refundMethod !== 'replacement')
      .flatMap(({ metadata }) => asRecords(asRecord(metadata).returnedItems))
      .map((line) => [firstText(line.productId, line.product_id), baseQuantityBack(line)]),
  );
}

/** Puts back what the sale took, where it came from, less what has come back with returns. */
export async function giveBackSaleStock(db: LocalDb, sale: TransactionWithItems): Promise<void> {
  const returned = await quantitiesReturned(db, sale.id);
  const taken = [...(await quantitiesTaken(db, sale))];
  const stillOut = sumByProduct(taken.map(([id, quantity]) => [id, quantity - (returned.get(id) ?? 0)]));
  const idOf = (productId: string) => voidRestockId(sale.id, productId);
  for (const productId of stillOut.keys()) {
    if (await getRow('inventory_adjustments', idOf(productId), db)) stillOut.delete(productId);
  }
  const reason = `Void transaction ${sale.id}`;
  const entry = { adjustmentType: 'correction', reason, referenceType: 'void' } as const;
  const giveBack = await planMove(db, sale, stillOut, 1, entry, idOf);
  await giveBack?.();
}
