/*
 * Draws the filter sheet of an order report, with a status section if the report's rules have
 * status keys, and an institution section. Every tick goes to `report.setFilters` at once, so
 * there is no draft: Done only closes the sheet. Counts come from `listed` and not from the
 * filtered rows.
 */
import { toggled } from '#lib/values.ts';
import { orderReportStatusLabel } from '#services/reports/orders/statuses.ts';
import { Button, Checkbox, CollapsibleSection, Sheet, Stack } from '#ui/index.ts';
import type { OrderReportState } from './use-order-report.ts';

interface FilterSectionProps<Value> {
  title: string;
  options: readonly { value: Value; label: string; count: number }[];
  selected: readonly Value[];
  /**
   * Left out, it means that nothing selected counts as all. A given false is kept.
   */
  isAll?: boolean;
  onToggle(value: Value, chosen: boolean): void;
  onAll(): void;
}

function FilterSection<Value extends string>({ title, options, selected, ...props }: FilterSectionProps<Value>) {
  // A count of 0 becomes undefined, so the section gets no badge.
  return (
    <CollapsibleSection title={title} badge={selected.length || undefined} defaultExpanded>
      <Stack gap={0}>
        <Checkbox label="All" checked={props.isAll ?? selected.length === 0} onChange={props.onAll} />
        {options.map(({ value, label, count }) => (
          <Checkbox
            key={value}
            label={`${label} (${count})`}
            checked={selected.includes(value)}
            onChange={(chosen) => props.onToggle(value, chosen)}
          />
        ))}
      </Stack>
    </CollapsibleSection>
  );
}

export function FilterSheet({ report, onClose }: { report: OrderReportState; onClose(): void }) {
  const { filters, listed, rules } = report;
  const { institutionName, statuses } = filters;
  const { statusKeys, defaultStatuses } = rules;
  // `setFilters` takes the whole set of filters, so the changes are laid over the current ones.
  const set = (changes: Partial<typeof filters>) => report.setFilters({ ...filters, ...changes });
  // The chosen institution is added even if the loaded list lacks it, so it can still be seen and
  // unticked. The set keeps it from showing twice.
  const institutions = new Set([
    ...(report.query.data?.institutions ?? []),
    ...(institutionName ? [institutionName] : []),
  ]);
  const footer = (
    <>
      <Button title="Reset" variant="secondary" onPress={report.resetFilters} />
      <Button title="Done" onPress={onClose} />
    </>
  );
  // With default statuses, All means that every key is ticked; without them it means an empty
  // list. A row counts under its display status and its plain status, so if the two differ it is
  // counted in two places. Only one institution can be chosen: ticking another replaces it.
  return (
    <Sheet visible title="Filters" width={420} footer={footer} onClose={onClose}>
      {statusKeys && (
        <FilterSection
          title="Status"
          options={statusKeys.map((value) => ({
            value,
            label: orderReportStatusLabel(value),
            count: listed.filter((row) => row.displayStatusKey === value || row.statusKey === value).length,
          }))}
          selected={statuses}
          isAll={defaultStatuses && statuses.length === statusKeys.length}
          onToggle={(key) => set({ statuses: toggled(statuses, key) })}
          onAll={() => set({ statuses: defaultStatuses ? statusKeys : [] })}
        />
      )}
      <FilterSection
        title="Institution"
        options={[...institutions].map((value) => ({
          value,
          label: value,
          count: listed.filter((row) => row.institutionName === value).length,
        }))}
        selected={institutionName ? [institutionName] : []}
        onToggle={(name, chosen) => set({ institutionName: chosen ? name : null })}
        onAll={() => set({ institutionName: null })}
      />
    </Sheet>
  );
}
