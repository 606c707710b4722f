/*
 * Lays out small figure cards in a horizontally scrolling view, each a plain block or, when it has
 * an action, a button. The ribbon works out for each item whether its card is selected and can be
 * pressed. The card gets its figure from `useFittingMoney`, which picks the full or the short
 * amount by the room there is, and hands its colour and share of the row to the stylesheet as
 * custom properties.
 */
import type { CSSProperties } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { HorizontalCarouselScrollView } from '../layout/horizontal-strip.tsx';
import { type Tone, toneInk } from '../theme/tones.ts';
import { type Figure, useFittingMoney } from './fitting-money.tsx';
import styles from './metrics.module.css';

interface Kpi extends Figure {
  label: string;
  icon?: IconName;
  /** Colours the icon, and the whole card while it is selected. */
  tone?: Tone;
  /**
   * Colours the figure, but gives way while the card is selected.
   */
  valueTone?: Tone;
  accessibilityLabel?: string;
  /** Its share of a row. */
  flex?: number;
}

function KpiCard(props: Kpi & { selected?: boolean; onPress?: () => void }) {
  const { label, icon, tone = 'primary', valueTone, flex, selected, onPress } = props;
  // `insideButton` keeps the figure from placing a button of its own inside the card's, so a card
  // that can be pressed calls `reveal` itself. The full amount shrinks to 0.7 of its width before
  // the short one takes its place.
  const { figure, reveal } = useFittingMoney(props, { minScale: 0.7, insideButton: onPress !== undefined });
  const look = {
    className: cx(styles.metric, selected && styles.selected),
    style: { '--tone': toneInk(tone), '--share': flex } as CSSProperties,
  };
  const content = (
    <>
      <span className={styles.label}>
        {label}
        {icon && <Icon name={icon} size={14} color="var(--tone)" />}
      </span>
      <Text tone={selected ? undefined : valueTone} className={styles.value}>
        {figure}
      </Text>
    </>
  );
  if (!onPress) return <div {...look}>{content}</div>;
  // A label set here replaces the card's content for a screen reader, so the amount is given again
  // as the description, in full where there is a full form. A press also calls `reveal`, which
  // shows the full amount only while the short one stands in for it.
  return (
    <Pressable
      {...look}
      aria-label={props.accessibilityLabel}
      aria-description={props.accessibilityLabel && (props.fullValue ?? props.value)}
      aria-pressed={selected}
      onClick={reveal}
      onPress={onPress}
    >
      {content}
    </Pressable>
  );
}

export interface MetricsRibbonItem extends Kpi {
  key: string;
  pressable?: boolean;
}

interface RibbonProps<Item> {
  items: readonly Item[];
  /** For up to three short figures: they stay on one line, however narrow. */
  oneLine?: boolean;
  /**
   * Undefined means the cards are no toggles and get no `aria-pressed`; null means they are, with
   * none selected.
   */
  selectedKey?: string | null;
  onItemPress?: (item: Item) => void;
}

/** Small cards above a list that stands beside its detail. By its own width: one row, a carousel below 768, two columns up to 520. */
export function SlimMetricsRibbon<Item extends MetricsRibbonItem>({
  items,
  oneLine,
  selectedKey,
  onItemPress,
}: RibbonProps<Item>) {
  return (
    <div className={cx(styles.ribbon, oneLine && styles.oneLine)}>
      <HorizontalCarouselScrollView className={styles.metrics}>
        {items.map((item) => {
          // `key` is taken out because React wants it apart from spread props, and `pressable`
          // because only the ribbon uses it. An item that says nothing can be pressed, provided
          // there is an `onItemPress`.
          const { key, pressable = true, ...kpi } = item;
          return (
            <KpiCard
              key={key}
              {...kpi}
              selected={selectedKey === undefined ? undefined : key === selectedKey}
              onPress={onItemPress && pressable ? () => onItemPress(item) : undefined}
            />
          );
        })}
      </HorizontalCarouselScrollView>
    </div>
  );
}
