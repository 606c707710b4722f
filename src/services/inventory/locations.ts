/*
 * Looks up places in the device's table of locations, leaving out those marked as deleted. The
 * floor and the isolation depot are sought by outlet and answered with one id or null. Warehouses
 * are listed by merchant and vans by outlet. Each function hands its optional database on to
 * `withLocalDb`.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { findFloorLocationId } from './floor-stock.ts';

type Location = Row<'inventory_locations'>;
type WarehouseLocation = Pick<
  Location,
  'id' | 'code' | 'name' | 'is_default' | 'location_type' | 'merchant_id' | 'is_sellable'
>;

export const getFloorLocationId = (storeId: string, db?: LocalDb): Promise<string | null> =>
  withLocalDb((db) => findFloorLocationId(db, storeId), db);

export async function getIsolationLocationId(storeId: string, db?: LocalDb): Promise<string | null> {
  const sql = `SELECT id FROM inventory_locations
               WHERE store_id = ? AND location_type = 'isolation' AND deleted_at IS NULL LIMIT 1`;
  return (await withLocalDb((db) => db.first<{ id: string }>(sql, [storeId]), db))?.id ?? null;
}

/**
 * Default warehouses come first, then the rest by name.
 */
export function getWarehouseLocationsForMerchant(merchantId: string, db?: LocalDb): Promise<WarehouseLocation[]> {
  const sql = `SELECT id, merchant_id, code, name, is_default, is_sellable, location_type FROM inventory_locations
               WHERE merchant_id = ? AND location_type = 'warehouse' AND deleted_at IS NULL
               ORDER BY is_default DESC, name`;
  return withLocalDb((db) => db.all<WarehouseLocation>(sql, [merchantId]), db);
}

/**
 * An empty name reads 'Van', and the sorting uses that name too, so unnamed vans stand among those
 * under V.
 */
export function getVanLocations(storeId: string, db?: LocalDb): Promise<{ id: string; name: string }[]> {
  const sql = `SELECT id, COALESCE(NULLIF(name, ''), 'Van') AS name FROM inventory_locations
               WHERE store_id = ? AND location_type = 'agent_bag' AND deleted_at IS NULL ORDER BY name`;
  return withLocalDb((db) => db.all(sql, [storeId]), db);
}
