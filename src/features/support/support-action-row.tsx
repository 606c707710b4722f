/*
 * Draws one pressable row of a support card, with an icon, a title, a description and either an
 * arrow or, while its action runs, a spinner.
 */
import { cx, Icon, type IconName, Pressable, Spinner, Stack, Text } from '#ui/index.ts';
import styles from './support.module.css';

interface SupportActionRowProps {
  icon: IconName;
  title: string;
  description: string;
  onPress(): void;
  /**
   * Also marks the row as disabled for screen readers.
   */
  busy?: boolean;
  /**
   * Adds the style for the end of a card. A row can't tell its own place, so the caller sets it on
   * the final one.
   */
  last?: boolean;
}

export function SupportActionRow({ icon, title, description, onPress, busy, last }: SupportActionRowProps) {
  return (
    <Pressable
      className={cx(styles.action, last && styles.last)}
      aria-label={title}
      aria-description={description}
      aria-disabled={busy}
      onPress={onPress}
    >
      <span className={styles.tile}>
        <Icon name={icon} />
      </span>
      <Stack gap={2} grow>
        <Text weight="semiBold">{title}</Text>
        <Text variant="sm" tone="muted" lines={2}>
          {description}
        </Text>
      </Stack>
      {busy ? <Spinner /> : <Icon name="chevron-forward" size={18} />}
    </Pressable>
  );
}
