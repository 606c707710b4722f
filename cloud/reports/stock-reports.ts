// What stands on the outlets' floors, how it moved and what is on its way.
import { roundQuantity, withoutDust } from '#lib/quantity.ts';
import { LOSSES, OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { CHANGE_TYPE_SQL, ONE_CHANGE_SQL } from '#lib/trade/goods/stock-count.ts';
import { stockReasonText } from '#lib/trade/goods/stock-reasons.ts';
import { classifyStockStatus, LOW_STOCK_THRESHOLD_SQL } from '#lib/trade/goods/stock-status.ts';
import { BASE_UNIT_SQL } from '#lib/trade/goods/unit-counts.ts';
import { clamp, type JsonRecord, sumBy } from '#lib/values.ts';
import { namedBySql } from '../members/members.ts';
import { lateEntriesOf } from './late-entries.ts';
import {
  ARRIVED_BY,
  cameToIsolationSql,
  leftForIsolationSql,
  missingOnTheMove,
  neverArrivedSql,
} from './never-arrived.ts';
import { dayCount, groupsOf, type ReportReader, type ReportScope, readOutlets } from './scope.ts';
import { CATEGORY_SQL, labelOf, linesOf, salesAmong, ticketsOf } from './tickets.ts';

const WANTED_COVER_DAYS = 14;

interface Holding {
  product_id: string;
  product: string;
  category: string;
  quantity: number;
  /** That of `quantity` and `threshold`. */
  unit: string | null;
  threshold: number;
  unit_cost_cents: number | null;
  unit_price_cents: number;
}

const IS_SOLD = 'listing.is_active AND coalesce(p.is_active, 1) AND p.catalog_id = @catalog';

/** Of the products that each outlet sells. Stock below zero is worth nothing. */
const holdingsOf = (scope: ReportScope, condition = IS_SOLD) =>
  readOutlets<Holding>(
    scope,
    `SELECT p.id AS product_id, p.name AS product, p.sku, ${CATEGORY_SQL} AS category, coalesce(i.quantity, 0) AS quantity, ${BASE_UNIT_SQL} AS unit,
       ${LOW_STOCK_THRESHOLD_SQL} AS threshold, p.cost_cents AS unit_cost_cents,
       coalesce(listing.price_cents, p.price_cents) AS unit_price_cents
     FROM products p LEFT JOIN store_products listing ON listing.product_id = p.id AND listing.store_id = @store
     LEFT JOIN inventory i ON i.product_id = p.id AND i.store_id = @store AND i.deleted_at IS NULL
     WHERE p.deleted_at IS NULL AND ${condition} ORDER BY p.name`,
  ).map(valued);

/** Also goods that the outlet does not sell: nobody would look for what was received as one of those. */
export const goodsAt = (scope: ReportScope) => holdingsOf(scope, 'i.quantity > 0');

const valued = <T extends Pick<Holding, 'quantity' | 'unit_cost_cents' | 'unit_price_cents'>>(row: T) => ({
  ...row,
  cost_available: row.unit_cost_cents !== null,
  estimated_cost_value_cents: Math.round(Math.max(0, row.quantity) * (row.unit_cost_cents ?? 0)),
  estimated_value_cents: Math.round(Math.max(0, row.quantity) * row.unit_price_cents),
});

interface DepotHolding extends Holding {
  depot_id: string;
  store_name: string;
}

/** What lies in the business's depots, which belong to no outlet. */
function depotHoldingsOf({ cloud, outlets: [days] }: ReportScope) {
  if (!days) return [];
  const { id: store, merchant_id: merchant } = days.store;
  return cloud.db
    .all<DepotHolding>(
      `SELECT l.id AS depot_id, l.name AS store_name, p.id AS product_id, p.name AS product, p.sku, ${CATEGORY_SQL} AS category,
         total(b.quantity_base) AS quantity, ${BASE_UNIT_SQL} AS unit, p.cost_cents AS unit_cost_cents, p.price_cents AS unit_price_cents
       FROM inventory_locations l JOIN inventory_balances b ON b.location_id = l.id JOIN products p ON p.id = b.product_id
       WHERE l.merchant_id = @merchant AND l.location_type = 'warehouse' AND l.deleted_at IS NULL AND p.deleted_at IS NULL
       GROUP BY l.id, p.id HAVING quantity > 0 ORDER BY p.name`,
      { store, merchant },
    )
    .map(valued);
}

/** Depots stand beside all outlets. Who chooses some of them asks for these alone. */
const hasDepots = ({ query: { store_ids, store_id, audience } }: ReportScope) => !(store_ids || store_id || audience);

export const depotsBeside = (scope: ReportScope) => (hasDepots(scope) ? depotHoldingsOf(scope) : []);

/** Without the category, which a phone would show in place of the product's name. */
const withoutCategory = ({ category, ...row }: ReturnType<typeof goodsAt>[number]) => row;

const stockOf = (scope: ReportScope) => holdingsOf(scope).map(withoutCategory);

const inStock = (scope: ReportScope) => [
  ...goodsAt(scope).map(withoutCategory),
  ...depotsBeside(scope).map(({ category, depot_id, ...row }) => row),
];

const STOCK_BASIS = 'Without goods on their way, in vans or set aside';

/** No sum: two outlets that lack one product are both told of the same cartons. */
function withDepot<T extends { product_id: string }>(scope: ReportScope, rows: T[]) {
  const inDepots = Map.groupBy(depotHoldingsOf(scope), (row) => row.product_id);
  return rows.map((row) => ({
    ...row,
    in_depot: roundQuantity(sumBy(inDepots.get(row.product_id) ?? [], ({ quantity }) => quantity)),
  }));
}

const byCost = (a: { estimated_cost_value_cents: number }, b: typeof a) =>
  b.estimated_cost_value_cents - a.estimated_cost_value_cents;

/** Days that are still to come would slow the pace of sales. */
function daysSoFar({ cloud, outlets: [days] }: ReportScope): number {
  if (!days) return 1;
  const today = days.dayOf(cloud.nowIso());
  return clamp(dayCount({ first: days.first, last: today }), 1, dayCount(days));
}

function coverOf(scope: ReportScope) {
  const lines = linesOf(scope, salesAmong(ticketsOf(scope)));
  const sold = Map.groupBy(lines, (line) => line.ticket.store_id + line.product_id);
  const days = daysSoFar(scope);
  return stockOf(scope).map((row) => {
    const sold_quantity = roundQuantity(
      sumBy(sold.get(row.store_id + row.product_id) ?? [], (line) => line.base_quantity),
    );
    const [daily, left] = [sold_quantity / days, Math.max(0, row.quantity)];
    return {
      ...row,
      sold_quantity,
      cover_days: daily > 0 ? Math.floor(left / daily) : null,
      reorder_quantity: Math.max(0, Math.ceil(daily * WANTED_COVER_DAYS - left)),
    };
  });
}

const newestFirst = <T extends { at: string }>(rows: T[]) => rows.sort((a, b) => b.at.localeCompare(a.at));

/** A floor goes by its outlet's name: all floors have one name. */
const placeSql = (locationId: string) => `(SELECT CASE WHEN l.location_type = 'floor' THEN s.name ELSE l.name END
  FROM inventory_locations l LEFT JOIN stores s ON s.id = l.store_id WHERE l.id = ${locationId})`;

/** Their movements are filed under one of the outlets. */
const NOT_OF_DEPOTS = `coalesce(m.location_id, '') NOT IN
  (SELECT id FROM inventory_locations WHERE location_type = 'warehouse')`;

/** A count may be typed anew for so long, also after midnight, and is one change all the same. */
const anHourFrom = (time: string, sign: '+' | '-') => `strftime('%Y-%m-%dT%H:%M:%fZ', ${time}, '${sign}1 hour')`;

interface Wanted {
  /** Over a movement `m`. */
  condition?: string;
  /** When it counts and for how much, where that is not what the movement says. */
  time?: string;
  change?: string;
  /** By the ids of their movements, each of which is `missed` beside its `m`. */
  missing?: JsonRecord;
}

/** Through the list once, however long that is. */
const MISSED = `(SELECT key, value ->> 'at' AS at, value ->> 'quantity' AS quantity FROM json_each(@missing)) missed
  CROSS JOIN inventory_adjustments m ON m.id = missed.key`;

const movementsOf = (
  scope: ReportScope,
  { condition = 'TRUE', time = 'm.created_at', change = 'm.quantity_change', missing }: Wanted,
) =>
  newestFirst(
    readOutlets<{
      movement_id: string;
      at: string;
      adjustment_type: string;
      staff_name: string | null;
      reason: string | null;
      quantity: number;
      estimated_cost_value_cents: number;
    }>(
      scope,
      `SELECT min(m.id) AS movement_id, min(${time}) AS at, coalesce(p.name, 'Product') AS product,
         ${CHANGE_TYPE_SQL} AS adjustment_type,
         coalesce(${placeSql('m.location_id')}, (SELECT name FROM stores WHERE id = @store)) AS location,
         ${namedBySql('inventory', 'm.id', 'm.adjusted_by')} AS staff_name,
         m.reason, sum(${change}) AS quantity, ${BASE_UNIT_SQL} AS unit,
         round(sum(${change}) * coalesce(p.cost_cents, 0)) AS estimated_cost_value_cents
       FROM ${missing ? MISSED : 'inventory_adjustments m'} LEFT JOIN products p ON p.id = m.product_id
       WHERE m.store_id = @store AND ${time} >= ${anHourFrom('@from', '-')} AND ${time} < ${anHourFrom('@to', '+')} AND ${condition}
         AND ${hasDepots(scope) ? 'TRUE' : NOT_OF_DEPOTS}
       GROUP BY ${ONE_CHANGE_SQL} HAVING min(${time}) >= @from AND min(${time}) < @to`,
      missing && { missing: JSON.stringify(missing) },
    ),
  ).map((row) => ({
    ...row,
    adjustment_type: labelOf(row.adjustment_type),
    reason: row.reason && stockReasonText(row.reason),
  }));

/**
 * The same person has put the same goods into isolation that day, as often as they had taken them off the floor for it by then. What
 * is only said to have gone there is lost. All of a day are asked at once, as somebody may set aside thousands.
 */
const isIsolatedSql = (among: string) => `(${leftForIsolationSql('m')}
  AND m.id IN (SELECT id FROM (
    SELECT id, has_left, row_number() OVER (PARTITION BY alike, has_left ORDER BY created_at, id) AS turn,
      sum(1 - has_left) OVER (PARTITION BY alike) AS came
    FROM (SELECT id, created_at, has_left,
        json_array(product_id, store_id, adjusted_by, date(created_at), iif(has_left, 0 - quantity_change, quantity_change)) AS alike
      FROM (SELECT *, ${leftForIsolationSql('one')} AS has_left FROM inventory_adjustments one WHERE ${among} AND (${leftForIsolationSql('one')}
        OR ${cameToIsolationSql('one')}))))
  WHERE has_left AND turn <= came))`;

/**
 * Over a movement `m` that takes goods away. What is said to leave for a sale that never comes is lost, and nothing else that is
 * moved for one: whoever packs, or puts back, may have been put right. What goes from the floor to isolation may yet come back.
 * `among`: where all movements `one` of its day are found.
 */
const isLossSql = (among: string) => `CASE WHEN m.reference_type IN ${OF_SALE.list}
  THEN m.reference_type <> 'return' AND NOT EXISTS (SELECT 1 FROM transactions sale WHERE sale.id = m.reference_id)
  ELSE (m.reference_type = 'count' OR m.adjustment_type IN ${LOSSES.list}) AND NOT ${isIsolatedSql(among)} END`;

export const IS_LOSS = isLossSql('TRUE');

const IN_PERIOD =
  "one.store_id = @store AND one.created_at >= date(@from, '-1 day') AND one.created_at < date(@to, '+2 days')";

type Change = ReturnType<typeof movementsOf>[number];

/** A count's losses are named by whoever has counted, but for what others have entered after it. */
function withLateEntries({ cloud }: ReportScope, losses: Change[]): Change[] {
  const late = lateEntriesOf(cloud, losses);
  return losses.flatMap((loss) => {
    const entries = late.get(loss.movement_id) ?? [];
    const part = (quantity: number, more?: Partial<Change>) => ({
      ...loss,
      quantity: 0 - quantity,
      estimated_cost_value_cents: Math.round((loss.estimated_cost_value_cents * quantity) / (0 - loss.quantity)),
      ...more,
    });
    const rest = withoutDust(0 - loss.quantity - sumBy(entries, ({ quantity }) => quantity));
    return [
      ...(rest > 0 ? [part(rest)] : []),
      ...entries.map(({ quantity, staff_name }) => part(quantity, { staff_name, reason: 'Heard of after the count' })),
    ];
  });
}

/** What was sent off is lost from the day on which that is clear: nobody reads again of the month before. */
function lossesOf(scope: ReportScope, isAsideOnly = false) {
  const storeIds = scope.outlets.map(({ store }) => store.id);
  const missing = missingOnTheMove(scope.cloud, storeIds, { isAsideOnly });
  const isLost = ({ quantity }: Change) => quantity < 0;
  const changes = [
    ...withLateEntries(scope, movementsOf(scope, { condition: isLossSql(IN_PERIOD) }).filter(isLost)),
    ...movementsOf(scope, { condition: neverArrivedSql(scope.cloud), time: ARRIVED_BY }),
    ...movementsOf(scope, { time: 'missed.at', change: '-missed.quantity', missing: Object.fromEntries(missing) }),
  ];
  return newestFirst(changes.filter(isLost));
}

/**
 * Without goods that were elsewhere at each count. To find those takes long, and they are judged by chance, so a day more may
 * find them or not.
 */
export const recordedLossesOf = (scope: ReportScope) => lossesOf(scope, true);

const costSql = (line: string) => `(SELECT round(total(${line}))
  FROM shipment_lines l LEFT JOIN products p ON p.id = l.product_id WHERE l.shipment_id = t.id) AS cost`;

/** A transfer between two of the outlets is found at both, and listed once. */
function shipmentsOf(scope: ReportScope, columns: string, from: string) {
  const found = readOutlets<{ id: string; at: string; status: string; cost: number }>(
    scope,
    `SELECT t.id, ${columns}, t.reference_number AS reference, t.created_at AS at, t.status
     FROM ${from} AND t.deleted_at IS NULL AND t.created_at >= @from AND t.created_at < @to`,
  );
  return newestFirst(groupsOf(found, ({ id }) => id).map(([first]) => first)).map(({ id, cost, status, ...row }) => ({
    ...row,
    status: labelOf(status),
    total_cost_cents: status === 'cancelled' ? 0 : cost,
    received_cost_cents: ['received', 'completed'].includes(status) ? cost : 0,
  }));
}

export const STOCK_REPORTS = {
  stock_on_hand: (scope) => ({ rows: inStock(scope), basis: STOCK_BASIS, isOfNow: true }),
  stock_valuation: (scope) => ({ rows: inStock(scope).sort(byCost), basis: STOCK_BASIS, isOfNow: true }),

  low_stock: (scope) => ({
    rows: withDepot(scope, stockOf(scope))
      .filter(({ quantity, threshold }) => classifyStockStatus(quantity, threshold) !== 'in_stock')
      .sort((a, b) => a.quantity - b.quantity),
    isOfNow: true,
  }),

  cover_reorder: (scope) => ({
    rows: withDepot(scope, coverOf(scope))
      .filter((row) => row.cover_days !== null)
      .sort((a, b) => Number(a.cover_days) - Number(b.cover_days)),
    basis: `Today's stock at the period's pace of sales; reorder fills it up to ${WANTED_COVER_DAYS} days`,
  }),

  dead_stock: (scope) => ({
    rows: coverOf(scope)
      .filter((row) => row.quantity > 0 && row.sold_quantity === 0)
      .sort(byCost),
    basis: 'In stock today, and not sold in the period',
  }),

  stock_movements: (scope) => ({ rows: movementsOf(scope, {}), basis: "Base units at today's cost" }),

  shrinkage: (scope) => ({
    rows: lossesOf(scope).map((row) => ({
      ...row,
      reason: row.reason || row.adjustment_type,
      quantity: -row.quantity,
      estimated_cost_value_cents: Math.abs(row.estimated_cost_value_cents),
    })),
    basis:
      "Losses and short counts, at today's cost. Isolated goods count once they are written off, or have lain there for more than four weeks. So do transfers that nobody has received after three days, and goods that were on the road for two weeks or elsewhere at one count after the other",
  }),

  transfers: (scope) => ({
    rows: shipmentsOf(
      scope,
      `t.id AS transfer_id, ${placeSql('t.source_location_id')} AS source,
       ${placeSql('t.destination_location_id')} AS destination, ${costSql('l.base_quantity * p.cost_cents')}`,
      'transfers t WHERE @store IN (t.source_store_id, t.destination_store_id)',
    ),
  }),

  purchase_orders: (scope) => ({
    rows: shipmentsOf(
      scope,
      // As on the delivery's own paper, where goods without a cost add nothing.
      `t.id AS consignment_id, (SELECT name FROM suppliers WHERE id = t.supplier_id) AS supplier_name,
       ${costSql('l.quantity * l.cost_per_unit')}`,
      'consignments t WHERE t.store_id = @store',
    ),
  }),
} satisfies Record<string, ReportReader>;
