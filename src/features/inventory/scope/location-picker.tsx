/*
 * Draws one chip for each location and reports the pressed one as a scope. It holds no selection
 * itself: `value` is matched by `inventoryScopesEqual` and not by identity, so an equal object
 * built anew still marks its chip. A tag, where there is one, is also added to the spoken label.
 */
import {
  type InventoryLocationOption,
  type InventoryScope,
  inventoryScopeKey,
  inventoryScopesEqual,
  locationOptionValue,
} from '#services/inventory/location-options.ts';
import { FilterChip, HorizontalCarouselScrollView } from '#ui/index.ts';

interface InventoryLocationPickerProps {
  options: readonly InventoryLocationOption[];
  value: InventoryScope;
  disabled?: boolean;
  onChange(scope: InventoryScope): void;
}

export const InventoryLocationPicker = ({ options, value, disabled, onChange }: InventoryLocationPickerProps) => (
  <HorizontalCarouselScrollView role="group" aria-label="Locations">
    {options.map((option) => (
      <FilterChip
        key={inventoryScopeKey(option)}
        label={option.label}
        aria-label={`Location ${option.label}${option.tag ? `, ${option.tag}` : ''}`}
        selected={inventoryScopesEqual(option, value)}
        disabled={disabled}
        onPress={() => onChange(locationOptionValue(option))}
      >
        {option.tag && <small>{option.tag}</small>}
      </FilterChip>
    ))}
  </HorizontalCarouselScrollView>
);
