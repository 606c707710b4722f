/*
 * A chip shows the chosen time interval and opens a menu in which another can be picked. The
 * caller holds the choice: pressing an item only reports its id through `onSelect`. Callers can
 * build their options from bare ids with the label table, and the chip falls back on the same
 * table for its text.
 */
import { FilterChip } from '../controls/chip.tsx';
import { Icon } from '../controls/icon.tsx';
import type { Option } from '../controls/option.ts';
import { cx } from '../cx.ts';
import { AnchoredMenu, type MenuItem } from '../overlays/anchored-menu.tsx';
import styles from './date-field.module.css';

export const INTERVAL_SELECT_LABELS: Readonly<Record<string, string>> = {
  all: 'All time',
  today: 'Today',
  thisWeek: 'This Week',
  lastWeek: 'Last Week',
  thisMonth: 'This Month',
  lastMonth: 'Last Month',
  custom: 'Custom range',
};

export const INTERVAL_SELECT_QUICK_IDS = ['today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

export const intervalSelectOptions = <Id extends string>(ids: readonly Id[]): Option<Id>[] =>
  ids.map((id) => ({ id, label: INTERVAL_SELECT_LABELS[id] ?? id }));

/**
 * `||` passes over an empty label as well as a missing one. An id found nowhere takes the first
 * option's label, or `Today` when there are no options.
 */
export const intervalSelectLabel = (id: string, options: readonly Option[]): string =>
  options.find((option) => option.id === id)?.label || INTERVAL_SELECT_LABELS[id] || options[0]?.label || 'Today';

export interface IntervalSelectProps<Id extends string> {
  selectedId: Id;
  options: readonly Option<Id>[];
  onSelect(id: Id): void;
  label?: string;
  /** Shown in place of the chosen option's label: the days of a custom range, say. */
  displayLabel?: string;
  appearance?: 'default' | 'outstanding';
}

export function IntervalSelect<Id extends string>(props: IntervalSelectProps<Id>) {
  const { selectedId, options, onSelect, label = 'Date range', displayLabel, appearance } = props;
  const items = options.flatMap(({ id, label }): MenuItem[] => {
    const item = {
      key: id,
      label,
      icon: id === selectedId ? ('checkmark' as const) : undefined,
      onPress: () => onSelect(id),
    };
    // This is why `flatMap` is used: `custom` yields two entries, a separator and then itself. Its
    // calendar icon gives way to the checkmark while it is chosen.
    return id === 'custom'
      ? [
          { key: 'before-custom', type: 'separator' },
          { ...item, icon: item.icon ?? 'calendar-outline' },
        ]
      : [item];
  });
  // Only a missing `displayLabel` falls back; an empty one is shown as it is.
  const shown = displayLabel ?? intervalSelectLabel(selectedId, options);
  return (
    <AnchoredMenu items={items} runSingleItemDirectly={false}>
      <FilterChip
        label={shown}
        aria-label={label}
        aria-description={shown}
        className={cx(styles.trigger, appearance === 'outstanding' && styles.outstanding)}
      >
        <Icon name="chevron-down" />
      </FilterChip>
    </AnchoredMenu>
  );
}
