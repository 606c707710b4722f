// After repeated failures the automatic triggers hold back, longer each time, until a cycle succeeds.

import { randomFraction } from '#lib/ids.ts';
import { MINUTE_MS, nowMs, SECOND_MS, waitLeftMs } from '#lib/time.ts';
import { clamp } from '#lib/values.ts';
import { addDebugEvent } from '../signals.ts';

const FAILURE_WINDOW_MS = 5 * MINUTE_MS;
const OPEN_THRESHOLD = 3;
const LADDER_SECONDS = [15, 30, 60, 120, 300];

const CLOSED = { failures: 0, lastFailure: 0, backoffLevel: 0 };
/**
 * A copy, since Object.assign later writes into it and CLOSED must keep its zeros for the reset.
 */
const breaker = { ...CLOSED };
const backoff = { sinceMs: 0, waitMs: 0 };

/**
 * Levels past the end of the ladder stay at its longest wait, 300 seconds.
 */
const rungMs = (level: number) => (LADDER_SECONDS[level] ?? Math.max(...LADDER_SECONDS)) * SECOND_MS;

export const wholeSeconds = (ms: number): number => Math.ceil(ms / SECOND_MS);

/** From half the base to the base, so that the tills of a town do not all come back in the same second. */
export function jitteredBackoffMs(baseMs: number, random = randomFraction): number {
  // For a base of 15000 the half is 7500, and the random part adds 0 to 7500. The clamp keeps the
  // random value below 1, so the sum can't exceed the base.
  const half = Math.floor(baseMs / 2);
  return half + Math.floor(clamp(random(), 0, 0.999999999) * (baseMs - half + 1));
}

/** 0 while the breaker is closed. */
export const breakerWaitMs = (): number => waitLeftMs(backoff);

export function resetBreaker(): void {
  Object.assign(breaker, CLOSED);
  backoff.waitMs = 0;
}

export function recordBreakerFailure(): void {
  const now = nowMs();
  // Only failures at most five minutes apart add up; after a longer gap the count starts again at
  // 1. The backoff level is not lowered here, only by resetBreaker.
  breaker.failures = now - breaker.lastFailure > FAILURE_WINDOW_MS ? 1 : breaker.failures + 1;
  breaker.lastFailure = now;
  if (breaker.failures < OPEN_THRESHOLD) return;
  // The third failure in a row waits 7.5 to 15 seconds, a fourth 15 to 30, because the level rises
  // after each opening.
  const baseMs = rungMs(breaker.backoffLevel);
  const waitMs = jitteredBackoffMs(baseMs);
  Object.assign(backoff, { sinceMs: now, waitMs });
  breaker.backoffLevel += 1;
  const { failures, backoffLevel: level } = breaker;
  console.warn(`[backgroundSync] Circuit breaker OPEN. Failures: ${failures}. Backoff: ${waitMs}ms (base ${baseMs}ms)`);
  addDebugEvent('sync:circuit_breaker', `OPEN for ${wholeSeconds(waitMs)}s`, {
    failures,
    level,
    baseMs,
    waitMs,
  });
}

/**
 * Opens at once, without waiting for three failures, and for at least 15 seconds even if a shorter
 * wait was asked. With the count at the threshold, another failure within the window opens the
 * breaker again, from the 30-second rung or higher.
 */
export function openBreakerForRateLimit(askedWaitMs: number): void {
  const waitMs = Math.max(askedWaitMs, rungMs(0));
  breaker.failures = OPEN_THRESHOLD;
  breaker.lastFailure = nowMs();
  Object.assign(backoff, { sinceMs: nowMs(), waitMs });
  breaker.backoffLevel = Math.max(1, breaker.backoffLevel);
  console.warn(`[backgroundSync] Rate limited — circuit OPEN for ${wholeSeconds(waitMs)}s`);
  addDebugEvent('sync:rate_limited', `OPEN for ${wholeSeconds(waitMs)}s`, { waitMs });
}
