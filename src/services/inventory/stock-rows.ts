import type { LocalDb } from '#db/types.ts';

export const STOCK_TABLES = ['inventory', 'inventory_balances', 'inventory_adjustments', 'products'] as const;

export interface StockFigure {
  storeId: string;
  productId: string;
  quantity: number;
  timestamp: string;
}

/** By product and location alone: a warehouse's balance may stand under any outlet of the business. */
export async function readBalance(db: LocalDb, productId: string, locationId: string): Promise<number> {
  const row = await db.first<{ quantity_base: number }>(
    'SELECT quantity_base FROM inventory_balances WHERE product_id = ? AND location_id = ?',
    [productId, locationId],
  );
  return row?.quantity_base ?? 0;
}

export async function writeBalance(db: LocalDb, locationId: string, figure: StockFigure): Promise<void> {
  const values = [figure.quantity, figure.timestamp, figure.productId, locationId];
  const { changes } = await db.run(
    'UPDATE inventory_balances SET quantity_base = ?, updated_at = ? WHERE product_id = ? AND location_id = ?',
    values,
  );
  if (changes) return;
  await db.run(
    'INSERT INTO inventory_balances (quantity_base, updated_at, product_id, location_id, store_id) VALUES (?, ?, ?, ?, ?)',
    [...values, figure.storeId],
  );
}

export async function readOutletStock(db: LocalDb, storeId: string, productId: string): Promise<number> {
  const row = await db.first<{ quantity: number }>(
    'SELECT quantity FROM inventory WHERE product_id = ? AND store_id = ?',
    [productId, storeId],
  );
  return row?.quantity ?? 0;
}

/** Until a product has a row at a legacy outlet, the lists show its own figure; its first movement starts there. */
export async function readShownLegacyStock(db: LocalDb, storeId: string, productId: string): Promise<number> {
  const row = await db.first<{ quantity: number | null }>(
    `SELECT COALESCE((SELECT quantity FROM inventory WHERE product_id = ?1 AND store_id = ?2),
                     (SELECT stock_quantity FROM products WHERE id = ?1)) AS quantity`,
    [productId, storeId],
  );
  return row?.quantity ?? 0;
}

/** Sets the outlet's row and the product's copy of it. A mere mirror of the floor balance keeps its version. */
export async function writeOutletStock(db: LocalDb, figure: StockFigure, as: 'truth' | 'mirror'): Promise<void> {
  const { storeId, productId, quantity, timestamp } = figure;
  await db.run(
    `INSERT INTO inventory (product_id, store_id, tenant_id, quantity, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (product_id, store_id) DO UPDATE SET
       quantity = excluded.quantity, updated_at = excluded.updated_at, version = version + ?`,
    [productId, storeId, storeId, quantity, timestamp, timestamp, as === 'truth' ? 1 : 0],
  );
  await db.run('UPDATE products SET stock_quantity = ?, updated_at = ? WHERE id = ?', [quantity, timestamp, productId]);
}
