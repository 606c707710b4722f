/*
 * Lists the products that are out of stock or running low on the floor, with chips that narrow the
 * list. One local read brings both groups, and the chips merely pick among lists already in
 * memory, so switching them starts no new query. Quantities are worded through the packaging
 * stacks, which are requested for the products found. A row leads to the adjust page only for
 * those who may adjust floor stock.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { ShortageRow } from '#features/catalog/list/stock-badge.tsx';
import { Chips } from '#features/shared/chips.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import type { InventoryProduct } from '#services/catalog/stock/inventory-list.ts';
import { listStockAlerts } from '#services/catalog/stock/stock-alerts.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { EmptyState, LoadState, NoResults, Page, Stack, VirtualList } from '#ui/index.ts';
import { adjustStockHref, INVENTORY_ROUTE, mayAdjustFloorStock } from '../inventory-links.ts';
import { usePackagingStacks } from '../use-packaging-stacks.ts';

/**
 * The keys match the chip ids, so the screen can pick a list with lists[shown]. In the joined list
 * the products that are out come before the low ones.
 */
async function loadAlerts(storeId: string, db?: LocalDb) {
  const { out, low } = await listStockAlerts(storeId, db);
  return { all: [...out, ...low], out, low };
}

export function InventoryLowStockScreen() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id ?? '');
  const mayAdjust = mayAdjustFloorStock(usePermission().can);
  const alerts = useLocalQuery((db) => loadAlerts(storeId, db), [storeId]);
  // Asks for the packaging of both groups at once, so a change of chip needs no further labels.
  // Until the alerts arrive the list of ids is empty.
  const stacks = usePackagingStacks(alerts.data?.all.map(({ id }) => id) ?? []);
  const [shown, setShown] = useState<'all' | 'out' | 'low'>('all');

  function renderRow(product: InventoryProduct) {
    // A null threshold means none is set and shows no limit, while a threshold of 0 is a real one
    // and gets a label.
    const { id, stock_quantity, low_stock_threshold: threshold } = product;
    const inPacks = (quantity: number) => stacks.shortLabel(id, quantity, product.base_uom_id);
    // Chevron and press handler hang on the same permission, so a row never looks tappable without
    // leading somewhere.
    return (
      <ShortageRow
        title={product.name}
        sku={product.sku}
        lowAt={threshold === null ? null : inPacks(threshold)}
        onHand={inPacks(stock_quantity)}
        status={stock_quantity === 0 ? 'out_of_stock' : 'low_stock'}
        label={stock_quantity === 0 ? 'OUT OF STOCK' : 'LOW STOCK'}
        avatarImageUrl={product.image_url}
        avatarThumbnailUrl={product.image_thumbnail_url}
        avatarLocalPath={product.image_path}
        showChevron={mayAdjust}
        onPress={mayAdjust ? () => router.push(adjustStockHref(id)) : undefined}
      />
    );
  }

  // The empty state stands for no alerts at all. An empty chip, such as no product out while some
  // are low, shows the list's own empty view, which leads back to all.
  return (
    <Page subtitle="What is running out on the floor" maxWidth={880} onBack={useSafeBackHandler(INVENTORY_ROUTE)}>
      <LoadState
        of={alerts}
        isEmpty={({ all }) => all.length === 0}
        empty={<EmptyState icon="checkmark-circle-outline" title="Nothing is running low" />}
      >
        {(lists) => (
          <Stack gap="sm">
            <Chips
              label="Stock status"
              options={[
                { id: 'all', label: 'All', count: lists.all.length },
                { id: 'out', label: 'Out of stock', count: lists.out.length },
                { id: 'low', label: 'Low stock', count: lists.low.length },
              ]}
              value={shown}
              onChange={setShown}
            />
            <VirtualList
              surface
              label="Low stock"
              rows={lists[shown]}
              renderRow={renderRow}
              empty={<NoResults onClear={() => setShown('all')} />}
            />
          </Stack>
        )}
      </LoadState>
    </Page>
  );
}
