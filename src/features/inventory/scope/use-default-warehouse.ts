/*
 * Gives the warehouses that the user may see at the open outlet and picks a default: the flagged
 * one, else the first, else null.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { listVisibleWarehouses } from '#services/warehouse/visible-warehouses.ts';
import type { Warehouse } from '#services/warehouse/warehouses.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useLocationScope, useScopeOutletId } from './use-location-scope.ts';

const NONE: Warehouse[] = [];

/** Asked again after each sync. `isLoading` is only for the first answer at an outlet, so that no screen blinks. */
export function useDefaultWarehouse() {
  const storeId = useScopeOutletId();
  // Stamped on each answer, so that a list left from another user or outlet is not taken for the
  // present one.
  const viewer = `${useAuthStore((auth) => auth.user?.id)}:${storeId}`;
  const scope = useLocationScope();
  // While the scope loads the answer is null, which matches no viewer, so `isLoading` stays true
  // until a real list is in.
  const { data, reload } = useLocalQuery(
    async (db) =>
      scope.isLoading ? null : { viewer, list: storeId ? await listVisibleWarehouses(storeId, scope, db) : NONE },
    [viewer, scope],
    { once: true },
  );
  const isLoading = data?.viewer !== viewer;
  const warehouses = data?.viewer === viewer ? data.list : NONE;
  const defaultWarehouse = warehouses.find((warehouse) => warehouse.is_default) ?? warehouses[0] ?? null;
  return { warehouses, defaultWarehouse, defaultWarehouseId: defaultWarehouse?.id ?? null, isLoading, refresh: reload };
}
