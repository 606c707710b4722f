import type { LocalDb, SqlParams } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { dropUploads } from '../images/upload-items.ts';

const UNLIST = 'is_active = 0, marketplace_enabled = 0, version = version + 1, updated_at = ?1 WHERE product_id = ?2';

const RETIREMENT = [
  'UPDATE products SET deleted_at = ?1, is_active = 0, stock_quantity = 0, updated_at = ?1 WHERE id = ?2',
  'UPDATE inventory_balances SET quantity_base = 0 WHERE product_id = ?2',
  'UPDATE inventory SET quantity = 0, deleted_at = COALESCE(deleted_at, ?1), updated_at = ?1 WHERE product_id = ?2',
  `UPDATE store_products SET ${UNLIST}`,
  `UPDATE store_product_sell_options SET ${UNLIST}`,
  'UPDATE product_uom_stacks SET deleted_at = ?1, updated_at = ?1 WHERE product_id = ?2 AND deleted_at IS NULL',
];

/** Takes each `id` out of sale at every outlet on the device, as of its `deleted_at`. */
export async function retireProducts(db: LocalDb, products: readonly JsonRecord[]): Promise<void> {
  if (products.length === 0) return;
  const values = products.map(({ deleted_at, id }) => [deleted_at, id] as SqlParams);
  for (const sql of RETIREMENT) await db.runMany(sql, values);
  // The cloud would refuse a photo that still waits, and no screen would be left to remove it from.
  const ids = new Set(products.map(({ id }) => id));
  await dropUploads(({ productId }) => ids.has(productId), db);
}

export const writeRetiredCatalogProductLocal = (db: LocalDb, productId: string, at = nowIso()): Promise<void> =>
  retireProducts(db, [{ id: productId, deleted_at: at }]);
