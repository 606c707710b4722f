/*
 * Shows the chosen category, or that none is set, as a pressable row that leaves the choosing to
 * the caller, with an optional hint below.
 */
import { Icon, Pressable, Stack, Text } from '#ui/index.ts';
import styles from './form.module.css';

interface ProductCategoryFieldProps {
  valueLabel?: string | null;
  onPress(): void;
  disabled?: boolean;
  hideHint?: boolean;
}

export function ProductCategoryField({ valueLabel, onPress, disabled, hideHint }: ProductCategoryFieldProps) {
  // A label of only spaces trims to an empty string, which the checks below treat like null: the
  // row reads "Not set" and is announced as "Set category".
  const value = valueLabel?.trim();
  return (
    <Stack gap="xs">
      <Pressable
        className={styles.category}
        aria-label={value ? `Category ${value}` : 'Set category'}
        disabled={disabled}
        onPress={onPress}
      >
        <span>
          <Text variant="xs" weight="semiBold" tone="primary">
            Category
          </Text>
          <Text weight="medium" tone={value ? 'strong' : 'muted'} lines={2}>
            {value || 'Not set'}
          </Text>
        </span>
        <Icon name="chevron-forward" size={16} />
      </Pressable>
      {!hideHint && (
        <Text as="p" variant="xs" tone="muted">
          Optional. Marketplace listing uses this. Skip and the server can classify later.
        </Text>
      )}
    </Stack>
  );
}
