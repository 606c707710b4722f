// Which sales and payments count as field work. Every figure of the road is built from these, so that all agree.
import { CALLED_OFF } from '../called-off.ts';
import { HANDED_OVER, OPEN_STAGES } from '../fulfillment-stage.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from '../payment-methods.ts';
import { soldTotalSql } from '../short-supply.ts';

/** Over a sale `s`. A draft is work too. */
export const LIVE_SALE_PRED = `(s.deleted_at IS NULL AND NOT ${CALLED_OFF.sql('s.lifecycle_status')})`;

/** Booked, and not handed over yet. */
export const IS_OPEN_TICKET = `s.fulfillment_status IN ${OPEN_STAGES.list}`;

export const IS_SETTLED_SALE = `s.fulfillment_status IN ${HANDED_OVER.list}`;

/** Over a sale `s`: what it brings, without goods that it was packed without. */
export const SOLD_CENTS = soldTotalSql('s');

/** Over a ledger row `ct`: money that has come in. It counts as `ABS(ct.amount_cents)`. */
export const COLLECTION_PRED = `(ct.deleted_at IS NULL AND ct.type IN ${PAYMENT_ENTRIES.list}
  AND (ct.type NOT IN ${CLEARS_LATER.list} OR iif(json_valid(ct.cheque_details), ct.cheque_details ->> 'status', NULL) IS 'cleared'))`;

/** The shares `share` of collections `ct` that pay a sale `s` which is counted as sold itself. */
export const PAID_FOR_SOLD = `FROM credit_transactions ct
    JOIN payment_allocations share ON share.credit_transaction_id = ct.id JOIN sales s ON s.id = share.sale_id
  WHERE ${COLLECTION_PRED} AND share.deleted_at IS NULL AND share.status = 'applied' AND ${LIVE_SALE_PRED} AND ${IS_SETTLED_SALE}`;

const PAID_BEFORE = `(SELECT COALESCE(SUM(earlier.amount_cents), 0) FROM payment_allocations earlier
  WHERE earlier.sale_id = s.id AND earlier.rowid < share.rowid AND earlier.deleted_at IS NULL AND earlier.status = 'applied')`;

/**
 * Of such a share. What was paid ahead for goods that were missing is no part of the sale: of 25 and 15 for an order
 * that came to 20, the 20 of the first count.
 */
export const COUNTED_TWICE_CENTS = `iif(s.short_supply_goods_cents > 0,
  max(0, min(share.amount_cents, ${SOLD_CENTS} - ${PAID_BEFORE})), share.amount_cents)`;

/** To take off a sum of sales and collections. `where` says which `s` and which `ct` that sum holds. */
export const countedTwiceSql = (where: string): string =>
  `(SELECT COALESCE(SUM(${COUNTED_TWICE_CENTS}), 0) ${PAID_FOR_SOLD} AND ${where})`;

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
  chequeCount: ledgerOfVisit('COUNT(*)', `ct.type = 'cheque' AND ct.deleted_at IS NULL`),
  activityCount: '(SELECT COUNT(*) FROM agent_visit_activities a WHERE a.visit_id = v.id AND a.deleted_at IS NULL)',
};

const { liveSaleCount, fulfilledCount, collectionCount, chequeCount, activityCount } = VISIT_FIGURE_SQL;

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
