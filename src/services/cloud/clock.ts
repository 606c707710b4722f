// How far this device's clock is ahead of the cloud's, as the cloud's answers show it.
import { attemptSync } from '#lib/attempt.ts';
import { errorThen, MINUTE_MS, nowMs, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useSyncAttentionStore } from '#stores/sync-attention-store.ts';

const LAST_HEARD_KEY = 'last_cloud_time';
const LAST_AHEAD_KEY = 'last_clock_ahead_ms';

/**
 * The cloud's time when it last answered, give or take some minutes. Whatever is made now was made after that, also
 * where this device's clock has lost its battery and begins years back.
 */
export const lastCloudTime = (): string | null => keyValueStorage.getItem(LAST_HEARD_KEY);

const lastAheadMs = (): number => Number(keyValueStorage.getItem(LAST_AHEAD_KEY));

const remember = (key: string, value: string | number) =>
  attemptSync("[clock] Could not keep the cloud's time:", () => keyValueStorage.setItem(key, String(value)));

function rememberCloudTime(cloudMs: number, aheadMs: number): void {
  if (Math.abs(cloudMs - (parseTimeMs(lastCloudTime()) ?? 0)) >= 5 * MINUTE_MS)
    remember(LAST_HEARD_KEY, toIso(cloudMs));
  if (Math.abs(aheadMs - lastAheadMs()) >= SECOND_MS) remember(LAST_AHEAD_KEY, aheadMs);
}

/**
 * It stays while the clock runs, and moves when somebody sets the clock. A device that sleeps may let it rise, but hardly
 * by just what its clock was behind.
 */
const clockStandMs = () => nowMs() - performance.now();

let measuredAtStandMs = 0;
/** Between these it must lie, by all answers that agree. */
let bounds = { least: -Infinity, most: Infinity };

/** `time` is the cloud's own, from between the question at `askedAtMs` and now. Of what is possible, the least counts. */
export function noteCloudTime(time: unknown, askedAtMs: number): void {
  const cloudMs = parseTimeMs(time);
  if (cloudMs === null) return;
  const shown = { least: askedAtMs - cloudMs, most: nowMs() - cloudMs };
  // The clock was set back between question and answer, which says nothing of either.
  if (shown.least > shown.most) return;
  const joined = { least: Math.max(shown.least, bounds.least), most: Math.min(shown.most, bounds.most) };
  // An answer that contradicts the earlier ones has met a clock that was set meanwhile.
  bounds = joined.least > joined.most ? shown : joined;
  const aheadMs = bounds.least > 0 ? bounds.least : Math.min(bounds.most, 0);
  measuredAtStandMs = clockStandMs();
  useSyncAttentionStore.getState().setClockAhead(aheadMs);
  rememberCloudTime(cloudMs, aheadMs);
}

/** Null until it has been measured. The cloud can't tell a clock that has been put back since from a slow line. */
export function clockAheadMs(): number | null {
  const measured = useSyncAttentionStore.getState().clockAheadMs;
  if (measured === null) return null;
  const setBackMs = Math.round(measuredAtStandMs - clockStandMs());
  const isPutRight = measured < -MINUTE_MS && Math.abs(measured - setBackMs) < MINUTE_MS;
  return setBackMs > SECOND_MS || isPutRight ? measured - setBackMs : measured;
}

const aheadMs = () => clockAheadMs() ?? 0;

/** False until an answer of the cloud has shown what its clock says. */
export const isClockMeasured = (): boolean => useSyncAttentionStore.getState().clockAheadMs !== null;

export const cloudNowMs = (): number => nowMs() - aheadMs();

/** A time of this device by the cloud's clock, for a call that is answered at once. The outbox is corrected as it is sent. */
export const toCloudTime = (time: string): string => toIso((parseTimeMs(time) ?? nowMs()) - aheadMs());

/**
 * The same for times that are compared here, `aheadThenMs` being the clock's error as it gave them. After a start without
 * a network the clock counts as far off as it was.
 */
export const toLikelyCloudTime = (time: string, aheadThenMs: number | null = null): string =>
  toIso((parseTimeMs(time) ?? nowMs()) - errorThen(aheadThenMs, clockAheadMs() ?? lastAheadMs()));
