import type { JsonRecord } from '#lib/values.ts';
import type { ReportChartSpec } from '../frame/report-chart.tsx';
import { numberOf } from './library-cells.ts';

const CHARTED_REPORTS = ['category_sales', 'sales_by_hour', 'top_customers', 'outlet_compare'];
const CHARTED_ROWS = 12;
const HOURS_A_DAY = 24;

function bars(unit: 'count' | 'cents', emptyLabel: string, pairs: [label: unknown, value: unknown][]): ReportChartSpec {
  const points = pairs.map(([label, value]) => ({ label: String(label || 'Other'), value: numberOf(value) }));
  const most = Math.max(...points.map(({ value }) => value));
  const answer = points.find(({ value }) => value === most);
  return {
    kind: 'bar',
    unit,
    emptyLabel,
    points: points.map((point) =>
      point === answer ? { ...point, emphasis: true } : { ...point, color: 'var(--chart-rest)' },
    ),
  };
}

export function libraryChart(reportId: string, rows: readonly JsonRecord[]): ReportChartSpec | undefined {
  if (reportId === 'agent_no_sale_reasons') {
    return bars(
      'count',
      'No no-sale visits in this range',
      rows.map((row) => [row.reason_label || row.reason, row.visit_count]),
    );
  }
  if (!CHARTED_REPORTS.includes(reportId)) return undefined;
  return bars(
    'cents',
    'No values in this range',
    rows
      // Hours come in the order of the day: twelve of them would leave the evening out.
      .slice(0, reportId === 'sales_by_hour' ? HOURS_A_DAY : CHARTED_ROWS)
      .map((row) => [
        row.category ?? row.hour ?? row.customer_name ?? row.store_name ?? row.name,
        row.net_merchandise_cents ?? row.net_sales_cents ?? row.line_total_cents,
      ]),
  );
}
