/*
 * Gives fifteen hourly rows to two reports' charts and checks the number of points, as one stops
 * at twelve and the other charts all.
 */
import { expect, test } from 'vitest';
import { aboutReport } from './library-reports.ts';

test.each([
  ['top_customers', 12],
  ['sales_by_hour', 15],
])('%s charts %i of fifteen rows', (reportId, count) => {
  const rows = Array.from({ length: 15 }, (_, index) => ({ hour: `${index + 7}:00`, net_merchandise_cents: index }));
  const chart = aboutReport(reportId).chart?.(rows);
  expect(chart && 'points' in chart && chart.points).toHaveLength(count);
});
