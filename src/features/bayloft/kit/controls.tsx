// Bayloft's own cut of the kit's controls. Chips, selects and outlined buttons are the kit's as they are.
import type { BayloftPlace } from '#services/bayloft/model.ts';
import {
  placeSelectionLabel,
  selectedStockLocations,
  toggleAllPlaceSelection,
  togglePlaceSelection,
} from '#services/bayloft/place-selection.ts';
import { Button, type ButtonProps, Checkbox, Field, Icon, Popover, Spinner } from '#ui/index.ts';
import styles from './controls.module.css';

/**
 * While loading, the title, spinner and aria marks come after the spread props, so a caller's own
 * icon gives way to the spinner. `className` comes before them, so a caller's class replaces the
 * primary one.
 */
export function PrimaryButton({ label, loading, disabled, ...button }: ButtonProps & { label: string }) {
  if (!loading) return <Button size="lg" className={styles.primary} {...button} title={label} disabled={disabled} />;
  return (
    <Button
      size="lg"
      className={styles.primary}
      {...button}
      title="Saving…"
      icon={<Spinner />}
      aria-busy
      aria-disabled
    />
  );
}

/**
 * The selection is the caller's: `onChange` gets the whole new list of ids, not the one that was
 * toggled.
 */
interface PlaceMultiSelectProps {
  places: readonly BayloftPlace[];
  selectedIds: readonly string[];
  onChange(ids: string[]): void;
}

export function PlaceMultiSelect({ places, selectedIds, onChange }: PlaceMultiSelectProps) {
  // The checkboxes below look a place up with `includes`, which compares by identity, so this list
  // has to hold the same objects as `places`.
  const selected = selectedStockLocations(places, selectedIds);
  const text = placeSelectionLabel(places, selectedIds);
  // The id comes from `Field`, which ties its label to the button. The `aria-label` repeats the
  // selection, as it replaces the button's visible text for a screen reader.
  const button = (id: string) => (
    <Button
      id={id}
      variant="outline"
      icon="location-outline"
      aria-label={`Warehouses, ${text}`}
      className={styles.places}
    >
      <span className="clip">{text}</span>
      <Icon name="chevron-down" size={16} />
    </Button>
  );
  // "All warehouses" needs at least one place: with none, 0 selected of 0 would count as all and
  // tick the box.
  return (
    <Field label="Warehouses" bare>
      {({ id }) => (
        <Popover label="Warehouses" align="start" width={280} trigger={button(id)}>
          <Checkbox
            label="All warehouses"
            checked={places.length > 0 && selected.length === places.length}
            onChange={() => onChange(toggleAllPlaceSelection(places, selectedIds))}
          />
          {places.map((place) => (
            <Checkbox
              key={place.id}
              label={place.name}
              hint={place.isSellable ? 'Sellable' : 'Not sellable'}
              checked={selected.includes(place)}
              onChange={() => onChange(togglePlaceSelection(places, selectedIds, place.id))}
            />
          ))}
        </Popover>
      )}
    </Field>
  );
}
