// Which sales and payments count as field work, as they stand now. What reps are paid by goes by days: `datedMoneySql`.

import { BEYOND_SALE } from '../money/ledger-cause.ts';
import { movesBalanceSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from '../money/payment-methods.ts';
import { CALLED_OFF, VOIDED } from '../orders/called-off.ts';
import { HANDED_OVER, OPEN_STAGES } from '../orders/fulfillment-stage.ts';
import { soldTotalSql } from '../orders/short-supply.ts';

/** Over a sale `s`. A draft is work too. */
export const LIVE_SALE_PRED = `(s.deleted_at IS NULL AND NOT ${CALLED_OFF.sql('s.lifecycle_status')})`;

/** Booked, and not handed over yet. */
export const IS_OPEN_TICKET = `s.fulfillment_status IN ${OPEN_STAGES.list}`;

const IS_SETTLED_SALE = `s.fulfillment_status IN ${HANDED_OVER.list}`;

/** Over a sale `s`: what it brings, without goods that it was packed without. */
export const SOLD_CENTS = soldTotalSql('s');

/** A void hands back the change, too, that was left on the account with a sale. */
const HANDED_BACK = `(ct.type = 'payment' AND ${BEYOND_SALE.sql('ct.cause')} AND EXISTS (SELECT 1 FROM sales
  WHERE id = ct.transaction_id AND payment_method = 'cash' AND ${VOIDED.sql('lifecycle_status')}))`;

/** Over a ledger row `ct`: money that has come in. It counts as `ABS(ct.amount_cents)`. */
const COLLECTION_PRED = `(ct.type IN ${PAYMENT_ENTRIES.list} AND ${movesBalanceSql('ct')} AND NOT ${HANDED_BACK})`;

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

/** Over a visit `v`: something was done there, for whatever amount. */
export const PRODUCTIVE_VISIT_PRED = `(${[liveSaleCount, fulfilledCount, collectionCount, chequeCount, activityCount]
  .map((count) => `${count} > 0`)
  .join(' OR ')})`;

/** Over a visit `v`: the time by which its end counts. One that was left open ends at midnight, and belongs to the day before. */
export const ENDED_BY_SQL = `strftime('%Y-%m-%dT%H:%M:%fZ', v.ended_at, '-0.001 seconds')`;

/**
 * For a visit's id: a row when it must not be discarded. What was called off since is work too: it comes off there. And so is
 * cash for an order of the counter, or a colleague's.
 */
export const VISIT_HAS_WORK_SQL = `SELECT 1 FROM (SELECT ? AS id) v WHERE ${PRODUCTIVE_VISIT_PRED}
  OR EXISTS (SELECT 1 FROM sales s WHERE s.visit_id = v.id AND s.deleted_at IS NULL)
  OR EXISTS (SELECT 1 FROM transactions t WHERE t.visit_id = v.id AND t.deleted_at IS NULL)`;

/** For an outlet and a rep: their routes, the latest last, each with its number of stops. */
export const PLANNED_ROUTES_SQL = `
  SELECT r.route_date, r.weekday, r.past_stops,
    (SELECT COUNT(*) FROM agent_route_stops WHERE route_id = r.id AND deleted_at IS NULL) AS stops
  FROM agent_routes r WHERE r.store_id = ? AND r.agent_user_id = ? AND r.deleted_at IS NULL ORDER BY r.updated_at, r.id`;
