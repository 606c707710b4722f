// Devices bring the times of what was done on them, by clocks that may be hours off.
import { DAY_MS, MINUTE_MS, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import { save } from './rows.ts';

/** Longer than any request is under way. */
export const LONGEST_DELAY_MS = 15 * MINUTE_MS;

interface SentClock {
  /** The device's time as it sent the request. */
  sentAt?: unknown;
  /** What it has measured itself. It can't have, before the first answer after its start. */
  clockAheadMs?: unknown;
}

/** Nothing arrives before it is sent, and the line may have held it up, so what is known counts as long as it fits. */
function aheadMs(sentMs: number, arrivedMs: number, known: number | null): number {
  const least = sentMs - arrivedMs;
  return known !== null && known >= least && known <= least + LONGEST_DELAY_MS ? known : least;
}

/** By how much the clock of the device that calls runs ahead; below 0 where it is behind. */
export function clockAheadOf(cloud: Cloud, { sentAt, clockAheadMs }: SentClock, arrivedMs: number): number {
  const [sentMs, measured] = [parseTimeMs(sentAt), firstNumber(clockAheadMs)];
  if (sentMs === null) return measured ?? 0;
  const before = cloud.db.get('device_clocks', cloud.deviceKey);
  const ahead_ms = aheadMs(sentMs, arrivedMs, measured ?? before?.ahead_ms ?? null);
  if (cloud.deviceKey && Math.abs(ahead_ms - (before?.ahead_ms ?? Infinity)) > SECOND_MS)
    save(cloud, 'device_clocks', { id: cloud.deviceKey, ahead_ms });
  return ahead_ms;
}

/** When a device sent its request, which the line may have held up, as far as its clock is known. */
export function sentMsOf(cloud: Cloud, sentAt: unknown, arrivedMs: number): number {
  const sentMs = parseTimeMs(sentAt);
  return sentMs === null ? arrivedMs : sentMs - clockAheadOf(cloud, { sentAt }, arrivedMs);
}

/** A device's time by the cloud's clock. Nothing has happened later than it arrives. */
export function timeHere(cloud: Cloud, time: unknown, clockAheadMs = 0): string {
  const ms = parseTimeMs(time);
  return toIso(Math.min(ms === null ? Infinity : ms - clockAheadMs, cloud.now()));
}

/** Clocks run hours ahead. What is dated later than that would be in no drawer that anybody counts. */
export const isDaysAhead = (cloud: Cloud, time: unknown): boolean => (parseTimeMs(time) ?? 0) > cloud.now() + DAY_MS;

/** As would be what a clock has dated that is days behind. */
export const isDaysOff = (cloud: Cloud, time: unknown, clockAheadMs: number): boolean =>
  clockAheadMs < -DAY_MS || isDaysAhead(cloud, time);

/** The same row where none of these times is days off. */
export function withTimesHere(cloud: Cloud, row: JsonRecord, names: string[], clockAheadMs: number): JsonRecord {
  const off = names.filter((name) => row[name] && isDaysOff(cloud, row[name], clockAheadMs));
  const here = off.map((name) => [name, timeHere(cloud, row[name], clockAheadMs)]);
  return off.length > 0 ? { ...row, ...Object.fromEntries(here) } : row;
}
