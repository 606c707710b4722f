/*
 * Lists the transfers of the current outlet with search, figures by status and a way to start a
 * new one. On a split layout a chosen row opens in the pane beside the list, and otherwise on a
 * page of its own, so the selected id is used for the split layout alone. The screen follows
 * transfer updates for itself and for the embedded detail. Both the rows and the figures come from
 * the searched list.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useWarehouseAvailability } from '#features/inventory/scope/use-warehouse-availability.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { dotted } from '#lib/values.ts';
import { transfersQuery } from '#services/warehouse/queries.ts';
import type { Transfer } from '#services/warehouse/transfers.ts';
import { Button, SlimMetricsRibbon, useMasterDetailSplit } from '#ui/index.ts';
import { refreshTransfers, useFollowedTransfers } from '../followed-papers.ts';
import { NoWarehouse, RecordsPage } from '../records-page.tsx';
import { countLine, dayOf, shipmentTone, transferStatusLabel } from '../wording.ts';
import { TransferDetailBody } from './transfer-detail.tsx';

/** Within one outlet its name would stand on both sides, also of what goes to a van. */
function routeOf(row: Transfer): string {
  // Two missing store names are also equal, so such a transfer is described by its locations.
  const isWithinOutlet = row.source_store_name === row.destination_store_name;
  // Between outlets the store names are used, as in North → South. Within North the locations are
  // used instead, as in Backroom → Retail Floor.
  const [from, to] = isWithinOutlet
    ? [row.source_location_name, row.destination_location_name]
    : [row.source_store_name, row.destination_store_name];
  // A missing name falls back on its own side, so the arrow still has text at both ends.
  return `${from ?? 'Warehouse'} → ${to ?? 'Store'}`;
}

export function WarehouseTransfersScreen() {
  const transfers = useCloudQuery(transfersQuery, { storeId: useScopeOutletId() ?? '' });
  const { hasWarehouseNodes, isLoading } = useWarehouseAvailability();
  // Taken from the route and passed on to the form for a new transfer, so a warehouse chosen
  // earlier is kept.
  const { warehouseId } = useRouteParams();
  const { can } = usePermission();
  const split = useMasterDetailSplit();
  const [search, setSearch] = useState('');
  const [selectedId, select] = useState<string>();
  useFollowedTransfers();
  // When the window becomes too narrow for two panes, the selection is dropped during render. The
  // next pass finds no id, so this does not repeat, and widening the window again starts without
  // an open detail.
  if (selectedId && !split) select(undefined);

  // Both store names are searched besides the visible route, so a transfer within one outlet is
  // also found by the outlet's name, which its row does not show.
  const rows =
    transfers.data?.filter((row) =>
      holdsSearch(search, row.reference_number, row.destination_store_name, row.source_store_name, routeOf(row)),
    ) ?? [];
  // Counts after the search: if 8 of 20 transfers match and 3 of those are shipped, the figures
  // show 8 and 3. Transfers that are neither shipped nor received are part of the total alone, so
  // the figures need not add up.
  const count = (status: string) => rows.filter((row) => row.status === status).length;

  // Reloading the page refreshes the open transfer and its preview along with the list. The
  // detail's own update callback reloads just the list, as the detail has already read itself
  // again. An empty selection goes to the local state on both layouts and does not navigate. The
  // detail is keyed by id, so choosing another row mounts it anew. The figures wait for data, so
  // no zeros appear during the first load.
  return (
    <RecordsPage
      subtitle="Distribution to floor"
      actions={
        hasWarehouseNodes &&
        can('warehouse', 'transfer_out') && (
          <Button
            size="chrome"
            icon="add"
            title="New"
            needsNetwork
            onPress={() => router.push({ pathname: '/warehouse/transfers/new', params: { warehouseId } })}
          />
        )
      }
      of={{ ...transfers, reload: refreshTransfers }}
      search={{ value: search, onChange: setSearch, placeholder: 'Search transfers...' }}
      summary={
        transfers.data && (
          <SlimMetricsRibbon
            oneLine
            items={[
              {
                key: 'all',
                label: 'Transfers',
                value: String(rows.length),
                icon: 'swap-horizontal-outline',
                tone: 'primary',
              },
              {
                key: 'shipped',
                label: 'In transit',
                value: String(count('shipped')),
                icon: 'time-outline',
                tone: count('shipped') > 0 ? 'warning' : 'neutral',
              },
              {
                key: 'received',
                label: 'Received',
                value: String(count('received')),
                icon: 'checkmark-circle-outline',
                tone: 'success',
              },
            ]}
          />
        )
      }
      syncMessage="Transfers reflect local warehouse-to-floor movements."
      countLine={countLine(rows.length, 'TRANSFER', search)}
      loadingText="Loading transfers…"
      obstacle={
        !isLoading &&
        !hasWarehouseNodes && (
          <NoWarehouse
            to="use transfers"
            reason="Transfers move stock between warehouse and store floor locations. Sync or open a store that belongs to a business with warehouses enabled."
          />
        )
      }
      rows={rows}
      empty="No transfers found"
      rowOf={(row) => ({
        sign: 'swap-horizontal-outline',
        title: row.reference_number ?? 'Transfer',
        subtitle: dotted(routeOf(row), dayOf(row.created_at)),
        trailingValue: counted(row.item_count ?? 0, 'item'),
        trailingLabel: transferStatusLabel(row.status),
        trailingTone: shipmentTone(row.status),
      })}
      selectedId={selectedId}
      onSelect={(item) =>
        split || !item
          ? select(item?.id)
          : router.push({ pathname: '/warehouse/transfers/[id]', params: { id: item.id } })
      }
      detail={
        selectedId && (
          <TransferDetailBody
            key={selectedId}
            embedded
            transferId={selectedId}
            onDismiss={() => select(undefined)}
            onUpdated={transfers.reload}
          />
        )
      }
      emptyDetail={{
        title: 'Select a transfer',
        description: 'Choose a row to view shipment status, items, and ship/receive actions.',
      }}
    />
  );
}
