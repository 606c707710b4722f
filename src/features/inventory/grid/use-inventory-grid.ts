/*
 * Joins the place, filters, column choice, rights and label selection into the one model that the
 * inventory tab draws from. The chosen place yields a plan, and the plan drives the reads: first a
 * page of rows, then the stats once a page for that same plan has arrived. While the plan is null
 * no products are listed and no file is exported. An adjustment leaves for the floor stock page or
 * opens the warehouse sheet, depending on the place.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalPages } from '#features/shared/use-local-pages.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useProductFilters } from '#features/shared/use-product-filters.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { localDateString } from '#lib/dates.ts';
import { knownCurrency } from '#lib/money.ts';
import { SEES_COST_PAIR } from '#lib/trade/money/costs.ts';
import { errorMessage } from '#lib/values.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { buildInventoryCsv } from '#services/catalog/stock/inventory-csv.ts';
import {
  type InventoryGridRow,
  queryInventoryGridCsvRows,
  queryInventoryGridPage,
  queryInventoryGridRowById,
  queryInventoryGridStats,
  withUnitNames,
} from '#services/catalog/stock/inventory-grid.ts';
import type { InventoryStockFilter } from '#services/catalog/stock/inventory-list.ts';
import { locationScopeLabel } from '#services/inventory/location-options.ts';
import { stackRowsToPackagingUnits } from '#services/inventory/packaging.ts';
import { getProductUomStacksLocal } from '#services/warehouse/unit-stacks.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { showInfo, useAction } from '#ui/index.ts';
import {
  INVENTORY_ROUTE,
  mayAdjustFloorStock,
  resolveInventoryAdjustIntent,
  type WarehouseAdjustIntent,
} from '../inventory-links.ts';
import { columnsFor } from './columns.ts';
import { useInventoryColumnPrefs } from './use-column-prefs.ts';
import { useInventoryPlaces } from './use-inventory-places.ts';

/** Stock in words of its packs may take a second line, so rows come with them: later they would move. */
async function withPacks(rows: readonly InventoryGridRow[], db?: LocalDb) {
  // One call fetches the stacks of all the rows together. A product without stacks still gets a
  // packs list, made from an empty one.
  const stacks = await getProductUomStacksLocal(
    rows.map(({ id }) => id),
    db,
  );
  return rows.map((row) => ({ ...row, packs: stackRowsToPackagingUnits(stacks.get(row.id) ?? []) }));
}

export type InventoryRow = Awaited<ReturnType<typeof withPacks>>[number];

/** Everything that the inventory tab shows and does. `?productId=` narrows it to one product. */
export function useInventoryGrid() {
  const store = useAuthStore((auth) => auth.selectedStore);
  const storeId = store?.id ?? '';
  const rights = usePermission();
  const seesCost = rights.can(...SEES_COST_PAIR);
  const { productId, action } = useRouteParams();
  const { plan, places, ...location } = useInventoryPlaces(storeId);
  const filters = useProductFilters<InventoryStockFilter>();
  const columns = useInventoryColumnPrefs({ storeId, userId: useAuthStore((auth) => auth.user?.id) });
  // Null means that no labels are being selected, and an empty map that selecting has begun. Whole
  // rows are kept, not just ids, because labels need names and prices of products that may have
  // left the list.
  const [picked, setPicked] = useState<ReadonlyMap<string, InventoryRow> | null>(null);
  const [warehouseAdjustIntent, setWarehouseAdjustIntent] = useState<WarehouseAdjustIntent | null>(null);

  const { searched: search, stockFilter, activityFilter } = filters;
  const query = { storeId, search, stockFilter, activityFilter };
  const pages = useLocalPages(
    async (page, db) => {
      // The plan goes back with the page so that the check below can tell which place the figures
      // belong to.
      if (plan && !productId) {
        const found = await queryInventoryGridPage(plan, { ...query, ...page }, db);
        return { ...found, items: await withPacks(found.items, db), plan };
      }
      // A product from the route is looked up by its id alone, so search and filters do not apply
      // to it. The result has the shape of a page: one row or none, a total of 1 or 0, and no
      // cursor. A missing plan also ends here, as an empty page.
      const row = plan && productId ? await queryInventoryGridRowById(plan, { storeId, productId }, db) : null;
      return { items: await withPacks(row ? [row] : [], db), nextCursor: null, totalMatching: row ? 1 : 0, plan };
    },
    [plan, storeId, productId, search, stockFilter, activityFilter],
  );
  // One place's figures never stand under another's name.
  const page = plan && pages.data?.plan === plan ? pages.data : undefined;
  // The figures read every product's stock, so the rows go first.
  const countedPlan = page && plan;
  const stats = useLocalQuery(
    async (db) => countedPlan && queryInventoryGridStats(countedPlan, { storeId }, db),
    [countedPlan, storeId],
  );
  const rows = page?.items ?? [];

  /** Keeps the rows themselves: searching for the next product takes the picked ones off the list. */
  function setLabelSelection(ids: ReadonlySet<string> | null): void {
    // With a picked, b and c listed and the ids {a, c}, a comes from the picked rows and c from
    // the list. An id in both takes the listed row, since the later entry wins in the Map. An id
    // found in neither is dropped.
    const known = [...(picked?.values() ?? []), ...rows].filter(({ id }) => ids?.has(id));
    setPicked(ids && new Map(known.map((row) => [row.id, row])));
  }

  // Places are read again along with the rows and stats, because the plan is built from them.
  function reload(): void {
    for (const read of [places, pages, stats]) read.reload();
  }
  // A product's "Pending" ends with a sync that may change no table of ours.
  useSyncEnd(() => rows.some((row) => row.hasPendingSync) && pages.reload());

  const mayAdjust = mayAdjustFloorStock(rights.can);
  function adjust({ id }: InventoryRow): void {
    // The right to adjust floor stock can come from product rights alone, so the warehouse way
    // asks for the inventory right again before its sheet opens.
    const intent = resolveInventoryAdjustIntent(location.scope, id);
    if (intent.kind === 'floor-outbox') router.push(intent.href);
    else rights.guard('inventory', 'adjust', () => setWarehouseAdjustIntent(intent));
  }

  const exportCsv = useAction(async () => {
    if (!plan) return;
    try {
      // Makes the place fit for a file name: "Main Floor #2" becomes "main-floor-2", each run of
      // other characters giving one hyphen.
      const place = locationScopeLabel(location.scope, location.locationOptions).toLowerCase().replace(/\W+/g, '-');
      // The query carries the search and filters but no page, so the export does not depend on how
      // far the list was scrolled. For a single product the row at hand is enough.
      const listed = productId ? rows : await queryInventoryGridCsvRows(plan, query);
      // The same right decides about cost here and in the columns on screen.
      const csv = buildInventoryCsv(await withUnitNames(listed), seesCost);
      downloadTextFileInBrowser(`inventory-${place}-${localDateString()}.csv`, csv);
    } catch (error) {
      showInfo('Export failed', errorMessage(error));
    }
  });

  // The list's data is replaced by the page checked against the plan, and an error in reading the
  // places goes before one from the rows. readOnly waits until the rights are settled, so it is
  // not reported while they load.
  return {
    ...location,
    ...filters,
    can: rights.can,
    storeName: store?.name,
    currencyCode: knownCurrency(store?.currency_code),
    stats: stats.loading ? undefined : (stats.data ?? undefined),
    list: { ...pages, data: page, error: places.error ?? pages.error, reload },
    rows,
    reload,
    exportCsv,
    readOnly: !rights.loading && !rights.unresolved && !mayAdjust,
    adjust: mayAdjust ? adjust : undefined,
    handoff: productId ? { action, name: rows[0]?.name ?? 'this product' } : null,
    // Replaces the route, so going back does not return to the single product.
    showAll: () => router.replace(INVENTORY_ROUTE),
    columns: columnsFor(seesCost),
    visibleColumnKeys: columns.visibleKeys,
    toggleColumn: columns.toggle,
    labelSelectMode: picked !== null,
    labelSelection: picked && new Set(picked.keys()),
    labelRows: [...(picked?.values() ?? [])],
    setLabelSelection,
    // Adds the loaded rows to those already picked; matches that are not loaded yet stay out.
    selectAllLoadedForLabels: () =>
      setLabelSelection(new Set([...(picked?.keys() ?? []), ...rows.map(({ id }) => id)])),
    exitLabelSelectMode: () => setLabelSelection(null),
    warehouseAdjustIntent,
    closeWarehouseAdjust: () => setWarehouseAdjustIntent(null),
  };
}

export type InventoryGridModel = ReturnType<typeof useInventoryGrid>;
