// The outlet's products with their stock: on the floor, or wherever a quantity plan says.

import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { LOW_STOCK_THRESHOLD_SQL, type StockStatus } from '#lib/trade/goods/stock-status.ts';
import { FLOOR_QTY_PLAN, FLOOR_STOCK_EXPR, type InventoryQtyPlan, planJoinsAt } from '#services/inventory/qty-plan.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import type { ActivityFilter } from '../list/store-products.ts';
import { EVER_HERE_SQL, INVENTORY_ADJUSTMENT_WHERE_SQL, OUTLET_INVENTORY_PRODUCT_SQL } from '../listing-mode.ts';
import { PRODUCT_TEXTS } from '../products/product-columns.ts';
import { localBaseUnitPriceSql } from '../unit-price.ts';

const INVENTORY_PAGE_SIZE = 200;

/**
 * Feeds both the SELECT and the row type, so a column added here reaches the two together.
 * `price_cents` is absent because the query works out the outlet's own price under that name.
 */
const OWN_COLUMNS = [
  'id',
  'store_id',
  'name',
  ...PRODUCT_TEXTS,
  'shelf_label_id',
  'cost_cents',
  'low_stock_threshold',
  'base_uom_id',
  'is_active',
  'created_at',
  'updated_at',
  'image_url',
  'image_thumbnail_url',
  'image_path',
] as const;

type OwnColumn = (typeof OWN_COLUMNS)[number];

export interface InventoryProduct extends Pick<Row<'products'>, OwnColumn | 'price_cents'> {
  shelf_label_name: string | null;
  stock_quantity: number;
  /**
   * SQLite has no booleans: this and `was_here` arrive as 0 or 1.
   */
  has_pending_sync: number;
  was_here: number;
}

export type InventoryStockFilter = 'all' | StockStatus;

export interface InventoryListParams {
  storeId: string;
  limit?: number;
  activityFilter?: ActivityFilter;
  search?: string;
  stockFilter?: InventoryStockFilter | 'low_or_out';
  /**
   * Name and id of the last row shown, the same pair the list is sorted by.
   */
  cursor?: { name: string; id: string } | null;
}

export interface InventoryPage<Item> {
  items: Item[];
  nextCursor: { name: string; id: string } | null;
  hasMore: boolean;
  /**
   * Counts the whole filtered list, also on later pages.
   */
  totalMatching: number;
}

/**
 * The three stock counts need not add up to `totalProducts`: stock below 0 is in none of them, nor
 * is a 0 for something the outlet never had.
 */
export interface InventoryStats {
  totalProducts: number;
  inStock: number;
  lowStock: number;
  /** Without what others have made and this outlet never had. */
  outOfStock: number;
  /** In cents: at cost, or at the price where there is no cost. */
  totalValue: number;
}

/**
 * The values stand in the order of the question marks in the text. Whoever extends the clause has
 * to append to both.
 */
interface Clause {
  clause: string;
  bindParams: string[];
}

/** The outlet's list price. Its id is bound first. */
const PRICE = localBaseUnitPriceSql({ storeIdExpr: '?' });
/** Binds the outlet id. It comes after the stock's joins, so that no label is looked up for what a filter leaves out. */
const SHELF_JOIN = shelfJoinSql(shelfLabelSql(chosenLabelSql('?')));
const ACTIVITY = { active: 'p.is_active = 1', inactive: 'p.is_active != 1', all: '1 = 1' };

/** Stock below 0 is neither low nor out; only "low_or_out" finds it. */
export function stockFilterSql(qtySql: string, filter: InventoryListParams['stockFilter'] = 'all'): string {
  // With a threshold of 4, a stock of 12 is in, 4 is low, 0 is out, and -2 is found by
  // `low_or_out` alone. `low_stock` repeats the expression and nobody binds values for it, so
  // `qtySql` must not contain placeholders. The brackets keep a compound expression whole.
  return {
    all: '1 = 1',
    in_stock: `(${qtySql}) > ${LOW_STOCK_THRESHOLD_SQL}`,
    low_stock: `(${qtySql}) > 0 AND (${qtySql}) <= ${LOW_STOCK_THRESHOLD_SQL}`,
    out_of_stock: `(${qtySql}) = 0`,
    low_or_out: `(${qtySql}) <= ${LOW_STOCK_THRESHOLD_SQL}`,
  }[filter];
}

export function buildInventoryListFilterClause(
  { storeId, activityFilter = 'active', stockFilter, cursor, search }: InventoryListParams,
  { includeCursor = false, qtySql = FLOOR_STOCK_EXPR } = {},
): Clause {
  const conditions = [OUTLET_INVENTORY_PRODUCT_SQL, ACTIVITY[activityFilter]];
  // These three belong to the outlet condition, which comes first in the clause.
  const bindParams = [storeId, storeId, storeId];
  if (search?.trim()) {
    // `pc` is the shelf label, so a clause with a search works only in a query that has
    // `SHELF_JOIN`. `measureStock` has none and must not be given one.
    conditions.push('(p.name LIKE ? OR p.sku LIKE ? OR p.barcode LIKE ? OR pc.name LIKE ?)');
    bindParams.push(...Array<string>(4).fill(`%${search.trim()}%`));
  }
  conditions.push(stockFilterSql(qtySql, stockFilter));
  if (includeCursor && cursor) {
    // Compares the pair as a whole: after ('Rice', 'b') comes ('Rice', 'c'), then any later name.
    // Comparing names alone would skip the remaining namesakes.
    conditions.push('(p.name, p.id) > (?, ?)');
    bindParams.push(cursor.name, cursor.id);
  }
  return { clause: conditions.join(' AND '), bindParams };
}

/** By name, with some of the products' own columns. A limit of -1 gives all. */
export function selectInventoryColumns<Column extends OwnColumn>(
  columns: readonly Column[],
  plan: InventoryQtyPlan,
  storeId: string,
  where: Clause,
  limit = -1,
  db?: LocalDb,
) {
  // The shelf label's id is taken from the joined label and not from the product's column, so that
  // it matches the `shelf_label_name` beside it. The id in the sort order breaks ties between
  // names; without it the cursor could skip or repeat rows.
  const joins = planJoinsAt(plan, storeId);
  const sql = `
    SELECT ${columns.map((column) => (column === 'shelf_label_id' ? 'pc.id AS shelf_label_id' : `p.${column}`)).join(', ')}, ${PRICE} AS price_cents, pc.name AS shelf_label_name,
           (${plan.qtySql}) AS stock_quantity, ${EVER_HERE_SQL} AS was_here,
           p.id IN (SELECT entity_id FROM sync_queue WHERE entity_type = 'products' AND ${SQL_OPEN}) AS has_pending_sync
    FROM products p ${joins.sql} ${SHELF_JOIN} WHERE ${where.clause} ORDER BY p.name, p.id LIMIT ${limit}`;
  // In the order of the SQL text: one id for the price, three for `was_here`, then the stock
  // joins, the shelf join and the filter. Moving a piece of the query means moving its values too.
  const values = [storeId, storeId, storeId, storeId, ...joins.bindParams, storeId, ...where.bindParams];
  // The row type drops the own columns that were not asked for, so reading one of them does not
  // compile.
  return withLocalDb((db) => db.all<Omit<InventoryProduct, Exclude<OwnColumn, Column>>>(sql, values), db);
}

export const selectInventoryProducts = (
  plan: InventoryQtyPlan,
  storeId: string,
  where: Clause,
  limit?: number,
  db?: LocalDb,
): Promise<InventoryProduct[]> => selectInventoryColumns(OWN_COLUMNS, plan, storeId, where, limit, db);

// e.g. params = { storeId: '' }
async function countMatching(plan: InventoryQtyPlan, params: InventoryListParams, db?: LocalDb): Promise<number> {
  // The cursor is left out on purpose, or the total would shrink from page to page.
  const where = buildInventoryListFilterClause(params, { qtySql: plan.qtySql });
  // Counting reads every product, so it is spared the stock where no filter asks for it.
  const joins = (params.stockFilter ?? 'all') === 'all' ? null : planJoinsAt(plan, params.storeId);
  // The shelf join stays even without the stock joins, because a search may look at the label's
  // name.
  const sql = `SELECT count(*) AS count FROM products p ${joins?.sql ?? ''} ${SHELF_JOIN} WHERE ${where.clause}`;
  const values = [...(joins?.bindParams ?? []), params.storeId, ...where.bindParams];
  return (await withLocalDb((db) => db.first<{ count: number }>(sql, values), db))?.count ?? 0;
}

export async function listInventoryProducts(
  params: InventoryListParams,
  plan = FLOOR_QTY_PLAN,
  db?: LocalDb,
): Promise<InventoryPage<InventoryProduct>> {
  const { storeId, cursor, limit = INVENTORY_PAGE_SIZE } = params;
  const where = buildInventoryListFilterClause(params, { includeCursor: true, qtySql: plan.qtySql });
  // One row more than the page shows, just to learn whether another page follows. With a limit of
  // 2 and three matches it reads three, returns two and sets the cursor to the second.
  const rows = await selectInventoryProducts(plan, storeId, where, limit + 1, db);
  const items = rows.slice(0, limit);
  const last = rows.length > limit ? items.at(-1) : undefined;
  // When everything fits on the first page, its length is the total and the second query is saved.
  // Behind a cursor the rows of earlier pages are missing from `items`, so it has to count.
  return {
    items,
    nextCursor: last ? { name: last.name, id: last.id } : null,
    hasMore: last !== undefined,
    totalMatching: last || cursor ? await countMatching(plan, params, db) : items.length,
  };
}

export async function measureStock(
  plan: InventoryQtyPlan,
  storeId: string,
  where: Clause,
  db?: LocalDb,
): Promise<InventoryStats> {
  const joins = planJoinsAt(plan, storeId);
  // The same conditions as in the list, but on the quantity already worked out in `held`. That is
  // why `held` carries the threshold along and is called `p` again.
  const counting = (filter: StockStatus) => `count(*) FILTER (WHERE ${stockFilterSql('p.qty', filter)})`;
  // Materialized, so that each product's quantity is worked out once.
  const sql = `
    WITH held AS MATERIALIZED (
      SELECT (${plan.qtySql}) AS qty, p.low_stock_threshold, COALESCE(p.cost_cents, ${PRICE}) AS cents,
             ${EVER_HERE_SQL} AS was_here
      FROM products p ${joins.sql} WHERE ${where.clause})
    SELECT count(*) AS totalProducts, ${counting('in_stock')} AS inStock, ${counting('low_stock')} AS lowStock,
           count(*) FILTER (WHERE p.was_here AND ${stockFilterSql('p.qty', 'out_of_stock')}) AS outOfStock,
           total(p.cents * p.qty) AS totalValue
    FROM held p`;
  // One id for the price and three for `was_here`, as in the list, but none for a shelf join,
  // which this query does not have.
  const values = [storeId, storeId, storeId, storeId, ...joins.bindParams, ...where.bindParams];
  // An aggregate without GROUP BY gives one row even when no product matches, and `total` then
  // gives 0 where `sum` would give null. The cast relies on that.
  return (await withLocalDb((db) => db.first<InventoryStats>(sql, values), db)) as InventoryStats;
}

/** Of the active products, whatever the list is filtered by. */
export const getInventoryStats = (storeId: string, plan = FLOOR_QTY_PLAN, db?: LocalDb): Promise<InventoryStats> =>
  measureStock(plan, storeId, buildInventoryListFilterClause({ storeId }), db);

export async function getInventoryProductById(
  storeId: string,
  productId: string,
  db?: LocalDb,
): Promise<InventoryProduct | null> {
  // The product id is bound first here, ahead of the outlet ids. No match gives null, and
  // `saveFloorAdjustment` then goes by the quantity its caller passed in.
  const where = { clause: INVENTORY_ADJUSTMENT_WHERE_SQL, bindParams: [productId, storeId, storeId, storeId, storeId] };
  return (await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, where, 1, db))[0] ?? null;
}
