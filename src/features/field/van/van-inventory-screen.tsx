/*
 * Lists the van stock locations of one outlet next to the details of the chosen one, with search,
 * status chips and a sheet for creating another. The exported screen settles which outlet is meant
 * and whether the user holds the right, then mounts the inner component for it. There a single
 * query feeds the page: its rows get a display card, are narrowed by chip and then by search, and
 * go to the table, while the selection is looked up in the unfiltered rows. The end of a sync and
 * the list's own refresh both renew the data.
 */
import { type ReactNode, useState } from 'react';
import { MerchantOutletPickerChips } from '#features/merchant/kit/pieces.tsx';
import { useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { Chips } from '#features/shared/chips.tsx';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useDraft } from '#features/shared/use-draft.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { MANAGE_VANS } from '#features/shell/routing/route-rights.ts';
import { counted } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';
import { vanItemsQuery } from '#services/field/queries.ts';
import { vanInventoriesQuery } from '#services/merchant/queries.ts';
import {
  type Column,
  DataTable,
  EmptyState,
  ListPane,
  ListRow,
  LoadState,
  MasterDetailShell,
  MetaTitle,
  NoResults,
  PATTERN_B_SPLIT_MIN,
  Page,
  PageHeaderActions,
  Placeholder,
  SearchField,
  useMasterDetailSplit,
} from '#ui/index.ts';
import { ALL, filterByChip, filterBySearch, toggleChip } from '../list-page/list-model.ts';
import { VanDetail, VanStatus } from './van-detail.tsx';
import {
  VAN_INVENTORY_MODEL as MODEL,
  type VanRow,
  vanInventoryAssigneeLabel,
  vanInventoryStatusBadgeTone,
  withVanInventoryCard,
} from './van-rows.ts';
import { CreateVanSheet } from './van-sheets.tsx';

const SUBTITLE = 'Sales Rep bags';

interface OutletVansProps {
  storeId: string;
  outletName: string;
  outletChips: ReactNode;
  onBack(): void;
}

/**
 * Name, Sales Rep and Status have no `hideBelow` and stay at any width. The others drop out one
 * after another: at a width of 500 Slug (680) and SKUs (550) are gone, while Units (480) is still
 * there.
 */
const COLUMNS: Column<VanRow>[] = [
  { key: 'name', label: 'Name', flex: 1, render: (row) => row.card.title },
  { key: 'slug', label: 'Slug', width: 128, hideBelow: 680, render: (row) => row.card.slug },
  { key: 'rep', label: 'Sales Rep', width: 120, render: vanInventoryAssigneeLabel },
  { key: 'sku_count', label: 'SKUs', width: 72, align: 'right', hideBelow: 550 },
  { key: 'unit_count', label: 'Units', width: 88, align: 'right', hideBelow: 480 },
  { key: 'status', label: 'Status', width: 144, render: (row) => <VanStatus row={row} /> },
];

const NOTHING_CHOSEN = (
  <EmptyState
    icon="truck-outline"
    title="Select a bag"
    description="Choose a row to view items, assignment, and stock actions."
  />
);

/**
 * Renews the items together with the list, so that the counts in the rows do not move ahead of the
 * item lines behind them.
 */
const refresh = () => refreshQueries(vanInventoriesQuery, vanItemsQuery);

function OutletVans({ storeId, outletName, outletChips, onBack }: OutletVansProps) {
  const vans = useCloudQuery(vanInventoriesQuery, { storeId });
  const params = useRouteParams();
  const isSplit = useMasterDetailSplit(PATTERN_B_SPLIT_MIN);
  // The route may name the bag to open, and `bag` is taken before `bagId`. The id alone proves
  // nothing: it counts as a selection only once a row with it is found below.
  const [selectedId, select] = useDraft(firstText(params.bag, params.bagId));
  const [search, setSearch] = useState('');
  const [chip, setChip] = useState(ALL);
  const [isCreating, setCreating] = useState(false);
  // A transfer reaches the cloud, which does the counting, only with the next sync.
  useSyncEnd(refresh);

  // Empty while the query has no data as well as when the outlet has no bags. LoadState below gets
  // the query itself and tells the two apart.
  const all = vans.data?.map(withVanInventoryCard) ?? [];
  const shown = filterBySearch(MODEL, filterByChip(MODEL, all, chip), search);
  // Searched in `all`, not in `shown`, so a filter that hides the row leaves its details open.
  // When a refresh no longer brings the row, the details close by themselves.
  const selected = all.find(({ id }) => id === selectedId);
  // The key gives each bag a fresh component, so nothing typed or opened for one carries over to
  // the next. In split view the list stays visible, so there is no way back to offer.
  const detail = selected && (
    <VanDetail key={selected.id} storeId={storeId} row={selected} onBack={isSplit ? undefined : () => select(null)} />
  );
  // Shared by the page action and the empty state, so both open the same sheet under the same
  // label.
  const create = { label: 'Create Van Inventory', onPress: () => setCreating(true) };

  // Either filter alone can empty the table, so both are reset.
  function clear() {
    setSearch('');
    setChip(ALL);
  }

  // The outlet chips stand outside the length check, because an outlet without bags must still let
  // the user pick another. Counts on the status chips are taken over all bags, so typing a search
  // changes the bag count below them but not their own numbers.
  const header = (
    <>
      {outletChips}
      {all.length > 0 && (
        <>
          <SearchField washed placeholder="Search Sales Rep or bag…" value={search} onChange={setSearch} />
          <Chips
            label="Show"
            options={MODEL.chips.map((one) => ({ ...one, count: filterByChip(MODEL, all, one.id).length }))}
            value={chip}
            onChange={(id) => setChip(toggleChip(chip, id))}
          />
          <MetaTitle>{counted(shown.length, 'bag')}</MetaTitle>
        </>
      )}
    </>
  );
  // For an outlet with no bags at all. When only the filters hide the rows, the table shows
  // NoResults with a way to clear them.
  const none = (
    <EmptyState
      icon="truck-outline"
      title="No Van Inventory yet"
      actionLabel={create.label}
      onAction={create.onPress}
    />
  );
  const list = (
    <ListPane header={header} onRefresh={refresh}>
      <LoadState shape="table" of={vans} empty={none}>
        {() => (
          <DataTable<VanRow>
            variant="list"
            label="Van Inventory"
            rows={shown}
            columns={COLUMNS}
            selectedKey={selectedId}
            onRowPress={(row) => select(row.id)}
            empty={<NoResults description="Try another search or filter." onClear={clear} />}
            renderCard={(row) => (
              <ListRow
                title={row.card.title}
                subtitle={row.card.slug}
                detail={row.card.meta}
                note={row.card.status}
                noteTone={vanInventoryStatusBadgeTone(row)}
                showChevron
                onPress={() => select(row.id)}
              />
            )}
          />
        )}
      </LoadState>
    </ListPane>
  );

  // `hasSelection` follows the row that was found and not the id, so an id from the route that is
  // not in this outlet leaves the detail side empty. `first` is the first row after filtering.
  return (
    <Page
      subtitle={SUBTITLE}
      eyebrow={outletName}
      onBack={onBack}
      scrollable={false}
      actions={
        <PageHeaderActions
          actions={[{ ...create, key: 'create', icon: 'add', primary: true, disabled: vans.needsNetwork }]}
        />
      }
    >
      <MasterDetailShell
        master={list}
        detail={detail}
        onClose={() => select(null)}
        hasSelection={Boolean(selected)}
        first={shown[0]}
        openFirst={(row) => select(row?.id ?? null)}
        emptyDetail={NOTHING_CHOSEN}
        collapseWhenEmpty={all.length === 0}
        masterShare={0.5}
        splitMinWidth={PATTERN_B_SPLIT_MIN}
      />
      {isCreating && <CreateVanSheet storeId={storeId} onClose={() => setCreating(false)} />}
    </Page>
  );
}

export function VanInventoryScreen() {
  const { outlets, storeId, selectedOutlet, setManagedStoreId, loading } = useMerchantOutletPicker();
  const onBack = useSafeBackHandler();
  const chips = (
    <MerchantOutletPickerChips scrolls outlets={outlets} selectedId={storeId} onSelect={setManagedStoreId} />
  );
  // Wraps the states without a list, including those of the permission gate. It carries the outlet
  // chips, so somebody refused at one outlet can still switch to another.
  const frame = (state: ReactNode) => (
    <Page subtitle={SUBTITLE} eyebrow={selectedOutlet?.name} onBack={onBack}>
      {chips}
      {state}
    </Page>
  );
  if (!selectedOutlet)
    return frame(loading ? <Placeholder of="table" /> : <EmptyState icon="storefront-outline" title="No outlet yet" />);
  // The key starts the inner component anew for each outlet. Without it the search, chip,
  // selection and an open create sheet would stay on after a switch.
  return (
    <PermissionGate right={MANAGE_VANS} storeId={storeId} frame={frame}>
      <OutletVans
        key={storeId}
        storeId={selectedOutlet.id}
        outletName={selectedOutlet.name}
        outletChips={chips}
        onBack={onBack}
      />
    </PermissionGate>
  );
}
