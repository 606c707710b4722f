// The month's goals beside what has been reached, and how far that is.

import type { WordOf } from '#db/schema/index.ts';
import { derivePercentGoal, deriveWeeklyGoal, type TargetGoals } from '#lib/trade/field/goals.ts';
import { clamp, sumBy } from '#lib/values.ts';
import type { FieldHomeWindows } from './windows.ts';

/**
 * What has been reached, in the units of the goals. A visits share may be null, and then its line
 * is left out; a zero is a real result and is shown.
 */
export interface TargetActuals {
  weeklySalesCents: number;
  monthlySalesCents: number;
  monthlyVisits: number;
  monthlyNewCustomers: number;
  weeklyAttendancePct: number;
  monthlyAttendancePct: number;
  weeklyVisitsPct: number | null;
  monthlyVisitsPct: number | null;
  /** Without a route, the share of visits is one of the goal. */
  hasRoute?: { week: boolean; month: boolean };
  weeklyProductivePct: number;
  monthlyProductivePct: number;
}

/**
 * One goal with its progress. `actual` and `goal` are in the same `unit`, so they can be divided
 * without conversion.
 */
export interface TargetItem {
  id: string;
  label: string;
  unit: 'cents' | 'count' | 'percent';
  actual: number;
  goal: number;
  /** What the share is of. */
  note?: string;
}

export interface ProductTarget {
  productId: string;
  name: string;
  metricType: WordOf<'outlet_product_sales_targets', 'metric_type'>;
  /** Cents, or base units. */
  targetValue: number;
  sortOrder: number;
  conversionFactor: number;
  uomName: string | null;
}

/**
 * The goal is renamed to `target`, and the sort order is dropped because the list is already in
 * that order.
 */
export type FocusProduct = Omit<ProductTarget, 'targetValue' | 'sortOrder'> & { target: number; actual: number };

export interface OfTheMonth<Item> {
  monthLabel: string | null;
  items: Item[];
}

/**
 * The month is named only when there is something to show under it; an empty list gets a null
 * label.
 */
const ofTheMonth = <Item>({ monthLabel }: FieldHomeWindows, items: Item[]): OfTheMonth<Item> => ({
  monthLabel: items.length > 0 ? monthLabel : null,
  items,
});

/**
 * Pairs each goal with its actual and keeps the lines that have both.
 */
export function deriveTargets(windows: FieldHomeWindows, goals: TargetGoals, actuals: TargetActuals) {
  // Sales are scaled from the month to the week. A weekly goal of zero becomes null here, which
  // removes the line.
  const weeklySales = deriveWeeklyGoal(goals.salesCents, windows.monthKey) || null;
  // A percentage is not scaled: the same goal serves the week and the month.
  const attendance = derivePercentGoal(goals.attendancePct);
  const visits = derivePercentGoal(goals.visitsPct);
  const productive = derivePercentGoal(goals.productivePct);
  // Compared with `false` on purpose: when `hasRoute` is not given, nothing is known about the
  // route and no note is set.
  const notes: Record<string, string | undefined> = {
    weekly_visits_pct: actuals.hasRoute?.week === false ? 'of the week’s goal' : undefined,
    monthly_visits_pct: actuals.hasRoute?.month === false ? 'of the month’s goal' : undefined,
  };
  // The order here is the order of the items, and each id must match its key in `notes` for a note
  // to be found.
  const lines: [id: string, label: string, unit: TargetItem['unit'], actual: number | null, goal: number | null][] = [
    ['weekly_sales', 'Weekly Sales', 'cents', actuals.weeklySalesCents, weeklySales],
    ['monthly_sales', 'Monthly Sales', 'cents', actuals.monthlySalesCents, goals.salesCents],
    ['monthly_visits', 'Visits Month', 'count', actuals.monthlyVisits, goals.visits],
    ['monthly_new_customers', 'New Shops', 'count', actuals.monthlyNewCustomers, goals.newCustomers],
    ['weekly_attendance_pct', 'Attendance Week', 'percent', actuals.weeklyAttendancePct, attendance],
    ['monthly_attendance_pct', 'Attendance Month', 'percent', actuals.monthlyAttendancePct, attendance],
    ['weekly_visits_pct', 'Visits % Week', 'percent', actuals.weeklyVisitsPct, visits],
    ['monthly_visits_pct', 'Visits % Month', 'percent', actuals.monthlyVisitsPct, visits],
    ['weekly_productive_pct', 'Productive Week', 'percent', actuals.weeklyProductivePct, productive],
    ['monthly_productive_pct', 'Productive Month', 'percent', actuals.monthlyProductivePct, productive],
  ];
  // Returning an empty array drops a line. An actual of 0 against a goal of 5 stays, while an
  // actual of 7 without a goal goes.
  return ofTheMonth<TargetItem>(
    windows,
    lines.flatMap(([id, label, unit, actual, goal]) =>
      actual === null || goal === null ? [] : { id, label, unit, actual, goal, note: notes[id] },
    ),
  );
}

/**
 * Sorts a copy, so the caller's list keeps its order. A product without an actual counts as 0, and
 * if an id occurs twice in `actuals` the first one is used.
 */
export function deriveFocusProducts(
  windows: FieldHomeWindows,
  targets: readonly ProductTarget[],
  actuals: readonly { productId: string; actualValue: number }[],
) {
  return ofTheMonth<FocusProduct>(
    windows,
    targets
      .toSorted((a, b) => a.sortOrder - b.sortOrder)
      .map(({ targetValue, sortOrder, ...product }) => ({
        ...product,
        target: targetValue,
        actual: actuals.find(({ productId }) => productId === product.productId)?.actualValue ?? 0,
      })),
  );
}

/**
 * Adding the two tests both at once, since NaN or an infinity in either spoils the sum. 150 of 100
 * gives 1, −20 of 100 gives 0, and a goal of 0 gives 0 instead of a division by zero.
 */
export const clampProgress = (actual: number, goal: number): number =>
  Number.isFinite(actual + goal) && goal > 0 ? clamp(actual / goal, 0, 1) : 0;

/**
 * Going past the goal leaves nothing: 620 of 500 gives 0, not −120.
 */
export const remainingToGoal = (actual: number, goal: number): number =>
  Number.isFinite(actual + goal) ? Math.max(0, goal - actual) : 0;

/** Any progress earns one. */
export const starsFromProgress = (fraction: number, stars = 5): number =>
  Number.isFinite(fraction) && fraction > 0 ? clamp(Math.round(fraction * stars), 1, stars) : 0;

/**
 * The mean of the capped shares, so a goal that was passed cannot make up for another: 200% and
 * 50% give (1 + 0.5) / 2 = 0.75. Without items it is 0.
 */
export const overallProgress = (items: readonly { actual: number; goal: number }[]): number =>
  items.length > 0 ? sumBy(items, ({ actual, goal }) => clampProgress(actual, goal)) / items.length : 0;

/**
 * Each limit belongs to the better label: 0.7 is on pace, 0.69 is behind. NaN fails each
 * comparison and ends at the last label.
 */
export function paceLabel(fraction: number): string {
  if (fraction >= 1) return 'Target hit';
  if (fraction >= 0.7) return 'On pace';
  return fraction >= 0.4 ? 'Behind' : 'Needs a push';
}
