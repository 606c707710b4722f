export const SECOND_MS = 1000;
export const MINUTE_MS = 60 * SECOND_MS;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

let clock = () => Date.now();

/** Replaces the clock, for tests; without an argument the real one is back. */
export function setClock(next: () => number = () => Date.now()): void {
  clock = next;
}

export const nowMs = (): number => clock();

/**
 * How long ago that was: infinitely long where it never was. A time ahead was noted before the clock was set back, and
 * counts by its distance, or it would hold things off until the clock has caught up.
 */
export const msSince = (thenMs: number | null): number => (thenMs === null ? Infinity : Math.abs(nowMs() - thenMs));

interface Wait {
  sinceMs: number;
  waitMs: number;
}

/** Of a wait that must be kept, as the cloud has asked for it. It begins anew when the clock is set back. */
export function waitLeftMs(wait: Wait): number {
  wait.sinceMs = Math.min(wait.sinceMs, nowMs());
  return Math.max(0, wait.sinceMs + wait.waitMs - nowMs());
}

/**
 * By how much a clock was ahead when it gave a time. `then` and `now` are as measured, give or take a slow request;
 * `setSinceMs` is by how much it was seen to be set forward in between, which is exact. Where the two contradict each
 * other it was set unseen, as between two starts.
 */
export function errorThen(then: number | null | undefined, now: number, setSinceMs = 0): number {
  const bySets = now - setSinceMs;
  return typeof then === 'number' && Math.abs(then - bySets) > MINUTE_MS ? then : bySets;
}

export const toIso = (ms: number): string => new Date(ms).toISOString();

export const nowIso = (): string => toIso(nowMs());

const SQLITE_TIMESTAMP = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(\.\d+)?$/;

/** Milliseconds of a stored time, or null. SQLite's own form has no zone and means UTC. */
export function parseTimeMs(value: unknown): number | null {
  if (typeof value !== 'string') return null;
  const ms = Date.parse(SQLITE_TIMESTAMP.test(value) ? `${value.replace(' ', 'T')}Z` : value);
  return Number.isNaN(ms) ? null : ms;
}
