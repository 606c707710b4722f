/*
 * Pins the texts of the field home at their edges: where amounts are shortened, how a duration
 * rounds, and what a stop reads before and after the rep arrives.
 */
import { expect, test } from 'vitest';
import type { RouteStop } from '#services/field/home/route.ts';
import { formatElapsed, routeStopOutcome, targetLabels } from './labels.ts';

// The second row shows both limits at once: a goal of 13,000 is shortened to 13k, while the 2,500
// still missing stays in full.
test.each([
  ['monthly_sales', 'cents', 1_234_567, 150_000, '₵12.3k / 1.5k, Target met'],
  ['monthly_sales', 'cents', 1_050_000, 1_300_000, '₵10.5k / 13k, ₵2,500 to goal'],
  ['monthly_visits', 'count', 37, 40, '37 / 40, 3 visits left'],
  ['weekly_visits_pct', 'percent', 66.7, 80, '66.7% / 80%, 13.3% to goal'],
] as const)('%s in %s: %d of %d', (id, unit, actual, goal, expected) => {
  const labels = targetLabels({ id, label: '', unit, actual, goal }, 'GHS');
  expect(`${labels.actual} / ${labels.goal}, ${labels.remaining}`).toBe(expected);
});

test('elapsed time never reads sixty minutes', () => {
  // The second end is 59 minutes 59.6 seconds after the start and rounds up to the hour; the third
  // lies before the start and gives a dash.
  const ends = ['08:12:40', '08:59:59.600', '07:59:00'];
  expect(ends.map((end) => formatElapsed('2025-03-01T08:00:00Z', `2025-03-01T${end}Z`))).toEqual([
    '12m 40s',
    '1h 0m',
    '—',
  ]);
});

test('the next stop of the round is due until the rep is there', () => {
  const next = { status: 'current', timeLabel: '08:30', soldCents: null, collectedCents: 0 } as RouteStop;
  expect([false, true].map((isHere) => routeStopOutcome(next, 'GHS', isHere))).toEqual(['Due 08:30', 'Arrived']);
});
