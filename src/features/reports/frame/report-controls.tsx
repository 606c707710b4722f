/*
 * Draws the controls that narrow a report, by period, outlet or another choice, and the warning
 * about unsynced changes. No control keeps a selection itself: the current value comes in through
 * props, a press calls back, and the change shows once the parent passes the new value down. Both
 * period controls read the same list of presets, so they offer the same periods.
 */
import {
  AnchoredMenu,
  Banner,
  Checkbox,
  FilterChip,
  Icon,
  IntervalSelect,
  type Option,
  Popover,
  Row,
  Segmented,
  Stack,
  Text,
  useResponsive,
} from '#ui/index.ts';
import { isReportFrameQuickDateId, type QuickDateId, REPORT_FRAME_DATE_PRESETS } from './date-presets.ts';
import { type OutletScope, outletScopeChipLabel, toggleOutletSelection } from './outlet-scope.ts';

interface DateRangeProps {
  /** `custom` matches none of the four. */
  selectedId: string;
  /**
   * The dropdown drops an id that is not a preset before it calls this.
   */
  onSelect(id: QuickDateId): void;
}

/** The four periods side by side. */
export const DatePresets = ({ selectedId, onSelect }: DateRangeProps) => (
  <Segmented
    fullWidth={useResponsive().isMobile}
    label="Date range"
    options={REPORT_FRAME_DATE_PRESETS}
    value={isReportFrameQuickDateId(selectedId) ? selectedId : null}
    onChange={onSelect}
  />
);

/** The same in a dropdown, where room is short. */
export const QuickDateRangeChips = ({ selectedId, onSelect }: DateRangeProps) => (
  <IntervalSelect
    selectedId={selectedId}
    options={REPORT_FRAME_DATE_PRESETS}
    onSelect={(id) => isReportFrameQuickDateId(id) && onSelect(id)}
  />
);

/**
 * A null selection ticks every box. Each press hands the whole next selection to `onChange`: with
 * A, B and C listed, unticking B gives A and C, ticking it again gives null, and unticking the
 * last one left gives the same choice back.
 */
export function OutletScopeChip({ outlets, selectedIds, detail, onChange }: OutletScope) {
  // The label counts two or more chosen outlets, as in "2 of 5 outlets"; a single one is shown by
  // its name.
  const chip = (
    <FilterChip icon="storefront-outline" label={outletScopeChipLabel({ outlets, selectedIds })}>
      <Icon name="chevron-down" />
    </FilterChip>
  );
  return (
    <Row wrap>
      <Popover label="Outlets" align="start" trigger={chip}>
        {outlets.map(({ id, name }) => (
          <Checkbox
            key={id}
            label={name || 'Unnamed outlet'}
            checked={selectedIds?.includes(id) ?? true}
            onChange={() => onChange(toggleOutletSelection(outlets, selectedIds, id))}
          />
        ))}
      </Popover>
      <Text variant="sm" tone="muted">
        {detail}
      </Text>
    </Row>
  );
}

/** Stands above the figures that it narrows, or they would pass for the whole. */
export const SetFilterChip = ({ label, onClear }: { label: string; onClear(): void }) => (
  <FilterChip label={label} aria-label={`Remove filter ${label}`} onPress={onClear}>
    <Icon name="close" />
  </FilterChip>
);

interface ChoiceProps<Id extends string> {
  label: string;
  options: readonly Option<Id>[];
  value: Id | null;
  onChange(id: Id): void;
}

export function ReportChoiceDropdown<Id extends string>({ label, options, value, onChange }: ChoiceProps<Id>) {
  // A value that matches no option shows the first option's label, though no item is ticked then.
  // Without options the chip falls back to the control's own label.
  const shown = (options.find(({ id }) => id === value) ?? options[0])?.label ?? label;
  // Inside this map `label` is the option's and hides the control's.
  const items = options.map(({ id, label }) => ({
    key: id,
    label,
    icon: id === value ? ('checkmark' as const) : undefined,
    // The option already chosen calls back as well, so `onChange` can get the current value again.
    onPress: () => onChange(id),
  }));
  return (
    <Stack gap="xs" align="start">
      <Text variant="sm" weight="semiBold" tone="muted">
        {label}
      </Text>
      <AnchoredMenu items={items} align="start" runSingleItemDirectly={false}>
        <FilterChip label={shown} aria-label={`${label}. ${shown}`} aria-description={`Opens ${label} choices`}>
          <Icon name="chevron-down" />
        </FilterChip>
      </AnchoredMenu>
    </Stack>
  );
}

/**
 * The comparison turns a count of 0 into false, which React does not draw; a bare `count &&` would
 * print the 0.
 */
export const PendingSyncBanner = ({ count = 0 }: { count?: number }) =>
  count > 0 && (
    <Banner tone="warning" icon="cloud-upload-outline">
      {count === 1 ? '1 change on this device has' : `${count} changes on this device have`} not synced yet. Other
      devices may show different figures.
    </Banner>
  );
