/*
 * Lets somebody choose one or several options from a popup with a search box. Both exported
 * components are thin wrappers that turn their value into a list of ids for the shared `Picker`
 * and pass its answer back in their own form. The caller holds the choice; `Picker` keeps only the
 * search text and whether the popup is open. The text narrows the options, the first matches are
 * drawn, and a pick travels back through `onChoose`.
 */
import { Combobox } from '@base-ui/react/combobox';
import { type ReactNode, useMemo, useState } from 'react';
import { oncePer } from '#lib/once-per.ts';
import { numberText, withUnbrokenFigures } from '#lib/quantity.ts';
import { searchByWords } from '#lib/search.ts';
import { Icon } from '../controls/icon.tsx';
import type { Option } from '../controls/option.ts';
import { cx } from '../cx.ts';
import { POPUP_PLACEMENT } from '../overlays/placement.ts';
import popup from '../overlays/popup.module.css';
import { useModalDismissControls } from '../overlays/use-modal-dismiss-controls.ts';
import field from './field.module.css';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import search from './search-field.module.css';
import styles from './searchable-select.module.css';

/** A whole catalogue may be offered: only so many are drawn, and typing finds the rest. */
const MOST_SHOWN = 80;

/**
 * What both exported pickers take besides their value. `Picker` splits off the part that belongs
 * to `FieldProps` and gives it to the frame around the trigger.
 */
interface ListProps<Id extends string> extends FieldProps {
  options: readonly Option<Id>[];
  placeholder?: string;
  searchPlaceholder?: string;
  emptyText?: string;
  /** Drawn before an option's words: an avatar, say. */
  leading?(option: Option<Id>): ReactNode;
  disabled?: boolean;
  /** Where one goes on typing once it has closed; by default on the picker. */
  nextField?(): HTMLElement | null | undefined;
  /** The options are found by their barcodes too. */
  wantsCodes?: boolean;
}

/** The lines of one paper offer the same catalogue. */
const labelsOf = oncePer((options: readonly Option[]) => new Map(options.map(({ id, label }) => [id, label])));

/**
 * Single and multiple choice share one shape, ids in and ids out, where an empty list means that
 * nothing is chosen. A single choice travels as a list of one.
 */
interface PickerProps<Id extends string> extends ListProps<Id> {
  multiple: boolean;
  chosenIds: readonly Id[];
  onChoose(ids: Id[]): void;
}

/**
 * The combobox reports an array, a single id or null, depending on `multiple`; all become a list
 * before `onChoose`, so null gives `[]` and `a` gives `['a']`. Its own filter is switched off with
 * `filter={null}`, because the ids it receives have already been searched here.
 */
function Picker<Id extends string>(props: PickerProps<Id>) {
  const [frame, list] = splitFieldProps(props);
  const {
    options,
    multiple,
    chosenIds,
    onChoose,
    placeholder = 'Select',
    searchPlaceholder = 'Search',
    emptyText = 'No matches',
  } = list;
  const [open, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  useModalDismissControls({ visible: open, onDismiss: () => setOpen(false) });

  const labels = labelsOf(options);
  // The label and the meta line are searched as one text. The result is kept while `options` and
  // `query` stay the same, so a caller that builds a new array at every render pays for a new
  // search each time.
  const found = useMemo(
    () => searchByWords(options, query, ({ label, meta = '' }) => `${label} ${meta}`),
    [options, query],
  );
  // The cut comes after the search, so typing can reach options beyond the first 80. Of 200
  // matches 80 are drawn, and the status line counts the other 120.
  const shown = useMemo(() => found.slice(0, MOST_SHOWN), [found]);
  // Taken from `shown`, so that the ids given to the combobox match the drawn items in number and
  // order.
  const shownIds = useMemo(() => shown.map(({ id }) => id), [shown]);
  // Labels are looked up among all options, not the matches, so a chosen one keeps its name while
  // the search hides it. An id without an option is left out, and if no text remains the trigger
  // shows the placeholder.
  const summary = chosenIds.flatMap((id) => labels.get(id) ?? []).join(', ');

  return (
    <Combobox.Root<Id, boolean>
      multiple={multiple}
      items={shownIds}
      filter={null}
      autoHighlight
      disabled={list.disabled}
      value={multiple ? (chosenIds as Id[]) : (chosenIds[0] ?? null)}
      onValueChange={(chosen) => onChoose(Array.isArray(chosen) ? chosen : chosen === null ? [] : [chosen])}
      open={open}
      onOpenChange={(next) => {
        // The search is cleared on opening and not on closing, because `useModalDismissControls`
        // closes the popup through `setOpen` without passing here. Every opening through this
        // handler thus starts with an empty search.
        if (next) setQuery('');
        setOpen(next);
      }}
      inputValue={query}
      onInputValueChange={setQuery}
    >
      <Field {...frame}>
        {(control) => (
          <>
            <Combobox.Trigger
              {...control}
              className={cx(field.control, field.picker, !summary && field.placeholder)}
              // It would choose the option that begins with the letter.
              onKeyDown={(event) => /^\S$/.test(event.key) && event.preventBaseUIHandler()}
            >
              {summary || placeholder}
            </Combobox.Trigger>
            <Icon name="chevron-down" size={16} className={field.chevron} />
          </>
        )}
      </Field>
      <Combobox.Portal>
        <Combobox.Positioner {...POPUP_PLACEMENT} align="start" className={popup.positioner}>
          <Combobox.Popup
            aria-label={frame.label}
            className={cx(popup.popup, styles.popup)}
            finalFocus={() => list.nextField?.() ?? true}
            onClick={(event) => event.stopPropagation()}
          >
            <div className={cx(search.search, search.washed, styles.search)}>
              <Icon name="search-outline" />
              <Combobox.Input
                data-wants-codes={list.wantsCodes || undefined}
                aria-label={searchPlaceholder}
                placeholder={searchPlaceholder}
              />
            </div>
            <Combobox.Empty className={styles.note}>{emptyText}</Combobox.Empty>
            <Combobox.List aria-label={frame.label} className={styles.list}>
              {shown.map((option) => (
                <Item key={option.id} option={option} leading={list.leading?.(option)} />
              ))}
            </Combobox.List>
            <Combobox.Status className={styles.note}>
              {found.length > shown.length && `${numberText(found.length - shown.length)} more. Type to find them.`}
            </Combobox.Status>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}

/**
 * The item's value is the option's id, as in `shownIds`. The option's own icon is drawn only where
 * `leading` is null or undefined.
 */
function Item({ option, leading }: { option: Option; leading: ReactNode }) {
  return (
    <Combobox.Item value={option.id} disabled={option.disabled} className={popup.item}>
      {leading ?? (option.icon && <Icon name={option.icon} size={18} />)}
      <span className={styles.words}>
        {withUnbrokenFigures(option.label)}
        {option.meta && <small>{option.meta}</small>}
        {option.chips && <small>{option.chips.join(' · ')}</small>}
      </span>
      {option.hint && <small className="muted num">{option.hint}</small>}
      <Combobox.ItemIndicator className={styles.mark}>
        <Icon name="checkmark" size={18} />
      </Combobox.ItemIndicator>
    </Combobox.Item>
  );
}

/** One of a long list, found by its label or its meta line. */
export function SearchableSelect<Id extends string>(
  props: ListProps<Id> & { value: Id | null; onChange(id: Id): void },
) {
  // A null value becomes an empty list. In the other direction an emptied choice is dropped, since
  // `onChange` takes an id and has no way to say "none".
  const { value, onChange, ...list } = props;
  return (
    <Picker
      {...list}
      multiple={false}
      chosenIds={value === null ? [] : [value]}
      onChoose={([id]) => id !== undefined && onChange(id)}
    />
  );
}

/** Several of a list; it stays open while one chooses. */
export function MultiSelect<Id extends string>(
  props: ListProps<Id> & { value: readonly Id[]; onChange(ids: Id[]): void },
) {
  // The ids pass through unchanged in both directions: `onChange` receives the whole new list, not
  // just the option that was added or removed.
  const { value, onChange, ...list } = props;
  return <Picker {...list} multiple chosenIds={value} onChoose={onChange} />;
}
