/*
 * Lists the payout holds of a store, lets the user filter, search and tick them, and offers to pay
 * out the ticked ones. The ledger hook supplies the rows; two memoised sets are built from them,
 * all rows and those that may be sent from here, and the cards, captions and visible list are
 * computed from these. The visible list then feeds the table, the export and the payout hook, so
 * all three follow the same filter and search. The filter, the ticks and the open row are kept by
 * this screen.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import { ReportScreenLayout } from '#features/reports/frame/report-screen-layout.tsx';
import { untilLoaded } from '#features/reports/orders/stat-cards.ts';
import { router } from '#features/shell/navigation.tsx';
import { sumBy } from '#lib/values.ts';
import { escrowPayoutExportColumns } from '#services/marketplace/payouts/escrow-export.ts';
import {
  canPayOutPosEscrowRow,
  isMarketplaceHold,
  payoutRowSelectionKey,
} from '#services/marketplace/payouts/hold-rules.ts';
import {
  buildPayoutCards,
  filterLedgerRows,
  type PayoutLedgerRow,
  payoutHeaderFigures,
  payoutRowMatchesSearch,
} from '#services/marketplace/payouts/ledger.ts';
import {
  payoutAvailableCaptionParts,
  payoutLedgerCaption,
  payoutOverviewFilterFromView,
  payoutPeriodSummaryText,
} from '#services/marketplace/payouts/ledger-words.ts';
import { DataTable, EmptyState, LinkButton, LoadState, PageStats, Row, Stack, Text } from '#ui/index.ts';
import { EscrowViewGate } from './escrow-view-gate.tsx';
import { LedgerCard, LedgerDetails, ledgerColumns } from './ledger-rows.tsx';
import { PayoutPeriodBar, usePayoutPeriod } from './period.tsx';
import { EscrowFilterPanel, LIST_FILTERS, usePayoutReportChrome } from './report-chrome.tsx';
import { payoutOverviewStatStripItems } from './stat-items.ts';
import { useEscrowExportMenu } from './use-escrow-export-menu.ts';
import { useEscrowPlace } from './use-escrow-place.ts';
import { useLinkedChoice } from './use-linked-choice.ts';
import { usePayOut } from './use-pay-out.tsx';
import { usePayoutLedger } from './use-payout-ledger.tsx';

const ESCROW_ATTENTION_EMPTY_TITLE = 'Nothing to review';
const ESCROW_ATTENTION_EMPTY_COPY =
  'No disputed, failed, or blocked holds. Check the payout profile and KYC if money stays held.';

/**
 * The table and the open row both use this key. It must stay the same for a row across reloads, or
 * the open details would close.
 */
const keyOf = (row: PayoutLedgerRow): string => payoutRowSelectionKey(row.record);

function EscrowPayoutOverviewScreen() {
  const place = useEscrowPlace();
  const { storeId, currency, money } = place;
  const picker = usePayoutPeriod(place.timezone);
  const { period: range } = picker;
  // Null means that neither the link nor the user has chosen, and the filter is then worked out
  // from the cards below: 0 held and 1200 in failed payouts to retry gives 'available', 0 in both
  // gives 'all'.
  const [chosen, setFilter] = useLinkedChoice('view', (view) => (view ? payoutOverviewFilterFromView(view) : null));
  const [typed, setTyped] = useState('');
  // The input shows the typed text at once, while the filtering works with a value that may lag
  // behind, so a long list does not slow the typing.
  const search = useDeferredValue(typed);
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const [openKey, setOpenKey] = useState<string | null>(null);

  const ledger = usePayoutLedger(storeId, range);
  const { data, activityRows } = ledger;
  // The memo keeps one object while its inputs are the same; without it the spread would give a
  // new object on each render and the memos below would run again.
  const all = useMemo(() => ({ rows: data ?? [], range, activityRows }), [data, range, activityRows]);
  // The marketplace pays out its own orders: that money is not to be sent from here.
  const sendable = useMemo(
    () => ({ ...all, rows: all.rows.filter(({ record }) => canPayOutPosEscrowRow(record)) }),
    [all],
  );
  // Only the held card is taken from the sendable rows; the others, the failed ones included, are
  // built from all rows.
  const cards = useMemo(() => ({ ...buildPayoutCards(all), held: buildPayoutCards(sendable).held }), [all, sendable]);
  // Money that can be sent now may have come in before the period.
  const filter = chosen ?? (cards.held.cents + cards.retryableFailed.cents > 0 ? 'available' : 'all');
  // Only 'available' starts from the sendable rows. The header figures take the search but not the
  // filter, and the marketplace sum takes neither, so its amount does not change while the user
  // types.
  const { rows, figures, marketplaceCents } = useMemo(() => {
    return {
      rows: filterLedgerRows((filter === 'available' ? sendable : all).rows, filter, range).filter((row) =>
        payoutRowMatchesSearch(row, search),
      ),
      figures: payoutHeaderFigures({ ...all, search }),
      marketplaceCents: sumBy(all.rows, (row) => (row.state === 'held' && isMarketplaceHold(row) ? row.netCents : 0)),
    };
  }, [all, sendable, range, filter, search]);

  const { held, retryableFailed: failed } = cards;
  const available = payoutAvailableCaptionParts({
    readyCents: held.cents,
    failedCents: failed.cents,
    readyText: money(held.cents),
    failedText: money(failed.cents),
  });

  // The hook gets just the rows in view, so a filter or search also narrows the holds it works
  // with.
  const { selection, ...payOut } = usePayOut({
    storeId,
    currency,
    keys,
    holds: rows.map(({ record }) => record),
    onSelect: setKeys,
  });
  const columns = useMemo(() => ledgerColumns(place), [place]);
  // The badge counts what the user or a link chose: the automatic 'available' adds 0, and a chosen
  // 'review' with a changed period gives 2.
  const chrome = usePayoutReportChrome({
    reportId: 'escrow-payouts',
    storeId,
    columns,
    filtersSlot: (
      <EscrowFilterPanel
        picker={picker}
        title="List"
        options={LIST_FILTERS}
        selectedId={filter}
        onSelect={(id) => setFilter(id)}
      />
    ),
    filterBadgeCount: Number(chosen !== null && filter !== 'all') + Number(!picker.isDefault),
  });
  const caption = payoutLedgerCaption(filter, range.label);
  const exportMenu = useEscrowExportMenu({
    title: 'Payouts',
    subtitle: `${place.storeName}. ${caption}.`,
    fileBase: 'payouts',
    rows: data && rows,
    columns: escrowPayoutExportColumns,
    formatters: place,
    generatedLabel: place.generatedLabel,
  });

  // Pressing the open row closes it, and pressing another moves the details there, so at most one
  // is open.
  const toggle = (row: PayoutLedgerRow) => setOpenKey(keyOf(row) === openKey ? null : keyOf(row));
  // The key outlives the row: when a filter hides it, open is undefined and no details are drawn,
  // and they return once the row is listed again.
  const open = rows.find((row) => keyOf(row) === openKey);
  // The text is split so that the second part can be coloured, and the markup puts the bullet
  // back. The separator must match the one in the summary text, spaces included. A paid out figure
  // of null gives a dash, unlike 0.
  const [cameInPart, paidOutPart] = payoutPeriodSummaryText({
    periodLabel: range.label,
    cameInText: data ? money(figures.cameInCents) : '—',
    paidOutText: data && figures.paidOutCents !== null ? money(figures.paidOutCents) : '—',
  }).split(' • ');
  // With a search typed, an empty review list only means that nothing matched, so the message that
  // nothing needs review is not used.
  const empty =
    filter === 'review' && !search ? (
      <EmptyState
        icon="checkmark-circle-outline"
        title={ESCROW_ATTENTION_EMPTY_TITLE}
        description={ESCROW_ATTENTION_EMPTY_COPY}
      />
    ) : (
      <EmptyState
        icon="wallet-outline"
        title="No holds here"
        description="Mobile money and marketplace payments wait here until they are paid out. Try another period or filter."
      />
    );

  return (
    <ReportScreenLayout
      searchQuery={typed}
      onSearchChange={setTyped}
      searchPlaceholder="Customer or reference"
      actions={[
        {
          key: 'orders',
          label: 'By order',
          icon: 'receipt-outline',
          onPress: () => router.push('/escrow-holds-report'),
        },
        ...chrome.headerActions,
      ]}
      exportMenu={place.canExport ? { ...exportMenu, isLoading: exportMenu.isLoading || ledger.loading } : undefined}
      footer={payOut.bar}
    >
      {payOut.notice}
      {ledger.notice}
      <Stack gap="sm">
        <PageStats items={untilLoaded(data, payoutOverviewStatStripItems(cards, currency, filter, setFilter))} />
        <Text as="p" tone="muted" numeric>
          {cameInPart} •{' '}
          <Text tone="success" weight="semiBold">
            {paidOutPart}
          </Text>
        </Text>
      </Stack>
      <Stack gap="sm">
        <Row wrap>
          <Stack grow>
            <Text as="h2" variant="md" weight="bold">
              {caption}
            </Text>
          </Stack>
          <PayoutPeriodBar picker={picker} />
          {chrome.columnsPanel}
        </Row>
        {available && (
          <Text as="p" variant="sm" tone="muted" numeric>
            {available.leading}
            <LinkButton
              aria-label={`Show failed payouts you can send again, ${available.failedLabel}`}
              aria-pressed={filter === 'retry_failed'}
              onPress={() => setFilter(filter === 'retry_failed' ? 'all' : 'retry_failed')}
            >
              {available.failedLabel}
            </LinkButton>
          </Text>
        )}
        {marketplaceCents > 0 && (
          <Text as="p" variant="sm" tone="muted">
            {money(marketplaceCents)} from marketplace orders is held as well. The marketplace releases that; it cannot
            be sent from here.{' '}
            {filter !== 'held' && <LinkButton onPress={() => setFilter('held')}>Show all that is held</LinkButton>}
          </Text>
        )}
        <LoadState shape="table" of={ledger} empty={empty} isEmpty={() => rows.length === 0}>
          {() => (
            <DataTable
              label="Payouts"
              variant="list"
              rows={rows}
              columns={columns}
              visibleColumns={chrome.visibleColumnKeys}
              keyExtractor={keyOf}
              selection={
                selection && {
                  ...selection,
                  // The table passes ledger rows, while the payout hook judges the record inside
                  // them.
                  canTick: (row) => selection.canTick(row.record),
                  nameOf: (row) => `payout hold ${row.reference}`,
                }
              }
              selectedKey={openKey}
              expansion={open && <LedgerDetails row={open} place={place} />}
              onRowPress={toggle}
              renderCard={(row) => (
                <LedgerCard row={row} place={place} selected={row === open} onPress={() => toggle(row)} />
              )}
            />
          )}
        </LoadState>
      </Stack>
      {chrome.filtersModal}
      {payOut.sheet}
    </ReportScreenLayout>
  );
}

export const EscrowPayoutRoute = () => (
  <EscrowViewGate>
    <EscrowPayoutOverviewScreen />
  </EscrowViewGate>
);
