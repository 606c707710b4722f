// The money of the road, each sum on the day on which it came or went. People are paid by it, so nothing that happens
// later may change a day that is over: it counts on its own day, above or below zero.

import { bookingChangesSql, bookingWasChangedSql } from '../orders/booking-changes.ts';
import { CALLED_OFF, calledOffAtSql } from '../orders/called-off.ts';
import { deliveredAtSql, wasDeliveredLaterSql } from '../orders/delivery-time.ts';
import { DELIVERED, HANDED_OVER, NOT_REQUIRED } from '../orders/fulfillment-stage.ts';
import { isShortRefundSql, SUPPLIED_SHARE_SQL } from '../orders/short-supply.ts';

export type MoneyKind = 'van' | 'collected' | 'booked' | 'returned';

/** Whose money, and of which days. */
export interface Asked {
  /** The outlet's id, as the query binds it. */
  store: string;
  /** Over a sale `s`. */
  sale: string;
  /** Over a ledger row `ct`. */
  entry: string;
  isThen(time: string): string;
}

export const inDays = (since: string, until?: string): Pick<Asked, 'isThen'> => ({
  isThen: (time) => `${time} >= ${since}${until ? ` AND ${time} < ${until}` : ''}`,
});

/** The money of the visits `v` at the outlet ?1 that fit `condition`, on these days. */
export function ofVisits(condition: string, days: ReturnType<typeof inDays>): Asked {
  // With EXISTS, SQLite would join them, and look through all visits first.
  const isOne = (id: string) => `(SELECT ${condition} FROM agent_visits v WHERE v.id = ${id})`;
  return { store: '?1', sale: isOne('s.visit_id'), entry: isOne('ct.visit_id'), ...days };
}

/** Over a sale `s`: nobody is paid for what was missing, whatever was handed back for it. */
const LEFT_BEHIND = 's.short_supply_goods_cents';
const SOLD = `(s.total_cents - ${LEFT_BEHIND})`;

const IS_CALLED_OFF = CALLED_OFF.sql('s.lifecycle_status');

const DELIVERED_AT = deliveredAtSql('s.');
const IS_DELIVERED = `s.fulfillment_status IN ${DELIVERED.list}`;

const HANDED_OVER_AT = `iif(${IS_DELIVERED}, ${DELIVERED_AT}, s.placed_at)`;

/** Null where nobody noted it. Such a sale never counted. */
const CALLED_OFF_AT = `(SELECT ${calledOffAtSql('own')} FROM transactions own WHERE own.id = s.id)`;

const PACKED_SHORT_AT = `COALESCE((SELECT iif(json_valid(own.metadata), own.metadata ->> '$.shortPick.decidedAt', NULL)
  FROM transactions own WHERE own.id = s.id), s.placed_at)`;

/** Over a sale `s`: it stands, or stood for some time from `since` on. */
export const hasStood = (since: string): string =>
  `(s.deleted_at IS NULL AND (NOT ${IS_CALLED_OFF} OR COALESCE(${CALLED_OFF_AT} > ${since}, FALSE)))`;

/** Goods that came back: the return `t`, `r` in short, of a sale `s`. An exchange brings nothing back, nor does a refund for missing ones. */
const IS_RETURN = `r.status = 'completed' AND t.deleted_at IS NULL AND t.payment_method IS NOT 'replacement'
  AND +s.fulfillment_status IN ${HANDED_OVER.list} AND NOT ${isShortRefundSql('t')}`;

/** What was given back of an order before the rest was handed over counts with that. */
const CAME_BACK_AHEAD = `iif(${IS_DELIVERED}, t.created_at < ${DELIVERED_AT}, FALSE)`;

const RETURNS = 'transactions t CROSS JOIN sale_returns r ON r.id = t.id CROSS JOIN sales s ON s.id = r.sale_id';
const RETURNS_OF_SALES =
  'sales s CROSS JOIN sale_returns r ON r.sale_id = s.id CROSS JOIN transactions t ON t.id = r.id';

const IS_BOOKED = `(COALESCE(+s.fulfillment_status, '${NOT_REQUIRED}') <> '${NOT_REQUIRED}'
  AND (NOT ${IS_DELIVERED} OR ${wasDeliveredLaterSql('s.')}))`;
const IS_HANDED_OVER = `+s.fulfillment_status IN ${HANDED_OVER.list}`;
const IS_UNDONE = `s.deleted_at IS NULL AND ${IS_CALLED_OFF}`;

/** Over a sale `s`: it was called off when its goods had been handed over. */
const UNDONE_AFTERWARDS = `${IS_UNDONE} AND ${IS_HANDED_OVER} AND ${CALLED_OFF_AT} > ${HANDED_OVER_AT}`;

const WAS_CHANGED = bookingWasChangedSql('s.');
const BOOKING_CHANGES = `sales s CROSS JOIN ${bookingChangesSql('s.')} change`;

/** As it was booked at first. */
const FIRST_TOTAL = `(s.total_cents - iif(${WAS_CHANGED},
  (SELECT COALESCE(SUM(value ->> '$.cents'), 0) FROM ${bookingChangesSql('s.')}), 0))`;

interface Movement {
  kind: MoneyKind;
  at: string;
  cents: string;
  /** It goes, and comes off. */
  goes?: true;
  /** The first row belongs to the outlet. */
  from: 'sales s' | 'money_movements ct' | typeof RETURNS | typeof RETURNS_OF_SALES | typeof BOOKING_CHANGES;
  where: string;
}

const MOVEMENTS: Movement[] = [
  {
    kind: 'van',
    at: 's.placed_at',
    cents: SOLD,
    from: 'sales s',
    where: `s.fulfillment_status = '${NOT_REQUIRED}' AND ${hasStood('s.placed_at')}`,
  },
  {
    kind: 'van',
    at: DELIVERED_AT,
    cents: SOLD,
    from: 'sales s',
    where: `${IS_DELIVERED} AND ${hasStood(DELIVERED_AT)}`,
  },
  {
    kind: 'van',
    at: CALLED_OFF_AT,
    cents: SOLD,
    goes: true,
    from: 'sales s',
    where: UNDONE_AFTERWARDS,
  },
  // It stays when the order is delivered.
  {
    kind: 'booked',
    at: 's.placed_at',
    cents: FIRST_TOTAL,
    from: 'sales s',
    where: `${IS_BOOKED} AND ${hasStood('s.placed_at')}`,
  },
  {
    kind: 'booked',
    at: `change.value ->> '$.at'`,
    cents: `(change.value ->> '$.cents')`,
    from: BOOKING_CHANGES,
    where: `${WAS_CHANGED} AND ${IS_BOOKED} AND ${hasStood('s.placed_at')}`,
  },
  {
    kind: 'booked',
    at: PACKED_SHORT_AT,
    cents: LEFT_BEHIND,
    goes: true,
    from: 'sales s',
    where: `s.short_supply_goods_cents > 0 AND ${IS_BOOKED} AND ${hasStood('s.placed_at')}`,
  },
  {
    kind: 'booked',
    at: CALLED_OFF_AT,
    cents: SOLD,
    goes: true,
    from: 'sales s',
    where: `${IS_UNDONE} AND ${IS_BOOKED} AND ${CALLED_OFF_AT} > s.placed_at`,
  },
  {
    kind: 'collected',
    at: 'ct.at',
    cents: 'ct.cents',
    from: 'money_movements ct',
    where: `ct.kind IN ('payment', 'payment_back')`,
  },
  {
    kind: 'returned',
    at: 't.created_at',
    cents: 'r.total_refund_cents',
    from: RETURNS,
    where: `t.total_cents <= 0 AND ${IS_RETURN} AND NOT ${CAME_BACK_AHEAD} AND ${hasStood('t.created_at')}`,
  },
  {
    kind: 'returned',
    at: DELIVERED_AT,
    cents: 'r.total_refund_cents',
    from: RETURNS_OF_SALES,
    where: `${IS_DELIVERED} AND ${IS_RETURN} AND ${CAME_BACK_AHEAD} AND ${hasStood(DELIVERED_AT)}`,
  },
  {
    kind: 'returned',
    at: CALLED_OFF_AT,
    cents: 'r.total_refund_cents',
    goes: true,
    from: RETURNS_OF_SALES,
    where: `${IS_UNDONE} AND ${IS_RETURN} AND ${CALLED_OFF_AT} > iif(${CAME_BACK_AHEAD}, ${DELIVERED_AT}, t.created_at)`,
  },
];

const outletOf = (from: string): string => `${from.split(' ', 2)[1]}.store_id`;

/**
 * A row for each time that such money came or went: its `kind`, `at`, `cents`, `visitId`, `saleId` and, of a collection,
 * `entryId`. What goes is below zero, and so is its `sign`. Of a van sale that was booked before, `bookedAt` says when, and
 * `stopId` at which visit it was handed over: the money is the one's who sold it.
 */
export const datedMoneySql = (
  { store, sale, entry, isThen }: Pick<Asked, 'sale' | 'entry' | 'isThen'> & Partial<Asked>,
  ...kinds: MoneyKind[]
): string =>
  MOVEMENTS.filter(({ kind }) => kinds.includes(kind))
    .map(({ kind, at, cents, goes, from, where }) => {
      const isEntry = kind === 'collected';
      const sign = isEntry ? `iif(ct.kind = 'payment', 1, -1)` : goes ? -1 : 1;
      return `SELECT '${kind}' AS kind, ${at} AS at, ${goes ? -1 : 1} * ${cents} AS cents, ${sign} AS sign,
        ${isEntry ? 'ct.visit_id' : 's.visit_id'} AS visitId, ${isEntry ? 'ct.sale_id' : 's.id'} AS saleId,
        ${isEntry ? 'ct.entry_id' : 'NULL'} AS entryId,
        ${kind === 'van' ? 'COALESCE(s.fulfillment_visit_id, s.visit_id)' : isEntry ? 'ct.visit_id' : 's.visit_id'} AS stopId,
        ${kind === 'van' ? `iif(${IS_BOOKED}, s.placed_at, NULL)` : 'NULL'} AS bookedAt
        FROM ${from} WHERE ${store ? `${outletOf(from)} = ${store}` : 'TRUE'} AND ${isEntry ? entry : sale} AND ${isThen(at)} AND ${where}`;
    })
    .join(' UNION ALL ');

/** Of what its lines cost, so much was paid for a sale `s`: a coupon takes its share off each. */
const PAID_SHARE = `min(1, COALESCE(1.0 * s.total_cents / (SELECT NULLIF(SUM(own.subtotal_cents), 0)
  FROM sale_items own WHERE own.sale_id = s.id AND own.deleted_at IS NULL), 1))`;

// e.g. asked = { store: '?1', sale: 'TRUE', entry: 'TRUE', isThen: () => 'TRUE' }
// e.g. products = '(?2)'

/** How much of each of the `products`, a list in SQL, was handed over, less what was voided. Returns take nothing off. */
export const productsSoldSql = (asked: Parameters<typeof datedMoneySql>[0], products: string): string => `
  SELECT line.product_id AS productId, TOTAL(money.sign * round(${SUPPLIED_SHARE_SQL} * ${PAID_SHARE} * line.subtotal_cents)) AS revenue,
    TOTAL(money.sign * round(${SUPPLIED_SHARE_SQL} * COALESCE(line.base_quantity, line.quantity, line.selected_quantity), 4)) AS units
  FROM (${datedMoneySql(asked, 'van')}) money JOIN sales s ON s.id = money.saleId
    JOIN sale_items line ON line.sale_id = s.id AND line.deleted_at IS NULL
  WHERE line.product_id IN ${products} GROUP BY line.product_id`;

/**
 * Over a visit `v`: when the last of the sales that were made or delivered there was called off, if one was. What was work
 * when the day was over stays work.
 */
export const WORK_UNDONE_AT = `(SELECT MAX(${CALLED_OFF_AT}) FROM sales s
  WHERE (s.visit_id = v.id OR s.fulfillment_visit_id = v.id) AND s.deleted_at IS NULL AND ${IS_CALLED_OFF})`;

/** For `PRODUCTIVE_VISIT_PRED` and `WORK_UNDONE_AT` of a visit that counts on `day`. */
export const wasWorkOn = (
  day: string,
  visit: { isWork: number; undoneAt: string | null },
  dayOf: (time: string) => string | null,
): boolean => visit.isWork === 1 || (visit.undoneAt !== null && (dayOf(visit.undoneAt) ?? '') > day);
