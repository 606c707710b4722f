// The answer to a stock movement carries the cloud's figure. The shelf holds that, plus what is still unsent.
import { updateRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { floorLocationMatchSql } from '#services/inventory/floor-stock.ts';
import { applyServerLocationBalance, recordInventoryAdjustmentLedger } from '#services/inventory/server-movements.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import type { Answered } from './types.ts';

function readFigure({ row, result }: Answered) {
  const balance = result.server_location_balance;
  const figure = balance ?? result.server_inventory;
  const productId = firstText(figure?.product_id);
  const storeId = firstText(figure?.store_id, row.entity_id.split(':').at(-2));
  const quantity = firstNumber(balance ? balance.quantity_after : figure?.quantity);
  const locationId = firstText(balance?.location_id) ?? undefined;
  if (!figure || !productId || !storeId || quantity === null || (balance && !locationId)) return [];
  return {
    storeId,
    productId,
    locationId,
    quantity,
    quantityBefore: firstNumber(figure.quantity_before) ?? 0,
    adjustmentId: firstText(figure.adjustment_id),
    version: firstNumber(figure.version) ?? undefined,
    timestamp: firstText(figure.updated_at, result.server_timestamp) ?? nowIso(),
  };
}

export type StockFigure = Exclude<ReturnType<typeof readFigure>, never[]>;

/** One figure for each product and place: a day's sales name the same few products a thousand times. */
export function newestStockFigures(accepted: Answered[]): StockFigure[] {
  const figures = accepted
    .filter(({ row }) => row.entity_type === 'inventory')
    .flatMap(readFigure)
    .sort((a, b) => (parseTimeMs(a.timestamp) ?? 0) - (parseTimeMs(b.timestamp) ?? 0));
  return [
    ...new Map(
      figures.map((figure) => [[figure.storeId, figure.productId, figure.locationId].join(), figure]),
    ).values(),
  ];
}

/** At the figure's location. A figure without one is a legacy outlet's floor, which no van, depot or warehouse moves. */
async function sumUnsentStock({ storeId, productId, locationId }: StockFigure, db: LocalDb): Promise<number> {
  const where = `entity_type = 'inventory' AND entity_id = ? AND ${SQL_OPEN}`;
  const offFloor = `SELECT l.id FROM inventory_locations l WHERE (${floorLocationMatchSql('l')}) IS NOT TRUE`;
  const elsewhere = locationId ? [] : (await db.all<{ id: unknown }>(offFloor)).map(({ id }) => id);
  const movements = (await selectOutboxRows(where, [`${storeId}:${productId}`], db))
    .map((row) => asRecord(row.payload))
    .filter(({ type }) => (type ?? 'inventory_adjustment') === 'inventory_adjustment')
    .filter(({ location_id }) => (locationId ? location_id === locationId : !elsewhere.includes(location_id)));
  return sumBy(movements, (movement) => firstNumber(movement.quantity_change, movement.delta) ?? 0);
}

export async function adoptServerStock(figure: StockFigure, db: LocalDb): Promise<void> {
  const { storeId, productId, locationId, adjustmentId, timestamp, version } = figure;
  const quantity = withoutDust(figure.quantity + (await sumUnsentStock(figure, db)));
  if (locationId) {
    const movement = {
      ...figure,
      locationId,
      quantityAfter: figure.quantity,
      quantityChange: figure.quantity - figure.quantityBefore,
      adjustmentType: 'correction',
      reason: 'Server location balance acknowledgement',
    };
    if (adjustmentId) await recordInventoryAdjustmentLedger({ ...movement, id: adjustmentId }, db);
    return applyServerLocationBalance({ ...movement, adjustmentId: null, quantityAfter: quantity }, db);
  }
  const key = { product_id: productId, store_id: storeId };
  await withDbTransaction(
    async (db) => {
      await upsertRow('inventory', { ...key, quantity, version, deleted_at: null, updated_at: timestamp }, db);
      await updateRow('products', productId, { stock_quantity: quantity }, db);
    },
    { db, changed: ['inventory', 'products'], source: 'background-sync', reason: 'push-stock-adopted' },
  );
}
