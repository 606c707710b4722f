import { DAY_MS, HOUR_MS, nowMs, toIso } from '../time.ts';
import { wallClock } from '../time-zone.ts';
import { parseStoreInstant } from './store-instants.ts';

export { localDateString as calendarYmd } from '../dates.ts';

/** The furthest that any zone's clocks are from UTC. */
const WIDEST_OFFSET_MS = 14 * HOUR_MS;

function partsOf(ymd: string): [year: number, monthIndex: number, day: number] {
  const [year = Number.NaN, month, day] = ymd.split('-').map(Number);
  return [year, (month || 1) - 1, day || 1];
}

const utcMidnight = (ymd: string): number => Date.UTC(...partsOf(ymd));

export const businessDateInTimezone = (instant: Date | number, timeZone?: string | null): string =>
  wallClock(instant, timeZone).date;

export const addCalendarDay = (ymd: string, days: number): string =>
  toIso(utcMidnight(ymd) + days * DAY_MS).slice(0, 10);

/** Midnights of the outlet since then: last night's sale is one day ago this morning. Null for what is no time. */
export function calendarDaysAgo(value: unknown, timeZone?: string | null): number | null {
  const instant = parseStoreInstant(value);
  if (!instant) return null;
  const dayOf = (at: Date | number) => utcMidnight(businessDateInTimezone(at, timeZone));
  return Math.max(0, (dayOf(nowMs()) - dayOf(instant)) / DAY_MS);
}

/** Both ends included; the start alone when the end lies before it. */
export function listBusinessDates(start: string, end: string): string[] {
  const days = Math.max(0, (utcMidnight(end) - utcMidnight(start)) / DAY_MS) || 0;
  return [start, ...Array.from({ length: days }, (_, index) => addCalendarDay(start, index + 1))];
}

/** Holds these dates in every zone. A query reads it, and `isInBusinessDateSet` narrows the rows. */
export const paddedUtcWindow = (start: string, end: string) => ({
  startIso: toIso(utcMidnight(start) - WIDEST_OFFSET_MS),
  endIso: toIso(utcMidnight(end) + DAY_MS - 1 + WIDEST_OFFSET_MS),
});

export function isInBusinessDateSet(value: unknown, timeZone: string | null, dates: ReadonlySet<string>): boolean {
  const instant = parseStoreInstant(value);
  return instant !== null && dates.has(businessDateInTimezone(instant, timeZone));
}

/** Where the clocks change at midnight there may be no 00:00, or two: both offsets are tried, the earlier wins. */
function dayStart(midnight: number, timeZone?: string | null): string {
  const shownAt = (ms: number) => {
    const { date, time } = wallClock(ms, timeZone);
    return Date.parse(`${date}T${time}Z`);
  };
  const candidates = [midnight - DAY_MS, midnight + DAY_MS].map((near) => midnight - (shownAt(near) - near));
  return toIso(Math.min(...candidates.filter((ms) => shownAt(ms) >= midnight)));
}

/** When a business day begins, and when the next does. */
export function storeLocalDayBounds(ymd: string, timeZone?: string | null) {
  const midnight = utcMidnight(ymd);
  const bound = (ms: number) => {
    try {
      return dayStart(ms, timeZone);
    } catch {
      return `${ymd}T00:00:00.000Z`;
    }
  };
  return { startIso: bound(midnight), endExclusiveIso: bound(midnight + DAY_MS) };
}

/** When the first of these business days begins, and when the day after the last does. */
export const businessDaysBounds = (first: string, last: string, timeZone?: string | null) => ({
  startIso: storeLocalDayBounds(first, timeZone).startIso,
  endExclusiveIso: storeLocalDayBounds(last, timeZone).endExclusiveIso,
});

/** `weekday` as `getDay` counts it, from Sunday. */
export const daysFromMonday = (weekday: number): number => (weekday + 6) % 7;

/** On the device's calendar. */
export const startOfMondayWeek = (date: Date): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysFromMonday(date.getDay()));

export const startOfMondayWeekYmd = (ymd: string): string =>
  addCalendarDay(ymd, -daysFromMonday(new Date(utcMidnight(ymd)).getUTCDay()));

/** Noon on the device, as date pickers carry a day: no clock change moves it to another date. */
export const dateFromCalendarYmd = (ymd: string): Date => new Date(...partsOf(ymd), 12);

/** Written as 2026-03-31, and a day that exists. */
export function isCalendarDay(text: unknown): text is string {
  if (typeof text !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(text)) return false;
  const ms = Date.parse(text);
  return !Number.isNaN(ms) && toIso(ms).startsWith(text);
}
