/*
 * Fixes the clock at 0, so each expiry time equals the time left: 59 minutes floors to 0h, 1439 to
 * 23h.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS, toIso } from '#lib/time.ts';
import { timeLeftLabel } from './time-left.ts';

test.each([
  [-1, 'Expired'],
  [59, 'Expires in 0h'],
  [90, 'Expires in 1h'],
  [24 * 60 - 1, 'Expires in 23h'],
  [50 * 60, 'Expires in 2d'],
])('%d minutes before its end an invitation reads "%s"', (minutes, label) => {
  expect(timeLeftLabel(toIso(minutes * MINUTE_MS), 0)).toBe(label);
});
