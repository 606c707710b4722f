/*
 * Turns a chart spec into the matching chart component, with `kind` deciding both which props are
 * allowed and what is drawn. The spec is spread after the shared height and amount format, so its
 * own values win over them. Pie and treemap get neither of the two.
 */
import {
  BarChart,
  hasChartData,
  PieChart,
  type PieChartProps,
  type PointChartProps,
  RankedBars,
  StackedMixChart,
  type StackedMixChartProps,
  TimeSeriesChart,
  TreemapChart,
  type TreemapChartProps,
} from '#ui/charts/index.ts';

export type ReportChartSpec =
  | ({ kind: 'bar' | 'line' } & PointChartProps)
  | ({ kind: 'pie' } & PieChartProps)
  | ({ kind: 'stacked' } & StackedMixChartProps)
  | ({ kind: 'treemap' } & TreemapChartProps);

/** Longer names would be cut short under their bars, until two of them look alike. */
const LONGEST_UNDER_A_BAR = 8;

/**
 * One label of nine characters is enough to turn the whole bar chart into RankedBars. Without
 * chart data the labels are not looked at.
 */
const fitsUnderBars = ({ points }: PointChartProps) =>
  !hasChartData(points.map(({ value }) => value)) || points.every(({ label }) => label.length <= LONGEST_UNDER_A_BAR);

interface ReportChartProps {
  spec: ReportChartSpec;
  /** For the charts with axes, which gain from more room. */
  height?: number;
  money?(cents: number): string;
}

export function ReportChart({ spec, height, money }: ReportChartProps) {
  // A spec without a unit counts as money; any unit other than cents drops `money`, or plain
  // counts would be written as amounts.
  const isMoney = !('unit' in spec) || (spec.unit ?? 'cents') === 'cents';
  const axes = { height, formatValue: isMoney ? money : undefined };
  switch (spec.kind) {
    case 'bar':
      return fitsUnderBars(spec) ? <BarChart {...axes} {...spec} /> : <RankedBars {...axes} {...spec} />;
    case 'line':
      return <TimeSeriesChart {...axes} {...spec} />;
    case 'stacked':
      return <StackedMixChart {...axes} {...spec} />;
    case 'pie':
      return <PieChart {...spec} />;
    case 'treemap':
      return <TreemapChart {...spec} />;
  }
}
