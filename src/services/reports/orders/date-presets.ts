/*
 * Turns the period chosen for an order report, a preset name or one written day, into a start and
 * an end. The two type guards tell the kinds apart, and `createPresetRange` relies on the first of
 * them before it looks up a preset.
 */
import { dateFromCalendarYmd, isCalendarDay, type StoreDateRange, startOfMondayWeek } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';

export const ORDER_DATE_PRESETS = ['all', 'today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

export type OrderDatePreset = (typeof ORDER_DATE_PRESETS)[number];

/** A day is written as 2026-03-31. */
export type OrderPeriod = OrderDatePreset | `${number}-${number}-${number}`;

export const isSingleDay = (period: unknown): period is Exclude<OrderPeriod, OrderDatePreset> => isCalendarDay(period);

export const isOrderPeriod = (text: unknown): text is OrderPeriod =>
  isSingleDay(text) || ORDER_DATE_PRESETS.some((preset) => preset === text);

/**
 * The inner `new Date` copies the argument, since `setHours` changes the date it is called on.
 */
export const startOfDay = (date: Date | number): Date => new Date(new Date(date).setHours(0, 0, 0, 0));

export const endOfDay = (date: Date | number): Date => new Date(new Date(date).setHours(23, 59, 59, 999));

/** In the device's days. `toStoreFilterInstants` makes the outlet's of them. */
export function createPresetRange(id: OrderPeriod): StoreDateRange {
  if (isSingleDay(id))
    return { startDate: startOfDay(dateFromCalendarYmd(id)), endDate: endOfDay(dateFromCalendarYmd(id)) };
  const now = new Date(nowMs());
  // `Date` rolls over: month -1 in January is last December, and day 0 is the last day of the
  // month before. On 2026-03-15, `lastMonth` runs from February 1 to the end of February 28.
  const dayOfMonth = (months: number, day: number) => new Date(now.getFullYear(), now.getMonth() + months, day);
  if (id === 'all') return { startDate: null, endDate: null };
  if (id === 'lastMonth') return { startDate: dayOfMonth(-1, 1), endDate: endOfDay(dayOfMonth(0, 0)) };
  // Week and month both end with today, not with their own last day.
  const start = { today: now, thisWeek: startOfMondayWeek(now), thisMonth: dayOfMonth(0, 1) }[id];
  return { startDate: startOfDay(start), endDate: endOfDay(now) };
}
