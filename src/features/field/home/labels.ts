// How the field home writes its figures.

import { formatCurrency, getCurrencySymbol } from '#lib/money.ts';
import { numberText } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { formatFocusQty } from '#services/catalog/sellable-units.ts';
import type { VisitMetrics } from '#services/field/agent-visit-service.ts';
import type { RouteStop } from '#services/field/home/route.ts';
import { type FocusProduct, remainingToGoal, type TargetItem } from '#services/field/home/targets.ts';
import { formatVisitDuration } from '#services/field/visits/visit.ts';

const TARGET_MET = 'Target met';

/**
 * Keyed by target id. An id without an entry yields undefined, and its gauge is then drawn with no
 * colour of its own.
 */
export const TARGET_ACCENTS: Record<string, string> = {
  weekly_sales: '#2563EB',
  monthly_sales: '#4F46E5',
  monthly_visits: '#14B8A6',
  monthly_new_customers: '#F59E0B',
  weekly_attendance_pct: '#0EA5E9',
  monthly_attendance_pct: '#0284C7',
  weekly_visits_pct: '#22C55E',
  monthly_visits_pct: '#16A34A',
  weekly_productive_pct: '#A855F7',
  monthly_productive_pct: '#7C3AED',
};

/**
 * Ids not listed here end in "to goal" instead.
 */
const WHAT_IS_LEFT: Record<string, string> = { monthly_visits: 'visits left', monthly_new_customers: 'new shops left' };

/**
 * Turning the fixed text back into a number drops a trailing zero, so 13.0 is written 13.
 */
const oneDecimal = (value: number) => Number(value.toFixed(1));

/**
 * Rounds before it compares, so with a threshold of 10,000 a value of 9,999.6 counts as 10,000 and
 * reads 10k. The absolute value lets negative amounts shorten at the same size.
 */
function compactNumber(value: number, threshold: number): string {
  const whole = Math.round(value);
  return Math.abs(whole) >= threshold ? `${oneDecimal(whole / 1000)}k` : numberText(whole);
}

/**
 * An actual of 1,234,567 cents becomes 12,345.67, rounds to 12,346 and reads 12.3k after the
 * currency sign. A money goal carries no sign and is shortened from 1,000 on, whereas the actual
 * and the rest stay in full below 10,000.
 */
export function targetLabels({ id, unit, actual, goal }: TargetItem, currency: string) {
  const write = (value: number) => {
    if (unit === 'cents') return getCurrencySymbol(currency) + compactNumber(value / 100, 10_000);
    return unit === 'percent' ? `${oneDecimal(value)}%` : String(Math.round(value));
  };
  // Zero also when the goal has been passed, which is why one comparison with zero is enough for
  // the met text.
  const left = remainingToGoal(actual, goal);
  return {
    actual: write(actual),
    goal: unit === 'cents' ? compactNumber(goal / 100, 1000) : write(goal),
    remaining: left === 0 ? TARGET_MET : `${write(left)} ${WHAT_IS_LEFT[id] ?? 'to goal'}`,
  };
}

/**
 * The metric type decides what the numbers mean: cents for revenue, otherwise a quantity written
 * with the product's conversion factor and unit name. Actual, target and rest go through the same
 * writer, so they share one unit.
 */
export function focusProductLabels(product: FocusProduct, currency: string) {
  const write = (value: number) =>
    product.metricType === 'revenue'
      ? formatCurrency(value, currency)
      : formatFocusQty(value, product.conversionFactor, product.uomName);
  const left = remainingToGoal(product.actual, product.target);
  return {
    actual: write(product.actual),
    goal: write(product.target),
    remaining: left === 0 ? TARGET_MET : `${write(left)} to go`,
  };
}

/** The next stop of the round is the current one even before the rep is there. */
export function routeStopOutcome(stop: RouteStop, currency: string, isHere: boolean): string {
  const { status, soldCents, collectedCents, timeLabel } = stop;
  // Tested before the status, because the stop the rep is standing at would otherwise still read
  // as due.
  if (isHere) return 'Arrived';
  if (status !== 'done') return timeLabel ? `Due ${timeLabel}` : 'Not scheduled';
  // Null is kept apart from zero: null only says the visit took place, while zero goes on to the
  // collected amount and then to "No sale".
  if (soldCents === null) return 'Visited';
  if (soldCents > 0) return `Sold ${formatCurrency(soldCents, currency)}`;
  return collectedCents > 0 ? `Collected ${formatCurrency(collectedCents, currency)}` : 'No sale';
}

/**
 * The default end is read anew on each call, so leaving it out measures up to the present moment.
 */
export const formatElapsed = (startIso: string, endIso = nowIso()): string => formatVisitDuration(startIso, endIso);

/**
 * 999 stays "999 m" and 1,540 becomes "1.5 km". Metres are written as given, without rounding.
 */
export const distanceLabel = (meters: number | null): string | null =>
  meters === null ? null : meters < 1000 ? `${meters} m` : `${oneDecimal(meters / 1000)} km`;

/** What a productive visit brought, on average. */
export function dropSizeCents(today: VisitMetrics): number | null {
  // The amount that is both booked and delivered is subtracted so that it counts once: 90,000 +
  // 60,000 - 30,000 over 4 productive visits gives 30,000 cents. Without a productive visit the
  // result is null, which also avoids dividing by zero.
  const { productiveCount, moneyCents, bookedCents, bookedAndDeliveredCents } = today;
  return productiveCount > 0
    ? Math.round((moneyCents + bookedCents - bookedAndDeliveredCents) / productiveCount)
    : null;
}

/** Of the route's own stops: a visit to another shop takes none off it. */
export function planHint(stops: readonly Pick<RouteStop, 'status'>[]): string {
  // Must come first, since an empty list has nothing left either and would read as "All done".
  if (stops.length === 0) return 'No route';
  const left = stops.filter(({ status }) => status !== 'done').length;
  return left > 0 ? `${left} left` : 'All done';
}
