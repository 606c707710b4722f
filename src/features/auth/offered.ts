// Offered to callers to come: what somebody may do with an outlet's goods.
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { hasWarehouse } from '#services/auth/permissions/membership-role.ts';
import { usePermission } from './use-permission.ts';

/**
 * Holding one of the three product rights is enough to count as managing products. Nobody is
 * called read-only while the role is loading, and `hasExistingWarehouse` is also false until the
 * local query has answered, so that false alone doesn't prove there is no warehouse.
 */
export function useStorePermissions(storeId?: string | null) {
  const { role, loading, can } = usePermission(storeId);
  const warehouse = useLocalQuery((db) => hasWarehouse(db), [storeId]);
  const canManageInventoryProducts = (['create', 'update', 'delete'] as const).some((action) =>
    can('products', action),
  );
  return {
    role,
    loading,
    canManageInventoryProducts,
    canSetupWarehouse: can('warehouse', 'create'),
    isReadOnlyInventoryUser: !loading && !canManageInventoryProducts,
    hasExistingWarehouse: warehouse.data ?? false,
  };
}
