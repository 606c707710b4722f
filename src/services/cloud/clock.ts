// How far this device's clock is ahead of the cloud's, as the cloud's answers show it.
import { attemptSync } from '#lib/attempt.ts';
import { errorThen, MINUTE_MS, nowIso, nowMs, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';

const LAST_HEARD_KEY = 'last_cloud_time';
const LAST_AHEAD_KEY = 'last_clock_ahead_ms';
const SET_KEY = 'clock_set_ms';

/** Not each answer is worth a write. */
const HEARD_EVERY_MS = 5 * MINUTE_MS;

/**
 * The cloud's time when it last answered, give or take some minutes. Whatever is made now was made after that, also
 * where this device's clock has lost its battery and begins years back.
 */
export const lastCloudTime = (): string | null => keyValueStorage.getItem(LAST_HEARD_KEY);

/** Null on a device that has never heard from the cloud. */
function lastAheadMs(): number | null {
  const known = keyValueStorage.getItem(LAST_AHEAD_KEY);
  return known === null ? null : Number(known);
}

const remember = (key: string, value: string | number) =>
  attemptSync("[clock] Could not keep the cloud's time:", () => keyValueStorage.setItem(key, String(value)));

function rememberCloudTime(cloudMs: number, aheadMs: number): void {
  if (Math.abs(cloudMs - (parseTimeMs(lastCloudTime()) ?? 0)) >= HEARD_EVERY_MS)
    remember(LAST_HEARD_KEY, toIso(cloudMs));
  if (Math.abs(aheadMs - (lastAheadMs() ?? Infinity)) >= SECOND_MS) remember(LAST_AHEAD_KEY, aheadMs);
}

/** It stays while the clock runs, and moves when somebody sets the clock. A device that sleeps may let it rise. */
const clockStandMs = () => nowMs() - performance.now();

/** What this page took for a setting of the clock, though its device may only have slept with the page in sight. */
let mayHaveSleptMs = 0;

/** It may have been set instead, which the next answer of the cloud shows. */
let isInDoubt = false;

/** As of the last look. `sleptMs` is what was taken for a sleep then. */
let known: { standMs: number; setMs: number; sleptMs: number } | null = null;

const isHidden = () => globalThis.document?.visibilityState === 'hidden';

/** Since the last look at the clock. A device that goes to sleep hides its pages first. */
let wasHidden = isHidden();

globalThis.document?.addEventListener('visibilitychange', () => {
  clockSetMs();
  wasHidden = isHidden();
});

/** A sleep hardly lasts just as long as the clock was known to be behind. */
const isPutRight = (movedMs: number, aheadMs: number): boolean =>
  aheadMs < -SECOND_MS && Math.abs(movedMs + aheadMs) < Math.min(MINUTE_MS, -aheadMs / 2);

/** By how much this device's clock has been set forward in all, as its pages saw it; below 0 where it was set back. */
export function clockSetMs(): number {
  const setMs = Number(keyValueStorage.getItem(SET_KEY));
  const standMs = clockStandMs();
  const before = known ?? { standMs, setMs, sleptMs: 0 };
  const movedMs = Math.round(standMs - before.standMs);
  if (known && Math.abs(movedMs) < SECOND_MS) {
    Object.assign(known, { setMs, sleptMs: 0 });
    return setMs;
  }
  known = { standMs, setMs, sleptMs: 0 };
  // Other tabs may have noted a part of it already, and also what this hidden one took for a sleep.
  const unnotedMs = movedMs - (setMs - before.setMs);
  if (Math.abs(unnotedMs) < SECOND_MS || Math.abs(unnotedMs + before.sleptMs) < SECOND_MS) return setMs;
  const aheadMs = lastAheadMs() ?? 0;
  const mayHaveSlept = unnotedMs > 0 && !isPutRight(unnotedMs, aheadMs);
  if (mayHaveSlept && (wasHidden || isClockMeasured())) {
    known.sleptMs = unnotedMs;
    isInDoubt ||= !wasHidden;
    return setMs;
  }
  known.setMs += unnotedMs;
  if (mayHaveSlept) mayHaveSleptMs += unnotedMs;
  // Where nothing has shown yet how wrong this clock was, whoever set it knew better.
  const leftMs = aheadMs + unnotedMs;
  remember(LAST_AHEAD_KEY, isClockMeasured() || Math.abs(leftMs) < Math.abs(aheadMs) ? leftMs : 0);
  // Queued changes refer to it, and a power cut leaves them in the database.
  durableStorage.setItem(SET_KEY, String(known.setMs));
  return known.setMs;
}

/** From the page's start on, or what is set before anybody asks is lost with a page that is closed then. */
export function watchClock(): void {
  clockSetMs();
  setInterval(clockSetMs, SECOND_MS);
}

/** The same without what may have been a sleep: whoever slept did no work. */
export const clockSurelySetMs = (): number => clockSetMs() - mayHaveSleptMs;

let setMsAtMeasure = 0;
/** Between these it must lie, by all answers that agree. */
let bounds = { least: -Infinity, most: Infinity };

interface Question {
  atMs: number;
  standMs: number;
}

export const questionNow = (): Question => ({ atMs: nowMs(), standMs: clockStandMs() });

/** `time` is the cloud's own, from between the question and now. Of what is possible, the least counts. */
export function noteCloudTime(time: unknown, asked: Question): void {
  const cloudMs = parseTimeMs(time);
  if (cloudMs === null) return;
  // The network may have set the clock back meanwhile. Forward, the device may only have slept.
  const askedAtMs = asked.atMs + Math.min(0, Math.round(clockStandMs() - asked.standMs));
  const setSinceMs = clockSetMs() - setMsAtMeasure;
  setMsAtMeasure += setSinceMs;
  isInDoubt = false;
  bounds = { least: bounds.least + setSinceMs, most: bounds.most + setSinceMs };
  const shown = { least: askedAtMs - cloudMs, most: nowMs() - cloudMs };
  const joined = { least: Math.max(shown.least, bounds.least), most: Math.min(shown.most, bounds.most) };
  // An answer that contradicts the earlier ones has met a clock that was set meanwhile.
  bounds = joined.least > joined.most ? shown : joined;
  const aheadMs = bounds.least > 0 ? bounds.least : Math.min(bounds.most, 0);
  useSyncAttentionStore.getState().setClockAhead(aheadMs);
  rememberCloudTime(cloudMs, aheadMs);
}

/**
 * Null until it has been measured, and after what may have been a sleep. The cloud can't tell a clock that has been put back since
 * from a slow line.
 */
export function clockAheadMs(): number | null {
  const measured = useSyncAttentionStore.getState().clockAheadMs;
  const setMs = clockSetMs();
  return measured === null || isInDoubt ? null : measured + setMs - setMsAtMeasure;
}

/** After a start without a network the clock counts as far off as it was, but for what it was seen to be set since. */
export function likelyClockAheadMs(): number | null {
  clockSetMs();
  return clockAheadMs() ?? lastAheadMs();
}

const aheadMs = () => clockAheadMs() ?? 0;

/** False until an answer of the cloud has shown what its clock says. */
export const isClockMeasured = (): boolean => useSyncAttentionStore.getState().clockAheadMs !== null;

export const cloudNowMs = (): number => nowMs() - aheadMs();

/** A time of this device by the cloud's clock, for a call that is answered at once. The outbox is corrected as it is sent. */
export const toCloudTime = (time: string): string => toIso((parseTimeMs(time) ?? nowMs()) - aheadMs());

/** What a queued change knows of the clock that dated it. */
export interface ClockThen {
  clock_ahead_ms?: number | null;
  clock_set_ms?: number | null;
}

/** By how much the clock has been set forward since the change. Nobody knows where its time is not one clock's. */
export const setSinceMs = ({ clock_set_ms }: ClockThen): number =>
  typeof clock_set_ms === 'number' ? clockSetMs() - clock_set_ms : 0;

/** When something was typed. It may wait in an open form while the clock is set. */
export interface Moment extends ClockThen {
  at: string;
}

export const momentNow = (): Moment => ({ at: nowIso(), clock_set_ms: clockSetMs() });

/** What this clock would have said then, had it been set already. */
export const timeOf = ({ at, ...then }: Moment): string => toIso((parseTimeMs(at) ?? nowMs()) + setSinceMs(then));

/** By the cloud's clock, for times that are compared here. */
export const toLikelyCloudTime = (time: string, then: ClockThen = {}): string =>
  toIso((parseTimeMs(time) ?? nowMs()) - errorThen(then.clock_ahead_ms, likelyClockAheadMs() ?? 0, setSinceMs(then)));

/** No time that this device has heard from the cloud is later, whatever its own clock says. */
export const latestCloudMs = (): number =>
  Math.max(nowMs() - (likelyClockAheadMs() ?? 0), (parseTimeMs(lastCloudTime()) ?? -Infinity) + HEARD_EVERY_MS);
