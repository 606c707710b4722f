/*
 * Turns report rows into the spec of a bar chart. `barsOf` takes the names of the fields first and
 * gives back a function of the rows, so a report can say how it is charted before it has data.
 * `salesBars` is the same with the sales fields filled in.
 */
import type { JsonRecord } from '#lib/values.ts';
import type { ReportChartSpec } from '../frame/report-chart.tsx';
import { isMoneyField, numberOf, textOf } from './library-cells.ts';

interface Bars {
  /** Of several fields, the first that a row has. */
  labels: string;
  values: string;
  /** How many rows are charted; all without it. */
  most?: number;
  emptyLabel?: string;
}

export type ChartOfRows = (rows: readonly JsonRecord[]) => ReportChartSpec;

/** The longest bar stands out. */
export const barsOf =
  ({ labels, values, most, emptyLabel = 'No values in this range' }: Bars): ChartOfRows =>
  (rows) => {
    // Only null and undefined are passed over for the next field; a zero or an empty text counts
    // as had.
    const firstOf = (row: JsonRecord, fields: string) =>
      row[fields.split(' ').find((field) => row[field] != null) ?? ''];
    // Rows are charted in the order they came, and without `most` the slice keeps them all.
    const points = rows.slice(0, most).map((row) => ({
      label: textOf(firstOf(row, labels)) || 'Other',
      value: numberOf(firstOf(row, values)),
    }));
    // Of no rows this is -Infinity and no point stands out; of equal bars only the first does.
    const longest = Math.max(...points.map(({ value }) => value));
    const answer = points.find(({ value }) => value === longest);
    return {
      kind: 'bar',
      unit: isMoneyField(values) ? 'cents' : 'count',
      emptyLabel,
      points: points.map((point) =>
        point === answer ? { ...point, emphasis: true } : { ...point, color: 'var(--chart-rest)' },
      ),
    };
  };

export const salesBars = (most = 12): ChartOfRows =>
  barsOf({
    labels: 'category hour customer_name store_name name',
    values: 'net_merchandise_cents net_sales_cents line_total_cents',
    most,
  });
