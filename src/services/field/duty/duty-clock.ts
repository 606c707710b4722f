// The times on the duty bar, written and spoken. Each is empty when there is nothing to show.
import { formatStoreTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs, parseTimeMs, SECOND_MS } from '#lib/time.ts';

type Time = string | null | undefined;

/**
 * A missing time becomes NaN and not 0, since null in plain arithmetic would count as the year
 * 1970. NaN then fails the checks for more than 0 further down.
 */
export const secondsBetween = (fromMs: number | null, toMs: number | null): number =>
  Math.floor(((toMs ?? Number.NaN) - (fromMs ?? Number.NaN)) / SECOND_MS);

/**
 * 3725 seconds give 1 hour, 2 minutes and 5 seconds.
 */
const partsOf = (seconds: number) => [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60] as const;

/**
 * Only the hours go unpadded, so 3725 becomes 1:02:05 and 65 becomes 0:01:05.
 */
export const writtenDuration = (seconds: number): string =>
  partsOf(seconds)
    .map((part, index) => String(part).padStart(index === 0 ? 1 : 2, '0'))
    .join(':');

/**
 * Seconds are not spoken, so 3725 is '1 hour 2 minutes' and anything under a minute is empty.
 * Negative and NaN parts are empty too, and the trim removes the space that an empty part leaves.
 */
export function spokenDuration(seconds: number): string {
  const [hours, minutes] = partsOf(seconds);
  const count = (n: number, unit: string) => (n > 0 ? counted(n, unit) : '');
  return `${count(hours, 'hour')} ${count(minutes, 'minute')}`.trim();
}

export function formatDutyCountdown(deadline: Time, now = nowMs()): string {
  const seconds = secondsBetween(now, parseTimeMs(deadline));
  return seconds > 0 ? writtenDuration(seconds) : '';
}

export const formatDutyStartTime = (checkinAt: Time, timezone?: string | null): string =>
  formatStoreTime(checkinAt, timezone);

export function formatDutyStartTimeSpoken(checkinAt: Time, timezone?: string | null): string {
  const time = formatDutyStartTime(checkinAt, timezone);
  // An empty time is returned as it is, so the words never stand without a time.
  return time && `started at ${time}`;
}

/**
 * Falls silent in the last minute, while the written countdown still runs.
 */
export function formatDutyCountdownSpoken(deadline: Time, now = nowMs()): string {
  const left = spokenDuration(secondsBetween(now, parseTimeMs(deadline)));
  return left && `${left} remaining`;
}
