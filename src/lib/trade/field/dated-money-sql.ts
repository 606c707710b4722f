// The money of the road, each sum on the day on which it came or went. People are paid by it, so nothing that happens
// later may change a day that is over: it counts on its own day, above or below zero.

import { BEYOND_SALE } from '../money/ledger-cause.ts';
import { clearingSql, movesBalanceSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from '../money/payment-methods.ts';
import { bookingChangesSql, bookingWasChangedSql } from '../orders/booking-changes.ts';
import { CALLED_OFF, VOIDED } from '../orders/called-off.ts';
import { deliveredAtSql, wasDeliveredLaterSql } from '../orders/delivery-time.ts';
import { DELIVERED, HANDED_OVER, NOT_REQUIRED } from '../orders/fulfillment-stage.ts';
import { leftBehindSql, soldCentsSql, soldQuantitySql, soldTotalSql } from '../orders/short-supply.ts';
import { wordGroup } from '../word-group.ts';

type MoneyKind = 'van' | 'collected' | 'booked' | 'returned';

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

/** The money of the visits `v` at the outlet ?1 that fit `condition`, on the days that `isThen` lets through. */
export function ofVisits(condition: string, isThen: Asked['isThen']): Asked {
  const isOne = (id: string) =>
    `${id} IS NOT NULL AND EXISTS (SELECT 1 FROM agent_visits v WHERE v.id = ${id} AND ${condition})`;
  return { store: '?1', sale: isOne('s.visit_id'), entry: isOne('ct.visit_id'), isThen };
}

/** The first of these in a column of JSON. */
const inJson = (column: string, ...paths: string[]): string =>
  `iif(json_valid(${column}), COALESCE(${paths.map((path) => `${column} ->> '$.${path}'`).join(', ')}, NULL), NULL)`;

const ofTransaction = (...paths: string[]): string =>
  `(SELECT ${inJson('own.metadata', ...paths)} FROM transactions own WHERE own.id = s.id)`;

const SOLD = soldTotalSql('s');
const LEFT_BEHIND = leftBehindSql('s');

const IS_CALLED_OFF = CALLED_OFF.sql('s.lifecycle_status');

const DELIVERED_AT = deliveredAtSql('s.');
const IS_DELIVERED = `s.fulfillment_status IN ${DELIVERED.list}`;

const HANDED_OVER_AT = `iif(${IS_DELIVERED}, ${DELIVERED_AT}, s.placed_at)`;

/** Null where nobody noted it. Such a sale never counted. */
const CALLED_OFF_AT = ofTransaction('cancelledAt', 'void.at', 'shortPick.decidedAt');

const PACKED_SHORT_AT = `COALESCE(${ofTransaction('shortPick.decidedAt')}, s.placed_at)`;

/** Over a sale `s`: it stands, or stood for some time from `since` on. */
const hasStood = (since: string): string =>
  `(s.deleted_at IS NULL AND (NOT ${IS_CALLED_OFF} OR COALESCE(${CALLED_OFF_AT} > ${since}, FALSE)))`;

const AT_ONCE = wordGroup(...PAYMENT_ENTRIES.words.filter((type) => !CLEARS_LATER.includes(type)));

const HANDED_BACK_AT = `(SELECT COALESCE(${CALLED_OFF_AT}, '') FROM sales s
  WHERE s.id = ct.transaction_id AND ct.type = 'payment' AND ${BEYOND_SALE.sql('ct.cause')} AND s.payment_method = 'cash' AND ${VOIDED.sql('s.lifecycle_status')})`;

/** Null for what has brought nothing. Two tills may settle a cheque differently, and then it came in before it bounced. */
const clearedAt = (row: string): string => `CASE ${clearingSql(row)}
  WHEN 'cleared' THEN COALESCE(${inJson(`${row}.cheque_details`, 'cleared_at')}, ${row}.created_at)
  WHEN 'bounced' THEN ${inJson(`${row}.cheque_details`, 'cleared_at')} END`;

const BOUNCED_AT = `iif(${clearingSql('ct')} = 'bounced', COALESCE(${inJson('ct.cheque_details', 'bounced_at')}, ''), NULL)`;

const cameInAt = (row: string): string =>
  `iif(${row}.type IN ${CLEARS_LATER.list}, ${clearedAt(row)}, ${row}.created_at)`;

const GONE_AT = `iif(ct.type IN ${CLEARS_LATER.list}, ${BOUNCED_AT}, ${HANDED_BACK_AT})`;

/** Goods that came back: the return `t`, `r` in short, of a sale `s`. An exchange brings nothing back. */
const RETURNS = `sale_returns r
  CROSS JOIN transactions t ON t.id = r.id AND t.deleted_at IS NULL AND t.payment_method IS NOT 'replacement'
  CROSS JOIN sales s ON s.id = r.sale_id AND r.status = 'completed' AND s.fulfillment_status IN ${HANDED_OVER.list}`;

/** What an order was packed without is handed back before the rest is handed over. */
const CAME_BACK_AT = `max(t.created_at, ${HANDED_OVER_AT})`;

const IS_BOOKED = `(COALESCE(+s.fulfillment_status, '${NOT_REQUIRED}') <> '${NOT_REQUIRED}'
  AND (NOT ${IS_DELIVERED} OR ${wasDeliveredLaterSql('s.')}))`;
const IS_HANDED_OVER = `+s.fulfillment_status IN ${HANDED_OVER.list}`;
const IS_UNDONE = `s.deleted_at IS NULL AND ${IS_CALLED_OFF}`;
const OF_CHEQUE = `ct.type IN ${CLEARS_LATER.list} AND ct.deleted_at IS NULL`;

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
  from: 'sales s' | 'money_movements ct' | typeof RETURNS | typeof BOOKING_CHANGES;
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
    where: `${IS_UNDONE} AND ${IS_HANDED_OVER} AND ${CALLED_OFF_AT} > ${HANDED_OVER_AT}`,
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
  { kind: 'returned', at: CAME_BACK_AT, cents: 'r.total_refund_cents', from: RETURNS, where: hasStood(CAME_BACK_AT) },
  {
    kind: 'returned',
    at: CALLED_OFF_AT,
    cents: 'r.total_refund_cents',
    goes: true,
    from: RETURNS,
    where: `${IS_UNDONE} AND ${CALLED_OFF_AT} > ${CAME_BACK_AT}`,
  },
];

const outletOf = (from: string): string => `${from.split(' ', 2)[1]}.store_id`;

/**
 * A row for each time that such money came or went: its `kind`, `at`, `cents`, `visitId`, `saleId` and, of a collection,
 * `entryId`. What goes is below zero, and of a sale so is its `sign`. Of a van sale that was booked before, `bookedAt` says when, and
 * `stopId` at which visit it was handed over: the money is the one's who sold it.
 */
export const datedMoneySql = ({ store, sale, entry, isThen }: Asked, ...kinds: MoneyKind[]): string =>
  MOVEMENTS.filter(({ kind }) => kinds.includes(kind))
    .map(({ kind, at, cents, goes, from, where }) => {
      const isEntry = kind === 'collected';
      const sign = goes ? -1 : 1;
      return `SELECT '${kind}' AS kind, ${at} AS at, ${sign} * ${cents} AS cents, ${sign} AS sign,
        ${isEntry ? 'ct.visit_id' : 's.visit_id'} AS visitId, ${isEntry ? 'ct.sale_id' : 's.id'} AS saleId,
        ${isEntry ? 'ct.entry_id' : 'NULL'} AS entryId,
        ${kind === 'van' ? 'COALESCE(s.fulfillment_visit_id, s.visit_id)' : isEntry ? 'ct.visit_id' : 's.visit_id'} AS stopId,
        ${kind === 'van' ? `iif(${IS_BOOKED}, s.placed_at, NULL)` : 'NULL'} AS bookedAt
        FROM ${from} WHERE ${outletOf(from)} = ${store} AND ${isEntry ? entry : sale} AND ${isThen(at)} AND ${where}`;
    })
    .join(' UNION ALL ');

// e.g. asked = { store: '?1', sale: 'TRUE', entry: 'TRUE', isThen: () => 'TRUE' }
// e.g. products = '(?2)'

/** How much of each of the `products`, a list in SQL, was handed over, less what was taken back. */
export const productsSoldSql = (asked: Asked, products: string): string => `
  SELECT line.product_id AS productId, TOTAL(money.sign * ${soldCentsSql('s')}) AS revenue,
    TOTAL(money.sign * ${soldQuantitySql('s', 'COALESCE(line.base_quantity, line.quantity, line.selected_quantity)')}) AS units
  FROM (${datedMoneySql(asked, 'van')}) money JOIN sales s ON s.id = money.saleId
    JOIN sale_items line ON line.sale_id = s.id AND line.deleted_at IS NULL
  WHERE line.product_id IN ${products} GROUP BY line.product_id`;

const PAID_BEFORE = `(SELECT COALESCE(SUM(earlier.amount_cents), 0) FROM payment_allocations earlier
    JOIN credit_transactions paid ON paid.id = earlier.credit_transaction_id
  WHERE earlier.sale_id = s.id AND earlier.deleted_at IS NULL AND earlier.status = 'applied'
    AND ${cameInAt('paid')} || earlier.id < ${cameInAt('ct')} || share.id)`;

/** Two rows of one sale may share an instant. */
const orderOf = (entry: string): string => `${cameInAt(entry)} || ${entry}.id`;

/**
 * A charge takes from an account, and anything else brings money to it. An adjustment undoes one of the two, as a void
 * does, and makes it less. Only an order that was never charged to the account brings money when it is cancelled.
 */
const IS_TAKEN = `iif(entry.type <> 'adjustment', entry.amount_cents > 0,
  entry.amount_cents < 0 AND (entry.transaction_id IS NULL OR EXISTS (SELECT 1 FROM credit_transactions charge
    WHERE charge.transaction_id = entry.transaction_id AND charge.type = 'debit' AND charge.deleted_at IS NULL)))`;

/** What had come in before `ct` and was left when `spent` was charged. Below zero, so much of `ct` was gone by then. */
const OLDER_CREDIT = '(SUM(entry.amount_cents) - c.credit_balance_cents)';

/** The oldest credit is spent first. With 20 from before and 50 from `ct`, a charge of 30 takes 10 of `ct`. */
const CREDIT_SPENT = `(SELECT max(0, min(${OLDER_CREDIT} - ct.amount_cents, spent.amount_cents) - max(0, ${OLDER_CREDIT}))
  FROM customers c JOIN credit_transactions entry ON entry.customer_id = c.id
  WHERE c.id = ct.customer_id AND (entry.created_at >= ct.created_at OR entry.type IN ${CLEARS_LATER.list})
    AND ${movesBalanceSql('entry')} AND ${orderOf('entry')} >= iif(${IS_TAKEN}, ${orderOf('spent')}, ${orderOf('ct')}))`;

const PAID_AT = cameInAt('ct');

const NEVER = '~';

const PAIR_UNDONE_AT = `NULLIF(min(COALESCE(iif(${IS_CALLED_OFF}, ${CALLED_OFF_AT}, NULL), '${NEVER}'),
  COALESCE(${GONE_AT}, '${NEVER}')), '${NEVER}')`;

/** How a collection `ct` pays a sale `s`, and with how much. */
const WAYS_TO_PAY = [
  {
    // What was paid ahead for goods that were missing is no part of the sale: of 25 and 15 for an order that came to 20,
    // the 20 of the first count. A share goes with its payment.
    cents: `iif(s.short_supply_goods_cents > 0, max(0, min(share.amount_cents, ${SOLD} - ${PAID_BEFORE})), share.amount_cents)`,
    from: `credit_transactions ct CROSS JOIN payment_allocations share ON share.credit_transaction_id = ct.id
      CROSS JOIN sales s ON s.id = share.sale_id AND share.deleted_at IS NULL
        AND (share.status = 'applied' OR share.status = 'reversed' AND ${GONE_AT} IS NOT NULL)`,
  },
  {
    // A cheque that was taken with the sale has no share.
    cents: `min(ABS(ct.amount_cents), ${SOLD})`,
    from: `credit_transactions ct CROSS JOIN sales s ON s.id = ct.transaction_id AND ct.type IN ${CLEARS_LATER.list}`,
  },
  {
    // Money that lay on the account when the sale was charged to it. What a cheque is to pay stays out of that.
    cents: `min(${CREDIT_SPENT}, ${SOLD})`,
    // In this order, or the planner pairs each sale with every payment of the outlet.
    from: `sales s CROSS JOIN credit_transactions spent ON spent.transaction_id = s.id
        AND spent.type = 'debit' AND spent.deleted_at IS NULL
        AND (s.payment_method NOT IN ${CLEARS_LATER.list} OR spent.cause = 'credit_spent')
      CROSS JOIN credit_transactions ct ON ct.customer_id = spent.customer_id AND ct.created_at < spent.created_at`,
  },
];

/**
 * Collections that pay a van sale of the same days, so that a sum of both holds them twice. The payment came at `paidAt`
 * and the goods went at `soldAt`. One of the two was undone at `undoneAt`, and counts only until then.
 */
export const countedTwiceRowsSql = ({ store, sale, entry, isThen }: Asked): string =>
  WAYS_TO_PAY.map(
    ({
      cents,
      from,
    }) => `SELECT ${PAID_AT} AS paidAt, ct.visit_id AS paidVisitId, ${HANDED_OVER_AT} AS soldAt, s.visit_id AS soldVisitId,
      ${PAIR_UNDONE_AT} AS undoneAt, ${cents} AS cents
      FROM ${from} WHERE ${outletOf(from)} = ${store} AND +s.store_id = ${store} AND +ct.store_id = ${store} AND ${entry} AND ${sale}
        AND (s.fulfillment_status = '${NOT_REQUIRED}' AND ${isThen('s.placed_at')} OR ${IS_DELIVERED} AND ${isThen(DELIVERED_AT)})
        AND (+ct.type IN ${AT_ONCE.list} AND ${isThen('ct.created_at')} OR ${OF_CHEQUE} AND ${isThen(PAID_AT)})
        AND ct.deleted_at IS NULL
        AND ${hasStood(HANDED_OVER_AT)} AND COALESCE(${GONE_AT} > ${PAID_AT}, TRUE)`,
  ).join(' UNION ALL ');

/** To take off a sum of sales and collections, as it stood at the end of the days: before `until`, or now. */
export const countedTwiceSql = (asked: Asked, until?: string): string =>
  `(SELECT COALESCE(SUM(cents), 0) FROM (${countedTwiceRowsSql(asked)})
    WHERE undoneAt IS NULL${until ? ` OR undoneAt >= ${until}` : ''})`;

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
