// How stock moved and what sold, between two instants of the device's clock.

import { withLocalDb } from '#db/connection.ts';
import { businessDateInTimezone, startOfMondayWeek } from '#lib/calendar/business-dates.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { DAY_MS, nowMs, SECOND_MS, toIso } from '#lib/time.ts';
import { clockAheadMs } from '#lib/time-zone.ts';
import { withOrderNumber } from '#lib/trade/order-reference.ts';
import { chosenLabelSql, shelfLabelSql } from '#lib/trade/shelf-labels.ts';
import { leftBehindSql, soldCentsSql, soldQuantitySql } from '#lib/trade/short-supply.ts';
import { CHANGE_TYPE_SQL, ONE_CHANGE_SQL } from '#lib/trade/stock-count.ts';
import { UNIT_SQL, unitsText } from '#lib/trade/unit-counts.ts';
import { sumBy } from '#lib/values.ts';
import { loadStoreTimezone } from './store-timezone.ts';
import { LEGACY_TICKET_COUNTS, SALE_COUNTS } from './till/sales-breakdowns.ts';

export interface AnalyticsQuery {
  storeId: string;
  /** ISO times; both ends count. */
  startDate?: string;
  endDate?: string;
}

type MovementQuery = AnalyticsQuery & { productId?: string; limit?: number };

/** "today", "thisWeek", "lastMonth"; anything else is this month. */
export function inventoryReportPeriod(preset: string, now = new Date(nowMs())) {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const period = (label: string, first: Date, dayAfter = new Date(year, month, day + 1)) => ({
    label,
    startDate: toIso(new Date(first).setHours(0, 0, 0, 0)),
    endDate: toIso(dayAfter.getTime() - 1),
  });
  if (preset === 'today') return period('today', now);
  if (preset === 'thisWeek') return period('this week', startOfMondayWeek(now));
  if (preset === 'lastMonth') return period('last month', new Date(year, month - 1), new Date(year, month));
  return period('this month', new Date(year, month));
}

/** A warehouse belongs to the business, though the cloud files its rows under one of the outlets. */
const LEDGER_WHERE = `m.store_id = ? AND m.created_at BETWEEN ? AND ? AND m.product_id = COALESCE(?, m.product_id)
  AND NOT EXISTS (SELECT 1 FROM inventory_locations place WHERE place.id = m.location_id AND place.store_id IS NULL)`;

const ledgerParams = ({ storeId, startDate = '', endDate = '9999-12-31', productId }: MovementQuery) => [
  storeId,
  startDate,
  endDate,
  productId ?? null,
];

export type StockMovementSummary = Record<
  `total_${'additions' | 'removals' | 'sales' | 'corrections' | 'transfers' | 'consignments'}` | 'net_change',
  number
>;

export async function getStockMovementSummary(query: MovementQuery): Promise<StockMovementSummary> {
  const sql = `
    SELECT total(quantity_change) FILTER (WHERE quantity_change > 0) AS total_additions,
      total(-quantity_change) FILTER (WHERE quantity_change < 0 AND adjustment_type <> 'sale') AS total_removals,
      total(abs(quantity_change)) FILTER (WHERE adjustment_type = 'sale') AS total_sales,
      total(quantity_change) FILTER (WHERE adjustment_type = 'correction') AS total_corrections,
      total(quantity_change) FILTER (WHERE adjustment_type = 'transfer') AS total_transfers,
      total(quantity_change) FILTER (WHERE 'consignment' IN (adjustment_type, reference_type)) AS total_consignments,
      total(quantity_change) AS net_change
    FROM (SELECT sum(m.quantity_change) AS quantity_change, ${CHANGE_TYPE_SQL} AS adjustment_type, m.reference_type
          FROM inventory_adjustments m WHERE ${LEDGER_WHERE} GROUP BY ${ONE_CHANGE_SQL})`;
  return (await withLocalDb((db) => db.first<StockMovementSummary>(sql, ledgerParams(query)))) as StockMovementSummary;
}

export interface InventoryMovement {
  id: string;
  product_id: string;
  product_name: string;
  base_uom_id: string | null;
  location_name: string | null;
  adjustment_type: string;
  quantity_change: number;
  reason: string | null;
  created_at: string;
}

/** Newest first. */
export async function getInventoryMovements(query: MovementQuery): Promise<InventoryMovement[]> {
  const sql = `
    SELECT min(m.id) AS id, m.product_id, COALESCE(p.name, 'Product') AS product_name, p.base_uom_id, l.name AS location_name,
           ${CHANGE_TYPE_SQL} AS adjustment_type, sum(m.quantity_change) AS quantity_change, m.reason, m.created_at, m.reference_id, sale.payment_ref
    FROM inventory_adjustments m LEFT JOIN products p ON p.id = m.product_id
    LEFT JOIN transactions sale ON sale.id = m.reference_id
    LEFT JOIN inventory_locations l ON l.id = m.location_id
    WHERE ${LEDGER_WHERE} GROUP BY ${ONE_CHANGE_SQL} ORDER BY m.created_at DESC LIMIT ?`;
  type Stored = InventoryMovement & Record<'reference_id' | 'payment_ref', string | null>;
  const rows = await withLocalDb((db) => db.all<Stored>(sql, [...ledgerParams(query), query.limit ?? -1]));
  return rows.map(({ reference_id, payment_ref, reason, ...row }) => ({
    ...row,
    reason: reason && reference_id ? withOrderNumber(reason, reference_id, payment_ref) : reason,
  }));
}

const LINE_COLUMNS = `t.id AS sale_id, t.store_id, line.product_id, line.product_name, ${UNIT_SQL} AS unit`;

/**
 * Each sale once: from `sales`, and from `transactions` where that has no row. Returns are not taken off.
 * Its lines are materialized, so that one pass over the sales serves all that is summed from them.
 */
const SOLD_LINES = `WITH sold AS (
  SELECT t.placed_at AS sold_at, t.total_cents - ${leftBehindSql('t')} AS total_cents, ${LINE_COLUMNS},
    ${soldQuantitySql('t')} AS quantity, ${soldCentsSql('t')} AS subtotal_cents
  FROM sales t CROSS JOIN sale_items line ON line.sale_id = t.id
  WHERE ${SALE_COUNTS} AND line.deleted_at IS NULL
  UNION ALL
  SELECT t.created_at, t.total_cents, ${LINE_COLUMNS}, line.quantity, line.subtotal_cents
  FROM transactions t CROSS JOIN transaction_items line ON line.transaction_id = t.id
  WHERE ${LEGACY_TICKET_COUNTS} AND line.deleted_at IS NULL),
lines AS MATERIALIZED (
  SELECT sold.*, COALESCE(p.name, sold.product_name, 'Product') AS name, pc.name AS label
  FROM sold LEFT JOIN products p ON p.id = sold.product_id
    LEFT JOIN product_categories pc ON pc.id = ${shelfLabelSql(chosenLabelSql('sold.store_id'))}),
clock(ahead, step) AS (VALUES (?, ?))`;

const performanceSql = (part: 'products' | 'categories', columns: string, groupBy: string) => `
  SELECT '${part}' AS part, ${columns}, label, sum(subtotal_cents) AS cents, round(total(quantity), 4) AS quantity,
    count(DISTINCT sale_id) AS tickets, json_group_array(json_object('unit', unit, 'quantity', quantity)) AS units
  FROM lines WHERE quantity <> 0 GROUP BY ${groupBy} HAVING round(total(quantity), 4) > 0`;

/** SQLite knows no zones: `clock` says how far the outlet's is ahead, and into what steps the time is cut. */
const STEP_SQL = '((unixepoch(sold_at) + ahead) / step * step - ahead) * 1000';

const INSIGHTS_SQL = `${SOLD_LINES}
  ${performanceSql('products', 'product_id, name, max(sold_at) AS detail', 'COALESCE(product_id, product_name)')}
  UNION ALL ${performanceSql('categories', 'NULL, NULL, count(DISTINCT product_id)', 'label')}
  UNION ALL
  SELECT 'tickets', NULL, NULL, ${STEP_SQL}, NULL, sum(total_cents), NULL, count(*), NULL
  FROM (SELECT sold_at, total_cents FROM lines GROUP BY sale_id), clock GROUP BY 4
  UNION ALL SELECT 'items', NULL, NULL, ${STEP_SQL}, NULL, NULL, total(quantity), NULL, unit FROM lines, clock GROUP BY 4, unit
  ORDER BY cents DESC`;

interface InsightRow {
  part: 'products' | 'categories' | 'tickets' | 'items';
  product_id: string | null;
  name: string;
  /** When it was last sold, how many products, or when the day or a part of it began. */
  detail: string | number | null;
  label: string | null;
  cents: number;
  quantity: number;
  tickets: number;
  /** A list with their quantities; of items the one unit's name. */
  units: string;
}

interface Performance {
  shelf_label_name: string | null;
  /** A sum of lines, so before any coupon. */
  total_revenue_cents: number;
  total_quantity_sold: number;
  /** That, unit by unit, for `soldIn` to put into words: thousands of rows come, and a dozen are seen. */
  units: string;
  total_transactions: number;
}

/** "2 box · 5 pcs" */
export const soldIn = ({ units }: Performance): string => unitsText(JSON.parse(units));

export interface ProductPerformance extends Performance {
  product_id: string | null;
  product_name: string;
  last_sold_at: string | null;
}

export interface CategoryPerformance extends Performance {
  product_count: number;
}

export interface DailySales {
  date: string;
  total_revenue_cents: number;
  transaction_count: number;
  items_sold: number;
  /** These, unit by unit. */
  sold: string;
  average_transaction_cents: number;
}

const performanceOf = (row: InsightRow): Performance => ({
  shelf_label_name: row.label,
  total_revenue_cents: row.cents,
  total_quantity_sold: row.quantity,
  units: row.units,
  total_transactions: row.tickets,
});

function dayOf(date: string, tickets: InsightRow[], items: InsightRow[]): DailySales {
  const cents = sumBy(tickets, (row) => row.cents);
  const count = sumBy(tickets, (row) => row.tickets);
  return {
    date,
    total_revenue_cents: cents,
    transaction_count: count,
    items_sold: roundQuantity(sumBy(items, (row) => row.quantity)),
    sold: unitsText(items.map(({ units: unit, quantity }) => ({ unit, quantity }))),
    average_transaction_cents: cents / count,
  };
}

export interface SalesInsights {
  /** The best sellers first. */
  products: ProductPerformance[];
  categories: CategoryPerformance[];
  /** By the outlet's business days, the newest first. */
  daily: DailySales[];
}

const WEEK_MS = 7 * DAY_MS;
const DAY_S = DAY_MS / SECOND_MS;
/** Every day of every zone begins with one. */
const QUARTER_HOUR_S = 900;

/** Whole days, unless the clocks change within the period: then parts that lie in one day whichever way. */
function clockOf({ startDate, endDate }: AnalyticsQuery, timezone: string): [ahead: number, step: number] {
  const [start, end] = [Date.parse(startDate ?? ''), Date.parse(endDate ?? '')];
  const ahead = clockAheadMs(start, timezone);
  for (let ms = start; ms < end + WEEK_MS; ms += WEEK_MS)
    if (clockAheadMs(ms, timezone) !== ahead) return [0, QUARTER_HOUR_S];
  return start <= end ? [ahead / SECOND_MS, DAY_S] : [0, QUARTER_HOUR_S];
}

export async function getSalesInsights(query: AnalyticsQuery): Promise<SalesInsights> {
  const { storeId, startDate = '', endDate } = query;
  const period = [storeId, startDate, endDate ? toIso(Date.parse(endDate) + 1) : '9999-12-31'];
  const timezone = await loadStoreTimezone(storeId);
  const values = [...period, ...period, ...clockOf(query, timezone)];
  const rows = await withLocalDb((db) => db.all<InsightRow>(INSIGHTS_SQL, values));
  const { products = [], categories = [], tickets = [], items = [] } = Object.groupBy(rows, ({ part }) => part);
  const dateOf = ({ detail }: InsightRow) => businessDateInTimezone(Number(detail), timezone);
  const itemsByDate = Map.groupBy(items, dateOf);
  return {
    products: products.map((row) => ({
      ...performanceOf(row),
      product_id: row.product_id,
      product_name: row.name,
      last_sold_at: row.detail as string | null,
    })),
    categories: categories.map((row) => ({ ...performanceOf(row), product_count: Number(row.detail) })),
    daily: [...Map.groupBy(tickets, dateOf)]
      .map(([date, own]) => dayOf(date, own, itemsByDate.get(date) ?? []))
      .sort((a, b) => b.date.localeCompare(a.date)),
  };
}
