import { type ReactNode, useState } from 'react';
import { formatAmount } from '#lib/money.ts';
import { numberText } from '#lib/quantity.ts';
import { truncate } from '#lib/values.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { useTypeScale } from '../theme/text-size.ts';
import styles from './charts.module.css';
import {
  CHART_PADDING,
  type ChartLayout,
  type ChartUnit,
  createChartLayout,
  DEFAULT_CHART_HEIGHT,
  formatChartTick,
  hasChartData,
  maxChartValue,
  xForBar,
  xForLine,
  xLabelStep,
  yForValue,
  yTicks,
} from './scales.ts';
import {
  chartAxisLeftPadding,
  estimateLabelWidth,
  reportCartesianPlotHeight,
  resolveReportChartDensity,
} from './sizing.ts';

/** What the bar, line and stacked charts have in common. */
export interface CartesianProps {
  unit?: ChartUnit;
  height?: number;
  /** What the top grid line stands for: the largest value by default. */
  scaleTop?: number;
  /** Grows to the height of the column that it stands in. */
  fill?: boolean;
  emptyLabel?: string;
  selectedIndex?: number | null;
  onPointPress?(index: number): void;
  /** A value in full, with its currency. */
  formatValue?(value: number): string;
}

interface ChartCanvasProps extends CartesianProps {
  labels: readonly string[];
  valuesForScale: readonly number[];
  labelMode?: 'line' | 'bar';
  /** Whose name is told in full while nothing is pressed. */
  answerIndex?: number;
  children(layout: ChartLayout, maxValue: number): ReactNode;
  overlay?(layout: ChartLayout, maxValue: number): ReactNode;
}

export const fullValueOf = ({ formatValue, unit = 'cents' }: CartesianProps, value: number): string =>
  formatValue?.(value) ?? (unit === 'cents' ? formatAmount(value) : numberText(value));

/** By how much the words of a chart are larger than in the standard text size: as `--signs`. */
export const useSigns = (): number => 0.6 + (0.4 * useTypeScale().md) / 16;

/** A point that is pressed tells its whole name and value, unless its owner does something else with the press. */
export function usePressedPoint(labels: readonly string[], { selectedIndex, onPointPress }: CartesianProps) {
  const [pressed, setPressed] = useState<{ index: number; name?: string }>();
  if (onPointPress) return { selectedIndex, onPointPress };
  // Other figures may have come since.
  const index = pressed && labels[pressed.index] === pressed.name ? pressed.index : null;
  return {
    selectedIndex: selectedIndex ?? index,
    onPointPress: (next: number) => setPressed(next === index ? undefined : { index: next, name: labels[next] }),
  };
}

export function ChartEmpty({ label }: { label: string }) {
  return (
    <div className={styles.empty}>
      <Icon name="analytics-outline" size={32} />
      {label}
    </div>
  );
}

/** Leaves room for the figure on the tallest bar. */
const HEADROOM = 24;
const LABEL_CHARACTER_PX = 7.5;

/** Counts have no halves: the four steps of their axis are whole, or its rounded labels would lie. */
const scaleTopFor = (maxValue: number, unit: ChartUnit): number =>
  unit === 'count' ? Math.ceil(maxValue / 4) * 4 : maxValue;

/** Grid, axes and the empty state. Each point is also there in words: for a screen reader, and under the pointer. */
export function ChartCanvas(props: ChartCanvasProps) {
  const { labels, valuesForScale: values, unit = 'cents', labelMode = 'line' } = props;
  const { emptyLabel = 'No data for this period', fill, selectedIndex, onPointPress } = props;
  const [hostRef, host] = useBoxSize();
  const signs = useSigns();
  if (!hasChartData(values)) return <ChartEmpty label={emptyLabel} />;

  const count = labels.length;
  const density = resolveReportChartDensity({ seriesCount: count, maxValue: Math.max(0, ...values), unit });
  const grows = fill && !props.height;
  const height = props.height ?? ((grows && host.height) || reportCartesianPlotHeight(density));
  const maxValue = props.scaleTop ?? scaleTopFor(maxChartValue(values), unit);
  const ticks = yTicks(maxValue);
  const left = signs * chartAxisLeftPadding(ticks, unit, formatChartTick);
  const padding = { left, top: signs * HEADROOM, bottom: signs * CHART_PADDING.bottom };
  const layout = createChartLayout({ width: host.width, height, padding });

  const isBars = labelMode === 'bar';
  const xOf = (index: number) =>
    isBars ? xForBar({ index, count, layout }).center : xForLine({ index, count, layout });
  const slot = layout.graphWidth / Math.max(1, isBars ? count : count - 1);
  const wantedStep = xLabelStep(count, isBars ? 10 : 6);
  // A name cannot be guessed from its neighbours as a date can: it is cut short, not left out.
  const namesEveryBar = isBars && wantedStep === 1;
  const widest = Math.max(0, ...labels.map((label) => estimateLabelWidth(label, 11 * signs)));
  const step = namesEveryBar ? 1 : Math.max(wantedStep, Math.ceil(widest / slot));
  const room = Math.max(3, Math.floor(slot / (LABEL_CHARACTER_PX * signs)) - 1);
  const tellsAll = step === 1 && labels.every((label) => label.length <= room);
  const told = selectedIndex ?? props.answerIndex ?? -1;

  const plot = (
    <div
      ref={hostRef}
      className={cx(styles.plot, grows && styles.grows)}
      style={grows ? { minHeight: DEFAULT_CHART_HEIGHT } : { height }}
    >
      {host.width > 0 && (
        <>
          <svg aria-hidden="true" className={styles.surface} width={layout.width} height={height}>
            {ticks.map((value) => {
              const y = yForValue({ value, maxValue, layout });
              return (
                <g key={value}>
                  <line className={styles.grid} x1={left} x2={left + layout.graphWidth} y1={y} y2={y} />
                  <text x={left - 8} y={y + 4} textAnchor="end">
                    {formatChartTick(value, unit)}
                  </text>
                </g>
              );
            })}
            {props.children(layout, maxValue)}
            {[...labels.entries()].map(
              ([index, label]) =>
                index % step === 0 && (
                  <text
                    key={index}
                    x={xOf(index)}
                    y={height - 8}
                    textAnchor={!isBars && count > 1 && index === count - 1 ? 'end' : 'middle'}
                  >
                    {namesEveryBar ? truncate(label, room) : label}
                  </text>
                ),
            )}
          </svg>
          <ul className={styles.columns}>
            {[...labels.entries()].map(([index, label]) => {
              const text = `${label}: ${fullValueOf(props, values[index] ?? 0)}`;
              // No wider than its slot: over its neighbour, a tap would choose the wrong point.
              const from = Math.max(left, xOf(index) - slot / 2);
              const width = Math.min(left + layout.graphWidth, xOf(index) + slot / 2) - from;
              return (
                <li key={index} title={text} style={{ left: from, width }}>
                  {onPointPress ? (
                    <Pressable
                      aria-label={text}
                      aria-pressed={index === selectedIndex}
                      onPress={() => onPointPress(index)}
                    />
                  ) : (
                    <span className="sr">{text}</span>
                  )}
                </li>
              );
            })}
          </ul>
          {props.overlay?.(layout, maxValue)}
        </>
      )}
    </div>
  );
  const toldName = labels[told];
  if (tellsAll || toldName === undefined) return plot;
  // The figure stands over its point, and here its name below. The line stays, or the next press would move the page.
  const isNamed = told % step === 0 && (!namesEveryBar || toldName.length <= room);
  return (
    <>
      {plot}
      {/* Each point says the same to a screen reader. */}
      <p aria-hidden="true" className={styles.told} style={{ visibility: isNamed ? 'hidden' : undefined }}>
        {toldName} <b>{fullValueOf(props, values[told] ?? 0)}</b>
      </p>
    </>
  );
}
