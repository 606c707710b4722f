/*
 * Draws a fulfilment status as a coloured mark with an icon, words and a tooltip. The status is
 * resolved to a visual key, and that key chooses the icon, the hint and the colour.
 */
import type { CSSProperties } from 'react';
import { firstText } from '#lib/values.ts';
import {
  type FulfillmentVisualKey,
  fulfillmentStatusLabel,
  resolveFulfillmentVisualKey,
  visualOf,
} from '#services/sales/fulfillment/stages/status-words.ts';
import { cx, Icon, Tooltip } from '#ui/index.ts';
import styles from './status-mark.module.css';

/**
 * The Record type demands a colour for each visual key, so a key added to the union fails to
 * compile until it has one here.
 */
const COLOURS: Record<FulfillmentVisualKey, string> = {
  new: 'var(--stage-placed)',
  approved: 'var(--stage-processing)',
  processing: 'var(--stage-processing)',
  packing: 'var(--stage-packing)',
  packed: 'var(--stage-packed)',
  ready_for_delivery: 'var(--stage-packed)',
  out_for_delivery: 'var(--stage-shipped)',
  delivered: 'var(--success)',
  closed: 'var(--success)',
  cancelled: 'var(--danger)',
  returned: 'var(--neutral)',
  others: 'var(--neutral)',
};

interface FulfillmentStatusMarkProps {
  status?: string | null;
  /** A report's display key, which goes before the status. */
  statusKey?: string | null;
  label?: string | null;
  compact?: boolean;
  showLabel?: boolean;
  variant?: 'pill' | 'plain';
  style?: CSSProperties;
}

export function FulfillmentStatusMark({
  compact,
  showLabel = true,
  variant = 'pill',
  ...props
}: FulfillmentStatusMarkProps) {
  // With `||` an empty key falls through to the status, as a null one does.
  const status = props.statusKey || props.status;
  const key = resolveFulfillmentVisualKey(status);
  const { icon, hint } = visualOf(key);
  // A label changes the words alone; icon, colour and hint still follow the status.
  const text = firstText(props.label) ?? fulfillmentStatusLabel(status);
  // The aria-label carries the words even when showLabel is off. The caller's style is spread
  // last, so it can replace the `--mark` colour.
  return (
    <Tooltip text={hint}>
      <span
        role="img"
        aria-label={`${text}. ${hint}`}
        className={cx(styles.mark, compact && styles.compact, variant === 'pill' && styles.pill)}
        style={{ '--mark': COLOURS[key], ...props.style } as CSSProperties}
      >
        <Icon name={icon} size={compact ? 14 : 16} color="var(--mark-icon, var(--mark))" />
        {showLabel && text}
      </span>
    </Tooltip>
  );
}
