// Warehouses belong to the business. Somebody at an outlet sees all of them, or those assigned to them.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import type { PermissionCheck } from '../auth/permissions/role-table.ts';
import { getWarehouseLocationsForMerchant } from './locations.ts';

export interface WarehouseScope {
  /** The default warehouse first, then by name. */
  accessibleWarehouseIds: string[];
  hasFullBusinessWarehouseAccess: boolean;
}

/**
 * One shared object that several paths return, so callers must not change its list.
 */
export const NO_WAREHOUSES: WarehouseScope = { accessibleWarehouseIds: [], hasFullBusinessWarehouseAccess: false };

/**
 * Any one of these rights is enough: somebody who may only `transfer_in` gets every warehouse of
 * the business.
 */
export const grantsAllWarehouses = (can: PermissionCheck): boolean =>
  can('settings', 'update') ||
  (['read', 'update', 'transfer_in', 'transfer_out'] as const).some((act) => can('warehouse', act));

/**
 * Either branch yielding a row is enough: the business names the user as its owner, or an active
 * membership carries one of the two roles.
 */
const RUNS_BUSINESS_SQL = `
  SELECT 1 FROM merchants WHERE id = ?1 AND owner_user_id = ?2
  UNION ALL
  SELECT 1 FROM merchant_members m JOIN role_definitions r ON r.id = m.role_id
  WHERE m.merchant_id = ?1 AND m.user_id = ?2 AND m.is_active = 1 AND r.role_key IN ('owner', 'admin')`;

/** `isGranted` is what `grantsAllWarehouses` says of the user's rights at the outlet. */
export async function warehouseScopeIn(
  merchantId: string,
  userId: string,
  isGranted: boolean,
  db: LocalDb,
): Promise<WarehouseScope> {
  // The query runs only when the outlet's rights have not already granted everything.
  const hasAll = isGranted || Boolean(await db.first(RUNS_BUSINESS_SQL, [merchantId, userId]));
  const assigned = await db.all<{ location_id: string }>(
    'SELECT location_id FROM location_assignments WHERE user_id = ? AND is_active = 1',
    [userId],
  );
  const ids = (await getWarehouseLocationsForMerchant(merchantId, db)).map(({ id }) => id);
  // Filtering the business's list, not the assignments, keeps its order and drops assignments to
  // other places: with warehouses A, B, C and assignments to C, A and X, the result is A, C.
  return {
    accessibleWarehouseIds: ids.filter((id) => hasAll || assigned.some((row) => row.location_id === id)),
    hasFullBusinessWarehouseAccess: hasAll,
  };
}

/** Likewise, in the outlet's business. */
export async function resolveWarehouseScope(
  userId: string | null | undefined,
  storeId: string | null | undefined,
  isGranted: boolean,
  db?: LocalDb,
): Promise<WarehouseScope> {
  if (!userId || !storeId) return NO_WAREHOUSES;
  try {
    // The `await` matters: without it a rejected promise would slip past the `catch` below.
    return await withLocalDb(async (db) => {
      const merchantId = await resolveMerchantId(storeId, db);
      return merchantId ? warehouseScopeIn(merchantId, userId, isGranted, db) : NO_WAREHOUSES;
    }, db);
  } catch (error) {
    console.warn('[useLocationScope] Failed to resolve warehouse scope', error);
    // A failure grants nothing, so it looks the same to the caller as a user without warehouses.
    return NO_WAREHOUSES;
  }
}

/**
 * Full access passes any non-empty id without consulting the list, so a true answer does not prove
 * that the id is a warehouse.
 */
export const scopeAllowsLocation = (scope: WarehouseScope, locationId: string | null | undefined): boolean =>
  !!locationId && (scope.hasFullBusinessWarehouseAccess || scope.accessibleWarehouseIds.includes(locationId));

/**
 * Applies no user's scope, and unlike `resolveWarehouseScope` lets errors through.
 */
export async function listOutletWarehouses(storeId: string, db?: LocalDb) {
  const merchantId = await resolveMerchantId(storeId, db);
  return merchantId ? getWarehouseLocationsForMerchant(merchantId, db) : [];
}

/** The outlet's own warehouses and those of its business. */
export async function countReachableWarehouses(storeId: string, db?: LocalDb): Promise<number> {
  // A warehouse that matches both conditions counts once. For a store without a merchant the
  // subquery gives NULL, which equals nothing, so only the store's own warehouses count.
  const sql = `SELECT count(*) AS count FROM inventory_locations
    WHERE deleted_at IS NULL AND location_type = 'warehouse'
      AND (store_id = ?1 OR merchant_id = (SELECT merchant_id FROM stores WHERE id = ?1))`;
  return (await withLocalDb((db) => db.first<{ count: number }>(sql, [storeId]), db))?.count ?? 0;
}
