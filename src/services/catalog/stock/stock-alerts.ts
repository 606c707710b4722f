// What runs low on the outlet's floor, and what has run out.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { FLOOR_QTY_PLAN, FLOOR_STOCK_EXPR } from '#services/inventory/qty-plan.ts';
import { EVER_HERE_SQL, isCatalogListingMode } from '../listing-mode.ts';
import {
  buildInventoryListFilterClause,
  measureStock,
  selectInventoryProducts,
  stockFilterSql,
} from './inventory-list.ts';

/** Where an outlet sells from a catalog, a product's own `store_id` only says where it was made. */
async function watchedProducts(storeId: string, db?: LocalDb) {
  if (await withLocalDb((db) => isCatalogListingMode(db, storeId), db))
    return buildInventoryListFilterClause({ storeId });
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
  const where = {
    clause: `${clause} AND ${stockFilterSql(FLOOR_STOCK_EXPR, 'low_or_out')} AND ${EVER_HERE_SQL}`,
    bindParams: [...bindParams, storeId, storeId, storeId],
  };
  const products = await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, where, undefined, db);
  return {
    low: products.filter((row) => row.stock_quantity > 0).sort((a, b) => a.stock_quantity - b.stock_quantity),
    out: products.filter((row) => row.stock_quantity === 0),
  };
}
