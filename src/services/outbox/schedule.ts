// The fallback timer: while sync is registered, a cycle is requested at this interval.
import { MINUTE_MS, nowIso, SECOND_MS } from '#lib/time.ts';
import type { BackgroundSyncConfig } from './cycle-result.ts';

const MIN_INTERVAL_MS = 30 * SECOND_MS;

/**
 * Starts at 300 000 ms. A change made while no timer runs is kept here, and the next start uses
 * it.
 */
let intervalMs = 5 * MINUTE_MS;
let running: { tick: () => void; timer: ReturnType<typeof setInterval> } | null = null;

export const isScheduleRunning = (): boolean => running !== null;

export function stopSchedule(): void {
  clearInterval(running?.timer);
  running = null;
}

export function startSchedule(tick: () => void): void {
  stopSchedule();
  // The first tick comes after one full interval, not at once.
  running = { tick, timer: setInterval(tick, intervalMs) };
}

export function updateBackgroundSyncInterval(minutes: number): void {
  // 0.1 minutes would be 6 000 ms and is raised to 30 000.
  const next = Math.max(MIN_INTERVAL_MS, Math.floor(minutes * MINUTE_MS));
  // NaN and Infinity get through the line above and are refused here. An unchanged interval
  // returns early, because a restart would begin the countdown anew.
  if (next === intervalMs || !Number.isFinite(next)) return;
  intervalMs = next;
  if (running) startSchedule(running.tick);
}

export const getBackgroundSyncConfig = (): BackgroundSyncConfig => ({
  registered: isScheduleRunning(),
  lastIntervalMinutes: intervalMs / MINUTE_MS,
  lastUpdatedAt: nowIso(),
  overrideIntervalMinutes: null,
  overrideReason: null,
  overrideExpiresAt: null,
});
