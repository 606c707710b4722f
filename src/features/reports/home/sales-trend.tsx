/*
 * Draws the sales of a period as bars or as a line and picks out the best point in the primary
 * colour. The number of points decides the form until the user chooses one, with the button or by
 * pressing the chart twice; both write the same state. The top of the scale is worked out from the
 * highest value.
 */
import { type MouseEvent, useRef, useState } from 'react';
import { BarChart, type ChartPoint, TimeSeriesChart } from '#ui/charts/index.ts';
import { IconButton, Row, Section, Text, useResponsive } from '#ui/index.ts';

/**
 * In milliseconds. Presses exactly this far apart no longer count as a pair.
 */
const DOUBLE_PRESS_MS = 300;

/**
 * Must stay in rising order, since the first step that is large enough is taken.
 */
const ROUND_STEPS = [1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10];

/** Puts each of the four grid lines on a round figure, whose short label is then exact. */
function scaleTopFor(maxCents: number): number {
  // Never below one whole unit, so the logarithm does not meet zero. A chart with no sales thus
  // gets a top of 400 cents.
  const quarter = Math.max(1, maxCents / 100 / 4);
  const size = 10 ** Math.floor(Math.log10(quarter));
  const step = ROUND_STEPS.find((round) => round * size >= quarter) ?? 10;
  // For 123456 cents a quarter is 308.64 and the size 100; 3 × 100 is too small, so the step is 4
  // and the top 160000 cents, with lines at 400, 800, 1200 and 1600. Rounding up matters for small
  // sums, where 1.5 × 1 becomes 2.
  return Math.ceil(step * size) * 4 * 100;
}

interface SalesTrendProps {
  points: readonly ChartPoint[];
  periodLabel: string;
  money(cents: number): string;
}

export function SalesTrend({ points, periodLabel, money }: SalesTrendProps) {
  const { isMobile } = useResponsive();
  const [prefersLine, setPrefersLine] = useState<boolean>();
  const lastPress = useRef(-Infinity);
  // Bars serve 6 to 39 points, so the days of a month get them. A choice by the user overrides
  // this, even when the period changes.
  const isLine = prefersLine ?? (points.length < 6 || points.length > 39);
  // The first of several equal highs wins. It is -1 when no point is above zero, and all values
  // are then drawn as 0.
  const best = points.findIndex(({ value }) => value > 0 && points.every((other) => other.value <= value));
  const Chart = isLine ? TimeSeriesChart : BarChart;

  // Not `onDoubleClick`, which a touch screen may keep for zooming.
  function press({ timeStamp }: MouseEvent) {
    const isSecond = timeStamp - lastPress.current < DOUBLE_PRESS_MS;
    // A finished pair is forgotten, so a quick third press begins a new one and does not switch
    // the chart back.
    lastPress.current = isSecond ? -Infinity : timeStamp;
    if (isSecond) setPrefersLine(!isLine);
  }

  return (
    <Section
      title="Sales Trend"
      hint="All that was sold, before returns"
      action={
        <Row>
          <Text variant="sm" tone="muted">
            {periodLabel}
          </Text>
          <IconButton
            icon={isLine ? 'bar-chart-outline' : 'analytics-outline'}
            label={isLine ? 'Show as bars' : 'Show as a line'}
            onPress={() => setPrefersLine(!isLine)}
          />
        </Row>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the button above does the same */}
      <div style={{ touchAction: 'manipulation', userSelect: 'none' }} onClick={press}>
        <Chart
          height={isMobile ? 180 : 300}
          emptyLabel="No sales data for this period"
          scaleTop={scaleTopFor(Math.max(0, ...points.map(({ value }) => value)))}
          formatValue={money}
          points={points.map((point, index) => ({
            ...point,
            value: best < 0 ? 0 : point.value,
            emphasis: index === best,
            color: index === best ? 'var(--primary)' : 'var(--chart-rest)',
          }))}
        />
      </div>
    </Section>
  );
}
