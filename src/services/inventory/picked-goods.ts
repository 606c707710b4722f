// Goods that were fetched for orders stay on record until these are packed. Whoever counts the shelf would miss them.
import { SALE_IS_ORDER } from '#db/schema/index-conditions.ts';
import type { LocalDb } from '#db/types.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { stageWords } from '#lib/trade/orders/fulfillment-stage.ts';

const PICKED_SQL = `
  SELECT line.product_id AS productId, total(line.base_quantity) AS quantity
  FROM (SELECT id, placed_at FROM sales WHERE store_id = ? AND ${SALE_IS_ORDER}
      AND +fulfillment_status IN ${stageWords('packing').list} AND NOT ${CALLED_OFF.sql('lifecycle_status')}) picked
    CROSS JOIN sale_items line ON line.sale_id = picked.id
  WHERE line.deleted_at IS NULL AND line.product_id NOTNULL
    AND NOT EXISTS (SELECT 1 FROM inventory_adjustments gone
      WHERE gone.product_id = line.product_id AND gone.created_at >= picked.placed_at AND gone.reference_id = picked.id)
  GROUP BY 1`;

/** By product, in base units. */
export async function readPickedGoods(storeId: string, db: LocalDb): Promise<ReadonlyMap<string, number>> {
  const rows = await db.all<{ productId: string; quantity: number }>(PICKED_SQL, [storeId]);
  return new Map(rows.map((row) => [row.productId, row.quantity]));
}
