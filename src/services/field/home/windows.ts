// Today, this week and this month on the device's calendar, and the takings that fall into them.
import { daysFromMonday, formatBusinessMonth } from '#lib/calendar/index.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import {
  daysInMonthKey,
  isoDateOf,
  localDateKeyFromIso,
  shiftIsoDate,
  WEEKDAY_LABELS,
} from '#lib/trade/field/calendar.ts';
import { sumBy } from '#lib/values.ts';

/**
 * Derives all bounds from one instant in the device's own time zone. The `Iso` values are moments
 * for comparing timestamps; the `Date` values are calendar days.
 */
export function fieldHomeWindows(now: Date | number = nowMs()) {
  const today = new Date(now);
  // `Date` carries a day below 1 into the month before. On Wednesday 1 May 2024, `monday` is 1 − 2
  // = −1, which becomes 29 April.
  const midnight = (day: number) => new Date(today.getFullYear(), today.getMonth(), day);
  const dayIndex = daysFromMonday(today.getDay());
  const monday = today.getDate() - dayIndex;
  const routeDate = isoDateOf(today);
  const monthKey = routeDate.slice(0, 7);
  return {
    dayStartIso: midnight(today.getDate()).toISOString(),
    weekStartIso: midnight(monday).toISOString(),
    priorWeekStartIso: midnight(monday - 7).toISOString(),
    monthStartIso: midnight(1).toISOString(),
    weekStartDate: isoDateOf(midnight(monday)),
    monthStartDate: `${monthKey}-01`,
    monthKey,
    routeDate,
    daysInMonth: daysInMonthKey(monthKey),
    monthLabel: formatBusinessMonth(monthKey),
    dayIndex,
    nowMs: Number(now),
  };
}

export type FieldHomeWindows = ReturnType<typeof fieldHomeWindows>;

export interface Taking {
  atIso: string;
  cents: number;
}

export interface FieldSparkline {
  bars: { label: string; valueCents: number }[];
  todayIndex: number | null;
  /** Against the same days of last week. */
  deltaPercent: number | null;
}

/**
 * An amount that is no finite number counts as zero; otherwise a single one would turn the whole
 * sum into NaN.
 */
const total = (takings: readonly Taking[]) => sumBy(takings, ({ cents }) => (Number.isFinite(cents) ? cents : 0));

/**
 * An unreadable time becomes NaN, and no comparison with NaN holds: such a taking is left out, and
 * an unreadable start gives 0.
 */
export function sumTakingsSince(takings: readonly Taking[], startIso: string): number {
  const start = parseTimeMs(startIso) ?? Number.NaN;
  return total(takings.filter(({ atIso }) => (parseTimeMs(atIso) ?? Number.NaN) >= start));
}

/**
 * Draws one bar for each day from Monday to today, with zero for a day without takings. The
 * takings must reach back to last Monday for the comparison.
 */
export function buildSparkline(
  takings: readonly Taking[],
  { dayIndex, weekStartDate }: FieldHomeWindows,
  hasPriorWeekHistory: boolean,
): FieldSparkline {
  const byDay = Map.groupBy(takings, ({ atIso }) => localDateKeyFromIso(atIso));
  // Both weeks are cut after the same weekday, so a Tuesday compares two days with two days.
  const week = (offset: number) =>
    WEEKDAY_LABELS.slice(0, dayIndex + 1).map((label, day) => ({
      label,
      valueCents: total(byDay.get(shiftIsoDate(weekStartDate, offset + day)) ?? []),
    }));
  const bars = week(0);
  const [now, prior] = [sumBy(bars, (bar) => bar.valueCents), sumBy(week(-7), (bar) => bar.valueCents)];
  // Rounded to one decimal: 1234 against 1000 gives 234 tenths, so 23.4. It is null without
  // earlier history or when last week's sum is not above zero, which also avoids dividing by zero.
  const deltaPercent = hasPriorWeekHistory && prior > 0 ? Math.round(((now - prior) * 1000) / prior) / 10 : null;
  return { bars, todayIndex: dayIndex, deltaPercent };
}
