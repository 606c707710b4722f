/*
 * Keeps the chosen reporting period and turns it into start and end instants in the store's time
 * zone. The hook holds the preset and the custom days for the screen; the bar shows them and opens
 * a dialog for custom dates. The dialog edits a draft of its own, and the days reach the hook only
 * after both dates pass the checks.
 */
import { useMemo, useState } from 'react';
import {
  calendarYmd,
  createStoreDatePresetRange,
  dateFromCalendarYmd,
  formatBusinessDates,
  isCalendarDay,
  toStoreFilterInstants,
} from '#lib/calendar/index.ts';
import {
  Banner,
  Button,
  DatePickerField,
  type DayRange,
  IntervalSelect,
  intervalSelectLabel,
  intervalSelectOptions,
  Sheet,
  Stack,
} from '#ui/index.ts';

const ESCROW_PAYOUT_DATE_PRESETS = [
  'today',
  'thisWeek',
  'lastWeek',
  'thisMonth',
  'lastMonth',
  'all',
  'custom',
] as const;
const OPTIONS = intervalSelectOptions(ESCROW_PAYOUT_DATE_PRESETS);

type Preset = Exclude<(typeof ESCROW_PAYOUT_DATE_PRESETS)[number], 'custom'>;

export interface PayoutPeriod {
  start: string | null;
  end: string | null;
  label: string;
}

/**
 * Null when the preset lacks a start or an end, which leaves the period without either day.
 */
function daysOf(preset: Preset, timezone: string): DayRange | null {
  const { startDate, endDate } = createStoreDatePresetRange(preset, timezone);
  return startDate && endDate && { from: calendarYmd(startDate), to: calendarYmd(endDate) };
}

/** The screen keeps the period: a picker in the filters dialog would forget it at each closing. */
export function usePayoutPeriod(timezone: string, initial: Preset = 'thisMonth') {
  const [preset, setPreset] = useState<Preset | 'custom'>(initial);
  const [custom, setCustom] = useState<DayRange | null>(null);
  // Custom days are used only while 'custom' is selected, but stay stored, so that the dialog can
  // offer them again later.
  const { from, to } = (preset === 'custom' ? custom : daysOf(preset, timezone)) ?? {};
  const label =
    preset === 'custom' && from && to ? formatBusinessDates(from, to) : intervalSelectLabel(preset, OPTIONS);
  // The memo depends on the day strings and not on the range object, which is rebuilt on each
  // render for a preset. The period so keeps its identity, and the memos that depend on it run
  // again only when a day, the label or the time zone changes.
  const period = useMemo((): PayoutPeriod => {
    const dateOf = (day?: string) => (day ? dateFromCalendarYmd(day) : null);
    const { startDate, endDate } = toStoreFilterInstants(dateOf(from), dateOf(to), timezone);
    return { start: startDate?.toISOString() ?? null, end: endDate?.toISOString() ?? null, label };
  }, [from, to, label, timezone]);
  return {
    period,
    preset,
    setPreset,
    isDefault: preset === initial,
    firstDraft: () => custom ?? daysOf('thisMonth', timezone),
    applyCustom(days: DayRange) {
      setCustom(days);
      setPreset('custom');
    },
  };
}

export type PeriodPicker = ReturnType<typeof usePayoutPeriod>;

export function PayoutPeriodBar({ picker }: { picker: PeriodPicker }) {
  // Null means that the dialog is closed. Choosing 'custom' only sets this draft, so cancelling
  // leaves the earlier period in force.
  const [draft, setDraft] = useState<DayRange | null>(null);
  function apply(days: DayRange): void {
    picker.applyCustom(days);
    setDraft(null);
  }
  return (
    <>
      <IntervalSelect
        selectedId={picker.preset}
        options={OPTIONS}
        displayLabel={picker.period.label}
        onSelect={(id) => (id === 'custom' ? setDraft(picker.firstDraft()) : picker.setPreset(id))}
      />
      {draft && <CustomDateRangeModal initial={draft} onApply={apply} onCancel={() => setDraft(null)} />}
    </>
  );
}

function CustomDateRangeModal({
  initial,
  onApply,
  onCancel,
}: {
  initial: DayRange;
  onApply(days: DayRange): void;
  onCancel(): void;
}) {
  const [days, setDays] = useState(initial);
  const [error, setError] = useState<string | null>(null);
  function change(part: Partial<DayRange>): void {
    setDays({ ...days, ...part });
    setError(null);
  }
  // The days are compared as strings, which works for zero-padded text that runs year, month, day.
  // The validity checks come first for that reason, and the same day at both ends is allowed.
  function apply(): void {
    if (!isCalendarDay(days.from) || !isCalendarDay(days.to)) setError('Enter both dates.');
    else if (days.from > days.to) setError('Start must be on or before the end.');
    else onApply(days);
  }
  return (
    <Sheet
      visible
      title="Custom date range"
      subtitle="Pick a start and end date for holds in this range."
      onClose={onCancel}
      onSubmit={apply}
      footer={
        <>
          <Button variant="secondary" title="Cancel" onPress={onCancel} />
          <Button type="submit" title="Apply range" />
        </>
      }
    >
      <Stack gap="md">
        <DatePickerField
          label="Start date"
          pickerLabel="Open start date picker"
          value={days.from}
          onChange={(from) => change({ from })}
        />
        <DatePickerField
          label="End date"
          pickerLabel="Open end date picker"
          value={days.to}
          onChange={(to) => change({ to })}
        />
        {error && <Banner tone="danger">{error}</Banner>}
      </Stack>
    </Sheet>
  );
}
