import { withLocalDb } from '#db/connection.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { barcodeSpellings } from '#lib/barcode.ts';
import { listLocalSellableProducts, type ProductListRow } from '#services/catalog/product-list.ts';
import { enrichLocalSellOptions, type WithSellOptions } from '#services/catalog/sell-options.ts';

const NO_LIMIT = -1;

/** A product on the register's grid. It never shows without its units, so its price never jumps. */
export interface RegisterProduct extends WithSellOptions<Omit<ProductListRow, 'stock_quantity'>> {
  /** In base units. Null: not tracked. */
  stock_quantity: number | null;
}

/** Those of the products that the outlet sells, by name. */
export const readRegisterProducts = async (storeId: string, ids: readonly string[], db?: LocalDb) =>
  enrichLocalSellOptions(storeId, await listLocalSellableProducts(storeId, ids, db), db);

const productIds = async (sql: string, params: SqlParams, db?: LocalDb): Promise<string[]> =>
  (await withLocalDb((db) => db.all<{ id: string }>(sql, params), db)).map(({ id }) => id);

/** Of every outlet on the device. Read from an index alone, which is fast even on a cold start. */
export const productIdsByName = (limit = NO_LIMIT, db?: LocalDb) =>
  productIds(`SELECT id FROM products ORDER BY name, id LIMIT ${limit}`, [], db);

export const productIdsWithCode = (code: string) =>
  productIds('SELECT id FROM products WHERE barcode COLLATE NOCASE IN (?1, ?2) OR sku = ?1 COLLATE NOCASE', [
    code,
    barcodeSpellings(code)[1] ?? code,
  ]);
