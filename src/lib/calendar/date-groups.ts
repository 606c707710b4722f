/*
 * Sorts list entries under calendar days: a value becomes a key, the key becomes a heading, and
 * keys are compared to put the newest day first. Keys are dates written as YYYY-MM-DD, or
 * "unknown" for what cannot be read. The comparison also accepts display labels, which it parses
 * back into dates.
 */
import { MONTHS } from '../dates.ts';
import { nowMs } from '../time.ts';
import { addCalendarDay, businessDateInTimezone } from './business-dates.ts';
import { formatBusinessDate, parseStoreInstant, type StoreTimestamp } from './store-instants.ts';

type Now = Date | number;

const UNKNOWN = 'unknown';
const RELATIVE_DAY = /\((today|yesterday)\)\s*$/i;
const WEEKDAY = String.raw`(?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*\s+)?`;
const DAY = String.raw`(?<day>\d{1,2})(?:st|nd|rd|th)?`;
const MONTH = String.raw`(?<month>[a-z]{3,9})\.?`;
/**
 * Day first or month first, with an optional weekday and year. The anchors refuse a label with
 * other words around the date.
 */
const LABEL_SHAPES = [`${DAY}\\s+${MONTH}`, `${MONTH}\\s+${DAY}`].map(
  (shape) => new RegExp(`^${WEEKDAY}${shape}(?:\\s+(?<year>\\d{4}))?$`, 'i'),
);

/** The business date of a label that a list shows, such as "Mon 3rd Feb" or "03 Feb 2025 (Today)". */
export function parseDisplayCalendarKey(label: string, now?: Now, timeZone?: string | null): string | null {
  // Without its comma, "Feb 3, 2024" fits the month-first shape.
  const text = label.trim().replaceAll(',', '');
  // ISO dates are no labels: `localDateKey` goes on to read them as instants.
  if (!text || /^\d{4}-\d\d-\d\d/.test(text)) return null;
  const today = now === undefined ? null : businessDateInTimezone(now, timeZone);
  const relative = RELATIVE_DAY.exec(text)?.[1]?.toLowerCase();
  // The marker wins over the printed date. Without `now` it is only stripped, and the printed date
  // counts.
  if (relative && today) return relative === 'today' ? today : addCalendarDay(today, -1);

  const rest = text.replace(RELATIVE_DAY, '').trim();
  const { day = '', month = '', year } = LABEL_SHAPES.map((shape) => shape.exec(rest)).find(Boolean)?.groups ?? {};
  // A month that is not found gives -1 + 1 = 0, which the next line refuses.
  const monthNumber = MONTHS.findIndex((name) => name.toLowerCase() === month.slice(0, 3).toLowerCase()) + 1;
  if (monthNumber === 0 || Number(day) < 1 || Number(day) > 31) return null;
  // With neither a year nor `now`, "3 Feb" becomes "0000-02-03".
  return `${year ?? today?.slice(0, 4) ?? '0000'}-${String(monthNumber).padStart(2, '0')}-${day.padStart(2, '0')}`;
}

export function localDateKey(value: StoreTimestamp, timeZone?: string | null, now: Now = nowMs()): string {
  const labelled = typeof value === 'string' && parseDisplayCalendarKey(value, now, timeZone);
  if (labelled) return labelled;
  const instant = parseStoreInstant(value);
  return instant ? businessDateInTimezone(instant, timeZone) : UNKNOWN;
}

export function formatDateGroupLabel(key: string, now: Now = nowMs(), timeZone?: string | null): string {
  if (key === UNKNOWN) return 'Unknown date';
  const [year, month, day] = key.split('-').map(Number);
  // A key that is not three numbers, such as "Someday", is its own heading.
  if (!year || !month || !day) return key;
  const today = businessDateInTimezone(now, timeZone);
  const title = formatBusinessDate(key);
  if (key === today) return `${title} (Today)`;
  return key === addCalendarDay(today, -1) ? `${title} (Yesterday)` : title;
}

/**
 * Comparing as text is enough for dates, because they are zero-padded with the year first.
 */
const descending = (a: string, b: string) => (a === b ? 0 : a < b ? 1 : -1);

/** Newest first, then labels that are no date, then "unknown". */
export function compareDateGroupKeys(a: string, b: string): number {
  if (a === b) return 0;
  if (a === UNKNOWN || b === UNKNOWN) return a === UNKNOWN ? 1 : -1;
  // No `now` is passed, so a label without a year gets 0000 and sorts after the dates that have
  // one.
  const [first, second] = [a, b].map((key) => (/^\d{4}-\d\d-\d\d$/.test(key) ? key : parseDisplayCalendarKey(key)));
  if (first && second) return descending(first, second);
  if (first || second) return first ? -1 : 1;
  return descending(a, b);
}
