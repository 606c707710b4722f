// What runs low on the outlet's floor, and what has run out.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { FLOOR_QTY_PLAN, FLOOR_STOCK_EXPR } from '#services/inventory/qty-plan.ts';
import { isCatalogListingMode } from '../listing-mode.ts';
import {
  buildInventoryListFilterClause,
  measureStock,
  selectInventoryProducts,
  stockFilterSql,
} from './inventory-list.ts';

/** Binds the outlet id three times. */
const EVER_HERE_SQL = `(p.store_id = ?
  OR EXISTS (SELECT 1 FROM inventory_balances ib WHERE ib.product_id = p.id AND ib.store_id = ?)
  OR EXISTS (SELECT 1 FROM inventory held WHERE held.product_id = p.id AND held.store_id = ?))`;

/** An outlet that sells from a catalog lists what others have made too, and runs out only of what it ever had. */
async function watchedProducts(storeId: string, db?: LocalDb) {
  if (await withLocalDb((db) => isCatalogListingMode(db, storeId), db)) {
    const { clause, bindParams } = buildInventoryListFilterClause({ storeId });
    return { clause: `${clause} AND ${EVER_HERE_SQL}`, bindParams: [...bindParams, storeId, storeId, storeId] };
  }
  return { clause: 'p.store_id = ? AND p.is_active = 1 AND p.deleted_at IS NULL', bindParams: [storeId] };
}

export async function countStockAlerts(storeId: string, db?: LocalDb) {
  const where = await watchedProducts(storeId, db);
  const { lowStock, outOfStock } = await measureStock(FLOOR_QTY_PLAN, storeId, where, db);
  return { lowStockCount: lowStock, outOfStockCount: outOfStock };
}

/** What the counter counts, in one pass: `low` has the lowest first, `out` goes by name. */
export async function listStockAlerts(storeId: string, db?: LocalDb) {
  const { clause, bindParams } = await watchedProducts(storeId, db);
  const where = { clause: `${clause} AND ${stockFilterSql(FLOOR_STOCK_EXPR, 'low_or_out')}`, bindParams };
  const products = await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, where, undefined, db);
  return {
    low: products.filter((row) => row.stock_quantity > 0).sort((a, b) => a.stock_quantity - b.stock_quantity),
    out: products.filter((row) => row.stock_quantity === 0),
  };
}
