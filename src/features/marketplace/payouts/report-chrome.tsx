/*
 * Supplies what the payout reports have in common around their lists: the filter chips, the
 * filters panel and its dialog, and the column picker. The filter choices belong to the calling
 * screen, which passes in the panel and the badge count; the hook here keeps only whether the
 * dialog is open and asks for the column choice.
 */
import { type ReactNode, useState } from 'react';
import { useColumnChoice } from '#features/reports/orders/use-column-choice.tsx';
import {
  PAYOUT_ACCOUNT_BALANCE_LABEL,
  PAYOUT_PAID_OUT_LABEL,
  PAYOUT_PROCESSING_LABEL,
} from '#services/marketplace/payouts/hold-rules.ts';
import { PAYOUT_LEDGER_FILTERS, type PayoutLedgerFilter } from '#services/marketplace/payouts/ledger.ts';
import { Button, FilterChip, type Option, type PageHeaderAction, Row, Section, Sheet, Stack } from '#ui/index.ts';
import { PayoutPeriodBar, type PeriodPicker } from './period.tsx';

/**
 * Needs a label for each id in the filter list. The overview can also use 'available' and
 * 'retry_failed', which have no label here, so no chip is selected then.
 */
const FILTER_LABELS = {
  all: 'All',
  came_in: 'Came in',
  paid_out: PAYOUT_PAID_OUT_LABEL,
  held: PAYOUT_ACCOUNT_BALANCE_LABEL,
  in_progress: PAYOUT_PROCESSING_LABEL,
  review: 'Needs review',
};

export const LIST_FILTERS: Option<PayoutLedgerFilter>[] = PAYOUT_LEDGER_FILTERS.map((id) => ({
  id,
  label: FILTER_LABELS[id],
}));

export type EventScope = 'all' | 'failed';

export const EVENT_SCOPES: Option<EventScope>[] = [
  { id: 'all', label: 'All events' },
  { id: 'failed', label: 'Failed only' },
];

/**
 * The id type ties the selected value and the callback to the options, so a screen cannot pass a
 * chip that its filter does not know.
 */
interface ChipRowProps<Id extends string> {
  options: readonly Option<Id>[];
  selectedId: Id;
  onSelect(id: Id): void;
}

export const PayoutFilterChipRow = <Id extends string>({ options, selectedId, onSelect }: ChipRowProps<Id>) => (
  <Row wrap>
    {options.map(({ id, label }) => (
      <FilterChip key={id} label={label} selected={id === selectedId} onPress={() => onSelect(id)} />
    ))}
  </Row>
);

/** The period, and under `title` the chips. */
export const EscrowFilterPanel = <Id extends string>({
  picker,
  title,
  ...chips
}: ChipRowProps<Id> & { picker: PeriodPicker; title: string }) => (
  <Stack gap="group">
    <Section title="Date range">
      <Row>
        <PayoutPeriodBar picker={picker} />
      </Row>
    </Section>
    <Section title={title}>
      <PayoutFilterChipRow {...chips} />
    </Section>
  </Stack>
);

interface ChromeSettings {
  reportId: string;
  storeId: string;
  columns: readonly { key: string; label: string }[];
  filtersSlot: ReactNode;
  filterBadgeCount: number;
}

export function usePayoutReportChrome({ reportId, storeId, columns, filtersSlot, filterBadgeCount }: ChromeSettings) {
  const [isFiltering, setFiltering] = useState(false);
  const { visible, picker } = useColumnChoice(
    reportId,
    storeId,
    columns,
    columns.map(({ key }) => key),
  );
  const close = () => setFiltering(false);
  const headerActions: PageHeaderAction[] = [
    {
      key: 'filters',
      label: 'Filters',
      icon: 'funnel-outline',
      badgeCount: filterBadgeCount,
      active: isFiltering || filterBadgeCount > 0,
      onPress: () => setFiltering(true),
    },
  ];
  // The dialog is mounted only while open, so state kept inside the slot is lost on closing. Done
  // only closes it: the chips take effect as they are pressed.
  const filtersModal = isFiltering && (
    <Sheet
      visible
      title="Filters"
      closeLabel="Close filters"
      placement="side"
      width={360}
      onClose={close}
      footer={<Button title="Done" aria-label="Done editing filters" onPress={close} />}
    >
      {filtersSlot}
    </Sheet>
  );
  return { headerActions, columnsPanel: picker, filtersModal, visibleColumnKeys: visible };
}
