/*
 * Draws one row of goods as a toggle button and offers a helper for swapping one item in a list.
 * Neither holds state: the caller passes the ticked flag in, and a press only reports back through
 * its callback.
 */
import { cx, Icon, type IconName, Pressable, Stack, Text } from '#ui/index.ts';
import styles from './trials.module.css';

interface TickLineProps {
  title: string;
  subtitle?: string;
  amount?: string;
  ticked: boolean;
  /** Until it is ticked. */
  icon?: IconName;
  accessibilityLabel?: string;
  disabled?: boolean;
  onPress(): void;
}

/** A line of goods that is ticked off once it is in hand. */
export function TickLine(props: TickLineProps) {
  const { title, subtitle, amount, ticked, icon = 'square-outline', accessibilityLabel, disabled, onPress } = props;
  return (
    <Pressable
      className={styles.line}
      aria-pressed={ticked}
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={onPress}
    >
      <Icon name={ticked ? 'checkmark-circle' : icon} size={24} />
      <Stack gap={0} grow>
        <Text weight="bold" className={cx(styles.name)}>
          {title}
        </Text>
        <Text variant="sm" tone="muted">
          {subtitle}
        </Text>
      </Stack>
      <Text numeric>{amount}</Text>
    </Pressable>
  );
}

/**
 * Returns a new list with the item of the same id exchanged and the order kept. An id that is not
 * in the list adds nothing.
 */
export const replaced = <T extends { id: string }>(list: readonly T[], changed: T): T[] =>
  list.map((each) => (each.id === changed.id ? changed : each));
