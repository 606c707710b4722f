// What sold between two instants of the device's clock: by product, by category and by day. Returns are not taken off.
import type { LocalDb, SqlParams } from '#db/types.ts';
import { businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { UNIT_SQL, unitsText } from '#lib/trade/goods/unit-counts.ts';
import { soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { clockOf } from './by-the-day.ts';
import { type AnalyticsQuery, periodOf } from './inventory-analytics.ts';
import { readInParts } from './read-in-parts.ts';
import { loadStoreTimezone } from './store-timezone.ts';
import { LEGACY_TICKET_COUNTS, SALE_COUNTS } from './till/sales-breakdowns.ts';

/** Each sale once: from `sales`, and from `transactions` where that has no row. */
const SOURCES = [
  {
    tickets: 'sales t',
    lines: 'sale_items line',
    link: 'line.sale_id = t.id AND line.deleted_at IS NULL',
    counts: SALE_COUNTS,
    soldAt: 't.placed_at',
    total: soldTotalSql('t'),
    quantity: soldQuantitySql('t'),
    cents: soldCentsSql('t'),
  },
  {
    tickets: 'transactions t',
    lines: 'transaction_items line',
    link: 'line.transaction_id = t.id AND line.deleted_at IS NULL',
    counts: LEGACY_TICKET_COUNTS,
    soldAt: 't.created_at',
    total: 't.total_cents',
    quantity: 'line.quantity',
    cents: 'line.subtotal_cents',
  },
];

// e.g. source = SOURCES[0]
// e.g. it = SOURCES[0]

type SqlOf = (source: (typeof SOURCES)[number]) => string;

/** The sums of each part of the period, still to be added up. */
async function readSums<Sum>(query: AnalyticsQuery, sqlOf: SqlOf, values?: SqlParams, db?: LocalDb): Promise<Sum[]> {
  // A group can come back in several rows, one for each part of the period and each source that
  // has it, so callers must group these rows again before they read a figure.
  const [from, until] = periodOf(query);
  const sums: Sum[][] = [];
  // `sales` is read before `transactions`, and the rows keep that order. `performanceOf` takes its
  // label from the first row of a group, so the order shows there.
  for (const source of SOURCES)
    sums.push(await readInParts<Sum>(sqlOf(source), query.storeId, from, until, { values }, db));
  return sums.flat();
}

/**
 * One group of lines or tickets as the SQL gives it, from one source and one part of the period.
 */
interface Sold {
  label: string | null;
  cents: number;
  quantity: number;
  tickets: number;
  /** Units with their quantities. */
  units: string;
}

/**
 * The join yields a row for each line, so a ticket with the same product on two lines needs
 * DISTINCT to count once. `units` keeps a [unit, quantity] pair per line, because boxes and pieces
 * can't be told apart in the plain total.
 */
const soldSql = ({ quantity, cents }: Parameters<SqlOf>[0]) => `
  sum(${cents}) AS cents, total(${quantity}) AS quantity, count(DISTINCT t.id) AS tickets,
  json_group_array(json_array(${UNIT_SQL}, ${quantity})) AS units`;

interface Performance {
  shelf_label_name: string | null;
  /** A sum of lines, so before any coupon. */
  total_revenue_cents: number;
  total_quantity_sold: number;
  /** That, unit by unit, for `soldIn` to put into words: thousands of rows come, and a dozen are seen. */
  units: readonly string[];
  total_transactions: number;
}

/**
 * ['[["box",2]]', '[["pcs",5]]'] becomes box 2 and pcs 5. Pairs of the same unit stay apart here.
 */
export const unitsSold = ({ units }: Pick<Performance, 'units'>) =>
  units.flatMap((json): [string, number][] => JSON.parse(json)).map(([unit, quantity]) => ({ unit, quantity }));

/** "2 box · 5 pcs" */
export const soldIn = (row: Performance): string => unitsText(unitsSold(row));

/**
 * Ticket counts are added, not compared by id, so a ticket may come in only one of the rows handed
 * in together.
 */
const performanceOf = (sums: readonly Sold[]): Performance => ({
  shelf_label_name: sums[0]?.label ?? null,
  total_revenue_cents: sumBy(sums, (sum) => sum.cents),
  total_quantity_sold: roundQuantity(sumBy(sums, (sum) => sum.quantity)),
  units: sums.map((sum) => sum.units),
  total_transactions: sumBy(sums, (sum) => sum.tickets),
});

/**
 * Tests the rounded sum, so a group whose quantities cancel out is dropped whatever its cents are.
 */
const hasSold = (row: Performance): boolean => row.total_quantity_sold > 0;

export interface ProductPerformance extends Performance {
  product_id: string | null;
  product_name: string;
  product_sku: string | null;
  last_sold_at: string;
  line_count: number;
  /** Null when it sold at more than one price. */
  unit_price_cents: number | null;
}

/**
 * The lowest and highest price travel with each row, so that one price can still be told from
 * several after rows are merged.
 */
interface SoldProduct extends Sold {
  product_id: string | null;
  name: string;
  sku: string | null;
  lastAt: string;
  lines: number;
  lowestCents: number;
  highestCents: number;
}

/** Joins the product, and the category that it stands under at the outlet. */
const withLabel = (productId: string, storeId: string) => `LEFT JOIN products p ON p.id = ${productId}
  ${shelfJoinSql(shelfLabelSql(chosenLabelSql(storeId)))}`;

/**
 * Lines are summed before the product and category are joined, so those joins run once per group.
 * SQLite keeps the order of a CROSS JOIN, which makes the tickets the outer loop. A line without a
 * product id is grouped by its name.
 */
const PRODUCTS: SqlOf = (source) => `
  SELECT sold.*, COALESCE(p.name, sold.product_name, 'Product') AS name, p.sku, pc.name AS label FROM (
    SELECT t.store_id, line.product_id, line.product_name, max(${source.soldAt}) AS lastAt, count(*) AS lines,
      min(line.unit_price_cents) AS lowestCents, max(line.unit_price_cents) AS highestCents, ${soldSql(source)}
    FROM ${source.tickets} CROSS JOIN ${source.lines} ON ${source.link}
    WHERE ${source.counts} AND ${source.quantity} <> 0 AND t.cashier_id IS COALESCE(?, t.cashier_id)
    GROUP BY COALESCE(line.product_id, line.product_name)
  ) sold ${withLabel('sold.product_id', 'sold.store_id')}`;

/** The best sellers first, of one cashier or of all. */
export async function getProductPerformance(
  query: AnalyticsQuery & { cashierId?: string | null },
  db?: LocalDb,
): Promise<ProductPerformance[]> {
  // With null, the COALESCE compares each ticket's cashier with itself, and IS holds even when
  // that is null. So tickets without a cashier count when nobody is chosen.
  const sold = await readSums<SoldProduct>(query, PRODUCTS, [query.cashierId ?? null], db);
  return [...Map.groupBy(sold, (sum) => sum.product_id ?? sum.name).values()]
    .map((sums) => {
      // Name, SKU and last sale come from the row that sold latest. The times are compared as
      // text, so they have to share one format.
      const { product_id, name, sku, lastAt } = sums.reduce((last, sum) => (sum.lastAt > last.lastAt ? sum : last));
      // Rows of 500 to 500 and 500 to 500 leave one price, 500. A row of 500 to 600 leaves two,
      // and the price becomes null.
      const prices = new Set(sums.flatMap((sum) => [sum.lowestCents, sum.highestCents]));
      return {
        ...performanceOf(sums),
        product_id,
        product_name: name,
        product_sku: sku,
        last_sold_at: lastAt,
        line_count: sumBy(sums, (sum) => sum.lines),
        unit_price_cents: prices.size === 1 ? (sums[0]?.lowestCents ?? null) : null,
      };
    })
    .filter(hasSold)
    .sort((a, b) => b.total_revenue_cents - a.total_revenue_cents || (a.product_name < b.product_name ? -1 : 1));
}

export interface CategoryPerformance extends Performance {
  product_count: number;
}

/**
 * Gives the product ids rather than their number: a product that sold in two parts of the period
 * would count twice if numbers were added.
 */
const CATEGORIES: SqlOf = (source) => `
  SELECT pc.name AS label, json_group_array(DISTINCT line.product_id) AS productIds, ${soldSql(source)}
  FROM ${source.tickets} CROSS JOIN ${source.lines} ON ${source.link} ${withLabel('line.product_id', 't.store_id')}
  WHERE ${source.counts} AND ${source.quantity} <> 0 GROUP BY label`;

/** The best sellers first. */
export async function getCategoryPerformance(query: AnalyticsQuery, db?: LocalDb): Promise<CategoryPerformance[]> {
  const sold = await readSums<Sold & { productIds: string }>(query, CATEGORIES, undefined, db);
  return [...Map.groupBy(sold, (sum) => sum.label).values()]
    .map((sums) => {
      // ["a","b"] and ["b",null] make a, b and null, which is two products once the null is gone.
      const productIds = new Set(sums.flatMap((sum): (string | null)[] => JSON.parse(sum.productIds)));
      productIds.delete(null);
      return { ...performanceOf(sums), product_count: productIds.size };
    })
    .filter(hasSold)
    .sort((a, b) => b.total_revenue_cents - a.total_revenue_cents);
}

/**
 * Revenue is the sum of the tickets' own totals here, not of their lines as in `Performance`, so
 * the two need not be equal.
 */
export interface DailySales {
  date: string;
  total_revenue_cents: number;
  transaction_count: number;
  items_sold: number;
  /** These, unit by unit. */
  sold: string;
  average_transaction_cents: number;
}

/**
 * Rounds an instant down to the start of its step, on a clock moved by `ahead` seconds. With ahead
 * 3600 and step 86400, second 90000 gives 93600 / 86400 = 1, then 86400 - 3600 = 82800, or
 * 82800000 ms. It relies on whole-number division.
 */
const STEP_SQL = '((unixepoch(soldAt) + ahead) / step * step - ahead) * 1000 AS began';
/**
 * One row beside all others, so that each value is bound once, `ahead` first.
 */
const CLOCK = '(SELECT ? AS ahead, ? AS step)';

/**
 * EXISTS instead of a join: a ticket of 1000 with three lines would otherwise add 3000. A ticket
 * whose lines are all deleted is left out.
 */
const TICKETS: SqlOf = ({ tickets, lines, link, counts, soldAt, total }) => `
  SELECT ${STEP_SQL}, sum(cents) AS cents, count(*) AS tickets
  FROM (SELECT ${soldAt} AS soldAt, ${total} AS cents FROM ${tickets}
        WHERE ${counts} AND EXISTS (SELECT 1 FROM ${lines} WHERE ${link})), ${CLOCK}
  GROUP BY began`;

/**
 * Read apart from the tickets, since quantities belong to lines and totals to tickets.
 */
const ITEMS: SqlOf = ({ tickets, lines, link, counts, soldAt, quantity }) => `
  SELECT ${STEP_SQL}, unit, total(quantity) AS quantity
  FROM (SELECT ${soldAt} AS soldAt, ${UNIT_SQL} AS unit, ${quantity} AS quantity
        FROM ${tickets} CROSS JOIN ${lines} ON ${link} WHERE ${counts}), ${CLOCK}
  GROUP BY began, unit`;

/** By the outlet's business days, the newest first. */
export async function getDailySalesSummary(query: AnalyticsQuery, db?: LocalDb): Promise<DailySales[]> {
  const timezone = await loadStoreTimezone(query.storeId, db);
  // Both reads below use the same clock, so tickets and items fall into the same steps and can be
  // matched by date.
  const clock = clockOf(Date.parse(query.startDate ?? ''), Date.parse(query.endDate ?? ''), timezone);
  const dateOf = ({ began }: { began: number }) => businessDateInTimezone(began, timezone);
  const tickets = await readSums<{ began: number; cents: number; tickets: number }>(query, TICKETS, clock, db);
  const items = await readSums<{ began: number; unit: string; quantity: number }>(query, ITEMS, clock, db);
  const itemsByDate = Map.groupBy(items, dateOf);
  // The tickets decide which days are listed. A day without any has no entry, not a zero.
  return [...Map.groupBy(tickets, dateOf)]
    .map(([date, own]) => {
      // The count is at least 1, as a step comes back only when it holds a ticket, so the average
      // never divides by zero.
      const [cents, count] = [sumBy(own, (sum) => sum.cents), sumBy(own, (sum) => sum.tickets)];
      const sold = itemsByDate.get(date) ?? [];
      return {
        date,
        total_revenue_cents: cents,
        transaction_count: count,
        items_sold: roundQuantity(sumBy(sold, (sum) => sum.quantity)),
        sold: unitsText(sold),
        average_transaction_cents: cents / count,
      };
    })
    .sort((a, b) => b.date.localeCompare(a.date));
}
