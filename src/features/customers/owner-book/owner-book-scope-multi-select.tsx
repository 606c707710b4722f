/*
 * A chip that names the chosen customer books and opens a list of checkboxes to change them. The
 * selection belongs to the parent: each tick computes a new one from the current selection and
 * passes it to `onChange`, and the chip changes when the parent renders again.
 */
import {
  isOwnerBookScopeSelected,
  type OwnerBookScopeOption,
  type OwnerBookSelection,
  ownerBookSelectionSummaryLabel,
  toggleOwnerBookScopeSelection,
} from '#services/customers/books/owner-book.ts';
import { Checkbox, FilterChip, Icon, Popover, Stack, Text } from '#ui/index.ts';

interface OwnerBookScopeMultiSelectProps {
  options: readonly OwnerBookScopeOption[];
  selection: OwnerBookSelection;
  onChange(selection: OwnerBookSelection): void;
  accessibilityLabel?: string;
}

export function OwnerBookScopeMultiSelect(props: OwnerBookScopeMultiSelectProps) {
  const { options, selection, onChange, accessibilityLabel = 'Customer book scope' } = props;
  // With one option or none there is nothing to choose, so no chip appears.
  if (options.length <= 1) return null;
  // Goes into the visible label and the spoken one, so a screen reader hears the current choice as
  // well as the control's name.
  const summary = ownerBookSelectionSummaryLabel(selection, options);
  return (
    <Popover
      label={accessibilityLabel}
      align="start"
      width={260}
      trigger={
        <FilterChip icon="people-outline" label={summary} aria-label={`${accessibilityLabel}, ${summary}`}>
          <Icon name="chevron-down" size={16} />
        </FilterChip>
      }
    >
      <Stack gap="xs" style={{ maxHeight: 320, overflowY: 'auto' }}>
        {options.map(({ key, label }) => (
          <Checkbox
            key={key}
            label={<Text lines={2}>{label}</Text>}
            checked={isOwnerBookScopeSelected(selection, key)}
            onChange={() => onChange(toggleOwnerBookScopeSelection(selection, key))}
          />
        ))}
      </Stack>
    </Popover>
  );
}
