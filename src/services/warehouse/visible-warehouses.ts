/*
 * Asks the cloud for the warehouses and reads the outlet's local rows only when that call throws.
 * The scope narrows just the local rows, and a cloud answer, even an empty one, is returned as it
 * came.
 */
import type { LocalDb } from '#db/types.ts';
import { isFlagOn } from '#lib/values.ts';
import { listOutletWarehouses, scopeAllowsLocation, type WarehouseScope } from '../inventory/warehouse-scope.ts';
import { getWarehouses, type Warehouse } from './warehouses.ts';

/** The cloud's list, or without an answer what the device knows. It never fails. */
export async function listVisibleWarehouses(
  storeId: string,
  scope: WarehouseScope,
  db?: LocalDb,
): Promise<Warehouse[]> {
  try {
    // Without the `await` a rejected request would leave the function past this `catch`, and the
    // local rows would not be tried.
    return await getWarehouses({ suppressPermissionDenied: true });
  } catch (error) {
    console.warn('[useDefaultWarehouse] Failed to load warehouses, using local fallback', error);
  }
  try {
    return (await listOutletWarehouses(storeId, db))
      .filter(({ id }) => scopeAllowsLocation(scope, id))
      .map((row) => ({
        ...row,
        is_sellable: isFlagOn(row.is_sellable),
        is_default: isFlagOn(row.is_default),
        scope_tag: null,
      }));
  } catch (error) {
    console.error('[useDefaultWarehouse] Local warehouse fallback failed', error);
    return [];
  }
}
