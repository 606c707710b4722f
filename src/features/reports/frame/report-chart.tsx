import {
  BarChart,
  PieChart,
  type PieChartProps,
  type PointChartProps,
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

interface ReportChartProps {
  spec: ReportChartSpec;
  /** For the charts with axes, which gain from more room. */
  height?: number;
  money?(cents: number): string;
}

export function ReportChart({ spec, height, money }: ReportChartProps) {
  const isMoney = !('unit' in spec) || (spec.unit ?? 'cents') === 'cents';
  const axes = { height, formatValue: isMoney ? money : undefined };
  switch (spec.kind) {
    case 'bar':
      return <BarChart {...axes} {...spec} />;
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
