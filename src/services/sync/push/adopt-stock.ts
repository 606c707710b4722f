// The answer to a stock movement carries the cloud's figure. The shelf holds that, plus what is still unsent.
import { updateRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { readStockCount } from '#lib/trade/goods/stock-count.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { cloudNowMs, toLikelyCloudTime } from '#services/cloud/clock.ts';
import { adoptServerLocationBalances } from '#services/inventory/server-movements.ts';
import { withUnsentStock } from '#services/inventory/unsent-stock.ts';
import { confirmStock } from '../apply/confirmed-stock.ts';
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
    timestamp: firstText(figure.updated_at, result.server_timestamp) ?? toIso(cloudNowMs()),
  };
}

export type StockFigure = Exclude<ReturnType<typeof readFigure>, never[]>;

/**
 * One figure for each product and place: a day's sales name the same few products a thousand times. What the feed has
 * brought before its upload was answered may get its first answer again, which is older than the feed's figure.
 */
export function newestStockFigures(accepted: Answered[]): StockFigure[] {
  const figures = accepted
    .filter(({ row }) => row.entity_type === 'inventory' && !row.server_timestamp)
    .flatMap(readFigure)
    .sort((a, b) => (parseTimeMs(a.timestamp) ?? 0) - (parseTimeMs(b.timestamp) ?? 0));
  return [
    ...new Map(
      figures.map((figure) => [[figure.storeId, figure.productId, figure.locationId].join(), figure]),
    ).values(),
  ];
}

/** The cloud keeps a count under the time at which somebody looked, by its own clock. */
export async function dateCounts(accepted: Answered[], db: LocalDb): Promise<void> {
  for (const { row } of accepted) {
    const { adjustment_id, metadata } = asRecord(row.payload);
    const countedAt = row.entity_type === 'inventory' && readStockCount(metadata)?.at;
    if (countedAt)
      await updateRow(
        'inventory_adjustments',
        String(adjustment_id),
        { created_at: toLikelyCloudTime(countedAt, row) },
        db,
      );
  }
}

async function adoptFloorStock(figure: StockFigure, db: LocalDb): Promise<void> {
  const { storeId, productId, quantity, timestamp, version } = figure;
  const key = { product_id: productId, store_id: storeId };
  await upsertRow('inventory', { ...key, quantity, version, deleted_at: null, updated_at: timestamp }, db);
  await updateRow('products', productId, { stock_quantity: quantity }, db);
}

/** All or none of the figures. */
export function adoptServerStock(figures: readonly StockFigure[], db: LocalDb): Promise<void> {
  const located = figures.flatMap(({ locationId, ...figure }) => (locationId ? { ...figure, locationId } : []));
  const ofFloors = figures.filter((figure) => !figure.locationId);
  return withDbTransaction(
    async (db) => {
      const movements = located.map((figure) => ({
        ...figure,
        quantityAfter: figure.quantity,
        quantityChange: figure.quantity - figure.quantityBefore,
        adjustmentType: 'correction',
        reason: 'Server location balance acknowledgement',
      }));
      if (movements.length > 0) await adoptServerLocationBalances(movements, db);
      for (const figure of await withUnsentStock(ofFloors, db)) await adoptFloorStock(figure, db);
      // Colleagues' movements may be in the figures long before the feed brings them.
      for (const storeId of new Set(figures.map((figure) => figure.storeId))) await confirmStock(db, storeId);
    },
    { db, source: 'background-sync', reason: 'push-stock-adopted' },
  );
}
