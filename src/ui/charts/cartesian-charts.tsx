import { useId } from 'react';
import { clamp, sumBy } from '#lib/values.ts';
import { type CartesianProps, ChartCanvas, fullValueOf, usePressedPoint, useSigns } from './chart-canvas.tsx';
import styles from './charts.module.css';
import {
  baselineOf,
  type ChartLayout,
  createChartLayout,
  formatChartTick,
  maxChartValue,
  timeSeriesMarkerIndexes,
  xForBar,
  xForLine,
  yForValue,
} from './scales.ts';
import { areaPath, linePath, roundedBarPath, type Share, stackedBarSegments } from './shapes.ts';
import { estimateLabelWidth } from './sizing.ts';

export interface ChartPoint {
  label: string;
  value: number;
  color?: string;
  /** The chart's answer: its figure is written out in full. */
  emphasis?: boolean;
}

export interface PointChartProps extends CartesianProps {
  points: readonly ChartPoint[];
}

const labelOf = ({ label }: { label: string }) => label;

/** How far apart the figures over two bars must be to stand beside each other, or one above the other. */
const FIGURE_GAP = 4;
const FIGURE_HEIGHT = 14;

/** Where the full figure stands: over its bar, but inside the chart. */
function placeOfFigure(text: string, center: number, layout: ChartLayout, signs: number) {
  const half = estimateLabelWidth(text, 12 * signs) / 2;
  return { half, x: clamp(center, layout.paddingLeft + half, layout.width - half) };
}

function FullFigure({ text, x, y, layout }: { text: string; x: number; y: number; layout: ChartLayout }) {
  return (
    <text className={styles.figure} x={placeOfFigure(text, x, layout, useSigns()).x} y={y - 8} textAnchor="middle">
      {text}
    </text>
  );
}

export function BarChart({ points, ...given }: PointChartProps) {
  const labels = points.map(labelOf);
  const chart = { ...given, ...usePressedPoint(labels, given) };
  const signs = useSigns();
  const { selectedIndex, unit } = chart;
  const count = points.length;
  const answerIndex = points.findIndex(({ emphasis }) => emphasis);
  const namedIndex = selectedIndex ?? answerIndex;
  const short = points.map(({ value }) => formatChartTick(value, unit));
  const widest = Math.max(0, ...short.map((text) => estimateLabelWidth(text, 11 * signs)));

  function draw(layout: ChartLayout, maxValue: number) {
    const bars = points.map((point, index) => ({
      ...point,
      ...xForBar({ index, count, layout }),
      index,
      y: yForValue({ value: point.value, maxValue, layout }),
    }));
    const named = bars[namedIndex];
    const figure = named && placeOfFigure(fullValueOf(chart, named.value), named.center, layout, signs);
    const isCovered = ({ index, center, y }: (typeof bars)[number]) =>
      named !== undefined &&
      figure !== undefined &&
      Math.abs(y - named.y) < FIGURE_HEIGHT * signs &&
      Math.abs(center - figure.x) < figure.half + estimateLabelWidth(short[index] ?? '', 11 * signs) / 2 + FIGURE_GAP;
    return (
      <>
        {bars.map((bar) => {
          const { index, value, color = 'var(--primary)', x, y, width, step, center } = bar;
          return (
            <g key={index}>
              <path
                d={roundedBarPath({ x, y, width, height: baselineOf(layout) - y, radius: 6 })}
                fill={color}
                {...(index === selectedIndex ? { stroke: color, strokeWidth: 2 } : { fillOpacity: 0.88 })}
              />
              {index !== namedIndex && value > 0 && widest <= step && !isCovered(bar) && (
                <text x={center} y={y - 6} textAnchor="middle">
                  {short[index]}
                </text>
              )}
            </g>
          );
        })}
        {named && <FullFigure text={fullValueOf(chart, named.value)} x={named.center} y={named.y} layout={layout} />}
      </>
    );
  }

  return (
    <ChartCanvas
      {...chart}
      labelMode="bar"
      labels={labels}
      answerIndex={answerIndex}
      valuesForScale={points.map(({ value }) => value)}
    >
      {draw}
    </ChartCanvas>
  );
}

export function TimeSeriesChart({
  points,
  accentColor = 'var(--primary)',
  ...given
}: PointChartProps & { accentColor?: string }) {
  const labels = points.map(labelOf);
  const chart = { ...given, ...usePressedPoint(labels, given) };
  const gradientId = `ts-fill-${useId()}`;
  const values = points.map(({ value }) => value);
  const count = values.length;
  const answerIndex = points.findIndex(({ emphasis }) => emphasis);
  const namedIndex = chart.selectedIndex ?? answerIndex;

  function draw(layout: ChartLayout, maxValue: number) {
    const at = (index: number) => ({
      x: xForLine({ index, count, layout }),
      y: yForValue({ value: values[index] ?? 0, maxValue, layout }),
    });
    const named = values[namedIndex];
    return (
      <>
        <linearGradient id={gradientId} x2={0} y2={1}>
          <stop offset={0} stopColor={accentColor} stopOpacity={0.28} />
          <stop offset={1} stopColor={accentColor} stopOpacity={0.02} />
        </linearGradient>
        <path d={areaPath(values, layout, maxValue)} fill={`url(#${gradientId})`} />
        <path className={styles.line} d={linePath(values, layout, maxValue)} stroke={accentColor} strokeWidth={2.5} />
        {timeSeriesMarkerIndexes(values, namedIndex).map((index) => (
          <circle
            key={index}
            className={styles.marker}
            cx={at(index).x}
            cy={at(index).y}
            r={index === namedIndex || count === 1 ? 5 : 3.5}
            fill={accentColor}
          />
        ))}
        {named !== undefined && <FullFigure text={fullValueOf(chart, named)} {...at(namedIndex)} layout={layout} />}
      </>
    );
  }

  return (
    <ChartCanvas {...chart} labels={labels} answerIndex={answerIndex} valuesForScale={values}>
      {draw}
    </ChartCanvas>
  );
}

export interface StackedMixChartProps extends CartesianProps {
  series: readonly { id: string; label: string; color?: string }[];
  points: readonly { label: string; segments: readonly Share[] }[];
}

// The brand's navy is the primary colour too in the light theme, so the fourth series takes its sky.
const SERIES_COLORS = ['var(--primary)', 'var(--success)', 'var(--warning)', 'var(--brand-sky-strong)'];

export function StackedMixChart({ series, points, ...given }: StackedMixChartProps) {
  const labels = points.map(labelOf);
  const chart = { ...given, ...usePressedPoint(labels, given) };
  const colors = series.map(({ color }, index) => color ?? SERIES_COLORS[index % SERIES_COLORS.length]);
  const totals = points.map(({ segments }) => sumBy(segments, ({ value }) => Math.max(0, value)));

  const draw = (layout: ChartLayout, maxTotal: number) =>
    [...points.entries()].map(([index, point]) => {
      const segments = series.map(({ id }) => point.segments.find((segment) => segment.id === id) ?? { id, value: 0 });
      return (
        <g key={index} opacity={(chart.selectedIndex ?? index) === index ? 1 : 0.45}>
          {stackedBarSegments({ segments, index, count: points.length, maxTotal, layout }).map(
            ({ id, x, y, width, height }, layer) => (
              <rect key={id} x={x} y={y} width={width} height={height} fill={colors[layer]} />
            ),
          )}
        </g>
      );
    });

  return (
    <>
      <ChartCanvas {...chart} labelMode="bar" labels={labels} valuesForScale={totals}>
        {draw}
      </ChartCanvas>
      {series.length > 0 && (
        <ul className={styles.series}>
          {series.map(({ id, label }, index) => (
            <li key={id}>
              <i className={styles.swatch} style={{ background: colors[index] }} />
              {label}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

interface SparklineProps {
  values: readonly number[];
  color: string;
  width?: number;
  height?: number;
  accessibilityLabel?: string;
}

export function Sparkline({ values, color, width = 72, height = 28, accessibilityLabel = 'Trend' }: SparklineProps) {
  const layout = createChartLayout({ width, height, padding: { left: 2, right: 2, top: 4, bottom: 4 } });
  return (
    <svg role="img" aria-label={accessibilityLabel} width={width} height={height}>
      <path
        className={styles.line}
        d={linePath(values, layout, maxChartValue(values))}
        stroke={color}
        strokeWidth={1.75}
      />
    </svg>
  );
}
