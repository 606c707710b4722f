/*
 * Draws the chips and date fields that narrow the movement history. It keeps no state: the caller
 * passes the whole view and gets back only the field that changed, to merge into it. The two date
 * fields are drawn only under the custom preset.
 */
import { Chips } from '#features/shared/chips.tsx';
import { type BayloftDocType, DOC_TYPES, docTypeLabel } from '#services/bayloft/model.ts';
import type { MovementDatePreset } from '#services/bayloft/movements.ts';
import { DatePickerField, Grid } from '#ui/index.ts';

/**
 * `from` and `to` stay in the view when another preset is picked, because that sends `preset`
 * alone; going back to Custom shows the earlier dates again.
 */
export interface MovementView {
  grouping: 'product' | 'document';
  preset: MovementDatePreset;
  from: string;
  to: string;
  type: BayloftDocType | 'all';
}

/**
 * `as const` keeps the ids as literals, so that they fit the union in MovementView.
 */
const MOVEMENTS_GROUPING_CHIPS = [
  { id: 'product', label: 'By product' },
  { id: 'document', label: 'By ref' },
] as const;

const DATE_RANGE_FILTERS = [
  { id: 'all', label: 'All dates' },
  { id: 'today', label: 'Today' },
  { id: 'thisWeek', label: 'This week' },
  { id: 'thisMonth', label: 'This month' },
  { id: 'lastMonth', label: 'Last month' },
  { id: 'custom', label: 'Custom' },
] as const;

/**
 * The array is not const as a whole, so "all" needs its own `as const`; otherwise the id would
 * widen to string and no longer fit `type`.
 */
const DOC_TYPE_FILTERS = [
  { id: 'all' as const, label: 'All types' },
  ...DOC_TYPES.map((id) => ({ id, label: docTypeLabel(id) })),
];

export function MovementFilters({
  view,
  onChange,
}: {
  view: MovementView;
  onChange(view: Partial<MovementView>): void;
}) {
  return (
    <>
      <Chips
        label="Grouping"
        options={MOVEMENTS_GROUPING_CHIPS}
        value={view.grouping}
        onChange={(grouping) => onChange({ grouping })}
      />
      <Chips
        label="Dates"
        options={DATE_RANGE_FILTERS}
        value={view.preset}
        onChange={(preset) => onChange({ preset })}
      />
      {view.preset === 'custom' && (
        <Grid min={130} gap="sm">
          <DatePickerField label="From" value={view.from} onChange={(from) => onChange({ from })} />
          <DatePickerField label="To" value={view.to} onChange={(to) => onChange({ to })} />
        </Grid>
      )}
      <Chips label="Type" options={DOC_TYPE_FILTERS} value={view.type} onChange={(type) => onChange({ type })} />
    </>
  );
}
