import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { BASE_UNIT_SQL } from '#lib/trade/goods/unit-counts.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '../inventory/floor-stock.ts';
import { isCatalogListingMode, LEGACY_SELLABLE_SQL, SELLABLE_LISTING_SQL } from './listing-mode.ts';
import { PRODUCT_TEXTS } from './products/product-columns.ts';
import { localBaseUnitPriceSql } from './unit-price.ts';

const OWN_COLUMNS = [
  'id',
  'name',
  ...PRODUCT_TEXTS,
  'shelf_label_id',
  'taxonomy_leaf_id',
  'spec_schema_version',
  'spec_values',
  'cost_cents',
  'low_stock_threshold',
  'is_active',
  'tax_exempt',
  'image_url',
  'image_thumbnail_url',
  'image_path',
  'imagekit_file_id',
  'base_uom_id',
  'tracking_type',
  'metadata',
  'discount_price_cents',
  'discount_percentage',
  'discount_start_date',
  'discount_end_date',
  'created_at',
  'updated_at',
] as const;

export const ALL_COLUMNS = [
  ...OWN_COLUMNS,
  'store_id',
  'shelf_label_name',
  'price_cents',
  'stock_quantity',
  'marketplace_enabled',
] as const;

/** A product as one outlet sells it. */
export interface ProductListRow extends Pick<Row<'products'>, (typeof OWN_COLUMNS)[number]> {
  store_id: string;
  shelf_label_name: string | null;
  /** Of one base unit, at this outlet. */
  price_cents: number;
  /** On this outlet's floor, in base units. */
  stock_quantity: number;
  marketplace_enabled: number | null;
}

export interface SellableColumns extends ProductListRow {
  /** What its stock is counted in. */
  base_unit: string | null;
}

/** One statement for a large catalog would hold up every sale behind it. */
const STEP = 2500;

/** After which product each step begins, by the name index alone. */
const STEP_STARTS_SQL = `
  WITH RECURSIVE start(name, id) AS (
    SELECT '', ''
    UNION ALL SELECT p.name, p.id FROM start JOIN products p ON p.rowid = (
      SELECT rowid FROM products WHERE (name, id) > (start.name, start.id) ORDER BY name, id LIMIT 1 OFFSET ${STEP - 1}))
  SELECT name, id FROM start`;

const LISTED = {
  // CROSS JOIN fixes the order: each step then walks the name index and stops.
  from: 'products p CROSS JOIN store_products sp ON sp.product_id = p.id',
  where: SELLABLE_LISTING_SQL,
  storeId: 'sp.store_id',
  shelfLabel: shelfLabelSql('sp.shelf_label_id'),
  marketplace: 'sp.marketplace_enabled',
};
const OWNED = {
  from: 'products p',
  where: LEGACY_SELLABLE_SQL,
  storeId: 'p.store_id',
  shelfLabel: 'p.shelf_label_id',
  marketplace: 'NULL',
};

/** What the outlet sells, by name. With `productIds`, only those of them. */
export const listLocalSellableProducts = (
  storeId: string,
  productIds?: readonly string[],
  db?: LocalDb,
): Promise<ProductListRow[]> => listSellableColumns(storeId, ALL_COLUMNS, productIds, db);

/** A large catalog takes three times as long with all columns. The price and the stock cost the most. */
export function listSellableColumns<Column extends keyof SellableColumns>(
  storeId: string,
  columns: readonly Column[],
  productIds?: readonly string[],
  db?: LocalDb,
) {
  type Product = Pick<SellableColumns, Column | 'id' | 'name'>;
  return withLocalDb(async (db) => {
    const source = (await isCatalogListingMode(db, storeId)) ? LISTED : OWNED;
    const atOutlet: Record<string, string> = {
      store_id: source.storeId,
      shelf_label_id: 'pc.id',
      shelf_label_name: 'pc.name',
      price_cents: localBaseUnitPriceSql({ storeIdExpr: source.storeId }),
      stock_quantity: CANONICAL_FLOOR_STOCK_EXPR,
      marketplace_enabled: source.marketplace,
      base_unit: BASE_UNIT_SQL,
    };
    const selected = [...new Set<string>(['id', 'name', ...columns])];
    const read = (condition: string, values: readonly string[]) =>
      db.all<Product>(
        `SELECT ${selected.map((column) => `${atOutlet[column] ?? `p.${column}`} AS ${column}`).join(', ')}
         FROM ${source.from}
         ${shelfJoinSql(source.shelfLabel)}
         ${floorStockJoinsSql('?1')}
         WHERE ${source.where} ${condition}
         ORDER BY p.name, p.id`,
        [storeId, storeId, ...values],
      );
    if (productIds) return read(`AND p.id IN ${SQL_LIST}`, [listOf(productIds)]);

    const starts = await db.all<{ name: string; id: string }>(STEP_STARTS_SQL);
    const steps: Product[][] = [];
    let next = 0;
    async function readSteps(): Promise<void> {
      while (next < starts.length) {
        const at = next++;
        const bounds = starts.slice(at, at + 2).flatMap(({ name, id }) => [name, id]);
        const end = bounds.length > 2 ? 'AND (p.name, p.id) <= (?, ?)' : '';
        steps[at] = await read(`AND (p.name, p.id) > (?, ?) ${end}`, bounds);
      }
    }
    // The database reads one step while the page takes in the last.
    await Promise.all([readSteps(), readSteps()]);
    return steps.flat();
  }, db);
}

/** Products that the device doesn't know are left out. */
export async function getLocalFloorStockByProductIds(
  storeId: string,
  productIds: readonly string[],
  db?: LocalDb,
): Promise<Map<string, number>> {
  if (!productIds.some(Boolean)) return new Map();
  const sql = `SELECT p.id, ${CANONICAL_FLOOR_STOCK_EXPR} AS stock FROM products p ${floorStockJoinsSql('?')}
               WHERE p.id IN ${SQL_LIST}`;
  const params = [storeId, storeId, storeId, storeId, listOf(productIds)];
  const rows = await withLocalDb((db) => db.all<{ id: string; stock: number }>(sql, params), db);
  return new Map(rows.map((row) => [row.id, row.stock]));
}
