/*
 * Draws amounts as bars with plain elements: RankedBars as a numbered list in the order given,
 * MixTrack as one divided line with a legend below. Neither sorts, so the caller must pass ranked
 * items in rank order. In MixTrack a negative value gets no width but still has its legend row.
 */
import { formatCurrency } from '#lib/money.ts';
import type { PieCell } from '#ui/charts/index.ts';
import { Money, Text } from '#ui/index.ts';
import styles from './library.module.css';

/**
 * Keeps a small amount visible: 200 against a largest of 20000 is 1%, drawn as 3%. Zero and
 * negative amounts get no bar.
 */
const LEAST_BAR_PERCENT = 3;

interface RankedBarsProps {
  items: readonly { id: string; label: string; value: number; color: string }[];
  currency: string;
}

export function RankedBars({ items, currency }: RankedBarsProps) {
  // The leading 0 covers an empty list, for which Math.max would give -Infinity. The division
  // below runs just for values above 0, when this is above 0 too.
  const largest = Math.max(0, ...items.map(({ value }) => value));
  return (
    <ol className={styles.ranking}>
      {items.map(({ id, label, value, color }, index) => (
        <li key={id} aria-label={`${index + 1}. ${label}, ${formatCurrency(value, currency)}`}>
          <Text variant="sm" tone="muted" numeric>
            {index + 1}
          </Text>
          <Text lines={1}>{label}</Text>
          <Money cents={value} currency={currency} weight="semiBold" align="right" />
          <span className={styles.track}>
            <i
              style={{
                background: color,
                width: `${value > 0 ? Math.max(LEAST_BAR_PERCENT, (value / largest) * 100) : 0}%`,
              }}
            />
          </span>
        </li>
      ))}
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
