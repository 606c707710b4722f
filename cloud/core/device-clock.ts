// Devices bring the times of what was done on them, by clocks that may be hours off.
import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { MINUTE_MS, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import { save } from './rows.ts';

/** Longer than any request is under way. */
export const LONGEST_DELAY_MS = 15 * MINUTE_MS;
/** A clock that was set while the device was off is likelier than a request that took longer. */
const LIKELY_DELAY_MS = 2 * MINUTE_MS;

interface SentClock {
  /** The device's time as it sent the request. */
  sentAt?: unknown;
  /** What it has measured itself. */
  clockAheadMs?: unknown;
  /** It did so before its last start. */
  clockIsGuessed?: unknown;
}

/** Nothing arrives before it is sent, and the line may have held it up, so what is known counts as long as it fits. */
function aheadMs(sentMs: number, arrivedMs: number, known: number | null, longestMs: number): number {
  const least = sentMs - arrivedMs;
  return known !== null && known >= least && known <= least + longestMs ? known : least;
}

/** By how much the clock of the device that calls runs ahead; below 0 where it is behind. */
export function clockAheadOf(cloud: Cloud, clock: SentClock, arrivedMs: number): number {
  const [sentMs, measured] = [parseTimeMs(clock.sentAt), firstNumber(clock.clockAheadMs)];
  if (sentMs === null) return measured ?? 0;
  const before = cloud.db.get('device_clocks', cloud.deviceKey);
  const longestMs = clock.clockIsGuessed === true ? LIKELY_DELAY_MS : LONGEST_DELAY_MS;
  const ahead_ms = aheadMs(sentMs, arrivedMs, measured ?? before?.ahead_ms ?? null, longestMs);
  if (cloud.deviceKey && Math.abs(ahead_ms - (before?.ahead_ms ?? Infinity)) > SECOND_MS)
    save(cloud, 'device_clocks', { id: cloud.deviceKey, ahead_ms });
  return ahead_ms;
}

/** When a device sent its request, which the line may have held up, as far as its clock is known. */
export function sentMsOf(cloud: Cloud, sentAt: unknown, arrivedMs: number): number {
  const sentMs = parseTimeMs(sentAt);
  return sentMs === null ? arrivedMs : sentMs - clockAheadOf(cloud, { sentAt }, arrivedMs);
}

/** No outlet is older, whatever a device says. */
const FIRST_MS = Date.UTC(2000, 0);

/** A device's time by the cloud's clock. Nothing has happened later than it arrives. */
export function timeHere(cloud: Cloud, time: unknown, clockAheadMs = 0): string {
  const ms = (parseTimeMs(time) ?? Infinity) - clockAheadMs;
  return toIso(ms >= FIRST_MS ? Math.min(ms, cloud.now()) : cloud.now());
}

/** By how much the clock ran ahead that has dated a record, such as "agent_visits:<id>"; below 0 where it was behind. */
export const clockErrorOf = (cloud: Cloud, record: string | undefined): number =>
  cloud.db.get('clock_errors', record)?.ahead_ms ?? 0;

/** Whose device has dated something. */
interface Sender {
  cloud: Cloud;
  clockAheadMs: number;
  actor: { store: { timezone: string | null } };
}

/**
 * Clocks run hours off, some by years. What such a one has dated into another day would be in a drawer that is counted
 * without it.
 */
export function isOnWrongDay({ cloud, clockAheadMs, actor }: Sender, time: unknown): boolean {
  const [ms, here] = [parseTimeMs(time), timeHere(cloud, time, clockAheadMs)];
  if (ms === null || Math.abs(ms - Date.parse(here)) <= LONGEST_DELAY_MS) return false;
  const { timezone } = actor.store;
  return formatStoreDate(ms, timezone) !== formatStoreDate(here, timezone);
}

/** The same record where none of these times is on a wrong day. */
export function withTimesHere(sender: Sender, record: JsonRecord, names: readonly string[]): JsonRecord {
  const wrong = names.filter((name) => record[name] && isOnWrongDay(sender, record[name]));
  const here = wrong.map((name) => [name, timeHere(sender.cloud, record[name], sender.clockAheadMs)]);
  return wrong.length > 0 ? { ...record, ...Object.fromEntries(here) } : record;
}

/**
 * A device tells of the same moment again. Where its clock is wrong, the line may have taken longer this time. What was still to come
 * when it arrived stands here as of then.
 */
export function isSameMoment(sender: Sender, time: unknown, known: unknown): boolean {
  const knownMs = parseTimeMs(known);
  if (knownMs === null || parseTimeMs(time) === knownMs) return knownMs !== null;
  const here = Date.parse(timeHere(sender.cloud, time, sender.clockAheadMs));
  const wasToCome = (parseTimeMs(time) ?? 0) > knownMs && here <= knownMs;
  return (isOnWrongDay(sender, time) || wasToCome) && Math.abs(here - knownMs) <= LONGEST_DELAY_MS;
}
