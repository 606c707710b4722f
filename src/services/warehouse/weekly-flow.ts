import { localDateString } from '#lib/dates.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';

export interface DayBucket {
  key: string;
  label: string;
  inbound: number;
  transfers: number;
}

/** From six days ago to today. */
export function lastSevenDays(): DayBucket[] {
  const today = new Date(nowMs());
  return [6, 5, 4, 3, 2, 1, 0].map((ago) => {
    const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() - ago);
    return {
      key: localDateString(day),
      label: day.toLocaleDateString('en-US', { weekday: 'short' }),
      inbound: 0,
      transfers: 0,
    };
  });
}

export function dayKey(time: unknown): string | null {
  const ms = parseTimeMs(time);
  return ms === null ? null : localDateString(new Date(ms));
}

export function weeklyFlow(inboundTimes: readonly unknown[], transferTimes: readonly unknown[]): DayBucket[] {
  const [inbound, transfers] = [Map.groupBy(inboundTimes, dayKey), Map.groupBy(transferTimes, dayKey)];
  return lastSevenDays().map((day) => ({
    ...day,
    inbound: inbound.get(day.key)?.length ?? 0,
    transfers: transfers.get(day.key)?.length ?? 0,
  }));
}
