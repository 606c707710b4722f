// What one warehouse or van holds, whichever outlet its balances stand under.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { LOW_STOCK_THRESHOLD_SQL } from '#lib/trade/goods/stock-status.ts';

export interface LocationStockDetail {
  product_id: string;
  name: string;
  sku: string | null;
  barcode: string | null;
  quantity_base: number;
  cost_cents: number;
  low_stock_threshold: number;
  base_uom_id: string | null;
}

/**
 * Adds up the balance rows of a product at this place without looking at their outlet. A product
 * without a balance row is absent from the map, not 0.
 */
export async function getWarehouseStockByLocation(locationId: string, db?: LocalDb): Promise<Map<string, number>> {
  const sql = 'SELECT product_id, total(quantity_base) AS qty FROM inventory_balances WHERE location_id = ? GROUP BY 1';
  const rows = await withLocalDb((db) => db.all<{ product_id: string; qty: number }>(sql, [locationId]), db);
  return new Map(rows.map((row) => [row.product_id, row.qty]));
}

/**
 * Gives one entry for each balance row, the smallest quantity first. The left join keeps goods
 * whose product is not on the device: they appear as 'Product' with a cost of 0.
 */
export function getWarehouseStockDetailsByLocation(locationId: string, db?: LocalDb): Promise<LocationStockDetail[]> {
  const sql = `
    SELECT b.product_id, COALESCE(NULLIF(p.name, ''), 'Product') AS name, p.sku, p.barcode, p.base_uom_id,
           COALESCE(b.quantity_base, 0) AS quantity_base, COALESCE(p.cost_cents, 0) AS cost_cents,
           max(0, ${LOW_STOCK_THRESHOLD_SQL}) AS low_stock_threshold
    FROM inventory_balances b LEFT JOIN products p ON p.id = b.product_id
    WHERE b.location_id = ? ORDER BY b.quantity_base, p.name`;
  // The inner `db` is the one that `withLocalDb` hands over; the outer one may be undefined.
  return withLocalDb((db) => db.all<LocationStockDetail>(sql, [locationId]), db);
}
