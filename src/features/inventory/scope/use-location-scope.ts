/*
 * Works out which warehouses the user may see from the user, the outlet and the permission, and
 * offers a check for single locations. A sync asks again.
 */
import { useMemo } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import {
  grantsAllWarehouses,
  NO_WAREHOUSES,
  resolveWarehouseScope,
  scopeAllowsLocation,
} from '#services/inventory/warehouse-scope.ts';
import { useAuthStore } from '#state/auth-store.ts';

/**
 * The selected store comes first, and `currentStoreId` serves while none is selected.
 */
export const useScopeOutletId = () => useAuthStore((auth) => auth.selectedStore?.id ?? auth.currentStoreId);

/** The warehouses that the signed-in user may see at the open outlet. */
export function useLocationScope() {
  const userId = useAuthStore((auth) => auth.user?.id);
  const storeId = useScopeOutletId();
  const permission = usePermission(storeId);
  const isGranted = grantsAllWarehouses(permission.can);
  const { data, loading, reload } = useLocalQuery(
    (db) => resolveWarehouseScope(userId, storeId, isGranted, db),
    [userId, storeId, isGranted],
  );
  useSyncEnd(reload);

  // While it loads, `data` is still that of the last outlet or user.
  const scope = (!loading && data) || NO_WAREHOUSES;
  const isLoading = loading || permission.loading;
  // `useDefaultWarehouse` lists this object among the dependencies of its query, so a new object
  // on each render would make those dependencies change each time.
  return useMemo(
    () => ({
      ...scope,
      canAccessLocation: (locationId: string | null | undefined) => scopeAllowsLocation(scope, locationId),
      isLoading,
      refresh: reload,
    }),
    [scope, isLoading, reload],
  );
}
