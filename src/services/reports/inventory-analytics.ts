// How stock moved between two instants of the device's clock.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { startOfMondayWeek } from '#lib/calendar/business-dates.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { CHANGE_TYPE_SQL, ONE_CHANGE_SQL } from '#lib/trade/goods/stock-count.ts';
import { withOrderNumber } from '#lib/trade/orders/order-reference.ts';
import { sumBy } from '#lib/values.ts';
import { readInParts } from './read-in-parts.ts';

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
  // Runs from local midnight of first to the millisecond before dayAfter, which is tomorrow's
  // midnight unless given. setHours works on a copy, so the caller's now is not changed.
  const period = (label: string, first: Date, dayAfter = new Date(year, month, day + 1)) => ({
    label,
    startDate: toIso(new Date(first).setHours(0, 0, 0, 0)),
    endDate: toIso(dayAfter.getTime() - 1),
  });
  if (preset === 'today') return period('today', now);
  if (preset === 'thisWeek') return period('this week', startOfMondayWeek(now));
  // In January, month - 1 is -1, which Date reads as December of the year before: on 15 January
  // 2027 the period is 1 to 31 December 2026.
  if (preset === 'lastMonth') return period('last month', new Date(year, month - 1), new Date(year, month));
  return period('this month', new Date(year, month));
}

/**
 * Without a warehouse's, which belong to the business, though the cloud files them under one of the outlets. Nearly all
 * are of the floor, and to compare them with that is quicker than to look each up among the warehouses. A count is one
 * change with its corrections, and the few of them have an index: nothing else needs to be grouped.
 */
const LEDGER = `inventory_adjustments m WHERE m.store_id = ?1 AND m.created_at >= ?2 AND m.created_at < ?3
  AND (?4 IS NULL OR m.product_id = ?4)
  AND (m.location_id = (SELECT id FROM inventory_locations WHERE store_id = ?1 AND code = 'floor')
    OR COALESCE(m.location_id, '') NOT IN (SELECT id FROM inventory_locations WHERE store_id IS NULL))`;
const COUNTS = `${LEDGER} AND m.reference_type = 'count' GROUP BY ${ONE_CHANGE_SQL}`;
/**
 * IS NOT also keeps the rows whose reference_type is null. With <> they would be in neither COUNTS
 * nor OTHERS, and the two must split the ledger between them.
 */
const OTHERS = `${LEDGER} AND m.reference_type IS NOT 'count'`;

/**
 * Turns the inclusive end into the exclusive one that LEDGER compares with: 23:59:59.999 becomes
 * the next midnight. Without a start the period begins in 1970. The default end stays within the
 * year 9999 after the added millisecond, so its ISO text keeps a four-digit year and sorts as
 * expected.
 */
export function periodOf({ startDate, endDate = '9999-12-31' }: AnalyticsQuery): [from: number, until: number] {
  return [startDate ? Date.parse(startDate) : 0, Date.parse(endDate) + 1];
}

/**
 * total() gives 0 where sum() would give null, which matters when a part without rows is added to
 * another. The figures overlap and do not add up to net_change: a sale of 1 coming back is in
 * total_additions and, by its size, in total_sales.
 */
const SUMS = {
  total_additions: 'total(quantity) FILTER (WHERE quantity > 0)',
  total_removals: "total(-quantity) FILTER (WHERE quantity < 0 AND type <> 'sale')",
  total_sales: "total(abs(quantity)) FILTER (WHERE type = 'sale')",
  total_corrections: "total(quantity) FILTER (WHERE type = 'correction')",
  total_transfers: "total(quantity) FILTER (WHERE type = 'transfer')",
  total_consignments: "total(quantity) FILTER (WHERE 'consignment' IN (type, reference_type))",
  net_change: 'total(quantity)',
};

export type StockMovementSummary = Record<keyof typeof SUMS, number>;

const SUM_NAMES = Object.keys(SUMS) as (keyof typeof SUMS)[];

/**
 * The given changes must supply the columns quantity, type and reference_type, which SUMS refers
 * to.
 */
const summarySql = (changes: string) =>
  `SELECT ${SUM_NAMES.map((name) => `${SUMS[name]} AS ${name}`).join(', ')} FROM (SELECT ${changes})`;

export async function getStockMovementSummary(query: MovementQuery, db?: LocalDb): Promise<StockMovementSummary> {
  const { storeId, productId = null } = query;
  const [from, until] = periodOf(query);
  const others = summarySql(
    `m.quantity_change AS quantity, m.adjustment_type AS type, m.reference_type FROM ${OTHERS}`,
  );
  // A count is summed first and then treated as one correction: -3 and 2 give a removal of 1, not
  // a removal of 3 and an addition of 2.
  const counts = summarySql(
    `sum(m.quantity_change) AS quantity, 'correction' AS type, m.reference_type FROM ${COUNTS}`,
  );
  // Counts are read over the whole period in one query, so that a count and its corrections in the
  // period meet in the same group.
  const parts = [
    ...(await readInParts<StockMovementSummary>(others, storeId, from, until, { values: [productId] }, db)),
    ...(await withLocalDb(
      (db) => db.all<StockMovementSummary>(counts, [storeId, toIso(from), toIso(until), productId]),
      db,
    )),
  ];
  return Object.fromEntries(
    SUM_NAMES.map((name) => [name, sumBy(parts, (part) => part[name])]),
  ) as StockMovementSummary;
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

const CHANGE_COLUMNS = `m.product_id, m.location_id, ${CHANGE_TYPE_SQL} AS adjustment_type, m.reason, m.created_at,
  m.reference_id`;

/** Newest first. */
export async function getInventoryMovements(query: MovementQuery, db?: LocalDb): Promise<InventoryMovement[]> {
  // SQLite takes a negative LIMIT as none. The limit is applied twice: first to the other changes,
  // which loses nothing because a row beyond it there cannot be among the newest overall, and
  // again once the counts are merged in. Both cuts come before the joins, so the final ORDER BY is
  // needed to restore the order.
  const limit = `LIMIT ${query.limit ?? -1}`;
  const sql = `
    WITH change AS (
      SELECT * FROM (SELECT m.id, ${CHANGE_COLUMNS}, m.quantity_change FROM ${OTHERS} ORDER BY m.created_at DESC ${limit})
      UNION ALL SELECT min(m.id), ${CHANGE_COLUMNS}, sum(m.quantity_change) FROM ${COUNTS}
      ORDER BY created_at DESC ${limit})
    SELECT change.id, change.product_id, COALESCE(p.name, 'Product') AS product_name, p.base_uom_id, l.name AS location_name,
      change.adjustment_type, change.quantity_change, change.reason, change.created_at, change.reference_id, sale.payment_ref
    FROM change LEFT JOIN products p ON p.id = change.product_id
    LEFT JOIN transactions sale ON sale.id = change.reference_id
    LEFT JOIN inventory_locations l ON l.id = change.location_id
    ORDER BY change.created_at DESC`;
  type Stored = InventoryMovement & Record<'reference_id' | 'payment_ref', string | null>;
  const [from, until] = periodOf(query);
  const values = [query.storeId, toIso(from), toIso(until), query.productId ?? null];
  const rows = await withLocalDb((db) => db.all<Stored>(sql, values), db);
  // reference_id and payment_ref serve to put an order number into the reason and are dropped from
  // the result. payment_ref is also null when no transaction has the referenced id.
  return rows.map(({ reference_id, payment_ref, reason, ...row }) => ({
    ...row,
    reason: reason && reference_id ? withOrderNumber(reason, reference_id, payment_ref) : reason,
  }));
}
