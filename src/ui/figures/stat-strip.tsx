/*
 * Draws a row of labelled figures as a list, in which a cell with `onPress` becomes a toggle
 * button and a cell with a `caption` gets a second button under it. `SalesStockStatStrip` only
 * works out `flex` and `muted` for its items and hands them to `SalesHistoryStatStrip`, which
 * compares neighbours to place the group rules and draws a `StatCell` for each item. No selection
 * is kept here: `selected` comes in with the item, and a press goes out through `onPress`.
 */
import { Pressable } from '../controls/button.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { FitText } from './fit-text.tsx';
import { type Figure, FULL_AMOUNT_HINT, useFittingMoney } from './fitting-money.tsx';
import styles from './stat-strip.module.css';

export interface StatStripItem extends Figure {
  key: string;
  label: string;
  /** Large, and in the colour of what waits. */
  emphasize?: boolean;
  /**
   * The cell's `flex-grow`, 1 when left out; `hug` overrides it.
   */
  flex?: number;
  /** As wide as its texts, with no share of the rest. */
  hug?: boolean;
}

export interface SalesHistoryStatItem extends StatStripItem {
  heroValue?: boolean;
  valueSuccess?: boolean;
  muted?: boolean;
  /** A heavier rule parts two groups; the group "now" is shaded. */
  stripGroup?: string;
  selected?: boolean;
  onPress?: () => void;
  /**
   * Read only for a cell with `onPress`. The full value is added unless the text already contains
   * it.
   */
  accessibilityLabel?: string;
  caption?: {
    leading?: string;
    actionLabel: string;
    onAction: () => void;
    actionSelected?: boolean;
    actionAccessibilityLabel?: string;
  };
}

/**
 * The first match wins, so `muted` beats success and success beats the warning. An emphasised '0 /
 * 3' is a warning because of its 3, while '0.00' has no digit from 1 to 9 and gets no tone.
 */
function toneOf({ muted, valueSuccess, emphasize, value }: SalesHistoryStatItem) {
  if (muted) return 'muted';
  if (valueSuccess) return 'success';
  // Nothing waits where there is nothing.
  return emphasize && /[1-9]/.test(value) ? 'warning' : undefined;
}

/**
 * Speaks the full amount even where the cell shows a short one: label 'Paid' with value '1.2K' and
 * full value '1,200' gives 'Paid 1,200'.
 */
function spokenLabel({ accessibilityLabel, label, value, fullValue = value }: SalesHistoryStatItem): string {
  return accessibilityLabel?.includes(fullValue) ? accessibilityLabel : `${accessibilityLabel ?? label} ${fullValue}`;
}

function StatCell({ item, opensGroup }: { item: SalesHistoryStatItem; opensGroup: boolean }) {
  const { label, flex = 1, selected, onPress, caption } = item;
  const { figure, showingCompact, reveal } = useFittingMoney(item, { insideButton: onPress !== undefined });
  const body = (
    <>
      <span className={styles.label}>
        <FitText>{label}</FitText>
      </span>
      <Text tone={toneOf(item)} className={cx(styles.value, (item.emphasize || item.heroValue) && styles.hero)}>
        {figure}
      </Text>
    </>
  );
  return (
    <li
      className={cx(
        styles.cell,
        opensGroup && styles.opensGroup,
        item.stripGroup === 'now' && styles.now,
        selected && styles.selected,
      )}
      style={
        item.hug ? { flex: `0 0 calc(${Math.max(label.length, item.value.length)}ch + 24px)` } : { flexGrow: flex }
      }
    >
      {onPress ? (
        <Pressable
          className={styles.body}
          aria-pressed={selected}
          aria-label={spokenLabel(item)}
          aria-description={showingCompact ? FULL_AMOUNT_HINT : undefined}
          onClick={reveal}
          onPress={onPress}
        >
          {body}
        </Pressable>
      ) : (
        <div className={styles.body}>{body}</div>
      )}
      {caption && (
        <Pressable
          className={styles.caption}
          aria-pressed={caption.actionSelected}
          aria-label={caption.actionAccessibilityLabel}
          onPress={caption.onAction}
        >
          {caption.leading} <b>{caption.actionLabel}</b>
        </Pressable>
      )}
    </li>
  );
}

/** Figures side by side, which may be pressed to filter the list below. */
export function SalesHistoryStatStrip({
  items,
  compact,
}: {
  items: readonly SalesHistoryStatItem[];
  compact?: boolean;
}) {
  if (items.length === 0) return null;
  return (
    <ul className={cx(styles.strip, compact && styles.compact)}>
      {items.map((item, index) => {
        // The first cell has no neighbour before it and so opens no group. Both cells must name a
        // group: 'now' after 'past' draws the rule, 'now' after a cell without one does not.
        const groupBefore = items[index - 1]?.stripGroup;
        const opensGroup = Boolean(groupBefore && item.stripGroup && groupBefore !== item.stripGroup);
        return <StatCell key={item.key} item={item} opensGroup={opensGroup} />;
      })}
    </ul>
  );
}

/** Figures side by side: the emphasised one takes more room, and zeros step back. */
export function SalesStockStatStrip({ items }: { items: readonly StatStripItem[] }) {
  // An item's own `flex` wins over the 2.25. Zeros are matched as exact text, so '0.00' is not
  // muted, and neither is an emphasised '0'.
  const cells = items.map((item) => ({
    ...item,
    flex: item.flex ?? (item.emphasize ? 2.25 : 1),
    muted: !item.emphasize && (item.value === '0' || item.value === '0 / 0'),
  }));
  return <SalesHistoryStatStrip items={cells} />;
}
