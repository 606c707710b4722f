/*
 * Turns a preset name and a moment into a span of business dates, both ends included. The moment
 * first becomes the outlet's own today, and every span is then worked out from that text date.
 * Till ranges carry their list of dates, while createStoreDatePresetRange gives Date objects,
 * which toStoreFilterInstants can turn into instants for a filter.
 */
import { nowMs } from '../time.ts';
import {
  addCalendarDay,
  businessDateInTimezone,
  calendarYmd,
  dateFromCalendarYmd,
  listBusinessDates,
  startOfMondayWeekYmd,
  storeLocalDayBounds,
} from './business-dates.ts';
import { parseStoreInstant, storeInstantMillis } from './store-instants.ts';

export type StoreDatePreset = 'all' | 'today' | 'thisWeek' | 'lastWeek' | 'thisMonth' | 'lastMonth';

export interface TillBusinessRange {
  start: string;
  end: string;
  dates: string[];
}

export interface StoreDateRange {
  startDate: Date | null;
  endDate: Date | null;
}

type Span = [start: string, end: string];
type Now = Date | number;

export const firstOfMonth = (ymd: string): string => `${ymd.slice(0, 8)}01`;

/**
 * The span ends on the day before ymd, which is itself left out: 7 days before 2025-02-10 are
 * 2025-02-03 to 2025-02-09.
 */
const daysBefore = (ymd: string, days: number): Span => [addCalendarDay(ymd, -days), addCalendarDay(ymd, -1)];

function monthBefore(ymd: string): Span {
  // One day back from the 1st finds the month's end whatever its length: 2025-03-15 gives
  // 2025-02-28, and from that 2025-02-01.
  const end = addCalendarDay(firstOfMonth(ymd), -1);
  return [firstOfMonth(end), end];
}

function tillSpan(preset: string, today: string): Span {
  if (preset === 'thisWeek') return [startOfMondayWeekYmd(today), today];
  if (preset === 'thisMonth') return [firstOfMonth(today), today];
  // Any name not matched above gives today alone, so createStoreDatePresetRange has to handle
  // 'all' and 'lastWeek' before it calls this.
  return preset === 'lastMonth' ? monthBefore(today) : [today, today];
}

export const businessRangeOf = ([start, end]: Span): TillBusinessRange => ({
  start,
  end,
  dates: listBusinessDates(start, end),
});

export const tillBusinessRange = (preset: string, timeZone: string | null, now: Now = nowMs()): TillBusinessRange =>
  businessRangeOf(tillSpan(preset, businessDateInTimezone(now, timeZone)));

/** What a range is compared with: the whole week or month before it, even while this one has only begun. */
export function previousTillBusinessRange(preset: string, timeZone: string | null, now: Now = nowMs()) {
  const { start, dates } = tillBusinessRange(preset, timeZone, now);
  // For 'lastMonth', start already lies in last month, so this goes back two months from today.
  if (preset === 'thisMonth' || preset === 'lastMonth') return businessRangeOf(monthBefore(start));
  return businessRangeOf(daysBefore(start, preset === 'thisWeek' ? 7 : dates.length));
}

export function createStoreDatePresetRange(
  preset: StoreDatePreset,
  timeZone: string | null,
  now: Now = nowMs(),
): StoreDateRange {
  if (preset === 'all') return { startDate: null, endDate: null };
  const today = businessDateInTimezone(now, timeZone);
  const [start, end] = preset === 'lastWeek' ? daysBefore(startOfMondayWeekYmd(today), 7) : tillSpan(preset, today);
  return { startDate: dateFromCalendarYmd(start), endDate: dateFromCalendarYmd(end) };
}

/** From picked days to the first and the last millisecond of those days at the outlet. */
export function toStoreFilterInstants(start: Date | null, end: Date | null, timeZone: string | null): StoreDateRange {
  const boundsOf = (day: Date) => storeLocalDayBounds(calendarYmd(day), timeZone);
  // A missing day stays null and leaves that side open. The day's end bound is exclusive, hence
  // the millisecond taken off.
  return {
    startDate: start && parseStoreInstant(boundsOf(start).startIso),
    endDate: end && parseStoreInstant(storeInstantMillis(boundsOf(end).endExclusiveIso) - 1),
  };
}
