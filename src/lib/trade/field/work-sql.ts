// Which sales and payments count as field work. Every figure of the road is built from these, so that all agree.

import { movesBalanceSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from '../money/payment-methods.ts';
import { CALLED_OFF, VOIDED } from '../orders/called-off.ts';
import { HANDED_OVER, OPEN_STAGES } from '../orders/fulfillment-stage.ts';
import { soldTotalSql } from '../orders/short-supply.ts';

/** Over a sale `s`. A draft is work too. */
export const LIVE_SALE_PRED = `(s.deleted_at IS NULL AND NOT ${CALLED_OFF.sql('s.lifecycle_status')})`;

/** Booked, and not handed over yet. */
export const IS_OPEN_TICKET = `s.fulfillment_status IN ${OPEN_STAGES.list}`;

export const IS_SETTLED_SALE = `s.fulfillment_status IN ${HANDED_OVER.list}`;

/** Over a sale `s`: what it brings, without goods that it was packed without. */
export const SOLD_CENTS = soldTotalSql('s');

/** A void hands back the change, too, that was left on the account with a sale. */
const HANDED_BACK = `(ct.type = 'payment' AND EXISTS (SELECT 1 FROM sales
  WHERE id = ct.transaction_id AND payment_method = 'cash' AND ${VOIDED.sql('lifecycle_status')}))`;

/** Over a ledger row `ct`: money that has come in. It counts as `ABS(ct.amount_cents)`. */
export const COLLECTION_PRED = `(ct.type IN ${PAYMENT_ENTRIES.list} AND ${movesBalanceSql('ct')} AND NOT ${HANDED_BACK})`;

const PAID_BEFORE = `(SELECT COALESCE(SUM(earlier.amount_cents), 0) FROM payment_allocations earlier
  WHERE earlier.sale_id = s.id AND earlier.rowid < share.rowid AND earlier.deleted_at IS NULL AND earlier.status = 'applied')`;

/** Two rows of one sale may share an instant. */
const orderOf = (entry: string): string => `${entry}.created_at || ${entry}.id`;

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
  WHERE c.id = ct.customer_id AND entry.created_at >= ct.created_at AND ${movesBalanceSql('entry')}
    AND ${orderOf('entry')} >= iif(${IS_TAKEN}, ${orderOf('spent')}, ${orderOf('ct')}))`;

/** How a collection `ct` pays a sale `s`, and with how much. */
const WAYS_TO_PAY = [
  {
    // What was paid ahead for goods that were missing is no part of the sale: of 25 and 15 for an order that came to 20,
    // the 20 of the first count.
    cents: `iif(s.short_supply_goods_cents > 0, max(0, min(share.amount_cents, ${SOLD_CENTS} - ${PAID_BEFORE})), share.amount_cents)`,
    from: `credit_transactions ct JOIN payment_allocations share ON share.credit_transaction_id = ct.id
      JOIN sales s ON s.id = share.sale_id AND share.deleted_at IS NULL AND share.status = 'applied'`,
  },
  {
    // A cheque that was taken with the sale has no share.
    cents: `min(ABS(ct.amount_cents), ${SOLD_CENTS})`,
    from: `credit_transactions ct JOIN sales s ON s.id = ct.transaction_id AND ct.type IN ${CLEARS_LATER.list}`,
  },
  {
    // Money that lay on the account when the sale was charged to it. What a cheque is to pay stays out of that.
    cents: `min(${CREDIT_SPENT}, ${SOLD_CENTS})`,
    // In this order, or the planner pairs each sale with every payment of the outlet.
    from: `sales s CROSS JOIN credit_transactions spent ON spent.transaction_id = s.id
        AND spent.type = 'debit' AND spent.deleted_at IS NULL
        AND (s.payment_method NOT IN ${CLEARS_LATER.list} OR spent.cause = 'credit_spent')
      CROSS JOIN credit_transactions ct ON ct.customer_id = spent.customer_id AND ct.created_at < spent.created_at`,
  },
];

/** Collections that pay a sale which is counted as sold itself. `where` says which `ct` and which `s` a sum holds. */
export const countedTwiceRowsSql = (where: string): string =>
  WAYS_TO_PAY.map(
    ({
      cents,
      from,
    }) => `SELECT ct.created_at AS paidAt, ct.visit_id AS paidVisitId, s.placed_at AS soldAt, s.visit_id AS soldVisitId,
      ${cents} AS cents FROM ${from}
      WHERE ${COLLECTION_PRED} AND ${LIVE_SALE_PRED} AND ${IS_SETTLED_SALE} AND ${where}`,
  ).join(' UNION ALL ');

/** To take off a sum of sales and collections. */
export const countedTwiceSql = (where: string): string =>
  `(SELECT COALESCE(SUM(cents), 0) FROM (${countedTwiceRowsSql(where)}))`;

const salesOfVisit = (select: string, where = 'TRUE') =>
  `(SELECT ${select} FROM sales s WHERE s.visit_id = v.id AND ${LIVE_SALE_PRED} AND ${where})`;
const ledgerOfVisit = (select: string, where: string) =>
  `(SELECT ${select} FROM credit_transactions ct WHERE ct.visit_id = v.id AND ${where})`;

const TOTAL = `COALESCE(SUM(${SOLD_CENTS}), 0)`;

/** Each is one figure of a visit `v`. They are subqueries: a join would count a sale once for each of its neighbours. */
export const VISIT_FIGURE_SQL = {
  liveSaleCount: salesOfVisit('COUNT(*)'),
  liveSaleCents: salesOfVisit(TOTAL),
  vanSaleCount: salesOfVisit('COUNT(*)', IS_SETTLED_SALE),
  vanSaleCents: salesOfVisit(TOTAL, IS_SETTLED_SALE),
  bookedCents: salesOfVisit(TOTAL, IS_OPEN_TICKET),
  fulfilledCount: `(SELECT COUNT(*) FROM sales s WHERE s.fulfillment_visit_id = v.id AND ${LIVE_SALE_PRED})`,
  collectionCount: ledgerOfVisit('COUNT(*)', COLLECTION_PRED),
  collectedCents: ledgerOfVisit('COALESCE(SUM(ABS(ct.amount_cents)), 0)', COLLECTION_PRED),
  chequeCount: ledgerOfVisit('COUNT(*)', `ct.type IN ${CLEARS_LATER.list} AND ct.deleted_at IS NULL`),
  activityCount: '(SELECT COUNT(*) FROM agent_visit_activities a WHERE a.visit_id = v.id AND a.deleted_at IS NULL)',
};

const { liveSaleCount, fulfilledCount, collectionCount, chequeCount, activityCount } = VISIT_FIGURE_SQL;

/** Goods that came back of what a visit sold: the return `t`, `r` in short, of a sale `s`. An exchange brings nothing back. */
export const VISIT_RETURNS_FROM = `sale_returns r
  JOIN transactions t ON t.id = r.id AND t.deleted_at IS NULL AND t.payment_method IS NOT 'replacement'
  JOIN sales s ON s.id = r.sale_id AND r.status = 'completed' AND ${LIVE_SALE_PRED} AND ${IS_SETTLED_SALE}`;

/** Over a visit `v`: something was done there, for whatever amount. */
export const PRODUCTIVE_VISIT_PRED = `(${[liveSaleCount, fulfilledCount, collectionCount, chequeCount, activityCount]
  .map((count) => `${count} > 0`)
  .join(' OR ')})`;

/** For a visit's id: a row when it must not be discarded. */
export const VISIT_HAS_WORK_SQL = `SELECT 1 FROM (SELECT ? AS id) v WHERE ${PRODUCTIVE_VISIT_PRED}`;

/** For an outlet and a rep: their routes, the latest last, each with its number of stops. */
export const PLANNED_ROUTES_SQL = `
  SELECT r.route_date, r.weekday, r.past_stops,
    (SELECT COUNT(*) FROM agent_route_stops WHERE route_id = r.id AND deleted_at IS NULL) AS stops
  FROM agent_routes r WHERE r.store_id = ? AND r.agent_user_id = ? AND r.deleted_at IS NULL ORDER BY r.updated_at, r.id`;
