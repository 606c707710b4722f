import type { ReactNode } from 'react';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { FittingMoney } from '../figures/fitting-money.tsx';
import { useLongPress } from '../hooks/use-long-press.ts';
import type { Tone } from '../theme/tones.ts';
import styles from './list-row.module.css';
import { isRowPress } from './row-events.ts';

export interface ListRowProps {
  title: ReactNode;
  titleBadge?: ReactNode;
  subtitle?: ReactNode;
  /** A second line about it, where one won't do. */
  detail?: ReactNode;
  /** Out of use: blocked, archived. */
  muted?: boolean;
  /** An avatar, an icon, a tick box. */
  leading?: ReactNode;
  /** The figure at the right. With `fullValue` it is the short form, shown only where the full one doesn't fit. */
  value?: string;
  fullValue?: string;
  valueTone?: Tone;
  /** A word under the figure. */
  note?: ReactNode;
  noteTone?: Tone;
  /** Between the name and the figure: a `Stage`, a badge. */
  middle?: ReactNode;
  /** After the figure: a button, a switch. */
  trailing?: ReactNode;
  showChevron?: boolean;
  /** `card` has a frame of its own; `inset` stands in a list. */
  variant?: 'inset' | 'card';
  dense?: boolean;
  selected?: boolean;
  onPress?: () => void;
  onLongPress?: () => void;
  accessibilityLabel?: string;
  /** What a press does. */
  accessibilityHint?: string;
  className?: string;
}

/** A name, one line about it, one figure. */
export function ListRow(props: ListRowProps) {
  const { title, titleBadge, subtitle, leading, value, fullValue, note, middle, trailing, selected, onPress } = props;
  const longPress = useLongPress(props.onLongPress);
  const text = (
    <>
      <span className={styles.heading}>
        <span className={styles.title}>{typeof title === 'string' ? withUnbrokenFigures(title) : title}</span>
        {titleBadge}
      </span>
      {subtitle && <span className={styles.meta}>{subtitle}</span>}
      {props.detail && <span className={styles.meta}>{props.detail}</span>}
    </>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the keyboard presses the button inside, whose click arrives here
    <div
      {...longPress}
      data-selected={selected || undefined}
      className={cx(
        styles.row,
        props.variant === 'card' && styles.card,
        props.muted && styles.muted,
        props.dense && styles.dense,
        onPress && styles.pressable,
        props.className,
      )}
      onClick={onPress && ((event) => isRowPress(event) && onPress())}
    >
      {leading}
      {onPress ? (
        <Pressable
          data-row
          className={styles.text}
          aria-label={props.accessibilityLabel}
          aria-description={props.accessibilityHint}
          aria-current={selected || undefined}
        >
          {text}
        </Pressable>
      ) : (
        <span className={styles.text}>{text}</span>
      )}
      {middle}
      {(value || note) && (
        <span className={styles.end}>
          {value && (
            <Text tone={props.valueTone} className={styles.value}>
              <FittingMoney value={value} fullValue={fullValue} />
            </Text>
          )}
          {note && (
            <Text tone={props.noteTone ?? 'muted'} className={styles.note}>
              {note}
            </Text>
          )}
        </span>
      )}
      {trailing}
      {props.showChevron && <Icon name="chevron-forward" size={18} className={styles.chevron} />}
    </div>
  );
}
