// What a rep has sold and taken in, for the field home.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { rowsKeptHere } from '#db/kept-here.ts';
import { SALE_WITHOUT_VISIT } from '#db/schema/index-conditions.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds, tillBusinessRange } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { inDays, ofVisits, productsSoldSql } from '#lib/trade/field/dated-money-sql.ts';
import { takingsSql } from '#lib/trade/field/takings-sql.ts';
import { IS_OPEN_TICKET, LIVE_SALE_PRED, SOLD_CENTS } from '#lib/trade/field/work-sql.ts';
import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { soldCentsSql } from '#lib/trade/orders/short-supply.ts';
import { firstNumber, firstText, sumBy } from '#lib/values.ts';
import { inParts } from '#services/reports/read-in-parts.ts';
import { IN_SCOPE } from '../visits/visit-lists.ts';
import { type FieldHomePreset, orderCountNote } from './copy.ts';
import { placeHintFromAddress } from './route.ts';
import { deriveFocusProducts, type ProductTarget } from './targets.ts';
import type { FieldHomeWindows, Taking } from './windows.ts';

/**
 * Decides which sales count as a rep's and reads the home's figures from them: takings, focus
 * products, the mix by category and the top accounts. The shared SQL fragments take the outlet as
 * ?1 and the rep as ?2, with times from ?3 on, so the scope is bound first wherever they are used.
 * Reads with a start date test each sale, while reads over all time begin from the rep's tickets
 * and visits. Long spans are read in parts, and the rows are added up afterwards in code.
 */
const TOP_ACCOUNT_LIMIT = 5;
const OTHER_MIX_SLICE_ID = 'other';

/** Bound as ?1 and ?2. A null rep is the whole outlet. */
export type Scope = [storeId: string, repId: string | null];

/** Of a customer `c`. Many have a town and no address. */
export const PLACE = `COALESCE(NULLIF(TRIM(c.address), ''), c.town)`;

/** Over a sale `s`: made or delivered on a visit, or rung up by the rep between visits. */
const IS_REPS = `(EXISTS (SELECT 1 FROM agent_visits v WHERE v.id IN (s.visit_id, s.fulfillment_visit_id) AND ${IN_SCOPE})
  OR s.cashier_id = ?2 AND s.visit_id IS NULL AND s.fulfillment_visit_id IS NULL)`;

/**
 * For reads bounded by date. The EXISTS inside yields one row for a sale even when it was made on
 * one visit and delivered on another, so its amount is not doubled.
 */
const REP_SALE = `s.store_id = ?1 AND ${LIVE_SALE_PRED} AND ${IS_REPS}`;

/** The same over all time goes by the rep's own tickets and visits, and not through all that the outlet ever sold. */
const reps = (rows: string) => `+s.store_id = ?1 AND ${LIVE_SALE_PRED} AND s.rowid IN (${rows})`;

/**
 * The columns stand without an alias here, so the fragment can only be used where sales is the
 * sole table.
 */
const OWN_TICKETS = `SELECT rowid FROM sales WHERE cashier_id = ?2 AND ${SALE_WITHOUT_VISIT}`;

/**
 * In SQLite a CROSS JOIN keeps the order of the tables as written. Visits come first, and the
 * sales are looked up for each visit; a plain join would let the planner start from the sales.
 */
const MADE_ON_VISITS = `SELECT own.rowid FROM agent_visits v CROSS JOIN sales own ON own.visit_id = v.id WHERE ${IN_SCOPE}`;
const DELIVERED_ON_VISITS = `SELECT own.rowid FROM agent_visits v CROSS JOIN sales own ON own.fulfillment_visit_id = v.id
  WHERE ${IN_SCOPE}`;

/**
 * A sale made on one visit and delivered on another appears twice in the union. It still counts
 * once, because IN only asks whether the rowid is in the set.
 */
const REP_SALE_EVER = reps(`${MADE_ON_VISITS} UNION ALL ${DELIVERED_ON_VISITS} UNION ALL ${OWN_TICKETS}`);

/**
 * The end is exclusive, so a visit that began exactly between two parts belongs to the later one
 * only.
 */
const BEGAN_THEN = 'v.started_at >= ?3 AND v.started_at < ?4';

/** By the visits that began then. What one was made on and another delivered counts with the first. */
const REP_SALE_OF_VISITS = reps(`${MADE_ON_VISITS} AND ${BEGAN_THEN}
  UNION ALL ${DELIVERED_ON_VISITS} AND ${BEGAN_THEN}
    AND NOT EXISTS (SELECT 1 FROM agent_visits v WHERE v.id = own.visit_id AND ${IN_SCOPE})`);

/**
 * The sale condition comes after the spread and so takes the place of one given by ofVisits. This
 * brings in what the rep rang up between visits.
 */
const ASKED = { ...ofVisits(IN_SCOPE, inDays('?3')), sale: IS_REPS };

/** By the quarter of an hour, at which every day begins: a busy month has too many to read one by one. */
const TAKINGS_SQL = `SELECT MIN(at) AS atIso, SUM(cents) AS cents
  FROM (${takingsSql({ ...ASKED, ...inDays('?3', '?4') })}) GROUP BY unixepoch(at) / 900`;

export function readTakings(db: LocalDb, scope: Scope, sinceIso: string): Promise<Taking[]> {
  const first = Date.parse(sinceIso);
  // At least one millisecond after the start, so that the span is not empty when the start is now
  // or still to come.
  const end = Math.max(nowMs(), first + 1);
  // Only the last part is left open at the top: "~" sorts after every digit, so in a comparison of
  // text all ISO times lie below it.
  return inParts(first, end, (since, until) =>
    // A clock that was fast has written times to come.
    db.all<Taking>(TAKINGS_SQL, [...scope, toIso(since), until === end ? '~' : toIso(until)]),
  );
}

export async function hasWorkBefore(db: LocalDb, scope: Scope, iso: string): Promise<boolean> {
  // The limit applies to the whole union, so one row from either half is enough. A cancelled visit
  // is no work. The plus before placed_at keeps SQLite from using an index on that column, so the
  // search goes by the rowids of the rep's sales.
  const sql = `SELECT 1 FROM agent_visits v WHERE ${IN_SCOPE} AND v.status <> 'cancelled' AND v.started_at < ?3
    UNION ALL SELECT 1 FROM sales s WHERE ${REP_SALE_EVER} AND +s.placed_at < ?3 LIMIT 1`;
  return (await db.first(sql, [...scope, iso])) !== null;
}

export async function readFocusProducts(db: LocalDb, scope: Scope, windows: FieldHomeWindows) {
  // Targets belong to the outlet, so only the first part of the scope is bound. A target whose
  // product is deleted stays in the list, under the name "Product".
  const rows = await rowsKeptHere(() =>
    db.all<Record<string, unknown>>(
      `SELECT t.*, p.name FROM outlet_product_sales_targets t
       LEFT JOIN products p ON p.id = t.product_id AND p.deleted_at IS NULL
     WHERE t.store_id = ? AND t.deleted_at IS NULL ORDER BY t.sort_order, t.updated_at`,
      [scope[0]],
    ),
  );
  // A conversion factor of 0 or none becomes 1, whereas a target value of 0 is kept as 0. Any
  // metric other than "revenue" is read as units.
  const targets = rows.map(
    (row): ProductTarget => ({
      productId: String(row.product_id),
      name: firstText(row.name) ?? 'Product',
      metricType: row.metric_type === 'revenue' ? 'revenue' : 'units',
      targetValue: firstNumber(row.target_value) ?? 0,
      sortOrder: firstNumber(row.sort_order) ?? 0,
      conversionFactor: firstNumber(row.conversion_factor) || 1,
      uomName: firstText(row.target_uom_name),
    }),
  );
  // Without targets there are no products to ask about, so the read of sales is skipped.
  if (targets.length === 0) return deriveFocusProducts(windows, [], []);

  const sold = await rowsKeptHere(() =>
    db.all<{ productId: string; revenue: number; units: number }>(productsSoldSql(ASKED, SQL_LIST), [
      ...scope,
      windows.monthStartIso,
      listOf(targets.map(({ productId }) => productId)),
    ]),
  );
  // The metric type is also the name of the column to take, revenue or units. A product without a
  // sale this month has no row and counts as 0.
  const actuals = targets.map(({ productId, metricType }) => ({
    productId,
    actualValue: sold.find((row) => row.productId === productId)?.[metricType] ?? 0,
  }));
  return deriveFocusProducts(windows, targets, actuals);
}

interface MixRow {
  categoryId: string | null;
  categoryName: string | null;
  amountCents: number;
}

export interface SalesMix {
  totalCents: number;
  slices: { id: string; label: string; amountCents: number }[];
}

/** The largest first, and what has no category last. */
export function bucketMixSlices(rows: readonly MixRow[]): SalesMix {
  const byId = new Map<string, SalesMix['slices'][number]>();
  for (const { categoryId, categoryName, amountCents } of rows) {
    // Amounts that come to 0 are skipped before grouping, so that they do not open an empty slice.
    if (!wholeCents(amountCents)) continue;
    // Needs both an id and a name. A category with a blank name therefore joins the lines without
    // any category under "Other".
    const [id, label] = categoryId && categoryName ? [categoryId, categoryName] : [OTHER_MIX_SLICE_ID, 'Other'];
    const slice = byId.get(id) ?? { id, label, amountCents: 0 };
    // Rows of one slice add up: 300 and 200 for one category and 500 without any give two slices
    // of 500.
    byId.set(id, { ...slice, amountCents: slice.amountCents + wholeCents(amountCents) });
  }
  const isOther = ({ id }: { id: string }) => Number(id === OTHER_MIX_SLICE_ID);
  // Whether a slice is "Other" is compared before the amount, so "Other" with 900 still stands
  // behind a category with 100.
  const slices = [...byId.values()].sort((a, b) => isOther(a) - isOther(b) || b.amountCents - a.amountCents);
  // Summed from the slices and not from the rows, so the total matches what is shown.
  return { totalCents: sumBy(slices, (slice) => slice.amountCents), slices };
}

export async function readSalesMix(db: LocalDb, scope: Scope, sinceIso: string): Promise<SalesMix> {
  // The left join keeps lines whose product is deleted. Without it their money would be missing
  // from the total; here it can still end up under "Other".
  const sql = `SELECT pc.id AS categoryId, TRIM(pc.name) AS categoryName, TOTAL(${soldCentsSql('s')}) AS amountCents
    FROM sales s JOIN sale_items line ON line.sale_id = s.id AND line.deleted_at IS NULL
      LEFT JOIN products p ON p.id = line.product_id AND p.deleted_at IS NULL
      ${shelfJoinSql(shelfLabelSql(chosenLabelSql('?1')))}
    WHERE ${REP_SALE} AND s.placed_at >= ?3 GROUP BY 1, 2`;
  return bucketMixSlices(await db.all<MixRow>(sql, [...scope, sinceIso]));
}

export interface TopAccount {
  customerId: string;
  name: string;
  placeHint: string | null;
  note: string | null;
  salesCents: number;
  /** "delivering" while one of its orders is still on its way. */
  status: 'delivering' | 'reorder';
}

interface Bought {
  id: string | null;
  cents: number;
  orders: number;
  /** 1 = an order is still on its way. */
  open: number;
}

/**
 * One row for each customer in the given sales. MAX turns the flag of the single sales into 1 as
 * soon as one of them is open.
 */
const boughtSql = (sales: string) => `SELECT s.customer_id AS id, SUM(${SOLD_CENTS}) AS cents, COUNT(*) AS orders,
  MAX(${IS_OPEN_TICKET}) AS open FROM sales s WHERE ${sales} GROUP BY 1`;

async function readBoughtEver(db: LocalDb, scope: Scope): Promise<Bought[]> {
  // The outlet's first visit, not the rep's, so the span starts no later than any visit in scope.
  const sql = 'SELECT min(started_at) AS at FROM agent_visits WHERE store_id = ?';
  const first = Date.parse((await db.first<{ at: string | null }>(sql, [scope[0]]))?.at ?? '');
  const end = Math.max(nowMs(), first + 1);
  // Tickets come in one read and visit sales in parts, by when the visit began. A customer can
  // therefore have several rows, which readTopAccounts adds up.
  return [
    ...(await db.all<Bought>(boughtSql(reps(OWN_TICKETS)), scope)),
    ...(await inParts(first, end, (since, until) =>
      db.all<Bought>(boughtSql(REP_SALE_OF_VISITS), [...scope, toIso(since), until === end ? '~' : toIso(until)]),
    )),
  ];
}

/** By the outlet's business days, unlike the rest of the home. */
export async function readTopAccounts(
  db: LocalDb,
  scope: Scope,
  { preset, timezone, now }: { preset: FieldHomePreset; timezone: string; now: number },
): Promise<TopAccount[]> {
  // The preset gives business dates, and these become exact times for the outlet's timezone, with
  // an exclusive end.
  const { start, end } = tillBusinessRange(preset, timezone, now);
  const { startIso, endExclusiveIso } = businessDaysBounds(start, end, timezone);
  // "all" binds no dates and goes by tickets and visits, while the other presets need a single
  // read between two times.
  const bought =
    preset === 'all'
      ? await readBoughtEver(db, scope)
      : await db.all<Bought>(boughtSql(`${REP_SALE} AND s.placed_at >= ?3 AND s.placed_at < ?4`), [
          ...scope,
          startIso,
          endExclusiveIso,
        ]);
  // Sales without a customer form a group under null. No customer id equals null, so that group
  // finds no match in the next query.
  const byCustomer = Map.groupBy(bought, ({ id }) => id);
  // Decides who can appear: money of deleted customers and of the default customer is dropped
  // here. The order by id matters further down, since the sort by sales is stable and leaves equal
  // accounts in this order.
  const customers = await db.all<{ id: string; name: string; address: string | null }>(
    `SELECT c.id, c.name, ${PLACE} AS address FROM customers c
     WHERE c.id IN ${SQL_LIST} AND c.deleted_at IS NULL AND c.is_default IS NOT 1 ORDER BY c.id`,
    [listOf(byCustomer.keys())],
  );
  return customers
    .map(({ id, name, address }): TopAccount => {
      // Parts of 3000 cents with 2 orders and 1500 with 1 become 4500 cents and 3 orders. One open
      // order in any part makes the account "delivering".
      const parts = byCustomer.get(id) ?? [];
      return {
        customerId: id,
        name: firstText(name) ?? 'Customer',
        placeHint: placeHintFromAddress(address),
        note: orderCountNote(
          sumBy(parts, ({ orders }) => orders),
          preset,
        ),
        salesCents: sumBy(parts, ({ cents }) => cents),
        status: parts.some(({ open }) => open) ? 'delivering' : 'reorder',
      };
    })
    .filter(({ salesCents }) => salesCents > 0)
    .sort((a, b) => b.salesCents - a.salesCents)
    .slice(0, TOP_ACCOUNT_LIMIT);
}

/**
 * A missing hint or note is removed before joining; the fields then form one text, so the search
 * sees the account as a whole.
 */
export const filterFieldHomeTopAccounts = (accounts: readonly TopAccount[], search: string): TopAccount[] =>
  accounts.filter(({ name, placeHint, note }) =>
    holdsSearch(search, [name, placeHint, note].filter(Boolean).join(' ')),
  );
