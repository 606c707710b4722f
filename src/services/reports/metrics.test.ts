/*
 * Checks how snapshots and stamps treat time zones, unreadable times and absent values. One test
 * uses a fixed clock, because a snapshot falls back on the current time.
 */
import { afterEach, expect, test } from 'vitest';
import { setClock } from '#lib/time.ts';
import { formatFreshnessStamp } from './metrics.ts';
import { buildMetricSnapshot, metricCsvProvenance, metricCsvRow } from './offered.ts';

// Puts the clock back, so that a time set in one test does not reach the next.
afterEach(() => setClock());

test("a snapshot is dated by the outlet's calendar, and tells a zero from a missing value", () => {
  const values = { low_stock: 0, basket: null, net_merchandise: 12_000 };
  // Lagos is an hour ahead of UTC, so 23:30 on the 3rd is already 00:30 on the 4th there.
  const snapshot = buildMetricSnapshot({ asOf: '2025-02-03T23:30:00Z', timezone: 'Africa/Lagos', values });
  expect(metricCsvProvenance(snapshot)).toEqual([
    'metric_dictionary_v2',
    'as_of=2025-02-03T23:30:00.000Z',
    'timezone=Africa/Lagos',
    'business_date=2025-02-04',
    'net_merchandise_cents=12000',
    'low_stock_count=0',
  ]);
  // Unlike the provenance, a row keeps an empty cell for a missing value, so the columns stay in
  // place.
  expect(metricCsvRow(snapshot, ['basket', 'low_stock', 'outstanding'])).toEqual(['', 0, '']);
});

test('an unreadable time is now in a snapshot, and unknown in a stamp', () => {
  setClock(() => Date.parse('2025-09-03T00:05:00Z'));
  const { asOf, timezone } = buildMetricSnapshot({ asOf: 'soon', timezone: ' ' });
  expect(formatFreshnessStamp(asOf, timezone)).toBe('As of 03 Sep 2025, 00:05 Africa/Accra');
  expect(formatFreshnessStamp('soon', timezone)).toBe('As of unknown (Africa/Accra)');
});
