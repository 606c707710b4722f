/*
 * Draws a record's actions as a row of buttons, and a toolbar whose filters scroll sideways.
 * Neither row keeps state: what is shown, disabled or busy comes from the props at each render. A
 * press runs the action's own `onPress`, either straight from its button or through the action
 * sheet that takes what is beyond the visible count.
 */
import type { ReactNode } from 'react';
import { showActionSheet } from '#platform/alerts.ts';
import { Pressable } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { Spinner } from '../controls/progress.tsx';
import { toneInk } from '../theme/tones.ts';
import styles from './action-rows.module.css';
import { HorizontalCarouselScrollView } from './horizontal-strip.tsx';
import { Row } from './stack.tsx';

export interface OverflowAction {
  /**
   * The React key of the button, so it must be unique among the actions of a row.
   */
  id: string;
  label: string;
  icon: IconName;
  onPress: () => void;
  disabled?: boolean;
  /**
   * Puts a spinner in place of the icon. The button gets `aria-disabled` and not `disabled`; in
   * the sheet, busy and disabled come to the same.
   */
  busy?: boolean;
  /**
   * The sheet only tells `danger` apart; a `warning` looks there like any other.
   */
  tone?: 'primary' | 'warning' | 'danger';
}

interface OverflowActionRowProps {
  actions: readonly OverflowAction[];
  menuTitle: string;
  maxVisible?: number;
  moreAccessibilityLabel?: string;
}

/**
 * An action that can't run now stays in the sheet under its label but without an `onPress`, so the
 * list doesn't change its length with the state of its actions.
 */
function offer(title: string, actions: readonly OverflowAction[]): void {
  const answers = actions.map(({ label, tone, disabled, busy, onPress }) => ({
    text: label,
    style: tone === 'danger' ? ('destructive' as const) : undefined,
    onPress: disabled || busy ? undefined : onPress,
  }));
  showActionSheet(title, '', [...answers, { text: 'Cancel', style: 'cancel' }]);
}

/** What one can do with a record: the first few side by side, the rest behind "More actions". */
export function OverflowActionRow(props: OverflowActionRowProps) {
  // The button for the rest is not counted in `maxVisible`: of five actions, three are drawn and
  // two go behind it, while exactly three need no such button.
  const { actions, menuTitle, maxVisible = 3, moreAccessibilityLabel = 'More actions' } = props;
  return (
    <div className={styles.actions}>
      {actions.slice(0, maxVisible).map(({ id, label, icon, onPress, disabled, busy, tone = 'primary' }) => (
        <Pressable
          key={id}
          className={styles.action}
          style={{ color: toneInk(tone) }}
          disabled={disabled}
          aria-disabled={busy}
          aria-busy={busy}
          onPress={onPress}
        >
          {busy ? <Spinner /> : <Icon name={icon} size={18} />}
          <span className="clip">{label}</span>
        </Pressable>
      ))}
      {actions.length > maxVisible && (
        <Pressable
          className={styles.more}
          aria-label={moreAccessibilityLabel}
          onPress={() => offer(menuTitle, actions.slice(maxVisible))}
        >
          <Icon name="ellipsis-horizontal" />
        </Pressable>
      )}
    </div>
  );
}

interface FilterToolbarRowProps {
  leading?: ReactNode;
  children?: ReactNode;
  accessibilityLabel?: string;
}

/**
 * `leading` stands outside the strip, so it stays put while the filters scroll. Without children
 * no strip is drawn.
 */
export function FilterToolbarRow({ leading, children, accessibilityLabel }: FilterToolbarRowProps) {
  return (
    <Row wrap role="group" aria-label={accessibilityLabel}>
      {leading}
      {children && <HorizontalCarouselScrollView className={styles.filters}>{children}</HorizontalCarouselScrollView>}
    </Row>
  );
}
