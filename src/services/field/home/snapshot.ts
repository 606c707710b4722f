// All that the field home shows, from the device alone.

import { withLocalDb } from '#db/connection.ts';
import { bookCollections } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';
import { countPlannedRouteStops, deriveWeeklyGoal, fieldworkRates } from '#lib/trade/field/goals.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { readCheckIns, readEndedVisits, readPlannedStopCounts, readTargetGoals } from '../plan/plan-reads.ts';
import { getVisitMetrics, IN_SCOPE, type VisitMetrics } from '../visits/visit-lists.ts';
import { FIELD_HOME_PRESETS, type FieldHomePreset } from './copy.ts';
import { countLocalRecruiting } from './recruiting.ts';
import { type Round, readRound } from './route-reads.ts';
import {
  hasWorkBefore,
  readFocusProducts,
  readSalesMix,
  readTakings,
  readTopAccounts,
  type SalesMix,
  type Scope,
  type TopAccount,
} from './sales-reads.ts';
import { deriveTargets, type FocusProduct, type OfTheMonth, type TargetItem } from './targets.ts';
import {
  buildSparkline,
  type FieldHomeWindows,
  type FieldSparkline,
  fieldHomeWindows,
  sumTakingsSince,
  type Taking,
} from './windows.ts';

export interface FieldHomeSnapshot extends Round {
  today: VisitMetrics;
  sparkline: FieldSparkline;
  targets: OfTheMonth<TargetItem>;
  focusProducts: OfTheMonth<FocusProduct>;
  /** This week's, booked orders too. */
  salesMix: SalesMix;
  /** This week's. */
  topAccounts: TopAccount[];
  /**
   * A preset that was not asked for keeps an empty list, so a lookup by preset finds an array in
   * either case.
   */
  topAccountsByPreset: Record<FieldHomePreset, TopAccount[]>;
  quickOrder: never[];
  fieldStock: { assigned: boolean; skuCount: number; unitCount: number };
}

/**
 * The base under the lists that are read. It is one shared object, also held by
 * `EMPTY_FIELD_HOME`, so its arrays must not be changed in place.
 */
const EMPTY_TOP_ACCOUNTS_BY_PRESET = { all: [], today: [], thisWeek: [], thisMonth: [], lastMonth: [] };

/**
 * Doubles as the base that `buildFieldHome` spreads first: a field that nothing later overwrites
 * keeps its value from here. Figures that would mislead as zero, such as an average duration
 * without visits, are null.
 */
export const EMPTY_FIELD_HOME: FieldHomeSnapshot = {
  today: {
    visitsToday: 0,
    productiveCount: 0,
    strikeRate: 0,
    moneyCents: 0,
    bookedCents: 0,
    bookedAndDeliveredCents: 0,
    avgDurationMinutes: null,
    activeCount: 0,
  },
  sparkline: { bars: [], todayIndex: null, deltaPercent: null },
  route: { stops: [], zoneName: null },
  nextStop: { mode: 'carousel', source: 'book', shops: [] },
  targets: { monthLabel: null, items: [] },
  focusProducts: { monthLabel: null, items: [] },
  salesMix: { totalCents: 0, slices: [] },
  topAccounts: [],
  topAccountsByPreset: EMPTY_TOP_ACCOUNTS_BY_PRESET,
  quickOrder: [],
  fieldStock: { assigned: false, skuCount: 0, unitCount: 0 },
};

/**
 * Plain text comparison gives time order here because both come from `toISOString`, which writes
 * UTC in one fixed layout: "2024-04-29T00:00:00.000Z" sorts before "2024-05-01T00:00:00.000Z".
 */
const earlier = (a: string, b: string) => (a < b ? a : b);

/**
 * Reads the goals and the work behind them in one batch, then derives the rates twice, for the
 * week and for the month. `scope` may hold null for the rep, which is why `repId` comes
 * separately: goals, planned stops and recruits need a real one.
 */
async function readTargets(db: LocalDb, scope: Scope, repId: string, windows: FieldHomeWindows, takings: Taking[]) {
  const [storeId] = scope;
  // Week and month both end today, so `routeDate` serves as the end of either period.
  const { weekStartIso, monthStartIso, monthKey, routeDate: toDate } = windows;
  // The first week of a month may have begun in the one before.
  const since = earlier(weekStartIso, monthStartIso);
  // Check-ins and ended visits are read once, from the earlier start, and narrowed later by
  // `fromDate`. The visit count is for the month alone: the two values of `scope` are bound first,
  // which makes the month's start `?3`.
  const [goals, planned, startDayDateKeys, endedVisits, visits, recruits] = await Promise.all([
    readTargetGoals(db, storeId, repId, monthKey),
    readPlannedStopCounts(db, storeId, repId),
    readCheckIns(db, ...scope, since),
    readEndedVisits(db, ...scope, since),
    db.first<{ count: number }>(
      `SELECT COUNT(*) AS count FROM agent_visits v WHERE ${IN_SCOPE} AND v.status <> 'cancelled' AND v.started_at >= ?3`,
      [...scope, monthStartIso],
    ),
    countLocalRecruiting({ storeId, userId: repId, fromIso: monthStartIso }, db),
  ]);
  const work = { startDayDateKeys, endedVisits };
  // Only the start and the visit target differ between week and month. The planned stops are
  // counted over the same dates as the work, so that a rate compares like with like.
  const ratesFrom = (fromDate: string, visitCountTarget: number | null) => {
    const plannedStops = countPlannedRouteStops(fromDate, toDate, planned);
    return fieldworkRates({ ...work, fromDate, toDate, plannedStops, visitCountTarget });
  };
  // The week's visit target is derived from the month's. The week itself may start in the month
  // before: on Wednesday 1 May 2024 it starts on 29 April, while the month's rates start on 1 May.
  const week = ratesFrom(windows.weekStartDate, deriveWeeklyGoal(goals.visits, monthKey));
  const month = ratesFrom(windows.monthStartDate, goals.visits);
  // Sales are summed from the takings the caller has already read, so those must reach back to the
  // earlier of the two starts, or one sum comes out short.
  return deriveTargets(windows, goals, {
    weeklySalesCents: sumTakingsSince(takings, weekStartIso),
    monthlySalesCents: sumTakingsSince(takings, monthStartIso),
    monthlyVisits: visits?.count ?? 0,
    monthlyNewCustomers: recruits.created,
    weeklyAttendancePct: week.attendancePct,
    monthlyAttendancePct: month.attendancePct,
    weeklyVisitsPct: week.visitsPct,
    monthlyVisitsPct: month.visitsPct,
    hasRoute: { week: week.hasRoute, month: month.hasRoute },
    weeklyProductivePct: week.productivePct,
    monthlyProductivePct: month.productivePct,
  });
}

/** With `readAll` the figures are the whole outlet's; the route, the book and the goals stay the rep's own. */
export async function buildFieldHome(
  input: {
    storeId: string;
    agentUserId: string;
    readAll?: boolean;
    now?: Date | number;
    /** Of which times top accounts are read. Without it, of all. */
    presets?: readonly FieldHomePreset[];
  },
  db?: LocalDb,
): Promise<FieldHomeSnapshot> {
  const { storeId, agentUserId } = input;
  const { presets = FIELD_HOME_PRESETS } = input;
  // Only an exact `true` widens the figures; left out, they stay with the rep.
  const readAll = input.readAll === true;
  // Null in the second place stands for every rep of the outlet. The rep's own id is still passed
  // beside it to the readers that need it.
  const scope: Scope = [storeId, readAll ? null : agentUserId];
  // Taken once and handed to the readers, so that a load running across midnight does not mix two
  // days.
  const windows = fieldHomeWindows(input.now);
  // Awaited before any of the reads below begins, so none of them runs alongside it.
  await bookCollections(db);

  // Reads the accounts for the chosen presets at once, after a single look-up of the time zone
  // that they share.
  async function readTopAccountsByPreset(db: LocalDb) {
    const timezone = resolveStoreTimezone(
      await attempt('[FieldHome] No time zone:', () => loadStoreTimezone(storeId, db)),
    );
    // Gives a pair of preset and accounts, the form `Object.fromEntries` needs to build the
    // record.
    const read = async (preset: FieldHomePreset) =>
      [preset, await readTopAccounts(db, scope, { preset, timezone, now: windows.nowMs })] as const;
    // With `presets` of only `today`, the other lists stay empty, and so does `topAccounts`, which
    // is taken from `thisWeek`.
    return { ...EMPTY_TOP_ACCOUNTS_BY_PRESET, ...Object.fromEntries(await Promise.all(presets.map(read))) };
  }

  // The sparkline and the targets share one read of the takings, so the targets wait for it. It
  // starts at the earlier of last week's Monday and the first of the month: on Sunday 5 May 2024
  // that is 22 April, on Monday 20 May it is 1 May.
  async function readWork(db: LocalDb) {
    const [takings, worked] = await Promise.all([
      readTakings(db, scope, earlier(windows.priorWeekStartIso, windows.monthStartIso)),
      hasWorkBefore(db, scope, windows.weekStartIso),
    ]);
    const targets = await readTargets(db, scope, agentUserId, windows, takings);
    return { sparkline: buildSparkline(takings, windows, worked), targets };
  }

  return withLocalDb(async (db) => {
    // All at once: one after the other, each answer would wait while the page draws.
    const [today, round, work, focusProducts, salesMix, topAccountsByPreset] = await Promise.all([
      getVisitMetrics({ storeId, currentUserId: agentUserId, readAll }, db),
      readRound(db, scope, agentUserId, windows),
      readWork(db),
      readFocusProducts(db, scope, windows),
      readSalesMix(db, scope, windows.weekStartIso),
      readTopAccountsByPreset(db),
    ]);
    // The order matters: the empty snapshot goes first, so that what was read replaces it.
    return {
      ...EMPTY_FIELD_HOME,
      ...round,
      ...work,
      today,
      focusProducts,
      salesMix,
      topAccounts: topAccountsByPreset.thisWeek,
      topAccountsByPreset,
    };
  }, db);
}
