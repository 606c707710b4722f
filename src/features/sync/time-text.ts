import { type DateInput, formatDayAndTime } from '#lib/dates.ts';
import { nowMs } from '#lib/time.ts';

export const timeText = (time: DateInput | null | undefined): string => (time ? formatDayAndTime(time) : 'Never');

/** Without the day when that is today. */
export function shortTimeText(time: DateInput | null | undefined): string {
  if (!time) return '';
  const [today] = formatDayAndTime(nowMs()).split(', ');
  return formatDayAndTime(time).replace(`${today}, `, '');
}
