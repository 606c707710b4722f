/*
 * Supplies the product list screen with pages of rows, counts, filters and a refresh action, all
 * for the selected store. Rows and counts come from the local database; a sync fetches newer data,
 * after which both are read again. The filter state goes into the page query and is also passed on
 * to the screen.
 */
import { useLocalPages } from '#features/shared/use-local-pages.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useProductFilters } from '#features/shared/use-product-filters.ts';
import { MINUTE_MS } from '#lib/time.ts';
import {
  queryStoreProductsPage,
  queryStoreProductsStats,
  type StockFilter,
} from '#services/catalog/list/store-products.ts';
import { triggerForegroundSync, triggerThrottledSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { showInfo, useAction, useOnShown } from '#ui/index.ts';

export function useStoreProducts() {
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? '');
  const filters = useProductFilters<StockFilter>();
  const { searched, stockFilter, activityFilter } = filters;

  // The second argument names everything the query depends on, so a change of store, search or
  // filter starts a new list.
  const list = useLocalPages(
    (page, db) => queryStoreProductsPage({ storeId, search: searched, stockFilter, activityFilter, ...page }, db),
    [storeId, searched, stockFilter, activityFilter],
  );
  // The figures read every product's stock, so the rows go first.
  const countedAt = list.data && storeId;
  // Stays null until the first rows are in, then counts the whole store, regardless of search and
  // filters.
  const stats = useLocalQuery(async (db) => (countedAt ? queryStoreProductsStats(countedAt, db) : null), [countedAt]);

  // Asks for a sync when the screen comes into view, with five minutes as the throttle interval.
  useOnShown(() => void triggerThrottledSync(5 * MINUTE_MS));

  const refresh = useAction(async () => {
    try {
      const { pullError } = await triggerForegroundSync();
      if (pullError) showInfo('Sync Warning', `Could not pull latest data: ${pullError}`);
    } catch (error) {
      // The error is logged and not thrown on, so the two reloads below run after a failed sync as
      // well.
      console.error('Sync failed during refresh:', error);
    }
    // Waits for the sync to end, so that the new reads include what it has pulled.
    list.reload();
    stats.reload();
  });

  return {
    ...filters,
    list: { ...list, data: storeId ? list.data : undefined },
    kpiCounts: { all: stats.data?.totalProducts, in_stock: stats.data?.inStock, expiring: stats.data?.expiring },
    refresh,
  };
}
