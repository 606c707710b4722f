// Sums of a day, in place of its sales: a month of them comes at once.
import { DAY_MS, SECOND_MS } from '#lib/time.ts';
import { clockAheadMs } from '#lib/time-zone.ts';

const WEEK_MS = 7 * DAY_MS;
const DAY_S = DAY_MS / SECOND_MS;
/** Every day of every zone begins with one. */
const QUARTER_HOUR_S = 900;

/** SQL to group the times of a column by. Binds what `clockOf` gives. */
export const daySql = (time: string): string => `(unixepoch(${time}) + ?) / ?`;

/**
 * SQLite knows no zones: this says how far the outlet's clock is ahead, and into what steps the time is cut. Whole days,
 * unless the clocks change within the period: then parts that lie in one day whichever way.
 */
export function clockOf(startMs: number, endMs: number, timezone: string): [aheadS: number, stepS: number] {
  const ahead = clockAheadMs(startMs, timezone);
  for (let ms = startMs; ms < endMs + WEEK_MS; ms += WEEK_MS)
    if (clockAheadMs(ms, timezone) !== ahead) return [0, QUARTER_HOUR_S];
  return startMs <= endMs ? [ahead / SECOND_MS, DAY_S] : [0, QUARTER_HOUR_S];
}
