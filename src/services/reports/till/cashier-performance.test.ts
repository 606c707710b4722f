/*
 * Checks how a change in net sales is worded, and how one day's cashiers are ranked beside a
 * longer trend.
 */
import { expect, test } from 'vitest';
import type { CommercialSale } from '../commercial-sales.ts';
import {
  buildCashierPerformance,
  formatNetDelta,
  namedCashierCount,
  sparklineDatesForRange,
} from './cashier-performance.ts';

// A drop from 1000 to 995 is 0.5% and keeps its decimal, while 10% needs none. One cent on 10000
// is 0.01%, which reads as flat. From -1000 up to 0 counts as a rise.
test.each([
  [0, 0, 'today', null],
  [500, 0, 'today', { text: 'New vs yesterday', tone: 'up' }],
  [1100, 1000, 'thisWeek', { text: '↑ 10% vs last week', tone: 'up' }],
  [995, 1000, 'thisMonth', { text: '↓ 0.5% vs prev. month', tone: 'down' }],
  [0, -1000, 'lastMonth', { text: '↑ 100% vs month before', tone: 'up' }],
  [10_001, 10_000, 'today', { text: 'Flat vs yesterday', tone: 'flat' }],
])('%i after %i, %s', (current, previous, preset, delta) => {
  expect(formatNetDelta(current, previous, preset)).toEqual(delta);
});

test("a day ranks its own sales, and the trend shows the week's", () => {
  const sale = (cashierId: string | null, day: string, totalCents: number, more = {}) =>
    ({ cashierId, placedAt: `2026-03-${day}T10:00:00Z`, totalCents, lifecycleStatus: '', ...more }) as CommercialSale;
  // Ama's 500 and 101 make 601 over two tickets: 300.5 on average, rounded to 301, and 60.1% of
  // the day's 1000. The nines must not show: one is voided, one a return, one a day too early, and
  // Kofi sold nothing on the 10th.
  const sales = [
    sale('ama', '10', 500),
    sale('ama', '10', 101),
    sale('ama', '04', 70),
    sale('ama', '03', 9),
    sale('ama', '10', 9, { lifecycleStatus: 'voided' }),
    sale('ama', '09', 9, { isReturn: true }),
    sale(null, '10', 399),
    sale('kofi', '09', 9),
  ];
  const dates = ['2026-03-10'];
  const sparklineDates = sparklineDatesForRange(dates);
  const rows = buildCashierPerformance({ sales, timezone: 'Africa/Accra', dates, sparklineDates });
  expect(rows).toMatchObject([
    { cashierId: 'ama', rank: 1, atvCents: 301, sharePct: expect.closeTo(60.1), series: [70, 0, 0, 0, 0, 0, 601] },
    { rank: 2, unassigned: true, series: [0, 0, 0, 0, 0, 0, 399] },
  ]);
  expect(namedCashierCount(rows)).toBe(1);
});
