/*
 * Draws the filters of a report, from outlets to custom dates, and the button that saves a view.
 * Choices are not held here: they come in as props, and a press goes out through a handler. Chips
 * work with ids, where "all" stands for no filter, while the handlers of audience, rep and channel
 * get null for it. Only typed dates are held, until the button or the function handed to
 * `TypedFilter` passes them on.
 */
import { use, useImperativeHandle, useState } from 'react';
import { addCalendarDay } from '#lib/calendar/index.ts';
import { isValidCustomDateRange, type ReportView } from '#services/reports/library/report-view.ts';
import {
  Button,
  DatePickerField,
  FilterChip,
  Grid,
  Row,
  Section,
  Stack,
  showWarningToast,
  Text,
  useAction,
} from '#ui/index.ts';
import type { OutletSelection } from '../frame/outlet-scope.ts';
import { TypedFilter } from '../frame/report-frame.tsx';
import { OneOutlet, type OutletOption, SeveralOutlets } from './outlet-choice.tsx';

/** An audience chooses outlets, with all of their sales. */
export const AUDIENCE_LABELS: Record<string, string> = { b2c: 'Outlets for shoppers', b2b: 'Outlets for companies' };

/**
 * `as const` keeps the ids as exact types, so a chosen one fits `onChannel` once "all" has become
 * null.
 */
export const CHANNEL_OPTIONS = [
  { id: 'all', label: 'All channels' },
  { id: 'in_store', label: 'In store' },
  { id: 'online_b2c', label: 'Online shoppers' },
  { id: 'online_b2b', label: 'Online companies' },
] as const;

/**
 * An audience without a label of its own is offered by its id.
 */
export const audienceOptions = (audiences: readonly string[]) => [
  { id: 'all', label: 'All audiences' },
  ...audiences.map((id) => ({ id, label: AUDIENCE_LABELS[id] ?? id })),
];

/**
 * Whatever is neither of the two ids, "all" among them, means no filter.
 */
export const audienceOf = (id: string): ReportView['audience'] => (id === 'b2c' || id === 'b2b' ? id : null);

/**
 * The plain period has the id "all" so that its chip is the selected one while the value is null.
 */
const COMPARISONS = [
  { id: 'all', label: 'This period' },
  { id: 'prior', label: 'Compare prior' },
];

export interface Rep {
  id: string;
  label: string;
}

/** A section without its handler is left out. */
export interface LibraryFiltersProps {
  audiences: readonly string[];
  audience: ReportView['audience'];
  onAudience(audience: ReportView['audience']): void;
  channel: ReportView['channel'];
  onChannel?(channel: ReportView['channel']): void;
  reps?: readonly Rep[];
  agentId?: string | null;
  onAgent?(id: string | null): void;
  outlets?: readonly OutletOption[];
  outletId?: string | null;
  onOutlet?(id: string | null): void;
  outletIds?: OutletSelection;
  /**
   * When given, several outlets can be chosen and `onOutlet` is not used.
   */
  onOutlets?(ids: string[] | null): void;
  from?: string | null;
  to?: string | null;
  onCustomRange?(from: string, to: string): void;
  compare?: boolean;
  onCompare?(compare: boolean): void;
  savedViewAt?: string | null;
  onSaveView?(): unknown;
}

export function CcReportFilters(props: LibraryFiltersProps) {
  // The lists default to empty so that their length can be read. With a single outlet or audience
  // there is nothing to choose, and that section is left out.
  const {
    outlets = [],
    reps = [],
    onChannel,
    onAgent,
    onOutlets,
    onOutlet,
    onCompare,
    onCustomRange,
    onSaveView,
  } = props;
  return (
    <Stack gap="group">
      {outlets.length > 1 &&
        (onOutlets ? (
          <SeveralOutlets outlets={outlets} value={props.outletIds ?? null} onChange={onOutlets} />
        ) : (
          onOutlet && <OneOutlet outlets={outlets} value={props.outletId ?? null} onChange={onOutlet} />
        ))}
      {props.audiences.length > 1 && (
        <Chips
          title="Audience"
          options={audienceOptions(props.audiences)}
          value={props.audience}
          onChange={(id) => props.onAudience(audienceOf(id))}
        />
      )}
      {onAgent && reps.length > 0 && (
        <Chips
          title="Sales Rep"
          options={[{ id: 'all', label: 'All Sales Reps' }, ...reps]}
          value={props.agentId ?? null}
          onChange={(id) => onAgent(id === 'all' ? null : id)}
        />
      )}
      {onChannel && (
        <Chips
          title="Sales channel"
          options={CHANNEL_OPTIONS}
          value={props.channel}
          onChange={(id) => onChannel(id === 'all' ? null : id)}
        />
      )}
      {onCompare && (
        <Chips
          title="Comparison"
          options={COMPARISONS}
          value={props.compare ? 'prior' : null}
          onChange={(id) => onCompare(id === 'prior')}
        />
      )}
      {onCustomRange && <CustomDates from={props.from} to={props.to} onCustomRange={onCustomRange} />}
      {onSaveView && <SaveView savedViewAt={props.savedViewAt} onSaveView={onSaveView} />}
    </Stack>
  );
}

interface ChipsProps<Id> {
  title: string;
  options: readonly { id: Id; label: string }[];
  /**
   * Null selects the chip "all". An id that no option has leaves every chip unselected.
   */
  value: string | null;
  onChange(id: Id): void;
}

const Chips = <Id extends string>({ title, options, value, onChange }: ChipsProps<Id>) => (
  <Section title={title}>
    <Row wrap>
      {options.map(({ id, label }) => (
        <FilterChip key={id} label={label} selected={id === (value ?? 'all')} onPress={() => onChange(id)} />
      ))}
    </Row>
  </Section>
);

type CustomDatesProps = Pick<LibraryFiltersProps, 'from' | 'to'> & {
  /**
   * Counts both the first and the last day; without it a range may be of any length.
   */
  maxDays?: number;
  onCustomRange(from: string, to: string): void;
};

/** Starts afresh when the range is cleared or replaced from elsewhere. */
export const CustomDates = (props: CustomDatesProps) => <DatesForm key={`${props.from}:${props.to}`} {...props} />;

/**
 * The props fill the fields only when the form mounts. A range set from outside gets in through
 * the key that `CustomDates` gives, which mounts a new form.
 */
function DatesForm(props: CustomDatesProps) {
  const [from, setFrom] = useState(props.from ?? '');
  const [to, setTo] = useState(props.to ?? '');
  const isRange = isValidCustomDateRange(from, to);
  // Of at most 7 days from 2026-03-01 the last is 2026-03-07, so an end on 2026-03-08 is too long.
  // One day is taken off because the first day counts too. The `<` compares texts, which holds for
  // dates written year first. `isRange` is asked first, so no days are added to an empty date.
  const isTooLong = isRange && props.maxDays !== undefined && addCalendarDay(from, props.maxDays - 1) < to;
  const isValid = isRange && !isTooLong;
  // Two empty fields are not wrong, just unused. Once either is filled, the pair has to be valid.
  const isWrong = Boolean(from || to) && !isValid;
  // Lets the holder of the ref in `TypedFilter` apply what was typed without a press of the
  // button. There is no list of dependencies, so the function is renewed with each render and sees
  // the latest dates.
  useImperativeHandle(use(TypedFilter), () => () => {
    // A range that already applies is not sent again. False comes back only for wrong dates, so
    // the caller can tell that something is left to correct.
    if (isValid && (from !== props.from || to !== props.to)) props.onCustomRange(from, to);
    return !isWrong;
  });
  // Each date limits the picker of the other, and an empty one sets no limit. Too long a range
  // also counts as wrong, so just one of the three texts below is shown.
  return (
    <Section title="Custom dates">
      <Grid min={140} gap="sm">
        <DatePickerField label="From" placeholder="Start date" value={from} max={to || undefined} onChange={setFrom} />
        <DatePickerField label="To" placeholder="End date" value={to} min={from || undefined} onChange={setTo} />
      </Grid>
      <Text as="p" variant="sm" tone={isWrong ? 'danger' : 'muted'}>
        {isTooLong && `Choose at most ${props.maxDays} days.`}
        {isWrong && !isTooLong && 'Choose a valid start and end date. The end date cannot be before the start date.'}
        {!isWrong && 'Custom dates replace the preset above.'}
      </Text>
      <Button
        variant="secondary"
        title="Use custom range"
        aria-label="Use custom date range"
        disabled={!isValid}
        onPress={() => props.onCustomRange(from, to)}
      />
    </Section>
  );
}

function SaveView({ savedViewAt, onSaveView }: { savedViewAt?: string | null; onSaveView(): unknown }) {
  // `busy` lasts until the save has settled, which keeps the button from starting a second one
  // meanwhile.
  const { run, busy } = useAction(async () => {
    try {
      await onSaveView();
    } catch (cause) {
      // The error ends here: a view that could not be saved costs a warning, and the report stays
      // as it is.
      console.warn('[report-library] view not saved', cause);
      showWarningToast('Could not save this view on this device.');
    }
  });
  return (
    <Row>
      <Button
        variant="secondary"
        icon="bookmark-outline"
        title={busy ? 'Saving…' : 'Save view'}
        aria-label="Save current report view"
        disabled={busy}
        onPress={() => void run()}
      />
      <Text role="status" variant="sm" tone="success">
        {savedViewAt && 'Saved on this device'}
      </Text>
    </Row>
  );
}
