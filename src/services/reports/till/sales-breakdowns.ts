/*
 * Reads tickets from two tables, `sales` and the older `transactions`, and adds them up for the
 * reports. A ticket in both is taken from `sales` alone. Every list goes through `readRange`,
 * which asks for a wider window than needed and then keeps the rows within the exact business
 * days. Customers and categories arrive already summed in pieces by day and are merged here;
 * hourly points and agreed sales come one row per ticket.
 */
import type { LocalDb } from '#db/types.ts';
// Sales by customer, by category and by hour. Returns are not taken off.

import { rowsKeptHere } from '#db/kept-here.ts';
import { attempt } from '#lib/attempt.ts';
import {
  businessDaysBounds,
  paddedUtcWindow,
  parseStoreInstant,
  resolveStoreTimezone,
  storeInstantMillis,
} from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { wallClock } from '#lib/time-zone.ts';
import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { UNIT_SQL, unitsText } from '#lib/trade/goods/unit-counts.ts';
import { belowPublicSql } from '#lib/trade/money/product-prices.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { rungUpBySql } from '#lib/trade/people/rung-up-by.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { sumBy } from '#lib/values.ts';
import { IS_RETURN } from '#services/sales/transactions/returns-sql.ts';
import { clockOf, daySql } from '../by-the-day.ts';
import { readInParts } from '../read-in-parts.ts';
import { loadStoreTimezone } from '../store-timezone.ts';

export interface TopCustomer {
  /**
   * Null when the sale names nobody and no ticket in the range has the default customer.
   */
  customerId: string | null;
  name: string;
  visits: number;
  netCents: number;
  lastAt: string;
  isDefault: boolean;
}

export interface CategorySales {
  category: string;
  /**
   * Adds unlike units together: 2 of one and 3 of another make 5. `sold` keeps them apart.
   */
  qty: number;
  /** That, unit by unit. */
  sold: string;
  /** A sum of lines, so before any coupon. */
  netCents: number;
  /**
   * Not to be added up over categories: a sale with goods of two categories counts once in each.
   */
  tickets: number;
}

export interface HourlySalePoint {
  placedAt: string;
  netCents: number;
}

export interface HourBucket {
  hour: number;
  label: string;
  netCents: number;
  tickets: number;
}

export const UNCATEGORIZED = 'Uncategorized';

const NO_CUSTOMER = 'Walk-in / unassigned';

/** Binds the outlet, the first time, and the time after the last. */
const within = (time: string) => `t.store_id = ? AND ${time} >= ? AND ${time} < ? AND t.deleted_at IS NULL`;

/**
 * Whoever uses this must name the table `t` and bind outlet, start and end in that order.
 */
export const SALE_COUNTS = `${within('t.placed_at')} AND t.total_cents >= 0
  AND NOT ${NEVER_COUNTED.sql('t.lifecycle_status')}`;

/**
 * Any row in `sales` with the same id shuts the older one out, even a row that `SALE_COUNTS`
 * itself leaves out. Otherwise a deleted or called-off sale could come back through its older
 * copy.
 */
const LEGACY_COUNTS = `${within('t.created_at')} AND NOT EXISTS (SELECT 1 FROM sales WHERE id = t.id)
  AND NOT (${IS_RETURN})`;

export const LEGACY_TICKET_COUNTS = `${LEGACY_COUNTS} AND NOT ${NEVER_COUNTED.sql('t.payment_status')} AND t.total_cents >= 0`;

/** The rows of these business dates, query after query. */
async function readRange<T extends { placedAt: string }>(
  queries: readonly string[],
  storeId: string,
  start: string,
  end: string,
  { byTheDay = false } = {},
  db?: LocalDb,
): Promise<T[]> {
  const timezone = await attempt('[local-reports] time zone not read', () => loadStoreTimezone(storeId, db));
  // The exact limits. The padded window below only narrows what the database reads.
  const bounds = businessDaysBounds(start, end, timezone);
  const [opening, closing] = [Date.parse(bounds.startIso), Date.parse(bounds.endExclusiveIso)];
  const { startIso, endIso } = paddedUtcWindow(start, end);

  // The queries compare with `<`, so the added millisecond keeps a row that falls on `endIso`
  // itself.
  const read = (sql: string) =>
    readInParts<T>(
      sql,
      storeId,
      Date.parse(startIso),
      Date.parse(endIso) + 1,
      {
        values: byTheDay ? clockOf(opening, closing, resolveStoreTimezone(timezone)) : [],
      },
      db,
    );

  const found: T[][] = [];
  // Each query is wrapped by itself, so that a table which yields no rows does not cost those of
  // the other.
  for (const sql of queries) found.push(await rowsKeptHere(() => read(sql)));
  // A summed row is judged by its earliest time alone. It must therefore not reach across the
  // opening or the closing, which is why such queries also group by `daySql`, with the values of
  // `clockOf` bound to it.
  return found.flat().filter(({ placedAt }) => {
    const ms = storeInstantMillis(placedAt);
    return ms >= opening && ms < closing;
  });
}

const TICKETS = [
  { table: 'sales', time: 't.placed_at', cents: soldTotalSql('t'), counts: SALE_COUNTS },
  { table: 'transactions', time: 't.created_at', cents: 't.total_cents', counts: LEGACY_TICKET_COUNTS },
];

const POINT_QUERIES = TICKETS.map(
  ({ table, time, cents, counts }) =>
    `SELECT ${time} AS placedAt, ${cents} AS netCents FROM ${table} t WHERE ${counts}`,
);

/**
 * `min` gives `readRange` the time it filters by, so it cannot be dropped though no report shows
 * it.
 */
const CUSTOMER_QUERIES = TICKETS.map(
  ({ table, time, cents, counts }) => `
  SELECT min(${time}) AS placedAt, max(${time}) AS lastAt, sum(${cents}) AS netCents, count(*) AS visits,
    t.customer_id AS customerId, c.name, c.is_default AS isDefault
  FROM ${table} t LEFT JOIN customers c ON c.id = t.customer_id
  WHERE ${counts} GROUP BY t.customer_id, ${daySql(time)}`,
);

const netOf = (row: { netCents: number }): number => wholeCents(row.netCents);

const byNet = (a: { netCents: number }, b: { netCents: number }): number => b.netCents - a.netCents;

export async function listTopCustomers(
  storeId: string,
  start: string,
  end: string,
  db?: LocalDb,
): Promise<TopCustomer[]> {
  type Bought = Omit<TopCustomer, 'name' | 'isDefault'> & { placedAt: string; name: string | null; isDefault: unknown };
  // One customer may come back several times, once per table and day, hence the second grouping
  // below.
  const tickets = await readRange<Bought>(CUSTOMER_QUERIES, storeId, start, end, { byTheDay: true }, db);
  // A sale to nobody in particular has the walk-in customer's id or none, depending on what recorded it.
  const walkInId = tickets.find(({ isDefault }) => isDefault === 1)?.customerId ?? null;
  // With a default customer at 300 and sales without an id at 200, one row of 500 results. A
  // customer whose own row is missing keeps a separate line, but under the `NO_CUSTOMER` name.
  return [...Map.groupBy(tickets, (ticket) => ticket.customerId || walkInId)]
    .map(([customerId, own]) => ({
      customerId,
      name: own.find(({ name }) => name)?.name ?? NO_CUSTOMER,
      visits: sumBy(own, (ticket) => ticket.visits),
      netCents: sumBy(own, netOf),
      lastAt:
        own
          .map((ticket) => ticket.lastAt)
          .sort()
          .at(-1) ?? '',
      isDefault: own.some((ticket) => ticket.isDefault === 1),
    }))
    .sort(byNet);
}

type CustomerRow = { customerId?: string | null; name?: string | null; isDefault?: boolean | number };

export const isWalkInCustomerRow = (row: CustomerRow): boolean =>
  !row.customerId || isWalkInCustomer({ is_default: row.isDefault, name: row.name });

/**
 * For a Sales Rep this is false, whatever was asked for.
 */
export const effectiveIncludeWalkIn = (includeWalkIn: boolean, isSalesRep: boolean): boolean =>
  includeWalkIn && !isSalesRep;

export const visibleTopCustomerRows = <T extends CustomerRow>(rows: readonly T[], includeWalkIn: boolean): T[] =>
  rows.filter((row) => includeWalkIn || !isWalkInCustomerRow(row));

/**
 * True if all lines of the group share one unit, as the smallest and the largest are then equal.
 */
const HAS_ONE_UNIT = `min(${UNIT_SQL}) = max(${UNIT_SQL})`;

/**
 * A sale is one ticket of each category that it holds. Nearly all have one unit there, and are added up by it; only the
 * others come with their lines.
 */
const categorySql = (time: string, saleAndLines: string, counts: string, quantity: string, cents: string) => `
  SELECT min(placedAt) AS placedAt, category, unit, sum(qty) AS qty, sum(cents) AS netCents, count(*) AS tickets,
    '[' || group_concat(units) || ']' AS units
  FROM (
    SELECT ${time} AS placedAt, COALESCE(NULLIF(pc.name, ''), '${UNCATEGORIZED}') AS category,
      total(${quantity}) AS qty, total(${cents}) AS cents, iif(${HAS_ONE_UNIT}, min(${UNIT_SQL}), NULL) AS unit,
      iif(${HAS_ONE_UNIT}, NULL, group_concat(json_array(${UNIT_SQL}, ${quantity}))) AS units
    FROM ${saleAndLines} AND line.deleted_at IS NULL
    LEFT JOIN products p ON p.id = line.product_id ${shelfJoinSql(shelfLabelSql(chosenLabelSql('t.store_id')))}
    WHERE ${counts} GROUP BY t.id, category HAVING qty > 0)
  GROUP BY category, unit, ${daySql('placedAt')}`;

/**
 * The second argument must end in an `ON` condition, because `categorySql` goes on with `AND`. In
 * SQLite, `CROSS JOIN` also fixes the order: tickets first, then their lines. Older tickets count
 * here only when completed, a different test from `LEGACY_TICKET_COUNTS`, so these totals need not
 * match those by customer or hour.
 */
const CATEGORY_QUERIES = [
  categorySql(
    't.placed_at',
    'sales t CROSS JOIN sale_items line ON line.sale_id = t.id',
    SALE_COUNTS,
    soldQuantitySql('t'),
    soldCentsSql('t'),
  ),
  categorySql(
    't.created_at',
    'transactions t CROSS JOIN transaction_items line ON line.transaction_id = t.id',
    `${LEGACY_COUNTS} AND t.payment_status = 'completed'`,
    'line.quantity',
    'line.subtotal_cents',
  ),
];

export async function listCategorySales(
  storeId: string,
  start: string,
  end: string,
  db?: LocalDb,
): Promise<CategorySales[]> {
  // `unit` null means tickets with mixed units, whose lines come as JSON pairs: 2 kg and 3 boxes
  // on one ticket arrive as `[["kg",2],["box",3]]`. A ticket lies in one such group per category,
  // so adding up `tickets` counts none twice.
  type OfDay = Omit<CategorySales, 'sold'> & { placedAt: string } & ({ unit: string } | { unit: null; units: string });
  const days = await readRange<OfDay>(CATEGORY_QUERIES, storeId, start, end, { byTheDay: true }, db);
  return [...Map.groupBy(days, (day) => day.category)]
    .map(([category, own]) => ({
      category,
      qty: roundQuantity(sumBy(own, (day) => day.qty)),
      sold: unitsText(
        own
          .flatMap((day): [string, number][] => (day.unit === null ? JSON.parse(day.units) : [[day.unit, day.qty]]))
          .map(([unit, quantity]) => ({ unit, quantity })),
      ),
      netCents: sumBy(own, netOf),
      tickets: sumBy(own, (day) => day.tickets),
    }))
    .sort(byNet);
}

export interface AgreedSale {
  id: string;
  placedAt: string;
  customerName: string | null;
  cashierName: string;
  cents: number;
}

/**
 * Both tables take their lines from `transaction_items`, where `price_source` is read. A sale
 * whose agreed prices came to no less than the public ones drops out by `HAVING`.
 */
const AGREED_QUERIES = TICKETS.map(
  ({ table, time, counts }) => `
  SELECT t.id, ${time} AS placedAt, c.name AS customerName, COALESCE(${personNameSql('u')}, '') AS cashierName,
    total(${belowPublicSql('line')}) AS cents
  FROM ${table} t CROSS JOIN transaction_items line ON line.transaction_id = t.id
  LEFT JOIN customers c ON c.id = t.customer_id LEFT JOIN users u ON u.id = ${rungUpBySql('t')}
  WHERE ${counts} AND line.price_source = 'agreed' AND line.deleted_at IS NULL GROUP BY t.id HAVING cents > 0`,
);

/** The sales at agreed prices, and how much less than the public price each of them came to. */
export const listAgreedSales = (storeId: string, start: string, end: string, db?: LocalDb): Promise<AgreedSale[]> =>
  readRange<AgreedSale>(AGREED_QUERIES, storeId, start, end, undefined, db);

export async function listHourlySalePoints(
  storeId: string,
  start: string,
  end: string,
  db?: LocalDb,
): Promise<HourlySalePoint[]> {
  const points = await readRange<HourlySalePoint>(POINT_QUERIES, storeId, start, end, undefined, db);
  return points.map((point) => ({ placedAt: point.placedAt, netCents: netOf(point) }));
}

export function bucketSalesByHour(points: readonly HourlySalePoint[], timeZone: string): HourBucket[] {
  // A zone name that does not resolve to itself is not used; the hours then follow the clock of
  // the device.
  const isKnownZone = resolveStoreTimezone(timeZone) === timeZone;
  // A time that cannot be parsed gets no hour as its key, and so is in none of the buckets.
  const byHour = Map.groupBy(points, ({ placedAt }) => {
    const instant = parseStoreInstant(placedAt);
    return instant && (isKnownZone ? Number(wallClock(instant, timeZone).time.slice(0, 2)) : instant.getHours());
  });
  // Hours without sales are kept at zero, so there are 24 entries even for no points. Hour 0 is
  // labelled `12a`, 12 is `12p` and 13 is `1p`.
  return Array.from({ length: 24 }, (_, hour) => {
    const own = byHour.get(hour) ?? [];
    return {
      hour,
      label: `${hour % 12 || 12}${hour < 12 ? 'a' : 'p'}`,
      netCents: sumBy(own, netOf),
      tickets: own.length,
    };
  });
}
