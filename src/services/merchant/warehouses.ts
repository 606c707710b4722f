/*
 * Gives the warehouses of one business, from the cloud if it names some and otherwise from the
 * local inventory_locations table. Local rows are brought into the same Warehouse shape, so
 * callers handle both alike.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import { attempt } from '#lib/attempt.ts';
import { isFlagOn } from '#lib/values.ts';
import type { Warehouse } from '#services/warehouse/warehouses.ts';
import { listBusinessWarehouses } from '#services/warehouse/warehouses.ts';

export async function listLocalWarehouses(merchantId: string): Promise<Warehouse[]> {
  const rows = await withLocalDb((db) =>
    db.all<Row<'inventory_locations'>>(
      `SELECT * FROM inventory_locations WHERE merchant_id = ? AND location_type = 'warehouse' AND deleted_at IS NULL
       ORDER BY is_default DESC, name`,
      [merchantId],
    ),
  );
  return rows.map((row) => ({
    ...row,
    scope_tag: null,
    is_sellable: isFlagOn(row.is_sellable),
    is_default: isFlagOn(row.is_default),
  }));
}

/** The cloud's list, else the device's. `failed` keeps a lost answer from reading as "no warehouses". */
export async function loadMerchantWarehouses(merchantId: string, signal?: AbortSignal) {
  const listed = await attempt('[MerchantWarehouses] Failed to load', () => listBusinessWarehouses(merchantId, signal));
  // A row without a merchant_id is kept; only one that names another business is dropped.
  const own = listed?.filter(({ merchant_id }) => !merchant_id || merchant_id === merchantId) ?? [];
  // An empty answer also falls back to the device, so saved rows can come with failed set to
  // false.
  return { warehouses: own.length > 0 ? own : await listLocalWarehouses(merchantId), failed: !listed };
}
