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

/** `height` is for the charts with axes, which gain from more room. */
export function ReportChart({ spec, height }: { spec: ReportChartSpec; height?: number }) {
  switch (spec.kind) {
    case 'bar':
      return <BarChart height={height} {...spec} />;
    case 'line':
      return <TimeSeriesChart height={height} {...spec} />;
    case 'stacked':
      return <StackedMixChart height={height} {...spec} />;
    case 'pie':
      return <PieChart {...spec} />;
    case 'treemap':
      return <TreemapChart {...spec} />;
  }
}
