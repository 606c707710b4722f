/*
 * Lays out the inventory tab around the single model from useInventoryGrid, which it hands on to
 * the table, panels, notices and sheets. Its own state is only which panels are open and which
 * products are at the label printer. Printing labels runs in steps: the action starts a selection
 * in the model, the table ticks rows, the footer copies the picked rows into labels, and the modal
 * opens on them. A finished print ends the selection.
 */
import { useRef, useState } from 'react';
import { OutletCatalogHeader } from '#features/catalog/outlet-catalog-header.tsx';
import { PrintPriceLabelModal } from '#features/catalog/print-price-label-modal.tsx';
import { ReportScreenLayout } from '#features/reports/frame/report-screen-layout.tsx';
import { LinkChips } from '#features/shared/link-chips.tsx';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { useShortcut, useShortcutLabel } from '#features/till/shortcuts/use-shortcut.ts';
import type { InventoryGridRow } from '#services/catalog/stock/inventory-grid.ts';
import { locationScopeLabel } from '#services/inventory/location-options.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';
import {
  Banner,
  Button,
  LoadState,
  type PageHeaderAction,
  Row,
  SearchField,
  Stack,
  Text,
  useResponsive,
} from '#ui/index.ts';
import { InventoryWarehouseAdjustSheet } from '../adjust/warehouse-adjust-sheet.tsx';
import { INVENTORY_RETURNS_ROUTE, ISOLATION_DEPOT_ROUTE } from '../inventory-links.ts';
import { InventoryLocationPicker } from '../scope/location-picker.tsx';
import { ColumnsPanel, FiltersPanel, InventoryNotices, InventoryStatStrip } from './grid-chrome.tsx';
import { InventoryGridTable } from './grid-table.tsx';
import { useInventoryGrid } from './use-inventory-grid.ts';

/** What is done to stock every day. */
const TASKS: readonly string[] = ['/bayloft/receive', '/bayloft/count', '/bayloft/transfer'];

/**
 * Each key is both the route to push and the page asked about in mayOpen, so it has to be a real
 * route. The order here is the order on the screen.
 */
const NEIGHBOURS = [
  { key: '/bayloft/receive', label: 'Receive', icon: 'archive-outline' },
  { key: '/bayloft/count', label: 'Physical Count', icon: 'clipboard-outline' },
  { key: '/bayloft/transfer', label: 'Transfer', icon: 'swap-horizontal-outline' },
  { key: '/inventory-low-stock', label: 'Low stock', icon: 'trending-down-outline' },
  { key: '/inventory-reports', label: 'Movements', icon: 'swap-vertical-outline' },
  { key: INVENTORY_RETURNS_ROUTE, label: 'Returns', icon: 'return-down-back-outline' },
  { key: ISOLATION_DEPOT_ROUTE, label: 'Isolation Depot', icon: 'warning-outline' },
] as const;

/**
 * The label gets the price charged, in cents, under the field name that the print modal is given.
 */
const toLabel = ({ id, name, chargedCents, sku, barcode }: InventoryGridRow) => ({
  id,
  name,
  price_cents: chargedCents,
  sku,
  barcode,
});

export function InventoryTabScreen() {
  const model = useInventoryGrid();
  const { stats, stockFilter, labelSelection, labelSelectMode, exitLabelSelectMode } = model;
  const { isMobile } = useResponsive();
  const [filtersOpen, setFiltersOpen] = useState(false);
  const [columnsPanelOpen, setColumnsPanelOpen] = useState(false);
  // A list with entries is what opens the print modal, and closing it sets the list back to empty.
  // It is a copy made at the press, so ending the selection after printing does not change what
  // the modal holds.
  const [labels, setLabels] = useState<ReturnType<typeof toLabel>[]>([]);
  const searchField = useRef<HTMLInputElement>(null);
  // Selects the old text as well as focusing the field, so that typing replaces the last search.
  useShortcut('focusSearch', () => searchField.current?.select());

  const actions: PageHeaderAction[] = [
    {
      key: 'filters',
      label: 'Filters',
      icon: 'filter-outline',
      active: filtersOpen,
      badgeCount: model.filterCount,
      onPress: () => setFiltersOpen(!filtersOpen),
    },
    {
      key: 'columns',
      label: 'Columns',
      icon: 'options-outline',
      active: columnsPanelOpen,
      // The panel also needs a wide screen: on a phone it stays hidden even if this was left open.
      onPress: () => setColumnsPanelOpen(!columnsPanelOpen),
    },
    {
      key: 'labels',
      label: 'Price labels',
      icon: 'pricetag-outline',
      active: labelSelectMode,
      // An empty set turns the selection on with nothing ticked, and null turns it off and drops
      // the picked rows. Passing null to start would leave the mode off.
      onPress: () => model.setLabelSelection(labelSelectMode ? null : new Set()),
    },
  ];
  const exportMenu = {
    isLoading: model.exportCsv.busy,
    items: [{ key: 'csv', label: 'Export CSV', onPress: model.exportCsv.run }],
  };

  // Pages that the user may not open are left out here, before the links are divided, so neither
  // group can show one.
  const links = NEIGHBOURS.filter(({ key }) => mayOpen(key, model.can)).map((link) => ({
    ...link,
    onPress: () => router.push(link.key),
  }));
  // Gives the daily tasks first and the rest second, following [true, false]. With only Receive
  // and Low stock permitted, tasks holds Receive and others holds Low stock. A phone shows tasks
  // as chips and moves others in among the header actions; a wide screen shows all links as chips.
  const [tasks = [], others = []] = [true, false].map((isTask) =>
    links.filter(({ key }) => TASKS.includes(key) === isTask),
  );
  // Only these two stock filters get a chip here. Until the stats are there the value is a dash,
  // while a count of 0 shows as "0" because ?? lets it through.
  const activeStatFilter =
    stockFilter === 'in_stock' || stockFilter === 'low_stock'
      ? {
          label: formatStockStatusLabel(stockFilter),
          value: String((stockFilter === 'in_stock' ? stats?.inStock : stats?.lowStock) ?? '—'),
          onClear: () => model.setStockFilter('all'),
        }
      : null;

  // Undefined both when no selection is running and when nothing is ticked, so the bar comes with
  // the first tick. It prints from labelRows and not from the listed rows, so products picked
  // under an earlier search are printed too.
  const printBar = labelSelection?.size ? (
    <>
      <Text weight="semiBold">{labelSelection.size} selected</Text>
      <Button variant="secondary" title="Cancel" onPress={exitLabelSelectMode} />
      <Button title="Print labels" onPress={() => setLabels(model.labelRows.map(toLabel))} />
    </>
  ) : undefined;

  // useSafeBackHandler and useShortcutLabel are hooks called inside these props, so each render
  // has to reach this point; an early return above would change the order of hooks. Export is
  // taken away while labels are being selected. Pressing the stock figure that is already the
  // filter sets the filter back to "all".
  return (
    <ReportScreenLayout
      onBack={useSafeBackHandler('/(tabs)/store')}
      toolbar={
        <SearchField
          data-wants-codes
          ref={searchField}
          placeholder="Search product name, SKU, barcode, or shelf…"
          keyHint={useShortcutLabel('focusSearch')}
          value={model.search}
          onChange={model.setSearch}
          onEnter={() => {
            // Reads the field itself, so the search runs on what stands there at Enter even if the
            // state is behind. The text is then selected, ready to be replaced by the next
            // product.
            model.searchNow(searchField.current?.value ?? '');
            searchField.current?.select();
          }}
        />
      }
      // A phone's list has no columns, and no room for all the links above it.
      actions={isMobile ? [...actions.filter(({ key }) => key !== 'columns'), ...others] : actions}
      exportMenu={labelSelectMode ? undefined : exportMenu}
      banner={<InventoryNotices {...model} onShowAll={model.showAll} />}
      headerExtension={
        <InventoryStatStrip
          {...stats}
          currencyCode={model.currencyCode}
          place={model.scope.kind === 'all' ? 'All places' : locationScopeLabel(model.scope, model.locationOptions)}
          stockFilter={stockFilter}
          onToggleStock={(status) => model.setStockFilter(status === stockFilter ? 'all' : status)}
        />
      }
      activeStatFilter={activeStatFilter}
      collapsiblePanel={columnsPanelOpen && !isMobile && <ColumnsPanel model={model} />}
      footer={printBar}
    >
      <Stack gap="sm">
        {filtersOpen && <FiltersPanel model={model} />}
        {labelSelectMode && (
          <Banner
            icon="pricetag-outline"
            action={
              <Button size="sm" variant="secondary" title="Select all" onPress={model.selectAllLoadedForLabels} />
            }
          >
            Select products to print price labels
          </Banner>
        )}
        <Row justify="space-between" wrap gap="xs">
          <Stack grow>
            <OutletCatalogHeader />
          </Stack>
          <LinkChips label="More about stock" links={isMobile ? tasks : links} />
        </Row>
        <InventoryLocationPicker
          options={model.locationOptions}
          value={model.scope}
          disabled={model.locationsLoading}
          onChange={model.setScope}
        />
        <LoadState shape="table" of={model.list}>
          {() => <InventoryGridTable model={model} />}
        </LoadState>
      </Stack>
      <PrintPriceLabelModal
        visible={labels.length > 0}
        products={labels}
        storeName={model.storeName}
        currencyCode={model.currencyCode}
        onClose={() => setLabels([])}
        onPrinted={exitLabelSelectMode}
      />
      <InventoryWarehouseAdjustSheet
        intent={model.warehouseAdjustIntent}
        onClose={model.closeWarehouseAdjust}
        onApplied={model.reload}
      />
    </ReportScreenLayout>
  );
}
