/*
 * A scrolling row of chips for a single choice, which draws nothing when there are no chips. The
 * parent owns the choice.
 */
import { FilterChip, HorizontalCarouselScrollView } from '#ui/index.ts';

interface OwnerChipStripProps<Chip> {
  chips: readonly Chip[];
  /**
   * A key that matches no chip leaves them all unselected.
   */
  selectedKey: string;
  onSelect(chip: Chip): void;
  accessibilityLabel?: string;
}

/**
 * Generic so that `onSelect` hands back the caller's own chip object, with any further fields it
 * has.
 */
export function OwnerChipStrip<Chip extends { key: string; label: string }>(props: OwnerChipStripProps<Chip>) {
  const { chips, selectedKey, onSelect, accessibilityLabel = 'My Customers filters' } = props;
  if (chips.length === 0) return null;
  return (
    <HorizontalCarouselScrollView role="group" aria-label={accessibilityLabel}>
      {chips.map((chip) => (
        <FilterChip
          key={chip.key}
          label={chip.label}
          selected={chip.key === selectedKey}
          onPress={() => onSelect(chip)}
        />
      ))}
    </HorizontalCarouselScrollView>
  );
}
