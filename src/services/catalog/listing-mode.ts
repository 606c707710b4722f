import { setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { floorStockJoinsSql } from '../inventory/floor-stock.ts';

// An outlet sells what its listings name or, while it has never had one, the products that carry its id.
// The fragments expect `products` as p and `store_products` as sp.

export const CATALOG_LISTING_MODE = 'listings_v1';

export const catalogListingModeKey = (storeId: string): string => `catalog_mode:${storeId}`;

const sellableListingSql = (listing: string): string => `
  ${listing}.store_id = ? AND ${listing}.is_active = 1 AND p.deleted_at IS NULL AND COALESCE(p.is_active, 1) = 1
  AND EXISTS (SELECT 1 FROM stores s_sell WHERE s_sell.id = ${listing}.store_id AND s_sell.catalog_id = p.catalog_id)`;

/** Binds the outlet id. */
export const SELLABLE_LISTING_SQL = sellableListingSql('sp');

/** Binds the outlet id. */
export const LEGACY_SELLABLE_SQL = 'p.store_id = ? AND p.is_active = 1 AND p.deleted_at IS NULL';

export const SELLABLE_LISTING_FLOOR_JOINS_SQL = floorStockJoinsSql('sp.store_id');

/** Sellable here, or no longer but still in stock. Binds the outlet id three times. */
export const OUTLET_INVENTORY_PRODUCT_SQL = `(
  EXISTS (SELECT 1 FROM store_products listed WHERE listed.product_id = p.id AND ${sellableListingSql('listed')})
  OR EXISTS (SELECT 1 FROM inventory_balances ib
             WHERE ib.product_id = p.id AND ib.store_id = ? AND COALESCE(ib.quantity_base, 0) <> 0)
  OR EXISTS (SELECT 1 FROM inventory inv_held
             WHERE inv_held.product_id = p.id AND inv_held.store_id = ? AND inv_held.deleted_at IS NULL
               AND COALESCE(inv_held.quantity, 0) <> 0))`;

/** Binds the product id, then the outlet id four times. */
export const INVENTORY_ADJUSTMENT_WHERE_SQL = `p.id = ? AND p.deleted_at IS NULL AND (p.store_id = ? OR ${OUTLET_INVENTORY_PRODUCT_SQL})`;

export async function setCatalogListingMode(db: LocalDb, storeId: string): Promise<void> {
  if (!storeId) return;
  await setAppState(catalogListingModeKey(storeId), CATALOG_LISTING_MODE, db);
}

export async function isCatalogListingMode(db: LocalDb, storeId: string): Promise<boolean> {
  if (!storeId) return false;
  try {
    const found = await db.first<{ stamped: number; listed: number }>(
      `SELECT EXISTS (SELECT 1 FROM app_state WHERE key = ? AND value = ?) AS stamped,
              EXISTS (SELECT 1 FROM store_products WHERE store_id = ?) AS listed`,
      [catalogListingModeKey(storeId), CATALOG_LISTING_MODE, storeId],
    );
    if (found?.listed && !found.stamped) await setCatalogListingMode(db, storeId);
    return Boolean(found?.stamped || found?.listed);
  } catch (error) {
    console.warn('[productService] Could not read the catalog mode:', error);
    return false;
  }
}

/** A catalog lists what any outlet has made, and an outlet runs out only of what it had. Binds its id three times. */
export const EVER_HERE_SQL = `(p.store_id = ?
  OR EXISTS (SELECT 1 FROM inventory_balances ib WHERE ib.product_id = p.id AND ib.store_id = ?)
  OR EXISTS (SELECT 1 FROM inventory held WHERE held.product_id = p.id AND held.store_id = ?))`;
