import { MONTHS } from '#lib/dates.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';

/** 16 Dec, with the year once it is not this one. */
export function shortDay(time: string | null | undefined): string {
  const ms = parseTimeMs(time);
  if (ms === null) return '—';
  const date = new Date(ms);
  const year = date.getFullYear() === new Date(nowMs()).getFullYear() ? '' : ` ${date.getFullYear()}`;
  return `${date.getDate()} ${MONTHS[date.getMonth()]}${year}`;
}
