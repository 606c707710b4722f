/*
 * Lists the deliveries entered for the outlet and lets a permitted user post or cancel one that is
 * pending. The entries come from one query; the search narrows them to `rows`, from which the
 * figures and the count are taken too. Choosing a row opens its detail, which loads the delivered
 * items by a query of its own. Both actions report their outcome and then refresh the deliveries,
 * so that the list and the open detail show the new status.
 */
import { useState } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useWarehouseAvailability } from '#features/inventory/scope/use-warehouse-availability.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { type Consignment, cancelConsignment } from '#services/warehouse/consignments.ts';
import { consignmentQuery, consignmentsQuery } from '#services/warehouse/queries.ts';
import { entryStatusLabel, isPending, isReceived, postReceiveEntry } from '#services/warehouse/receive-entry.ts';
import {
  Banner,
  Button,
  Card,
  DetailPane,
  KeyValueList,
  LoadState,
  SlimMetricsRibbon,
  StickyFooter,
  showInfo,
  showSuccessToast,
  useAction,
} from '#ui/index.ts';
import { refreshDeliveries, useFollowedDeliveries } from '../followed-papers.ts';
import { NoWarehouse, RecordHeading, RecordsPage } from '../records-page.tsx';
import { ShipmentItems } from '../shipment-items.tsx';
import { countLine, dayOf, shipmentTone } from '../wording.ts';

export function StockReceiveScreen() {
  const currency = useTillCurrency();
  const entries = useCloudQuery(consignmentsQuery, { storeId: useScopeOutletId() ?? '' });
  const { hasWarehouseNodes, isLoading } = useWarehouseAvailability();
  // Passed on to the form for a new delivery through the route's parameters.
  const { warehouseId } = useRouteParams();
  // Governs the `New` button as well as posting and cancelling; the list itself is shown without
  // it.
  const mayReceive = usePermission().can('warehouse', 'update');
  const [search, setSearch] = useState('');
  // Only the id is held, so after a refresh the detail is drawn from the newly read entry and not
  // from an old copy.
  const [selectedId, select] = useState<string>();
  useFollowedDeliveries();
  // Empty until the entries are read. An entry is searched by its reference and its supplier's
  // name.
  const rows = entries.data?.filter((entry) => holdsSearch(search, entry.reference_number, entry.vendor_name)) ?? [];
  // Looked up among all entries, not just the found ones. `RecordsPage` hides the detail while the
  // search leaves its row out, and it comes back when the search is cleared.
  const selected = entries.data?.find(({ id }) => id === selectedId);
  // Counts within the searched rows, as text for the ribbon: with two pending rows and one
  // received, `count(isPending)` gives `2` as a string.
  const count = (test: typeof isPending) => String(rows.filter(({ status }) => test(status)).length);

  // The id is an argument, so the action works on the entry whose button was pressed even if
  // another row is selected before it ends.
  const post = useAction(async (id: string) => {
    // The second handler turns a failure into a message instead of a rejection. Without it the
    // refresh below would be skipped when posting fails.
    await postReceiveEntry(id).then(
      () => showSuccessToast('Entry posted'),
      (error) => showInfo('Could not post the entry', errorMessage(error)),
    );
    // Also after a failure: it may be the answer that was lost.
    await refreshDeliveries();
  });

  // Works as `post` does: the outcome is told first, then the deliveries are read again, and
  // `busy` stays on until both are done.
  const cancel = useAction(async (id: string) => {
    await cancelConsignment(id).then(
      () => showSuccessToast('Entry cancelled'),
      (error) => showInfo('Could not cancel the entry', errorMessage(error)),
    );
    // Wanted after a failure too, because the entry's status may have changed since the list was
    // read.
    await refreshDeliveries();
  });

  return (
    <RecordsPage
      subtitle="What suppliers have brought to a warehouse"
      actions={
        hasWarehouseNodes &&
        mayReceive && (
          <Button
            size="chrome"
            icon="add"
            title="New"
            needsNetwork
            onPress={() => router.push({ pathname: '/warehouse/stock-receive/create', params: { warehouseId } })}
          />
        )
      }
      of={entries}
      search={{ value: search, onChange: setSearch, placeholder: 'Search entries...' }}
      summary={
        entries.data && (
          <SlimMetricsRibbon
            oneLine
            items={[
              { key: 'all', label: 'Entries', value: String(rows.length) },
              { key: 'pending', label: 'Pending', value: count(isPending) },
              { key: 'received', label: 'Received', value: count(isReceived) },
            ]}
          />
        )
      }
      countLine={countLine(rows.length, 'RECORD', search)}
      obstacle={!isLoading && !hasWarehouseNodes && <NoWarehouse to="receive stock" />}
      rows={rows}
      empty="No entries found"
      rowOf={(entry) => ({
        sign: 'receipt-outline',
        title: entry.reference_number || 'No Ref',
        subtitle: dotted(dayOf(entry.received_at ?? entry.created_at), entry.vendor_name || 'Unknown Vendor'),
        trailingValue: entry.total_cost === null ? undefined : formatCurrency(entry.total_cost, currency),
        trailingLabel: entryStatusLabel(entry.status),
        trailingTone: shipmentTone(entryStatusLabel(entry.status)),
      })}
      selectedId={selectedId}
      onSelect={(item) => select(item?.id)}
      detail={
        selected && (
          <ReceiveEntryDetail
            item={selected}
            canPost={mayReceive && isPending(selected.status)}
            posting={post.busy}
            onPost={() => void post.run(selected.id)}
            cancelling={cancel.busy}
            onCancel={() => void cancel.run(selected.id)}
            onDismiss={() => select(undefined)}
          />
        )
      }
      emptyDetail={{ title: 'Select an entry', description: 'Choose a row to see what was delivered, or to post it.' }}
    />
  );
}

interface EntryDetailProps {
  item: Consignment;
  /**
   * Allows cancelling as well: without it the whole footer with both buttons is left out.
   */
  canPost: boolean;
  /**
   * While one of the two actions runs, its button shows it and the other is disabled, so the same
   * entry cannot be posted and cancelled at once from here.
   */
  posting: boolean;
  cancelling: boolean;
  onDismiss(): void;
  onPost(): void;
  onCancel(): void;
}

/**
 * Shows one entry. The three callbacks are gathered in `on`, which leaves the names of the data
 * free of them.
 */
function ReceiveEntryDetail({ item, canPost, posting, cancelling, ...on }: EntryDetailProps) {
  const seesCost = useSeesCost();
  const currency = useTillCurrency();
  // Read only for the items; the heading, supplier, status and cost come from `item` and show
  // without waiting. The items table takes its `quantity` from each line's `quantity_ordered`.
  const entry = useCloudQuery(consignmentQuery, { id: item.id });
  const received = isReceived(item.status);
  // The day of receipt counts only for a received entry, and where it is missing the day of
  // creation stands in. For other entries the day of creation is used even if `received_at` is
  // set.
  const day = (received && item.received_at) || item.created_at;
  return (
    <DetailPane
      header={
        <RecordHeading title={item.reference_number || 'No Ref'} subtitle="Receive Stock" onDismiss={on.onDismiss} />
      }
      footer={
        canPost &&
        !received && (
          <StickyFooter>
            <Button
              variant="outline"
              title="Cancel entry"
              disabled={posting}
              loading={cancelling}
              onPress={on.onCancel}
            />
            <Button size="lg" title="Post Entry" disabled={cancelling} loading={posting} onPress={on.onPost} />
          </StickyFooter>
        )
      }
    >
      <Card>
        <KeyValueList
          items={[
            { label: 'Supplier', value: item.vendor_name || 'Unknown Vendor' },
            { label: 'Status', value: entryStatusLabel(item.status) },
            { label: received ? 'Received' : 'Saved', value: day && formatStoreDate(day) },
            seesCost &&
              item.total_cost !== null && {
                label: 'Total cost',
                value: formatCurrency(item.total_cost, currency),
                strong: true,
              },
          ]}
        />
      </Card>
      {isPending(item.status) && (
        <Banner>Saved but not posted yet. Post Entry adds these quantities to the destination warehouse.</Banner>
      )}
      <LoadState of={entry}>
        {({ items }) => <ShipmentItems items={items.map((line) => ({ ...line, quantity: line.quantity_ordered }))} />}
      </LoadState>
    </DetailPane>
  );
}
