/*
 * Sets the pace of update checks: one is due when five minutes have passed, and showing or
 * focusing the page calls the given check.
 */
import { MINUTE_MS, msSince } from '#lib/time.ts';

export const CHECK_EVERY_MS = 5 * MINUTE_MS;
export const FIRST_CHECK_AFTER_MS = 3000;

export const isCheckDue = (lastCheckAt: number): boolean => msSince(lastCheckAt) >= CHECK_EVERY_MS;

export function whenUserReturns(check: () => void, signal?: AbortSignal): void {
  document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && check(), { signal });
  window.addEventListener('focus', check, { signal });
}
