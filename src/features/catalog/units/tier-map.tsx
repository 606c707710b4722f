/*
 * Draws price tiers as a bar of coloured segments above a legend with each tier's price and range.
 * Both are built from one sorted copy, so their colours and order agree and the caller's array is
 * left alone. The bar is hidden from assistive technology, and the legend carries the figures as
 * text.
 */
import { formatAmount } from '#lib/money.ts';
import type { PriceTierDraft } from '#services/catalog/units/volume-tiers.ts';
import { Row, Stack, Text } from '#ui/index.ts';
import styles from './units.module.css';

const PALETTE = ['#93C5FD', '#60A5FA', '#3B82F6', '#2563EB', '#1D4ED8'];

const rangeLabel = ({ minQuantity, maxQuantity }: PriceTierDraft) =>
  maxQuantity == null ? `≥${minQuantity}` : `${minQuantity}–${maxQuantity}`;

/**
 * The weight becomes the segment's `flexGrow`. A closed range counts both ends, so 5–9 weighs 5,
 * and a range that ends before it starts still weighs 1. An open range has no end to count, so it
 * weighs its minimum, but at least 8.
 */
const weightOf = ({ minQuantity, maxQuantity }: PriceTierDraft) =>
  maxQuantity == null ? Math.max(minQuantity, 8) : Math.max(1, maxQuantity - minQuantity + 1);

/** The quantity ranges as one bar, darker the more is bought. `noteOf` adds to a tier's line of the legend. */
export function TierMap(props: {
  tiers: readonly PriceTierDraft[];
  symbol: string;
  noteOf?(tier: PriceTierDraft): string;
}) {
  const segments = props.tiers
    .toSorted((a, b) => a.minQuantity - b.minQuantity)
    .map((tier, place) => ({ tier, place, background: PALETTE[Math.min(place, PALETTE.length - 1)] }));
  if (segments.length === 0) return null;
  return (
    <Stack gap="sm">
      <div className={styles.bar} aria-hidden>
        {segments.map(({ tier, place, background }) => (
          <span key={place} style={{ background, flexGrow: weightOf(tier) }} />
        ))}
      </div>
      <Row wrap style={{ gap: '2px 16px' }}>
        {segments.map(({ tier, place, background }) => (
          <Text key={place} variant="sm" numeric>
            <span className={styles.dot} style={{ background }} />
            <b>{Number.isNaN(tier.unitPriceCents) ? '—' : props.symbol + formatAmount(tier.unitPriceCents)}</b>{' '}
            <Text tone="muted">
              {rangeLabel(tier)} {props.noteOf?.(tier)}
            </Text>
          </Text>
        ))}
      </Row>
    </Stack>
  );
}
