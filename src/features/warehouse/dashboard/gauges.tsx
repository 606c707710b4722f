/*
 * Draws the two gauges of the warehouse dashboard from figures worked out by the caller: a ring
 * for a percentage and a pair of bars for each day. Both only scale what they are given and hold
 * no state.
 */
import { clamp } from '#lib/values.ts';
import type { DayBucket } from '#services/warehouse/weekly-flow.ts';
import { cx, MetaTitle, ProgressRing, Row, Stack, Text } from '#ui/index.ts';
import styles from './dashboard.module.css';

/**
 * In pixels, as React reads a bare number for a height. The lowest keeps a stub in sight for a
 * count of 0.
 */
const [LOWEST_BAR, HIGHEST_BAR] = [4, 88];

export function StockHealthRing({ healthyPct, size = 140 }: { healthyPct: number; size?: number }) {
  // Both the ring and its text use the clamped share, so they agree for a figure out of range: 104
  // shows as a full ring and 100%.
  const share = clamp(healthyPct, 0, 100);
  return (
    <ProgressRing label="Healthy stock" value={share} max={100} size={size} thickness={12}>
      <Text as="div" variant="xl" weight="bold" numeric align="center">
        {Math.round(share)}%
      </Text>
      <MetaTitle as="div">HEALTHY</MetaTitle>
    </ProgressRing>
  );
}

export function WeeklyFlowBars({ days }: { days: readonly DayBucket[] }) {
  // One scale for both kinds and all days, so that any two bars can be compared. The 1 keeps a
  // week without movements from dividing by 0.
  const scale = Math.max(1, ...days.flatMap(({ inbound, transfers }) => [inbound, transfers]));
  // With a highest count of 10, a 10 gives 88, a 5 gives 44 and a 0 is lifted to 4.
  const height = (count: number) => Math.max(LOWEST_BAR, (count / scale) * HIGHEST_BAR);
  return (
    <Stack gap="md">
      <div className={styles.bars}>
        {days.map(({ key, label, inbound, transfers }) => {
          // The bars carry no figures of their own, so these words give them to a screen reader
          // and, on hovering, to everyone else.
          const words = `${label}: ${inbound} inbound, ${transfers} transfers`;
          return (
            <div key={key} role="img" aria-label={words} title={words}>
              <div className={styles.pair}>
                <i className={styles.inbound} style={{ height: height(inbound) }} />
                <i className={styles.transfers} style={{ height: height(transfers) }} />
              </div>
              <Text variant="xs" tone="muted">
                {label}
              </Text>
            </div>
          );
        })}
      </div>
      <Row justify="center">
        <i className={cx(styles.dot, styles.inbound)} />
        <Text variant="sm">Inbound</Text>
        <i className={cx(styles.dot, styles.transfers)} />
        <Text variant="sm">Transfers</Text>
      </Row>
    </Stack>
  );
}
