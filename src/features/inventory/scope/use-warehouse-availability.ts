/*
 * Counts the warehouses within reach of the selected store, and asks again after a sync. Without a
 * store the count is 0.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { attempt } from '#lib/attempt.ts';
import { countReachableWarehouses } from '#services/inventory/warehouse-scope.ts';
import { useAuthStore } from '#state/auth-store.ts';

const FAILED = '[useWarehouseAvailability] Failed to resolve warehouse nodes';

export function useWarehouseAvailability() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const { data, loading, reload } = useLocalQuery(
    async (db) => (storeId ? attempt(FAILED, () => countReachableWarehouses(storeId, db)) : 0),
    [storeId],
  );
  useSyncEnd(reload);
  // Also 0 while loading, so read `isLoading` before taking `hasWarehouseNodes: false` as an
  // answer.
  const warehouseNodeCount = (!loading && data) || 0;
  return { warehouseNodeCount, hasWarehouseNodes: warehouseNodeCount > 0, isLoading: loading, refresh: reload };
}
