// Devices bring the times of what was done on them, by clocks that may be hours off.
import { MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';

/** Longer than any request is under way. */
export const LONGEST_DELAY_MS = 15 * MINUTE_MS;

interface SentClock {
  /** The device's time as it sent the request. */
  sentAt?: unknown;
  /** What it has measured itself. It can't have, before the first answer after its start. */
  clockAheadMs?: unknown;
}

/**
 * By how much the device's clock runs ahead; below 0 where it is behind. Nothing arrives before it is sent, and the line
 * may have held it up, so a measured difference counts as long as it fits.
 */
export function clockAheadOf({ sentAt, clockAheadMs }: SentClock, arrivedMs: number): number {
  const [sentMs, measured] = [parseTimeMs(sentAt), firstNumber(clockAheadMs)];
  if (sentMs === null) return measured ?? 0;
  const least = sentMs - arrivedMs;
  return measured === null ? least : Math.max(least, Math.min(measured, least + LONGEST_DELAY_MS));
}

/** A device's time by the cloud's clock. Nothing has happened later than it arrives. */
export function timeHere(cloud: Cloud, time: unknown, clockAheadMs = 0): string {
  const ms = parseTimeMs(time);
  return toIso(Math.min(ms === null ? Infinity : ms - clockAheadMs, cloud.now()));
}
