// A rep's own fieldwork over some days, from the device alone.
import { withLocalDb } from '#db/connection.ts';
import type { TableName } from '#db/schema/index.ts';
import { eachDateKey } from '#lib/trade/field/calendar.ts';
import { countPlannedRouteStops, derivePercentGoal, fieldworkRates, goalForDays } from '#lib/trade/field/goals.ts';
import {
  COLLECTION_PRED,
  countedTwiceSql,
  IS_OPEN_TICKET,
  IS_SETTLED_SALE,
  LIVE_SALE_PRED,
  SOLD_CENTS,
  VISIT_RETURNS_FROM,
} from '#lib/trade/field/work-sql.ts';
import {
  optionalRows,
  readCheckIns,
  readEndedVisits,
  readPlannedStopCounts,
  readTargetGoals,
} from '../plan/plan-reads.ts';
import { VISIT_TABLES } from '../visits/visit-lists.ts';
import { requireOwnReportAgent } from './access.ts';
import { type OwnReportRange, rangeBounds } from './range.ts';

export const OWN_REPORT_TABLES: TableName[] = [
  ...VISIT_TABLES,
  'agent_duty_sessions',
  'agent_routes',
  'agent_route_stops',
  'agent_targets',
  'sale_returns',
];

export const formatOwnFieldworkPct = (pct: number | null): string => (pct === null ? '—' : `${pct}%`);

export const formatOwnFieldworkGoal = (goal: number | null): string | null => (goal === null ? null : `Goal ${goal}%`);

type OwnReportInput = Parameters<typeof fieldworkRates>[0] &
  Record<'attendanceGoalPct' | 'visitsGoalPct' | 'productiveGoalPct', number | null> &
  Record<'vanSaleCents' | 'bookedCents' | 'collectedCents', number> & {
    agentUserId: string;
    /** Collections that pay one of these van sales. */
    countedTwiceCents?: number;
    /** What came back in these days, whenever it was sold. */
    returnedCents?: number;
  };

const line = (id: string, label: string, actualLabel: string, goal: number | null, hint: string) => ({
  id,
  label,
  actualLabel,
  goalLabel: formatOwnFieldworkGoal(goal),
  hint,
});

export function assembleFieldOwnReport(input: OwnReportInput) {
  const { fromDate, toDate, vanSaleCents, bookedCents, collectedCents } = input;
  const report = {
    agentUserId: requireOwnReportAgent(input.agentUserId),
    fromDate,
    toDate,
    vanSaleCents,
    bookedCents,
    collectedCents,
    takingsCents: vanSaleCents + collectedCents - (input.countedTwiceCents ?? 0),
    returnedCents: input.returnedCents ?? 0,
    ...fieldworkRates(input),
    attendanceGoalPct: derivePercentGoal(input.attendanceGoalPct),
    visitsGoalPct: derivePercentGoal(input.visitsGoalPct),
    productiveGoalPct: derivePercentGoal(input.productiveGoalPct),
  };
  const metrics = [
    line('stops', 'Stops', String(report.stops), null, 'Ended visits (Begin / End visit) in this range.'),
    line(
      'productive',
      'Productive vs unproductive',
      `${report.productiveStops} productive · ${report.unproductiveStops} unproductive`,
      report.productiveGoalPct,
      'Productive = commercial, activity, or cheque. Else no-sale.',
    ),
    line(
      'attendance',
      'Attendance vs target',
      `${report.attendancePct}% (${report.startDayCount} Start day / ${report.workdayCount} workdays)`,
      report.attendanceGoalPct,
      'Duty days with a Start day ÷ store workdays (default Mon–Sat Accra).',
    ),
    line(
      'visits_pct',
      'Visits % vs target',
      formatOwnFieldworkPct(report.visitsPct),
      report.visitsGoalPct,
      'Ended visits ÷ planned route stops. No route → visit-count target if set.',
    ),
    line(
      'sales',
      'Own sales / orders / collections',
      `Van ${vanSaleCents} · Booked ${bookedCents} · Collected ${collectedCents}`,
      null,
      'Visit-stamped van sales, booked orders, and collections for you only.',
    ),
  ];
  return { ...report, metrics };
}

export type FieldOwnReport = ReturnType<typeof assembleFieldOwnReport>;

const OWN_VISITS = '(SELECT id FROM agent_visits WHERE store_id = ?1 AND agent_user_id = ?2 AND deleted_at IS NULL)';

const IS_SOLD = `s.store_id = ?1 AND s.visit_id IN ${OWN_VISITS} AND s.placed_at >= ?3 AND s.placed_at < ?4`;

/** A sale is either handed over or still booked, and counts once. */
const SALES_SQL = `
  SELECT TOTAL(${SOLD_CENTS}) FILTER (WHERE ${IS_SETTLED_SALE}) AS van,
    TOTAL(${SOLD_CENTS}) FILTER (WHERE ${IS_OPEN_TICKET}) AS booked
  FROM sales s WHERE ${LIVE_SALE_PRED} AND ${IS_SOLD}`;

const IS_COLLECTED = `ct.store_id = ?1 AND ct.visit_id IN ${OWN_VISITS} AND ct.created_at >= ?3 AND ct.created_at < ?4`;

const COLLECTED_SQL = `
  SELECT TOTAL(ABS(ct.amount_cents)) AS cents, ${countedTwiceSql(`${IS_COLLECTED} AND ${IS_SOLD}`)} AS countedTwice
  FROM credit_transactions ct WHERE ${COLLECTION_PRED} AND ${IS_COLLECTED}`;

const RETURNED_SQL = `
  SELECT TOTAL(r.total_refund_cents) AS cents FROM ${VISIT_RETURNS_FROM}
  WHERE s.store_id = ?1 AND s.visit_id IN ${OWN_VISITS} AND t.created_at >= ?3 AND t.created_at < ?4`;

/** The goals are those of the month in which the range begins. */
export async function loadFieldOwnReport(range: OwnReportRange): Promise<FieldOwnReport> {
  const agentUserId = requireOwnReportAgent(range.userId);
  const { storeId, fromDate, toDate } = range;
  const monthKey = fromDate.slice(0, 7);
  return withLocalDb(async (db) => {
    const [from, until] = await rangeBounds(range, db);
    const params = [storeId, agentUserId, from, until];
    const goals = await readTargetGoals(db, storeId, agentUserId, monthKey);
    const sold = await db.first<{ van: number; booked: number }>(SALES_SQL, params);
    const [collected] = await optionalRows<{ cents: number; countedTwice: number }>(db, COLLECTED_SQL, params);
    const returned = await db.first<{ cents: number }>(RETURNED_SQL, params);
    return assembleFieldOwnReport({
      agentUserId,
      fromDate,
      toDate,
      startDayDateKeys: await readCheckIns(db, storeId, agentUserId, from),
      endedVisits: await readEndedVisits(db, storeId, agentUserId, from),
      plannedStops: countPlannedRouteStops(fromDate, toDate, await readPlannedStopCounts(db, storeId, agentUserId)),
      visitCountTarget: goalForDays(goals.visits, monthKey, eachDateKey(fromDate, toDate).length || 1),
      attendanceGoalPct: goals.attendancePct,
      visitsGoalPct: goals.visitsPct,
      productiveGoalPct: goals.productivePct,
      vanSaleCents: sold?.van ?? 0,
      bookedCents: sold?.booked ?? 0,
      collectedCents: collected?.cents ?? 0,
      countedTwiceCents: collected?.countedTwice ?? 0,
      returnedCents: returned?.cents ?? 0,
    });
  });
}
