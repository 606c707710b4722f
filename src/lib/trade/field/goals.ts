// A month's goals, and the rates that are held against them.
import { asRecords, firstNumber, parseJson, sumBy } from '../../values.ts';
import { daysInMonthKey, eachDateKey, isoWeekdayOf, localDateKeyFromIso } from './calendar.ts';

const GOAL_COLUMNS = {
  salesCents: 'sales_cents',
  visits: 'visits',
  newCustomers: 'new_customers',
  attendancePct: 'attendance_pct',
  visitsPct: 'visits_pct',
  productivePct: 'productive_pct',
} as const;

type GoalName = keyof typeof GOAL_COLUMNS;

/** Null is no goal. */
export type TargetGoals = Record<GoalName, number | null>;

/** The same as the plan stores them. */
export type StoredGoals = Partial<Record<(typeof GOAL_COLUMNS)[GoalName], number | null>>;

/** A weekly round as it was before a change; `until` is the last day on which it held. */
export interface PastStops {
  until: string;
  stops: number;
}

const readPastStops = (stored: unknown): PastStops[] =>
  asRecords(typeof stored === 'string' ? parseJson(stored) : stored).flatMap(({ until, stops }) =>
    typeof until === 'string' ? { until, stops: firstNumber(stops) ?? 0 } : [],
  );

/** Days that are over keep the plan that they had. Of several changes on one day, only the first touches the day before. */
export function withPastStops(stored: unknown, before: PastStops): PastStops[] {
  const past = readPastStops(stored);
  const last = past.at(-1);
  if (last && last.until >= before.until) return past;
  return last?.stops === before.stops ? [...past.slice(0, -1), before] : [...past, before];
}

export interface PlannedStopCounts {
  weekdayStopCounts: Record<number, number>;
  /** The earliest first. */
  pastStopCounts?: Record<number, PastStops[]>;
  /** A dated route takes the place of its weekday's, also with no stops. */
  dateOverrideStopCounts: Record<string, number>;
}

const DEFAULT_STORE_WORKDAYS = [1, 2, 3, 4, 5, 6];

export const goalsAreEmpty = (goals: StoredGoals): boolean =>
  Object.values(GOAL_COLUMNS).every((column) => goals[column] == null);

export function derivePercentGoal(stored: unknown): number | null {
  const goal = firstNumber(stored);
  return goal !== null && goal >= 0 ? goal : null;
}

/** Each goal is the rep's own, a goal of 0 too, or else the team's. */
export function resolveTargetGoals(
  rows: readonly (StoredGoals & { agent_user_id: string | null })[],
  agentUserId: string,
): TargetGoals {
  const own = rows.find((row) => row.agent_user_id === agentUserId);
  const team = rows.find((row) => !row.agent_user_id);
  return Object.fromEntries(
    Object.entries(GOAL_COLUMNS).map(([name, column]) => [
      name,
      derivePercentGoal(own?.[column]) ?? derivePercentGoal(team?.[column]),
    ]),
  ) as TargetGoals;
}

/** The share of a month's goal that falls to so many days; never more than the whole. */
export function goalForDays(monthlyGoal: number | null, monthKey: string, days: number): number | null {
  const length = daysInMonthKey(monthKey);
  return monthlyGoal === null || !length ? null : Math.round((monthlyGoal * Math.min(days, length)) / length);
}

export const deriveWeeklyGoal = (monthlyGoal: number | null, monthKey: string): number | null =>
  goalForDays(monthlyGoal, monthKey, 7);

export const countStoreWorkdays = (from: string, to: string, workdays = DEFAULT_STORE_WORKDAYS): number =>
  eachDateKey(from, to).filter((day) => workdays.includes(isoWeekdayOf(day))).length;

/** Two check-ins on one day count once. */
export const countDutyDays = (checkIns: readonly string[], from: string, to: string): number =>
  new Set(checkIns.map(localDateKeyFromIso).filter((day) => day && day >= from && day <= to)).size;

export function plannedStopCounts(
  routes: readonly { route_date: string | null; weekday: number | null; stops: number; past_stops?: unknown }[],
) {
  const counts = {
    weekdayStopCounts: {},
    pastStopCounts: {},
    dateOverrideStopCounts: {},
  } as Required<PlannedStopCounts>;
  for (const { route_date, weekday, stops, past_stops } of routes) {
    if (route_date) counts.dateOverrideStopCounts[route_date.slice(0, 10)] = stops;
    else if (weekday) {
      counts.weekdayStopCounts[weekday] = stops;
      counts.pastStopCounts[weekday] = readPastStops(past_stops);
    }
  }
  return counts;
}

function plannedStopsOn(day: string, { weekdayStopCounts, pastStopCounts, dateOverrideStopCounts }: PlannedStopCounts) {
  const weekday = isoWeekdayOf(day);
  const past = pastStopCounts?.[weekday]?.find(({ until }) => day <= until);
  return Math.max(0, (dateOverrideStopCounts[day] ?? past?.stops ?? weekdayStopCounts[weekday]) || 0);
}

export const countPlannedRouteStops = (from: string, to: string, counts: PlannedStopCounts): number =>
  sumBy(eachDateKey(from, to), (day) => plannedStopsOn(day, counts));

/** With one decimal, and not capped: working on Sundays gives more than 100. */
export const ratioToPct = (part: number, whole: number): number =>
  Number.isFinite(part + whole) && whole > 0 ? Math.round((Math.max(0, part) * 1000) / whole) / 10 : 0;

/** Against the route, or without one against the goal; null where there is neither. */
export function visitsPct(ended: number, planned: number, fallbackGoal: number | null): number | null {
  const base = planned > 0 ? planned : (fallbackGoal ?? 0);
  return base > 0 ? ratioToPct(ended, base) : null;
}

export interface Fieldwork {
  /** When each Start day was. */
  startDayDateKeys: readonly string[];
  endedVisits: readonly { endedDate: string; productive: boolean }[];
}

/** How a rep did from one day to another, both included. */
export function fieldworkRates(
  work: Fieldwork & { fromDate: string; toDate: string; plannedStops: number; visitCountTarget: number | null },
) {
  const { fromDate, toDate } = work;
  const ended = work.endedVisits.filter(({ endedDate }) => endedDate >= fromDate && endedDate <= toDate);
  const productiveStops = ended.filter((visit) => visit.productive).length;
  const startDayCount = countDutyDays(work.startDayDateKeys, fromDate, toDate);
  const workdayCount = countStoreWorkdays(fromDate, toDate);
  return {
    stops: ended.length,
    productiveStops,
    unproductiveStops: ended.length - productiveStops,
    startDayCount,
    workdayCount,
    attendancePct: ratioToPct(startDayCount, workdayCount),
    visitsPct: visitsPct(ended.length, work.plannedStops, work.visitCountTarget),
    /** Else the share of visits is one of the goal. */
    hasRoute: work.plannedStops > 0,
    productivePct: ratioToPct(productiveStops, ended.length),
  };
}
