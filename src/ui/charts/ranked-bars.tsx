/*
 * Shows values as horizontal bars in two ways. `RankedBars` gives each point its own bar, measured
 * against the largest value, and numbers the rows only when the values never rise from one to the
 * next. `MixTrack` lets the cells share one bar by using their values as flex weights, then
 * repeats each cell as a row of words.
 */
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import type { PointChartProps } from './cartesian-charts.tsx';
import type { PieCell } from './cells.ts';
import { fullValueOf } from './chart-canvas.tsx';
import styles from './ranked-bars.module.css';

/**
 * In percent of the track. Beside a value of 1000, a value of 1 would be 0.1% wide and hardly
 * visible, so it gets 3%.
 */
const LEAST_BAR_PERCENT = 3;

/** Bars that lie, each under its whole name and value. */
export function RankedBars({ points, ...units }: Pick<PointChartProps, 'points' | 'unit' | 'formatValue'>) {
  // The 0 covers an empty list, for which `Math.max` would give `-Infinity`. When no value is
  // above zero this stays 0, but the width divides by it only for a positive value.
  const largest = Math.max(0, ...points.map(({ value }) => value));
  // In another order than that of the values, a number would call a longer bar the lower one.
  const isRanking = points.every(({ value }, index) => value <= (points[index - 1]?.value ?? value));
  // Equal values still make a ranking and get successive numbers: 9, 9, 4 become 1, 2, 3, while 4,
  // 9 gets no numbers.
  return (
    <ol className={cx(styles.bars, isRanking && styles.ranking)}>
      {[...points.entries()].map(([index, { label, value, color = 'var(--primary)' }]) => {
        const text = fullValueOf(units, value);
        // The key is the index because labels may repeat.
        return (
          <li key={index} aria-label={`${isRanking ? `${index + 1}. ` : ''}${label}, ${text}`}>
            {isRanking && (
              <Text variant="sm" tone="muted" numeric>
                {index + 1}
              </Text>
            )}
            <Text lines={2}>{label}</Text>
            <Text weight="semiBold" numeric>
              {text}
            </Text>
            <span className={styles.track}>
              <i
                style={{
                  background: color,
                  width: `${value > 0 ? Math.max(LEAST_BAR_PERCENT, (value / largest) * 100) : 0}%`,
                }}
              />
            </span>
          </li>
        );
      })}
    </ol>
  );
}

/** The parts of a whole on one line. */
export const MixTrack = ({ cells }: { cells: readonly PieCell[] }) => (
  <div className={styles.mix}>
    <span className={styles.track}>
      {cells.map(({ id, value, fill }) => (
        <i key={id} style={{ background: fill, flex: Math.max(0, value) }} />
      ))}
    </span>
    {cells.map(({ id, label, fill, formattedValue, shareLabel }) => (
      <p key={id}>
        <i style={{ background: fill }} />
        <Text lines={1}>{label}</Text>
        <Text variant="sm" tone="muted" numeric>
          {shareLabel}
        </Text>
        <Text weight="semiBold" numeric align="right">
          {formattedValue}
        </Text>
      </p>
    ))}
  </div>
);
