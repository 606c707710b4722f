// The calendar of the field plan and its reports. It is the device's: days are keys like 2026-03-31, months 2026-03.
import { addCalendarDay, dateFromCalendarYmd, daysFromMonday, listBusinessDates } from '../../calendar/index.ts';
import { localDateString } from '../../dates.ts';
import { nowMs, parseTimeMs } from '../../time.ts';

const WEEKDAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];

export const WEEKDAY_LABELS = WEEKDAYS.map((name) => name.slice(0, 3));

export const isoDateOf = localDateString;

export const monthKeyOf = (date?: Date): string => isoDateOf(date).slice(0, 7);

export const shiftIsoDate = addCalendarDay;

/**
 * The pattern alone would let 2026-02-30 pass. No real date is written that way, so it cannot come
 * back from the round trip unchanged.
 */
export const isIsoDateKey = (text: string): boolean =>
  /^\d{4}-\d\d-\d\d$/.test(text) && isoDateOf(dateFromCalendarYmd(text)) === text;

/** A bare date names its own day; it is not midnight in UTC. */
export function localDateKeyFromIso(value: string | null | undefined): string | null {
  const text = value?.trim() ?? '';
  if (isIsoDateKey(text)) return text;
  const ms = parseTimeMs(text);
  return ms === null ? null : isoDateOf(new Date(ms));
}

/**
 * Keys have a fixed width with the year first, so comparing them as text compares the dates. A
 * range that runs backwards is empty.
 */
export const eachDateKey = (from: string, to: string): string[] =>
  isIsoDateKey(from) && isIsoDateKey(to) && from <= to ? listBusinessDates(from, to) : [];

/** Monday is 1, Sunday 7. */
export const isoWeekdayOf = (day: Date | string = new Date(nowMs())): number =>
  daysFromMonday((typeof day === 'string' ? dateFromCalendarYmd(day) : day).getDay()) + 1;

export const weekdayName = (day: string): string => WEEKDAYS[isoWeekdayOf(day) - 1] ?? '';

export const weekdayLabel = (weekday: number): string => WEEKDAY_LABELS[weekday - 1] ?? 'Day';

export function shiftMonthKey(monthKey: string, months: number): string {
  const first = dateFromCalendarYmd(monthKey);
  // Date carries surplus months into the year: 2026-11 and 3 more is 2027-02. Counting from day 1
  // keeps a short month from spilling into the next.
  return monthKeyOf(new Date(first.getFullYear(), first.getMonth() + months, 1));
}

export function daysInMonthKey(monthKey: string): number {
  const first = dateFromCalendarYmd(monthKey);
  // Day 0 of the next month is the last day of this one: 28 for 2026-02.
  return new Date(first.getFullYear(), first.getMonth() + 1, 0).getDate();
}
