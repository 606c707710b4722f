import { MONTH_NAMES, MONTHS } from '../dates.ts';
import { nowMs, parseTimeMs } from '../time.ts';
import { wallClock } from '../time-zone.ts';

export type StoreTimestamp = string | number | Date | null | undefined;

const WITH_OFFSET = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d:\d\d(?:\.\d+)?)\s*(?:Z|([+-]\d\d)(?::?(\d\d))?)$/i;

/** "2025-02-03 14:05:00 +0100" as strict ISO 8601; null without an offset. */
export function normalizeStoreTimestamp(text: string): string | null {
  const match = WITH_OFFSET.exec(text.trim());
  if (!match) return null;
  const [, date, time, hours, minutes = '00'] = match;
  return `${date}T${time}${hours ? `${hours}:${minutes}` : 'Z'}`;
}

export function parseStoreInstant(value: unknown): Date | null {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : value;
  if (typeof value === 'number') return parseStoreInstant(new Date(value));
  const text = String(value ?? '').trim();
  const ms = parseTimeMs(normalizeStoreTimestamp(text) ?? text);
  return ms === null ? null : new Date(ms);
}

export const storeInstantMillis = (value: unknown): number => parseStoreInstant(value)?.getTime() ?? Number.NaN;

/** Newest first; what is no time comes last. */
export function compareStoreInstantsDesc(a: unknown, b: unknown): number {
  const millis = (value: unknown) => parseStoreInstant(value)?.getTime() ?? Number.NEGATIVE_INFINITY;
  const [first, second] = [millis(a), millis(b)];
  return first === second ? 0 : second - first;
}

const YEAR = / \d{4}$/;

/** 03 Feb 2025. The month names are our own: en-GB writes "Sept". */
export function formatBusinessDate(ymd: string): string {
  const [year, month, day = ''] = ymd.split('-');
  return `${day.padStart(2, '0')} ${MONTHS[Number(month) - 1]} ${year}`;
}

/** "03 Feb 2025 – 09 Feb 2025", or the one day. */
export const formatBusinessDates = (from: string, to: string): string =>
  [...new Set([from, to])].map(formatBusinessDate).join(' – ');

/** 3 Feb */
export const formatDayOfMonth = (ymd: string): string => formatBusinessDate(ymd).replace(/^0/, '').replace(YEAR, '');

/** February 2025, of any day in it or of 2025-02. */
export function formatBusinessMonth(ymd: string): string {
  const [year, month] = ymd.split('-');
  return `${MONTH_NAMES[Number(month) - 1]} ${year}`;
}

/** "2025-02-03 14:05", by an outlet's own clock, as 03 Feb 2025, 14:05. A day alone stays alone, other text as it is. */
export const formatBusinessMinute = (text: string): string =>
  text.replace(/^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d))?$/, (_, day: string, time?: string) =>
    time ? `${formatBusinessDate(day)}, ${time}` : formatBusinessDate(day),
  );

// Without a zone, the ones below go by the clock of the open outlet.

export function formatStoreDate(value: StoreTimestamp, timeZone?: string | null): string {
  if (value == null || value === '') return 'N/A';
  const instant = parseStoreInstant(value);
  return instant ? formatBusinessDate(wallClock(instant, timeZone).date) : String(value);
}

/** 03 Feb 2025, 14:05 */
export function formatStoreDateTime(value: StoreTimestamp, timeZone?: string | null): string {
  const instant = parseStoreInstant(value);
  if (!instant) return String(value ?? '');
  const { date, time } = wallClock(instant, timeZone);
  return `${formatBusinessDate(date)}, ${time.slice(0, 5)}`;
}

/** 14:05; empty without a time. */
export function formatStoreTime(value: StoreTimestamp, timeZone?: string | null): string {
  const instant = parseStoreInstant(value);
  return instant ? wallClock(instant, timeZone).time.slice(0, 5) : '';
}

/** 03/02/2025, 14:05:09, as stamps and slips of goods have it. */
export function formatSlipTime(value: StoreTimestamp, timeZone?: string | null): string {
  const instant = parseStoreInstant(value);
  if (!instant) return String(value ?? '');
  const { date, time } = wallClock(instant, timeZone);
  return `${date.split('-').reverse().join('/')}, ${time}`;
}

/** 3 Feb, with the year once it is not this one; empty without a time. */
export function formatStoreDay(value: StoreTimestamp, now: Date | number = nowMs()): string {
  const instant = parseStoreInstant(value);
  if (!instant) return '';
  const [day, today] = [wallClock(instant).date, wallClock(now).date];
  return day.slice(0, 4) === today.slice(0, 4) ? formatDayOfMonth(day) : formatBusinessDate(day).replace(/^0/, '');
}

/** 14:05 today, 3 Feb, 14:05 on another day. */
export function formatRecentTime(value: StoreTimestamp): string {
  if (!parseStoreInstant(value)) return String(value ?? '');
  const [day, time] = [formatStoreDay(value), formatStoreTime(value)];
  return day === formatStoreDay(nowMs()) ? time : `${day}, ${time}`;
}
