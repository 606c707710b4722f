/*
 * Lays out the store's product list with search, filters, counts and sync. `useStoreProducts`
 * supplies the rows, the counts and the filter state, and the controls here only call its setters,
 * which lead to a new query. The count chips and the stock filter in the panel share one value, so
 * a change in either shows in both. The sync state comes from its own store and drives both the
 * hint under the filters and the highlight on the sync button.
 */
import { useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { Chips } from '#features/shared/chips.tsx';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useShortcut, useShortcutLabel } from '#features/till/shortcuts/use-shortcut.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { knownCurrency } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import {
  LoadState,
  NoResults,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  PhoneAction,
  Row,
  SearchField,
  Spinner,
  Stack,
  Text,
} from '#ui/index.ts';
import { addProduct, NoProducts } from '../no-products.tsx';
import { OutletCatalogHeader } from '../outlet-catalog-header.tsx';
import { PriceCorrectionNotice } from '../price-correction-notice.tsx';
import {
  formatStoreProductsMetaTitle,
  STORE_PRODUCTS_ACTIVITY_FILTERS,
  STORE_PRODUCTS_EMPTY_COPY,
  STORE_PRODUCTS_FILTERED_EMPTY_COPY,
  STORE_PRODUCTS_KPI_CHIPS,
  STORE_PRODUCTS_SEARCH_PLACEHOLDER,
  STORE_PRODUCTS_STOCK_FILTERS,
  toggleProductsKpiFilter,
} from './list-model.ts';
import { StoreProductsTable } from './store-products-table.tsx';
import { useStoreProducts } from './use-store-products.ts';

/**
 * A pending pull outranks the time of the last sync, because the rows may be behind even after a
 * recent one. Before the first sync the time reads as a dash.
 */
function useSyncHint(): string {
  const at = useSyncAttentionStore((state) => state.lastSyncAt);
  const isBehind = useSyncAttentionStore((state) => state.hasPendingPull);
  return isBehind ? 'Sync needed' : `Synced · ${at ? formatStoreDateTime(at) : '—'}`;
}

export function StoreProductsScreen() {
  // May be absent, so its fields are read with optional access further down.
  const store = useAuthStore((state) => state.selectedStore);
  const isBehind = useSyncAttentionStore((state) => state.hasPendingPull);
  // `view` gathers what remains of the hook's result: the search text and its setters, the filter
  // setters, `isFiltered` and the counts.
  const { list, refresh, stockFilter, activityFilter, filterCount, ...view } = useStoreProducts();
  // The role is passed on as null while permissions load, so the price notice isn't given one that
  // isn't settled yet.
  const access = usePermission();
  // False for users who may not create products. The header then leaves the action out of its
  // list, and the phone button receives the same false.
  const add: PageHeaderAction | false = access.can('products', 'create') && {
    key: 'add',
    label: 'Add product',
    icon: 'add',
    inPageOnPhone: true,
    onPress: addProduct,
  };
  // Concerns the panel only; the filters themselves live in the hook and stay in force when it
  // closes.
  const [filtersOpen, setFiltersOpen] = useState(false);
  const searchField = useRef<HTMLInputElement>(null);
  // Selecting the present text means that the next input replaces the old search instead of adding
  // to it.
  useShortcut('focusSearch', () => searchField.current?.select());

  // They are neither "In stock" nor "Expiring", and would be missing between the counts.
  const { all = 0, in_stock: inStock = all } = view.kpiCounts;
  // With 40 products of which 31 are in stock, this gives 9. Until the counts arrive `all` is 0
  // and `inStock` falls back to it, so the result is 0 and the hint stays away. Under a filter it
  // is 0 as well, since the counts cover the whole store and not the narrowed list.
  const scarce = view.isFiltered ? 0 : all - inStock;
  // An empty result has two meanings: under filters the way out is to clear them, without filters
  // there are no products to list yet.
  const empty = view.isFiltered ? (
    <NoResults
      icon="cube-outline"
      title="No products match your filters"
      description={STORE_PRODUCTS_FILTERED_EMPTY_COPY}
      onClear={view.clearFilters}
    />
  ) : (
    <NoProducts description={STORE_PRODUCTS_EMPTY_COPY} />
  );

  // Some hooks are called inside this JSX, among them `useSafeBackHandler` and `useSyncHint`, so
  // no early return may come before it and those calls can't become conditional. The product
  // status chips also show with the panel closed when the choice isn't 'active', so that an
  // unusual selection stays visible. The phone's add button is left out when the catalog is empty
  // and unfiltered, where the empty state stands alone.
  return (
    <Page
      subtitle="Store catalog"
      onBack={useSafeBackHandler('/(tabs)/store')}
      onRefresh={refresh.run}
      toolbar={
        <SearchField
          data-wants-codes
          ref={searchField}
          placeholder={STORE_PRODUCTS_SEARCH_PLACEHOLDER}
          keyHint={useShortcutLabel('focusSearch')}
          value={view.search}
          onChange={view.setSearch}
          onEnter={() => view.searchNow(view.search)}
        />
      }
      actions={
        <PageHeaderActions
          actions={[
            {
              key: 'filters',
              label: 'Filters',
              icon: 'filter-outline',
              active: filtersOpen || filterCount > 0,
              badgeCount: filterCount,
              // Closing the panel clears nothing: the badge keeps the number of filters and the
              // button stays highlighted while there are any.
              onPress: () => setFiltersOpen(!filtersOpen),
            },
            {
              key: 'sync',
              label: 'Sync',
              icon: 'sync-outline',
              active: isBehind,
              loading: refresh.busy,
              onPress: refresh.run,
            },
            ...(add ? [add] : []),
          ]}
        />
      }
    >
      <Stack gap="sm">
        <Row justify="space-between" wrap>
          <Chips
            label="Product KPIs"
            options={STORE_PRODUCTS_KPI_CHIPS.map((chip) => ({ ...chip, count: view.kpiCounts[chip.id] ?? null }))}
            value={stockFilter}
            onChange={(chip) => view.setStockFilter(toggleProductsKpiFilter(stockFilter, chip))}
          />
          <OutletCatalogHeader />
        </Row>
        {filtersOpen && (
          <Chips
            titled
            label="Stock status"
            options={STORE_PRODUCTS_STOCK_FILTERS}
            value={stockFilter}
            onChange={view.setStockFilter}
          />
        )}
        {(filtersOpen || activityFilter !== 'active') && (
          <Chips
            titled
            label="Product status"
            options={STORE_PRODUCTS_ACTIVITY_FILTERS}
            value={activityFilter}
            onChange={view.setActivityFilter}
          />
        )}
        <Text as="p" variant="sm" tone="muted" lines={2}>
          <b role="status">{formatStoreProductsMetaTitle(list.data?.totalMatching ?? 0, list.loading)}</b> ·{' '}
          {dotted(scarce > 0 && `${scarce} low or not in stock`, useSyncHint())}
        </Text>
        <LoadState of={list} shape="table">
          {({ items, totalMatching }) => (
            <>
              {(items.length > 0 || view.isFiltered) && <PhoneAction action={add} />}
              <StoreProductsTable
                rows={items}
                currency={knownCurrency(store?.currency_code)}
                empty={empty}
                onEndReached={list.loadMore}
              />
              {items.length > 0 && (
                <Row justify="center">
                  <Text variant="sm" tone="muted">
                    {items.length} of {totalMatching} products
                  </Text>
                  {list.loadingMore && <Spinner />}
                </Row>
              )}
            </>
          )}
        </LoadState>
      </Stack>
      <PriceCorrectionNotice merchantId={store?.merchant_id} role={access.loading ? null : access.role} />
    </Page>
  );
}
