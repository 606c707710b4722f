/*
 * Shows the escrow events of one store for a chosen period, with totals, filters and exports. One
 * cloud query returns both the events and the payout transfers: the events feed the table, the
 * totals and the first export, while the transfers feed only the second export. The period and the
 * scope are kept by this screen, and a change to either flows through the query or the memoised
 * rows to what is drawn. The countdown checks reload the same query when an awaited payout reaches
 * a checkpoint.
 */
import { useMemo } from 'react';
import { ReportScreenLayout } from '#features/reports/frame/report-screen-layout.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { compareStoreInstantsDesc } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import {
  activityStateTotals,
  escrowActivityIsFailed,
  escrowLoadEmptyCopy,
  isAwaitedPayout,
} from '#services/marketplace/payouts/activity.ts';
import {
  escrowActivityExportColumns,
  escrowHistoryExportColumns,
} from '#services/marketplace/payouts/escrow-export.ts';
import { escrowActivityQuery } from '#services/marketplace/queries.ts';
import { Button, DataTable, EmptyState, LoadState, Obstacle, PageStats, Row, Stack } from '#ui/index.ts';
import { activityColumns, EscrowActivityMobileRow } from './activity-row.tsx';
import { usePayoutChecks } from './countdown.tsx';
import { EscrowViewGate } from './escrow-view-gate.tsx';
import { PayoutPeriodBar, usePayoutPeriod } from './period.tsx';
import { EscrowFilterPanel, EVENT_SCOPES, type EventScope, usePayoutReportChrome } from './report-chrome.tsx';
import { activityStatStripItems } from './stat-items.ts';
import { useEscrowExportMenu } from './use-escrow-export-menu.ts';
import { useEscrowPlace } from './use-escrow-place.ts';
import { useLinkedChoice } from './use-linked-choice.ts';

/**
 * A status other than 'failed', or none at all, falls back to all events.
 */
const scopeOf = (status?: string): EventScope => (status === 'failed' ? status : 'all');

function EscrowActivityScreen() {
  const place = useEscrowPlace();
  const { storeId, generatedLabel } = place;
  const picker = usePayoutPeriod(place.timezone);
  // The label is taken out so that the query gets only the store, start and end; it is wording for
  // the subtitle and no part of what is read.
  const { label, ...range } = picker.period;
  const [scope, setScope] = useLinkedChoice('status', scopeOf);
  const query = useCloudQuery(escrowActivityQuery, { storeId, ...range });
  const { events, transfers } = query.data ?? {};
  // The filter makes a new array, so the sort, which works in place, leaves the query's own data
  // as it was. Newest events come first, and the countdown check below relies on that order.
  const rows = useMemo(
    () =>
      (events ?? [])
        .filter(({ eventType }) => scope === 'all' || escrowActivityIsFailed(eventType))
        .sort((a, b) => compareStoreInstantsDesc(a.createdAt, b.createdAt)),
    [events, scope],
  );
  // With the newest event first, find gives the latest awaited payout among the rows in scope.
  // When there is none the date is undefined and the hook starts no timer.
  usePayoutChecks(rows.find(isAwaitedPayout)?.createdAt, query.reload);

  const columns = useMemo(() => activityColumns(place), [place]);
  const chrome = usePayoutReportChrome({
    reportId: 'escrow-activity',
    storeId,
    columns,
    filtersSlot: (
      <EscrowFilterPanel picker={picker} title="Events" options={EVENT_SCOPES} selectedId={scope} onSelect={setScope} />
    ),
    filterBadgeCount: Number(scope !== 'all') + Number(!picker.isDefault),
  });
  const page = {
    subtitle: `${place.storeName}. ${label}${scope === 'failed' ? ', failed only' : ''}.`,
    generatedLabel,
    formatters: place,
  };
  const ofEvents = useEscrowExportMenu({
    ...page,
    title: 'Escrow activity',
    fileBase: 'escrow_activity',
    rows: events && rows,
    columns: escrowActivityExportColumns,
  });
  // The transfers carry their own success flag, so they can be absent while the events are there;
  // undefined then keeps that case apart from an empty list.
  const ofPayouts = useEscrowExportMenu({
    ...page,
    title: 'Payout history',
    fileBase: 'payout_history',
    rows: transfers?.success
      ? transfers.rows.filter(({ status }) => scope === 'all' || status === 'failed')
      : undefined,
    columns: escrowHistoryExportColumns,
  });
  // Both menus come from the same hook, so the payout keys get a prefix to stay apart once the
  // lists are joined: an item keyed 'csv' would become 'payouts-csv'.
  const exportMenu = {
    isLoading: ofEvents.isLoading || ofPayouts.isLoading,
    items: [
      ...ofEvents.items,
      ...ofPayouts.items.map((item) => ({
        ...item,
        key: `payouts-${item.key}`,
        label: `${item.label}: payouts only`,
      })),
    ],
  };

  // Events at hand count as loaded, whatever a later reload reports. Before the first answer this
  // already reads 'error' or 'offline', which is why the markup below waits for loading to end
  // before it draws the obstacle directly.
  const state = events ? 'loaded' : query.needsNetwork ? 'offline' : 'error';
  const { title, hint } = escrowLoadEmptyCopy(state, {
    emptyTitle: scope === 'failed' ? 'No failed payouts' : 'No activity',
    emptyHint: 'Payments into escrow and payouts out of it are listed here. Try another period.',
    errorMessage: query.error ? errorMessage(query.error) : undefined,
  });
  const empty =
    state === 'loaded' ? (
      <EmptyState icon="pulse-outline" title={title} description={hint} />
    ) : (
      <Obstacle
        icon={state === 'offline' ? 'cloud-offline-outline' : 'alert-circle-outline'}
        title={title}
        reason={hint}
      >
        {state === 'error' && (
          <Button size="sm" variant="secondary" title="Try again" onPress={() => void query.reload()} />
        )}
      </Obstacle>
    );

  return (
    <ReportScreenLayout
      subtitle={scope === 'failed' ? 'Failed only' : undefined}
      actions={[
        {
          key: 'refresh',
          label: 'Refresh',
          icon: 'refresh-outline',
          disabled: query.needsNetwork,
          onPress: () => void query.reload(),
        },
        ...chrome.headerActions,
      ]}
      exportMenu={place.canExport ? { ...exportMenu, isLoading: exportMenu.isLoading || query.loading } : undefined}
    >
      <Stack gap="md">
        <Row wrap>
          <PayoutPeriodBar picker={picker} />
          {chrome.columnsPanel}
        </Row>
        {events && <PageStats items={activityStatStripItems(activityStateTotals(rows), place.currency, rows.length)} />}
        {!events && !query.loading ? (
          empty
        ) : (
          <LoadState shape="table" of={query} empty={empty} isEmpty={() => rows.length === 0}>
            {() => (
              <DataTable
                label="Escrow activity"
                variant="list"
                rows={rows}
                columns={columns}
                visibleColumns={chrome.visibleColumnKeys}
                renderCard={(row) => <EscrowActivityMobileRow row={row} place={place} />}
              />
            )}
          </LoadState>
        )}
      </Stack>
      {chrome.filtersModal}
    </ReportScreenLayout>
  );
}

export const EscrowActivityRoute = () => (
  <EscrowViewGate>
    <EscrowActivityScreen />
  </EscrowViewGate>
);
