// From values and indexes to pixels. The y axis points down.

/** Anything but `cents` is a plain number. */
export type ChartUnit = 'cents' | 'count' | (string & {});

export const DEFAULT_CHART_HEIGHT = 150;
/**
 * In pixels. `chartAxisLeftPadding` takes the left one as its default minimum and widens it for
 * long tick labels.
 */
export const CHART_PADDING = { left: 45, right: 10, top: 10, bottom: 30 };
export const CHART_HIT_TARGET = 44;

export type ChartLayout = ReturnType<typeof createChartLayout>;

/**
 * The graph is what the padding leaves of the box: 320 by 150 gives 265 by 110. Each side is at
 * least 1, so a box not yet measured, or smaller than its padding, gives no zero or negative
 * scale.
 */
export function createChartLayout(box: { width: number; height?: number; padding?: Partial<typeof CHART_PADDING> }) {
  const { left, right, top, bottom } = { ...CHART_PADDING, ...box.padding };
  const [width, height] = [Math.max(1, box.width), box.height ?? DEFAULT_CHART_HEIGHT];
  return {
    width,
    height,
    paddingLeft: left,
    paddingRight: right,
    paddingTop: top,
    paddingBottom: bottom,
    graphWidth: Math.max(1, width - left - right),
    graphHeight: Math.max(1, height - top - bottom),
  };
}

export const baselineOf = (layout: ChartLayout): number => layout.paddingTop + layout.graphHeight;

/**
 * An empty or all-zero list gets 100, so that the axis still has a range to divide.
 */
export const maxChartValue = (values: readonly number[]): number => Math.max(0, ...values) || 100;

export const hasChartData = (values: readonly number[]): boolean => values.some((value) => value !== 0);

/**
 * Values below zero sit on the baseline. With a graph 110 high and a baseline at 120, 50 of 100
 * lands at 120 - 55 = 65.
 */
export const yForValue = ({ value, maxValue, layout }: { value: number; maxValue: number; layout: ChartLayout }) =>
  baselineOf(layout) - (Math.max(0, value) / Math.max(1, maxValue)) * layout.graphHeight;

export interface Place {
  index: number;
  count: number;
  layout: ChartLayout;
}

/**
 * The first and last points touch the edges of the graph: three points over 265 px stand at 45,
 * 177.5 and 310. A single point goes in the middle, which also avoids a division by zero.
 */
export const xForLine = ({ index, count, layout }: Place): number =>
  layout.paddingLeft + (count <= 1 ? layout.graphWidth / 2 : (index * layout.graphWidth) / (count - 1));

/**
 * Each bar stands in the middle of an equal step and fills 60% of it: five bars over 265 px have
 * steps of 53 and widths of 31.8, the first centred on 71.5.
 */
export function xForBar({ index, count, layout }: Place) {
  const step = count > 0 ? layout.graphWidth / count : 0;
  const width = count > 0 ? Math.max(2, step * 0.6) : 0;
  const center = layout.paddingLeft + index * step + step / 2;
  return { x: center - width / 2, width, step, center };
}

export const yTicks = (maxValue: number): number[] => [0, 0.25, 0.5, 0.75, 1].map((share) => share * maxValue);

/**
 * How many indexes to move on between labels: 31 points give 6, so 0, 6, 12, 18, 24 and 30 are
 * labelled. It is at least 1, even without points.
 */
export const xLabelStep = (count: number, mostLabels = 6): number => (count <= 0 ? 1 : Math.ceil(count / mostLabels));

const withOneDecimal = (value: number) => value.toFixed(1).replace(/\.0$/, '');

/**
 * Cents become whole units before the size is judged: 120,000 cents read `1.2k`, 200,000 read
 * `2k`. Smaller amounts of cents round halves away from zero, so -250 gives -3, where `Math.round`
 * alone would give -2.
 */
export function formatChartTick(value: number, unit: ChartUnit = 'cents'): string {
  const amount = unit === 'cents' ? value / 100 : value;
  const size = Math.abs(amount);
  if (size >= 1_000_000) return `${withOneDecimal(amount / 1_000_000)}m`;
  if (size >= 1000) return `${withOneDecimal(amount / 1000)}k`;
  return String(unit === 'cents' ? Math.sign(amount) * Math.round(size) : Math.round(amount));
}

/** A line with only a few values above the floor is hard to read without dots. */
export function timeSeriesMarkerIndexes(values: readonly number[], selectedIndex?: number | null): number[] {
  const isSparse = values.filter((value) => value !== 0).length <= 3;
  return values.flatMap((value, index) =>
    values.length === 1 || index === selectedIndex || (isSparse && value !== 0) ? index : [],
  );
}
