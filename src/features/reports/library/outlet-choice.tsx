/*
 * Lets the user pick the outlets of a report, either several by checkbox or one by radio. Both
 * pickers hand their outlets to SearchedOutlets, which filters and pages them and gives the
 * visible part back to a render function, so the search works alike in both. The choice itself
 * lives with the caller and comes back through onChange; only the search text and the length of
 * the list are kept here. In both, null stands for all outlets.
 */
import { type ReactNode, useId, useState } from 'react';
import { holdsSearch } from '#lib/search.ts';
import { Button, Checkbox, Radio, SearchField, Section, Stack, Text } from '#ui/index.ts';
import { type OutletSelection, toggleOutletSelection } from '../frame/outlet-scope.ts';

export type OutletOption = { id: string; name: string };

const OUTLETS_AT_A_TIME = 6;

/** The chosen outlet first, then by name. */
export function filterOutletOptions(
  outlets: readonly OutletOption[],
  query: string,
  selectedId?: string | null,
): OutletOption[] {
  // The filter makes a new array, so sorting in place leaves the caller's list alone. If a is the
  // selected one, the first difference is 0 - 1 = -1 and it goes first; between two others it is
  // 0, and the names decide. Without a selected id only the names count.
  return outlets
    .filter(({ name }) => holdsSearch(query, name))
    .sort((a, b) => Number(b.id === selectedId) - Number(a.id === selectedId) || a.name.localeCompare(b.name));
}

interface ListProps {
  outlets: readonly OutletOption[];
  searchLabel: string;
  selectedId?: string | null;
  note?: string | false;
  children(shown: OutletOption[]): ReactNode;
}

function SearchedOutlets({ outlets, searchLabel, selectedId, note, children }: ListProps) {
  // Query and count are set together, so that a new search starts again from six results and does
  // not keep a list grown for the last one.
  const [{ query, count }, setList] = useState({ query: '', count: OUTLETS_AT_A_TIME });
  const found = filterOutletOptions(outlets, query, selectedId);
  // With 14 found, the first step shows 6 and leaves 8, the next shows 12 and leaves 2. The third
  // raises the count to 18, which makes this -4 and removes the button.
  const remaining = found.length - count;
  const notes = [found.length === 0 && `No outlets match "${query.trim()}". Try another name.`, note].filter(Boolean);
  return (
    <Stack gap="xs">
      <SearchField
        washed
        label={searchLabel}
        clearLabel="Clear outlet search"
        placeholder={`Search ${outlets.length} outlets`}
        value={query}
        onChange={(text) => setList({ query: text, count: OUTLETS_AT_A_TIME })}
      />
      {children(found.slice(0, count))}
      {notes.length > 0 && (
        <Text as="p" variant="sm" tone="muted">
          {notes.join(' ')}
        </Text>
      )}
      {remaining > 0 && (
        <Button
          size="sm"
          variant="ghost"
          title={`Show more (${remaining})`}
          aria-label={`Show more outlets. ${remaining} remaining`}
          onPress={() => setList({ query, count: count + OUTLETS_AT_A_TIME })}
        />
      )}
    </Stack>
  );
}

/**
 * Chosen is separate because the several-outlet picker accepts an OutletSelection but always
 * reports a plain array or null.
 */
interface ChoiceProps<Value, Chosen = Value> {
  outlets: readonly OutletOption[];
  value: Value;
  onChange(value: Chosen): void;
}

export function SeveralOutlets({ outlets, value, onChange }: ChoiceProps<OutletSelection, string[] | null>) {
  // A null value has no list to look in, so each outlet counts as included.
  const isIn = ({ id }: OutletOption) => value?.includes(id) ?? true;
  // Counts the outlets on offer, not the ids in the value, so an id that is no longer offered does
  // not keep the last real box unlocked.
  const count = outlets.filter(isIn).length;
  return (
    <Section
      title="Analysis outlets"
      hint={`${count} of ${outlets.length} selected`}
      action={
        <Button
          size="sm"
          variant="ghost"
          title="All outlets"
          aria-label="Select all outlets"
          disabled={count === outlets.length}
          onPress={() => onChange(null)}
        />
      }
    >
      <SearchedOutlets
        outlets={outlets}
        searchLabel="Search analysis outlets"
        note={count === 1 && 'At least one outlet must remain in the analysis.'}
      >
        {(shown) =>
          shown.map((outlet) => {
            const standing = isIn(outlet) ? 'Included' : 'Excluded';
            return (
              <Checkbox
                key={outlet.id}
                label={outlet.name}
                hint={standing}
                aria-label={`${outlet.name}. ${standing} from dashboard analytics`}
                checked={isIn(outlet)}
                disabled={count === 1 && isIn(outlet)}
                onChange={() => onChange(toggleOutletSelection(outlets, value, outlet.id))}
              />
            );
          })
        }
      </SearchedOutlets>
    </Section>
  );
}

export function OneOutlet({ outlets, value, onChange }: ChoiceProps<string | null>) {
  const group = useId();
  return (
    <Section title="Outlet scope" hint={outlets.find(({ id }) => id === value)?.name ?? 'All outlets'}>
      <SearchedOutlets outlets={outlets} searchLabel="Search outlets" selectedId={value}>
        {(shown) => (
          <Stack role="radiogroup" aria-label="Outlet scope" gap="xs">
            {[{ id: null, name: 'All outlets' }, ...shown].map(({ id, name }) => (
              <Radio key={id} name={group} label={name} checked={id === value} onChange={() => onChange(id)} />
            ))}
          </Stack>
        )}
      </SearchedOutlets>
    </Section>
  );
}
