/*
 * Draws the filters of the order list in two pieces that work on one filters value: the search row
 * and the stage chips. Neither keeps the filters itself; a control sends the field it changed
 * through onChange and shows what comes back in the props. Origin and dates are drawn by one of
 * the two pieces at a time, since both test the page width against the same limit.
 */
import { memo, useRef } from 'react';
import { DrawerButton } from '#features/shell/chrome/drawer-context.tsx';
import { useShortcut } from '#features/till/shortcuts/use-shortcut.ts';
import {
  SALE_ORIGIN_FILTER_ACCESSIBILITY_LABEL,
  SALE_ORIGIN_FILTERS,
  saleOriginFilterIconName,
  saleOriginFilterLabel,
} from '#services/sales/sale-origin.ts';
import {
  DateRangeField,
  FilterChip,
  HorizontalCarouselScrollView,
  IntervalSelect,
  Row,
  SearchField,
  Segmented,
  Stack,
  useMinPageWidth,
} from '#ui/index.ts';
import { STAGE_STEPS } from './order-words.ts';
import { DATE_PRESETS, type OrderFilters } from './use-order-list.ts';

interface FilterProps {
  filters: OrderFilters;
  /**
   * Gets just the changed field, as in { stage: 'all' }, so the receiver has to merge it into the
   * filters it holds.
   */
  onChange(changes: Partial<OrderFilters>): void;
}

/**
 * Worked out once as the module loads, so the same array is passed on each render.
 */
const ORIGINS = SALE_ORIGIN_FILTERS.map((id) => ({
  id,
  label: saleOriginFilterLabel(id),
  icon: saleOriginFilterIconName(id),
}));

/**
 * 'all' is a chip like the others, so filters.stage and countAt have to know it as well.
 */
const STAGES = [{ key: 'all', label: 'All' }, ...STAGE_STEPS] as const;

/** From here the origin and the dates fit beside the search; below it they follow the stages. */
const ONE_LINE_MIN = 1280;

/**
 * The fragment adds no layout of its own; the two fields become items of whichever row they are
 * put in.
 */
function OriginAndDates({ filters, onChange }: FilterProps) {
  return (
    <>
      <Segmented
        label={SALE_ORIGIN_FILTER_ACCESSIBILITY_LABEL}
        options={ORIGINS}
        value={filters.origin}
        onChange={(origin) => onChange({ origin })}
      />
      <IntervalSelect
        label="Date range"
        options={DATE_PRESETS}
        selectedId={filters.preset}
        onSelect={(preset) => onChange({ preset })}
      />
    </>
  );
}

/** Neither this nor the stages are drawn anew while an order opens. */
export const OrderSearch = memo((props: FilterProps) => {
  const field = useRef<HTMLInputElement>(null);
  // The field is looked up when the key is pressed, and the shortcut does nothing while none is
  // mounted.
  useShortcut('focusSearch', () => field.current?.focus());
  return (
    <Row gap="sm" grow>
      <DrawerButton />
      <Stack grow>
        <SearchField
          data-wants-codes
          ref={field}
          placeholder="Search orders"
          keyHint="/"
          value={props.filters.search}
          onChange={(search) => props.onChange({ search })}
        />
      </Stack>
      {useMinPageWidth(ONE_LINE_MIN) && <OriginAndDates {...props} />}
    </Row>
  );
});

interface StageFiltersProps extends FilterProps {
  countAt(stage: OrderFilters['stage']): number | null;
}

/**
 * At a page width of 1000 the search row leaves origin and dates out and they are drawn here; at
 * 1400 it is the other way round. The range field for the 'custom' preset stays here at both
 * widths. countAt is split off first, so the rest is just what OriginAndDates takes.
 */
export const StageFilters = memo(({ countAt, ...props }: StageFiltersProps) => {
  const { filters, onChange } = props;
  return (
    <Stack gap="sm">
      {!useMinPageWidth(ONE_LINE_MIN) && (
        <Row gap="sm" justify="space-between" wrap>
          <OriginAndDates {...props} />
        </Row>
      )}
      {filters.preset === 'custom' && <DateRangeField value={filters.days} onChange={(days) => onChange({ days })} />}
      <HorizontalCarouselScrollView role="group" aria-label="Stage">
        {STAGES.map(({ key, label }) => (
          <FilterChip
            key={key}
            label={label}
            count={countAt(key)}
            selected={filters.stage === key}
            onPress={() => onChange({ stage: key })}
          />
        ))}
      </HorizontalCarouselScrollView>
    </Stack>
  );
});
