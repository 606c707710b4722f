// The outlet's product list, a page at a time.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { shortestSpelling } from '#lib/barcode.ts';
import { LOW_STOCK_THRESHOLD_SQL, type StockStatus } from '#lib/trade/goods/stock-status.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { type StockStanding, stockStandingOf } from '#services/inventory/stock-status.ts';
import {
  EVER_HERE_SQL,
  isCatalogListingMode,
  LEGACY_SELLABLE_SQL,
  SELLABLE_LISTING_FLOOR_JOINS_SQL,
  SELLABLE_LISTING_SQL,
} from '../listing-mode.ts';
import {
  EXPIRING_WITHIN_DAYS,
  type ExpiryKind,
  type ExpiryTone,
  expiryTone,
  normalizeExpiresOn,
  normalizeExpiryKind,
} from '../products/expiry.ts';
import { readTillPrices, type TillPrice } from '../till-prices.ts';

const STORE_PRODUCTS_PAGE_SIZE = 200;

export type StockFilter = 'all' | StockStatus | 'expiring';
export type ActivityFilter = 'active' | 'inactive' | 'all';

export interface StoreProductSellPrice {
  uomId: string;
  unitLabel: string;
  priceCents: number;
  /** Above the price while the unit is on offer. */
  listPriceCents: number;
  isDefaultSell: boolean;
}

/**
 * The field names are the column aliases of the page query, so a rename has to be made in both.
 */
interface StoredRow {
  id: string;
  storeId: string | null;
  name: string;
  sku: string | null;
  barcode: string | null;
  priceCents: number;
  /**
   * The threshold in force, which has a value even where the product's own column is null.
   */
  lowStockThreshold: number;
  displayedQtyBase: number;
  expiresOn: string | null;
  imageUrl: string | null;
  imageThumbnailUrl: string | null;
  imagePath: string | null;
}

export interface StoreProductRow extends StoredRow {
  isActive: boolean;
  stockStatus: StockStanding;
  expiryKind: ExpiryKind | null;
  expiryTone: ExpiryTone;
  baseSellPriceCents: number;
  baseListPriceCents: number;
  extraSellPrices: StoreProductSellPrice[];
}

/**
 * The same two columns, in the same order, as the query's ORDER BY. The id separates products that
 * share a name.
 */
export type StoreProductsCursor = Pick<StoredRow, 'name' | 'id'>;

export interface StoreProductsPage {
  items: StoreProductRow[];
  nextCursor: StoreProductsCursor | null;
  hasMore: boolean;
  /** From the cursor on. */
  totalMatching: number;
}

export interface StoreProductsStats {
  totalProducts: number;
  inStock: number;
  expiring: number;
}

interface PageRequest {
  storeId: string;
  search?: string;
  stockFilter?: StockFilter;
  activityFilter?: ActivityFilter;
  cursor?: StoreProductsCursor | null;
  limit?: number;
}

/**
 * The brackets keep the expression one operand beside > and =. The page query also looks for this
 * exact text to decide whether its count needs the stock joins, so a stock condition must be built
 * from this constant.
 */
const QUANTITY = `(${CANONICAL_FLOOR_STOCK_EXPR})`;

/**
 * With a threshold of 10, a floor of 11 is in stock, 10 is low and 0 is out; a negative floor
 * meets none of the three. The expiring condition has no lower bound, so past dates match, while a
 * product without a date does not.
 */
const STOCK_CONDITIONS: Record<StockFilter, string> = {
  all: '1 = 1',
  in_stock: `${QUANTITY} > ${LOW_STOCK_THRESHOLD_SQL}`,
  low_stock: `${QUANTITY} > 0 AND ${QUANTITY} <= ${LOW_STOCK_THRESHOLD_SQL}`,
  out_of_stock: `${QUANTITY} = 0`,
  expiring: `date(p.expires_on) <= date('now', '+${EXPIRING_WITHIN_DAYS} days')`,
};

/** Where the outlet's products come from. Each of the activity conditions binds the outlet id once. */
function sourceOf(byListing: boolean) {
  // With listings, the outlet's own flag on the listing decides what is active; without them, the
  // product's flag does.
  const owner = byListing ? 'sp' : 'p';
  // Deleted products stay out of the inactive list too, and IS NOT 1 lets a null flag count as
  // inactive.
  const all = `${owner}.store_id = ? AND p.deleted_at IS NULL`;
  return {
    // CROSS JOIN fixes the order: a page then walks the name index and stops, instead of sorting every listing.
    from: byListing ? 'products p CROSS JOIN store_products sp ON sp.product_id = p.id' : 'products p',
    stockJoins: byListing ? SELLABLE_LISTING_FLOOR_JOINS_SQL : floorStockJoinsSql(),
    isActive: `${owner}.is_active`,
    activity: {
      active: byListing ? SELLABLE_LISTING_SQL : LEGACY_SELLABLE_SQL,
      all,
      inactive: `${all} AND ${owner}.is_active IS NOT 1`,
    },
  };
}

/**
 * Takes `option` out and passes the prices on as they are. An empty abbreviation falls through to
 * the display name, then to "unit".
 */
const toSellPrice = ({ option, ...price }: TillPrice): StoreProductSellPrice => ({
  ...price,
  uomId: option.uom_id,
  unitLabel: option.uom_abbreviation || option.display_name || 'unit',
  isDefaultSell: option.is_default_sell,
});

/**
 * SQLite has no boolean type, so the flags arrive as 0 or 1 and are compared with 1 below.
 */
type PageRow = StoredRow & { isActive: number | null; expiryKind: string | null; wasHere: number };

/**
 * The first till price is taken as the base unit's and the others become the extras. A product
 * without till prices shows its own price and no extras. The converted fields must follow the
 * spread, or the raw values would replace them.
 */
const toListRow = (row: PageRow, [base, ...extraSellPrices]: StoreProductSellPrice[] = []): StoreProductRow => ({
  ...row,
  isActive: row.isActive === 1,
  stockStatus: stockStandingOf(row.displayedQtyBase, row.lowStockThreshold, row.wasHere === 1),
  expiresOn: normalizeExpiresOn(row.expiresOn),
  expiryKind: normalizeExpiryKind(row.expiryKind),
  expiryTone: expiryTone(row.expiresOn),
  baseSellPriceCents: base?.priceCents ?? row.priceCents,
  baseListPriceCents: base?.listPriceCents ?? row.priceCents,
  extraSellPrices,
});

export function queryStoreProductsPage(request: PageRequest, db?: LocalDb): Promise<StoreProductsPage> {
  const { storeId, stockFilter = 'all', activityFilter = 'active', cursor, limit = STORE_PRODUCTS_PAGE_SIZE } = request;
  // A search of spaces alone becomes empty and adds no condition.
  const search = request.search?.trim();
  return withLocalDb(async (db) => {
    const { from, stockJoins, isActive, activity } = sourceOf(await isCatalogListingMode(db, storeId));
    const conditions = [activity[activityFilter], STOCK_CONDITIONS[stockFilter]];
    // The values must follow the order of the placeholders: the outlet for the activity condition,
    // three for the search, two for the cursor.
    const values = [storeId];
    if (search) {
      conditions.push('(p.name LIKE ? OR p.sku LIKE ? OR p.barcode LIKE ?)');
      // The shortest spelling is contained in the longer ones, so scanning 0036000291452 also
      // finds a barcode stored as 036000291452.
      values.push(`%${search}%`, `%${search}%`, `%${shortestSpelling(search)}%`);
    }
    if (cursor) {
      // Compares the pair as a whole: after ('Rice', 'b') comes ('Rice', 'c') or any later name,
      // but not ('Rice', 'a').
      conditions.push('(p.name, p.id) > (?, ?)');
      values.push(cursor.name, cursor.id);
    }
    const where = conditions.join(' AND ');

    // Reads one row more than the page holds, just to learn whether another page follows. The
    // three outlet ids in front belong to EVER_HERE_SQL, whose placeholders stand in the SELECT
    // list, ahead of those in WHERE.
    const rows = await db.all<PageRow>(
      `SELECT p.id, p.store_id AS storeId, p.name, p.sku, p.barcode, p.price_cents AS priceCents,
              ${LOW_STOCK_THRESHOLD_SQL} AS lowStockThreshold, ${isActive} AS isActive, ${QUANTITY} AS displayedQtyBase,
              ${EVER_HERE_SQL} AS wasHere,
              p.expires_on AS expiresOn, p.expiry_kind AS expiryKind, p.image_url AS imageUrl,
              p.image_thumbnail_url AS imageThumbnailUrl, p.image_path AS imagePath
       FROM ${from} ${stockJoins} WHERE ${where} ORDER BY p.name, p.id LIMIT ${limit + 1}`,
      [storeId, storeId, storeId, ...values],
    );
    const kept = rows.slice(0, limit);
    // Set only when the extra row came back. The cursor is the last row kept, since starting after
    // the extra row would skip it.
    const last = rows.length > limit ? kept.at(-1) : undefined;
    // Counting reads every product, so it is spared the stock where no filter asks for it.
    const countSql = `SELECT COUNT(*) AS n FROM ${from} ${where.includes(QUANTITY) ? stockJoins : ''} WHERE ${where}`;
    // On the last page the kept rows are the whole remainder, so no count is run. This query has
    // no EVER_HERE_SQL and takes `values` without the three ids.
    const count = last && (await db.first<{ n: number }>(countSql, values));
    // One call fetches the prices for the whole page instead of one per product.
    const prices = await readTillPrices(
      storeId,
      kept.map(({ id }) => id),
      db,
    );
    return {
      items: kept.map((row) => toListRow(row, prices.get(row.id)?.map(toSellPrice))),
      nextCursor: last ? { name: last.name, id: last.id } : null,
      hasMore: last !== undefined,
      totalMatching: count?.n ?? kept.length,
    };
  }, db);
}

/** Of the active products, whatever the list is filtered by. */
export const queryStoreProductsStats = (storeId: string, db?: LocalDb): Promise<StoreProductsStats> =>
  withLocalDb(async (db) => {
    const { from, stockJoins, activity } = sourceOf(await isCatalogListingMode(db, storeId));
    // The filters give all three figures in one scan. A product can be both in stock and expiring,
    // so the figures overlap.
    const sql = `SELECT COUNT(*) AS totalProducts, COUNT(*) FILTER (WHERE ${STOCK_CONDITIONS.in_stock}) AS inStock,
                        COUNT(*) FILTER (WHERE ${STOCK_CONDITIONS.expiring}) AS expiring
                 FROM ${from} ${stockJoins} WHERE ${activity.active}`;
    // A COUNT without GROUP BY returns one row even for an empty outlet, which is what makes the
    // cast hold.
    return (await db.first<StoreProductsStats>(sql, [storeId])) as StoreProductsStats;
  }, db);
