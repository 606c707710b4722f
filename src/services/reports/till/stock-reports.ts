// The outlet's floor stock as it stands now: what it is worth, what runs low and what does not move.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { rowsKeptHere } from '#db/kept-here.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { DAY_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { classifyStockStatus, DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { unitsText } from '#lib/trade/goods/unit-counts.ts';
import { WAS_SUPPLIED_SQL } from '#lib/trade/orders/short-supply.ts';
import { chunk, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { listSellableColumns, type SellableColumns } from '#services/catalog/product-list.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { UNCATEGORIZED } from './sales-breakdowns.ts';

/**
 * A product without a cost keeps `costCents` null, which tells it apart from one that costs 0.
 * `onHand` may be a fraction, such as 2.5.
 */
interface StockRow {
  productId: string;
  name: string;
  category: string;
  onHand: number;
  unit: string;
  costCents: number | null;
}

/**
 * `lastSoldAt` and `daysSinceSale` are null together when no sale that counts was found, or its
 * time cannot be read as one.
 */
export interface SlowStock extends StockRow {
  lastSoldAt: string | null;
  daysSinceSale: number | null;
  deadValueCents: number;
}

export interface StockValuation extends StockRow {
  costValueCents: number;
  retailValueCents: number;
}

export interface StockOnHand extends StockRow {
  sku: string;
  barcode: string | null;
  threshold: number;
  isLow: boolean;
  costValueCents: number;
}

export interface CategoryRollup {
  category: string;
  items: number;
  units: number;
  /** These, unit by unit. */
  held: string;
  costValueCents: number;
  retailValueCents: number;
  lowItems: number;
}

/**
 * Stands in for a missing sale while sorting, so that goods without one come first. The rows
 * handed out keep their null.
 */
const NEVER_SOLD_DAYS = 9999;

/**
 * `as const` keeps the literal names, from which `stockRow` derives the columns that it may read.
 * A column that it needs has to be added here.
 */
const COLUMNS = ['id', 'name', 'cost_cents', 'shelf_label_name', 'stock_quantity', 'base_unit'] as const;

/** By the outlet's listings: a product's own `store_id` only says where it was made. */
const readProducts = <Column extends keyof SellableColumns>(storeId: string, also: Column[] = [], db?: LocalDb) =>
  rowsKeptHere(() => listSellableColumns(storeId, [...COLUMNS, ...also], undefined, db));

const stockRow = (product: Pick<SellableColumns, (typeof COLUMNS)[number]>): StockRow => ({
  productId: product.id,
  name: firstText(product.name) ?? 'Product',
  category: firstText(product.shelf_label_name) ?? UNCATEGORIZED,
  onHand: firstNumber(product.stock_quantity) ?? 0,
  unit: firstText(product.base_unit) ?? '',
  costCents: product.cost_cents === null ? null : wholeCents(product.cost_cents),
});

/**
 * Leaves out counts below zero as well as empty shelves.
 */
const isInHand = (row: StockRow): boolean => row.onHand > 0;

/**
 * Rounds once, after multiplying: 2.5 on hand at 333 cents make 832.5, which counts as 833. An
 * unknown cost is worth 0 here.
 */
const costValueOf = (row: StockRow): number => wholeCents(row.onHand * (row.costCents ?? 0));

const byCostValue = (a: { costValueCents: number }, b: { costValueCents: number }): number =>
  b.costValueCents - a.costValueCents;

/** A sale at the till waits behind one part, never behind a whole catalog. */
const PRODUCTS_AT_ONCE = 2000;

/**
 * Most of what sells at all sold in the last 60 days, and to go through them is quicker than a search for each product.
 * The page notes one part of them while the database reads the next.
 */
const RECENT_PARTS = [60, 45, 30, 15];

/**
 * Holds the first placeholder of both queries below, so their values have to begin with the
 * store's id.
 */
const LIVE = 't.store_id = ? AND t.deleted_at IS NULL AND line.deleted_at IS NULL';
/**
 * A total below zero is a stored return, which must not make a product look recently sold. Goods
 * that were never supplied are no sale either.
 */
const SALE_COUNTS = `t.total_cents >= 0 AND ${LIVE} AND ${WAS_SUPPLIED_SQL}`;

/** In the order of time: to sort the lines by product takes SQLite longer than to find them. */
const RECENT_SALES_SQL = `
  SELECT t.placed_at AS soldAt, group_concat(line.product_id, char(10)) AS productIds
  FROM sales t CROSS JOIN sale_items line ON line.sale_id = t.id
  WHERE ${SALE_COUNTS} AND t.placed_at >= ? AND t.placed_at < ? GROUP BY t.placed_at ORDER BY t.placed_at`;

/**
 * Starts from the lines of the listed products, where the query above starts from the sales of a
 * period. SQLite keeps the order of a CROSS JOIN, so swapping the tables would change how much it
 * has to go through.
 */
const LAST_SALES_SQL = `
  SELECT line.product_id AS productId, max(t.placed_at) AS soldAt
  FROM sale_items line CROSS JOIN sales t ON line.sale_id = t.id
  WHERE ${SALE_COUNTS} AND line.product_id IN ${SQL_LIST} GROUP BY line.product_id`;

interface LastSale {
  productId: string;
  soldAt: string;
}

const readSales = <Sale = LastSale>(sql: string, values: SqlParams, db?: LocalDb): Promise<Sale[]> =>
  rowsKeptHere(() => withLocalDb((db) => db.all<Sale>(sql, values), db));

/**
 * Maps each product sold in the last 60 days to its latest sale. `now` is read once, so that the
 * end of one part is exactly the start of the next and no sale falls between them.
 */
async function readRecentSales(storeId: string, db?: LocalDb): Promise<Map<string, string>> {
  const last = new Map<string, string>();
  const now = nowMs();
  const timeAgo = (days: number) => toIso(now - days * DAY_MS);
  type Sales = { soldAt: string; productIds: string | null };
  // The answers come in the order of the questions, so the last sale of a product is noted last.
  await Promise.all(
    RECENT_PARTS.map(async (days, part) => {
      const next = RECENT_PARTS[part + 1];
      // The parts run from 60 to 45 days ago, 45 to 30, 30 to 15, and from 15 on. The last has no
      // next one, and '9999' sorts after any present-day ISO time.
      const until = next ? timeAgo(next) : '9999';
      for (const { soldAt, productIds } of await readSales<Sales>(
        RECENT_SALES_SQL,
        [storeId, timeAgo(days), until],
        db,
      )) {
        // A later sale overwrites an earlier one, which is right only while rows arrive in the
        // order of time. The list of ids is null when none of the lines names a product.
        for (const id of productIds?.split('\n') ?? []) last.set(id, soldAt);
      }
    }),
  );
  return last;
}

/**
 * Counts whole days that have passed: 20 days and half an hour are 20. A time ahead of the clock
 * gives 0 rather than a negative age.
 */
function daysSince(time: string | null): number | null {
  const ms = parseTimeMs(time);
  return ms === null ? null : Math.max(0, Math.floor((nowMs() - ms) / DAY_MS));
}

/**
 * Reads the sales of the last 60 days for the whole outlet first, then searches the full history
 * just for products in stock that did not turn up there.
 */
export async function listSlowStock(storeId: string, minDays = 14, db?: LocalDb): Promise<SlowStock[]> {
  // One that has just arrived without its row in `sales` gets it here.
  await withLocalDb((db) => legacyLocalToSales(db, storeId, null, { reach: 'sample' }), db);
  // The page goes through the sales while the database still reads the stock.
  const [products, lastSales] = await Promise.all([readProducts(storeId, undefined, db), readRecentSales(storeId, db)]);
  // Times are compared as text. A product without a recent sale is compared as '', which sorts
  // before every time, so it stays in for the search below.
  const slowUntil = toIso(nowMs() - minDays * DAY_MS);
  // What sold since then drops out before anything is made of it.
  const stock = products
    .filter(({ id }) => (lastSales.get(id) ?? '') <= slowUntil)
    .map(stockRow)
    .filter(isInHand);

  // For these it is still open whether they sold long ago or never. One that is already in the map
  // needs no search, as an older sale could not change its answer.
  const others = stock.map((row) => row.productId).filter((id) => !lastSales.has(id));
  for (const ids of chunk(others, PRODUCTS_AT_ONCE)) {
    const sales = await readSales(LAST_SALES_SQL, [storeId, listOf(ids)], db);
    for (const { productId, soldAt } of sales) lastSales.set(productId, soldAt);
  }

  const idleDays = (row: SlowStock) => row.daysSinceSale ?? NEVER_SOLD_DAYS;
  // The age is checked again because the first filter knew just the recent sales. With `minDays`
  // at 90, a product that sold 70 days ago passes that filter and drops out here.
  return stock
    .map((row) => {
      const lastSoldAt = lastSales.get(row.productId) ?? null;
      return { ...row, lastSoldAt, daysSinceSale: daysSince(lastSoldAt), deadValueCents: costValueOf(row) };
    })
    .filter((row) => row.daysSinceSale === null || row.daysSinceSale >= minDays)
    .sort((a, b) => idleDays(b) - idleDays(a) || b.deadValueCents - a.deadValueCents);
}

export const listInventoryValuation = async (storeId: string, db?: LocalDb): Promise<StockValuation[]> =>
  (await readProducts(storeId, ['price_cents'], db))
    .map((product) => {
      const row = stockRow(product);
      const retailValueCents = wholeCents(row.onHand * wholeCents(product.price_cents));
      return { ...row, costValueCents: costValueOf(row), retailValueCents };
    })
    .filter(isInHand)
    .sort(byCostValue);

/**
 * `lowOnly` changes the order as well as the choice: it keeps goods that have run out and puts the
 * scarcest first, while the full list leaves them out and begins with the largest count. Equal
 * counts go by name.
 */
export async function listStockOnHand(storeId: string, { lowOnly = false } = {}, db?: LocalDb): Promise<StockOnHand[]> {
  const rows = (await readProducts(storeId, ['sku', 'barcode', 'low_stock_threshold'], db)).map((product) => {
    const row = stockRow(product);
    const threshold = firstNumber(product.low_stock_threshold) ?? DEFAULT_LOW_STOCK_THRESHOLD;
    const sku = firstText(product.sku) ?? '';
    // Any status but 'in_stock' counts as low, so goods that have run out are included.
    const isLow = classifyStockStatus(row.onHand, threshold) !== 'in_stock';
    return { ...row, sku, barcode: product.barcode, threshold, isLow, costValueCents: costValueOf(row) };
  });
  return rows
    .filter((row) => (lowOnly ? row.isLow : row.onHand > 0))
    .sort((a, b) => (lowOnly ? a.onHand - b.onHand : b.onHand - a.onHand) || a.name.localeCompare(b.name));
}

/**
 * Fits the rows of both `listStockOnHand` and `listInventoryValuation`. The first have no retail
 * value and the second no `isLow`, and the rollup counts what is missing as 0.
 */
type Holding = Pick<StockValuation, 'category' | 'onHand' | 'unit' | 'costValueCents'> & {
  retailValueCents?: number;
  isLow?: boolean;
};

/**
 * `units` adds up quantities whatever their unit, so 20 and 2.5 give 22.5, while `held` keeps the
 * units apart. The values are sums of cents already rounded per product, so they agree with the
 * rows.
 */
export const rollupStockByCategory = (rows: readonly Holding[]): CategoryRollup[] =>
  [...Map.groupBy(rows, (row) => row.category || UNCATEGORIZED)]
    .map(([category, own]) => ({
      category,
      items: own.length,
      units: roundQuantity(sumBy(own, (row) => row.onHand)),
      held: unitsText(own.map(({ onHand, unit }) => ({ quantity: onHand, unit }))),
      costValueCents: sumBy(own, (row) => row.costValueCents),
      retailValueCents: sumBy(own, (row) => row.retailValueCents ?? 0),
      lowItems: own.filter((row) => row.isLow).length,
    }))
    .sort((a, b) => byCostValue(a, b) || a.category.localeCompare(b.category));

export const stockOnHandRowMatchesQuery = ({ name, sku, barcode, category }: StockOnHand, query: string): boolean =>
  holdsSearch(query, name, sku, barcode, category);

export const stockCategoryRollupMatchesQuery = ({ category }: CategoryRollup, query: string): boolean =>
  holdsSearch(query, category);
