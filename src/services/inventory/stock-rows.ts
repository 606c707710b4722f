import { listOf } from '#db/json-sql.ts';
import { inOneGo } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { toIso } from '#lib/time.ts';
import { floorLocationIdSql } from './floor-stock.ts';

export const STOCK_TABLES = ['inventory', 'inventory_balances', 'inventory_adjustments', 'products'] as const;

export interface StockFigure {
  storeId: string;
  productId: string;
  quantity: number;
  timestamp: string;
}

export interface LocatedFigure extends StockFigure {
  locationId: string;
}

/** By product id; 0 for a product without a row. */
type Quantities = ReadonlyMap<string, number>;

/** `figure` reads one product's quantity, whose id is `wanted.value`. */
async function readQuantities(db: LocalDb, productIds: string[], figure: string, place: string): Promise<Quantities> {
  const rows = await db.all<{ product_id: string; quantity: number | null }>(
    `SELECT wanted.value AS product_id, (${figure}) AS quantity FROM json_each(?2) wanted`,
    [place, listOf(productIds)],
  );
  return new Map(rows.map((row) => [row.product_id, row.quantity ?? 0]));
}

/** It holds nothing, here as in the cloud: what still moves of it, as out of an open cart, is kept in the ledger alone. */
export const isWithdrawnSql = (productId: string): string =>
  `EXISTS (SELECT 1 FROM products gone WHERE gone.id = ${productId} AND gone.deleted_at IS NOT NULL)`;

const OUTLET_STOCK = 'SELECT quantity FROM inventory WHERE product_id = wanted.value AND store_id = ?1';

/** By product and location alone: a warehouse's balance may stand under any outlet of the business. */
export const readBalances = (db: LocalDb, locationId: string, productIds: string[]): Promise<Quantities> =>
  readQuantities(
    db,
    productIds,
    'SELECT quantity_base FROM inventory_balances WHERE product_id = wanted.value AND location_id = ?1',
    locationId,
  );

export const readFloorBalances = (db: LocalDb, storeId: string, productIds: string[]): Promise<Quantities> =>
  readQuantities(
    db,
    productIds,
    `SELECT quantity_base FROM inventory_balances
     WHERE product_id = wanted.value AND location_id = (${floorLocationIdSql('?1')})`,
    storeId,
  );

export const readOutletStocks = (db: LocalDb, storeId: string, productIds: string[]): Promise<Quantities> =>
  readQuantities(db, productIds, OUTLET_STOCK, storeId);

/** Until a product has a row at a legacy outlet, the lists show its own figure; its first movement starts there. */
export const readShownLegacyStocks = (db: LocalDb, storeId: string, productIds: string[]): Promise<Quantities> =>
  readQuantities(
    db,
    productIds,
    `COALESCE((${OUTLET_STOCK}), (SELECT stock_quantity FROM products WHERE id = wanted.value))`,
    storeId,
  );

/**
 * A balance bears the time of the cloud's last figure, by the cloud's clock: an older figure must not replace it. What
 * moves here changes the quantity alone.
 */
export async function writeBalances(
  db: LocalDb,
  figures: readonly LocatedFigure[],
  by: 'cloud' | 'device',
): Promise<void> {
  const values = figures.map((figure): SqlParams => {
    const { quantity, timestamp, productId, locationId, storeId } = figure;
    return [quantity, by === 'cloud' ? timestamp : null, productId, locationId, storeId];
  });
  const ofThoseThere = db.runMany(
    `UPDATE inventory_balances SET quantity_base = ?, updated_at = COALESCE(?, updated_at)
     WHERE product_id = ? AND location_id = ? AND NOT ${isWithdrawnSql('product_id')}`,
    values.map((each) => each.slice(0, 4)),
  );
  const ofOthers = db.runMany(
    `INSERT INTO inventory_balances (quantity_base, updated_at, product_id, location_id, store_id)
     SELECT ?1, COALESCE(?2, '${toIso(0)}'), ?3, ?4, ?5
     WHERE NOT EXISTS (SELECT 1 FROM inventory_balances WHERE product_id = ?3 AND location_id = ?4)
       AND NOT ${isWithdrawnSql('?3')}`,
    values,
  );
  await inOneGo(ofThoseThere, ofOthers);
}

/** Sets the outlets' rows and the products' copies of them. A mere mirror of the floor balance keeps its version. */
export async function writeOutletStock(
  db: LocalDb,
  figures: readonly StockFigure[],
  as: 'truth' | 'mirror',
): Promise<void> {
  const ofOutlets = db.runMany(
    `INSERT INTO inventory (product_id, store_id, tenant_id, quantity, created_at, updated_at)
     SELECT ?1, ?2, ?2, ?3, ?4, ?4 WHERE NOT ${isWithdrawnSql('?1')}
     ON CONFLICT (product_id, store_id) DO UPDATE SET
       quantity = excluded.quantity, updated_at = excluded.updated_at, version = version + ?5`,
    figures.map(({ storeId, productId, quantity, timestamp }) => [
      productId,
      storeId,
      quantity,
      timestamp,
      as === 'truth' ? 1 : 0,
    ]),
  );
  const ofProducts = db.runMany(
    'UPDATE products SET stock_quantity = ?, updated_at = ? WHERE id = ? AND deleted_at IS NULL',
    figures.map(({ quantity, timestamp, productId }) => [quantity, timestamp, productId]),
  );
  await inOneGo(ofOutlets, ofProducts);
}
