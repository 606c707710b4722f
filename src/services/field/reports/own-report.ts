/*
 * Adds up one rep's visits, goals and money between two dates and shapes them into figures plus
 * display-ready metric lines. loadFieldOwnReport checks the rep's id, lets bookCollections finish,
 * turns the dates into instants and reads goals, visits and money through one open database.
 * assembleFieldOwnReport then does the arithmetic without touching the database, so it can be
 * called with plain numbers. Amounts are cents throughout.
 */
import type { LocalDb } from '#db/types.ts';
// A rep's own fieldwork over some days, from the device alone.

import { withLocalDb } from '#db/connection.ts';
import { bookCollections } from '#db/money-book.ts';
import { toIso } from '#lib/time.ts';
import { eachDateKey } from '#lib/trade/field/calendar.ts';
import { inDays, ofVisits } from '#lib/trade/field/dated-money-sql.ts';
import { countPlannedRouteStops, derivePercentGoal, fieldworkRates, goalForDays } from '#lib/trade/field/goals.ts';
import { type TakingsKind, takingsSql } from '#lib/trade/field/takings-sql.ts';
import { sumBy } from '#lib/values.ts';
import { inParts } from '#services/reports/read-in-parts.ts';
import { readCheckIns, readEndedVisits, readPlannedStopCounts, readTargetGoals } from '../plan/plan-reads.ts';
import { requireOwnReportAgent } from './access.ts';
import { type OwnReportRange, rangeBounds } from './range.ts';

/**
 * Null becomes a dash while 0 becomes 0%, so a missing rate and a rate of nothing look different.
 */
export const formatOwnFieldworkPct = (pct: number | null): string => (pct === null ? '—' : `${pct}%`);

export const formatOwnFieldworkGoal = (goal: number | null): string | null => (goal === null ? null : `Goal ${goal}%`);

/**
 * The first part is whatever fieldworkRates takes, fromDate and toDate among it, so the whole
 * input can be handed on to it unchanged.
 */
type OwnReportInput = Parameters<typeof fieldworkRates>[0] &
  Record<'attendanceGoalPct' | 'visitsGoalPct' | 'productiveGoalPct', number | null> &
  Record<'vanSaleCents' | 'bookedCents' | 'collectedCents', number> & {
    agentUserId: string;
    /** Collected for a van sale, so that it is in both. */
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
  // Takings leave out the overlap of the two sums: van sales of 3000 and collections of 1800, of
  // which 1500 paid for one of those sales, give 3000 + 1800 - 1500 = 3300. Returned money is
  // reported beside takings and is not subtracted from them.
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
  // The goals are taken from report and not from input, so each label shows the same derived goal
  // that the report carries.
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

/**
 * The numbers are tied to the array that the loader binds: the store is ?1, the rep ?2, and the
 * start and end of the part being read ?3 and ?4. Changing the order in one place means changing
 * it in the other.
 */
const ASKED = ofVisits('v.agent_user_id = ?2 AND v.deleted_at IS NULL', inDays('?3', '?4'));

const MONEY_SQL = `SELECT kind, SUM(cents) AS cents FROM (${takingsSql(ASKED, 'booked', 'returned')}) GROUP BY kind`;

/** The goals are those of the month in which the range begins. */
export async function loadFieldOwnReport(range: OwnReportRange, db?: LocalDb): Promise<FieldOwnReport> {
  const agentUserId = requireOwnReportAgent(range.userId);
  const { storeId, fromDate, toDate } = range;
  const monthKey = fromDate.slice(0, 7);
  // Awaited before any money is read. Here db is still the caller's optional one; inside the
  // callback the same name is the opened one.
  await bookCollections(db);
  return withLocalDb(async (db) => {
    const [from, until] = await rangeBounds(range, db);
    const goals = await readTargetGoals(db, storeId, agentUserId, monthKey);
    // The query runs once for each part of the range, with the part's two instants as ISO text.
    // The same kind can therefore come back several times, and a kind without money not at all,
    // which is why sumOf adds over the rows instead of looking one up.
    const money = await inParts(Date.parse(from), Date.parse(until), (...part) =>
      db.all<{ kind: TakingsKind; cents: number }>(MONEY_SQL, [storeId, agentUserId, ...part.map(toIso)]),
    );
    const sumOf = (of: TakingsKind) => sumBy(money, ({ kind, cents }) => (kind === of ? cents : 0));
    // Check-ins and ended visits are asked for with a start only; the last day reaches
    // fieldworkRates as toDate. An empty list of days counts as one day for the visit goal. The
    // 'twice' rows are negative, so they are turned round here and subtracted in the takings; 0 -
    // x also gives 0 and not -0 when there are none.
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
      vanSaleCents: sumOf('van'),
      bookedCents: sumOf('booked'),
      collectedCents: sumOf('collected'),
      countedTwiceCents: 0 - sumOf('twice'),
      returnedCents: sumOf('returned'),
    });
  }, db);
}
