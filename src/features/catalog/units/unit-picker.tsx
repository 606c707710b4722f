/*
 * Lets someone pick a unit from a searchable catalog or take the typed name as a new one. In the
 * sheet, the query drives the filtered list, the offer of a new unit and the match that Enter
 * picks. The form field opens that sheet for the base unit and closes it after a pick. Neither
 * stores the chosen unit, which goes to the parent through a callback.
 */
import { type ReactNode, useState } from 'react';
import {
  type CatalogUnit,
  customUnitFromQuery,
  filterGlobalUnitCatalog,
  normalizeUnitKey,
} from '#services/catalog/units/unit-catalog.ts';
import {
  Button,
  Field,
  Icon,
  ListRow,
  Placeholder,
  Pressable,
  SearchField,
  Sheet,
  Spinner,
  Stack,
  Text,
} from '#ui/index.ts';
import styles from './units.module.css';

interface UnitSheetProps {
  title: string;
  catalog: readonly CatalogUnit[];
  loading?: boolean;
  /** Units that the product has already. */
  excludeKeys?: ReadonlySet<string>;
  /**
   * Only marks the matching row as selected; it neither fills the search nor filters the list.
   */
  currentName?: string;
  /** Shortcuts, shown until something is typed. */
  children?: ReactNode;
  onPick(unit: CatalogUnit): void;
  onClose(): void;
}

/** The catalog with a search. A name that it lacks can be taken as a new unit. */
export function UnitSheet({
  title,
  catalog,
  loading,
  excludeKeys,
  currentName = '',
  children,
  onPick,
  onClose,
}: UnitSheetProps) {
  const [query, setQuery] = useState('');
  // Compared in normalised form, as `excludeKeys` and the names below are. A query that normalises
  // to nothing counts as untyped: the shortcuts stay and Enter does nothing.
  const key = normalizeUnitKey(query);
  const units = filterGlobalUnitCatalog(catalog, query, excludeKeys);
  // `customUnitFromQuery` is given only the filtered units, so a name the product already has is
  // ruled out here before it can be offered as new. The same flag chooses the message for an empty
  // list.
  const isTaken = excludeKeys?.has(key);
  const custom = isTaken ? null : customUnitFromQuery(query, units);
  // Enter prefers an exact name, then the first match, then the new unit. With `Large Box` listed
  // before `Box`, typing `Box` takes `Box`.
  const best = units.find(({ name }) => normalizeUnitKey(name) === key) ?? units[0] ?? custom;
  return (
    <Sheet visible title={title} onClose={onClose}>
      <Stack className={styles.catalog}>
        <SearchField
          washed
          autoFocus
          placeholder="Search or type a unit"
          value={query}
          onChange={setQuery}
          onEnter={() => key && best && onPick(best)}
        />
        {!key && children}
        {custom && (
          <Button
            variant="secondary"
            icon="add"
            title={`Add “${custom.name}” as a new unit`}
            onPress={() => onPick(custom)}
          />
        )}
        {loading ? (
          <Placeholder />
        ) : (
          <div>
            {units.map((unit) => (
              <ListRow
                dense
                key={unit.id}
                title={unit.name.trim()}
                note={unit.abbr.toUpperCase()}
                selected={normalizeUnitKey(unit.name) === normalizeUnitKey(currentName)}
                accessibilityLabel={unit.name.trim()}
                onPress={() => onPick(unit)}
              />
            ))}
            {units.length === 0 && (
              <Text as="p" tone="muted" align="center">
                {isTaken ? 'This product has that unit already.' : 'No unit of that name.'}
              </Text>
            )}
          </div>
        )}
      </Stack>
    </Sheet>
  );
}

/**
 * The list props are borrowed from the sheet and passed through untouched. `value` needs only a
 * name, as nothing else of it is shown.
 */
interface BaseUnitPickerProps extends Pick<UnitSheetProps, 'catalog' | 'loading' | 'excludeKeys'> {
  value: Pick<CatalogUnit, 'name'> | null;
  disabled?: boolean;
  onChange(unit: CatalogUnit): void;
}

/**
 * Loading does not disable the field. It shows a spinner in place of the arrow, and a sheet opened
 * meanwhile shows a placeholder.
 */
export function BaseUnitPicker({ value, disabled, onChange, ...list }: BaseUnitPickerProps) {
  // The sheet is mounted only while this is true, so its search starts empty at each opening.
  const [open, setOpen] = useState(false);
  return (
    <>
      <Field label="Base unit" hint="The smallest unit you sell. Stock is counted in it.">
        {(control) => (
          <Pressable
            {...control}
            className={styles.picker}
            aria-haspopup="dialog"
            disabled={disabled}
            onPress={() => setOpen(true)}
          >
            <Text lines={1} tone={value?.name ? undefined : 'muted'}>
              {value?.name || 'Choose a unit'}
            </Text>
            {list.loading ? <Spinner label="Loading units" /> : <Icon name="chevron-down" size={16} />}
          </Pressable>
        )}
      </Field>
      {open && (
        <UnitSheet
          {...list}
          title="Base unit"
          currentName={value?.name}
          onClose={() => setOpen(false)}
          onPick={(unit) => {
            // The sheet does not close itself on a pick, so its owner has to.
            setOpen(false);
            onChange(unit);
          }}
        />
      )}
    </>
  );
}
