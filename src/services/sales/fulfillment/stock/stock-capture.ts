// A deliver-later sale is recorded without taking stock. This takes it, once.
import { getRow } from '#db/rows.ts';
import { inOneGo, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { packedLineId } from '#lib/trade/goods/movement-ids.ts';
import { firstNumber } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { getFloorLocationId } from '#services/inventory/locations.ts';
import { recordInventoryAdjustment, type StockMovementResult } from '#services/inventory/movements.ts';
import { readDeliveryFieldsFromSource } from '../../delivery-fields.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SaleItemRow } from '../../records/types.ts';
import { assertLinesAreHere } from '../../transactions/stored-sale.ts';
import { detailsOf, inBothStyles, isCalledOff, readOrderRows, writeOrderChange } from '../orders/order-rows.ts';

const REASONS = {
  floor: 'Delivery sale pack (floor)',
  warehouse: 'Delivery sale pack (warehouse)',
  agent_bag: 'Field visit fulfill (Van Inventory)',
};

/** Without them: where the sale says that its goods come from. */
export interface StockSource {
  locationId?: string | null;
  sourceType?: keyof typeof REASONS | null;
}

interface CaptureRequest extends StockSource {
  saleId: string;
  storeId: string;
  cashierId?: string | null;
}

/** In base units. */
export function packedQuantity(line: SaleItemRow): number {
  const supplied = firstNumber(line.fulfilled_selected_quantity);
  const base =
    supplied === null ? firstNumber(line.base_quantity, line.quantity) : supplied * (line.conversion_factor || 1);
  return roundQuantity(Math.abs(base ?? 0));
}

async function capture(db: LocalDb, request: CaptureRequest): Promise<StockMovementResult[]> {
  const { saleId, storeId } = request;
  const rows = await readOrderRows(saleId, db);
  const stored = readDeliveryFieldsFromSource(detailsOf(rows));
  if (stored.fulfillment_mode !== 'deliver_later' || stored.stock_captured_at || isCalledOff(rows)) return [];
  await assertCanMutateOffline(db);

  const sourceType = request.sourceType ?? stored.fulfillment_source_type;
  const locationId =
    request.locationId ??
    stored.fulfillment_source_location_id ??
    (sourceType === 'floor' ? await getFloorLocationId(storeId, db) : null);
  const at = nowIso();
  const lines = (await salesService.getSaleDetail(storeId, saleId, db))?.itemRows ?? [];
  assertLinesAreHere(lines, detailsOf(rows));

  async function takeLine(line: SaleItemRow, productId: string): Promise<StockMovementResult[]> {
    const quantity = packedQuantity(line);
    // Two devices may pack one order. Both derive the same movement id, so the goods leave once.
    const adjustmentId = packedLineId(saleId, line.id);
    if (quantity === 0 || (await getRow('inventory_adjustments', adjustmentId, db))) return [];
    const movement = await recordInventoryAdjustment(
      {
        adjustmentId,
        storeId,
        productId,
        locationId,
        delta: -quantity,
        adjustmentType: 'sale',
        adjustedBy: request.cashierId,
        referenceType: 'sale',
        referenceId: saleId,
        reason: REASONS[sourceType],
        timestamp: at,
        metadata: { saleId, saleItemId: line.id, fulfillment_source_type: sourceType },
        skipFloorInventory: sourceType !== 'floor',
      },
      { db },
    );
    return [movement];
  }

  // The products side by side, since each step waits for the database; the lines of one product in turn.
  const byProduct = Map.groupBy(lines, (line) => line.product_id || '');
  byProduct.delete('');
  const taken = [...byProduct].map(async ([productId, ofProduct]) => {
    const movements: StockMovementResult[] = [];
    for (const line of ofProduct) movements.push(...(await takeLine(line, productId)));
    return movements;
  });
  await inOneGo(...taken);
  const adjustments = (await Promise.all(taken)).flat();

  // Uploaded apart from any stage: the cloud drops a stage that comes late, and a void must still find the stamp.
  const details = inBothStyles({
    fulfillmentMode: 'deliver_later',
    fulfillmentSourceType: sourceType,
    fulfillmentSourceLocationId: locationId,
    stockCapturedAt: at,
  });
  await writeOrderChange(db, rows, { at, details, upload: true });
  return adjustments;
}

/** All movements and the stamp, or none of them. Does nothing for a sale that is stamped or was handed over at once. */
export async function captureDeliverySaleStock(request: CaptureRequest, db?: LocalDb) {
  const adjustments = await withDbTransaction((db) => capture(db, request), {
    db,
    reason: 'stock-capture',
    label: `captureDeliverySaleStock:${request.saleId}`,
  });
  return { captured: adjustments.length > 0, adjustments };
}
