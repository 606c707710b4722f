// What has moved at a place since its goods were counted. Other counts are no movements: they say what lies there.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { findFloorLocationId } from './floor-stock.ts';

interface Place {
  id: string;
  locationType: string;
}

export interface MovedSince {
  productId: string;
  /** Signed, in base units. */
  change: number;
  /** Nothing but sales. */
  isSold: number;
}

const MOVED_SQL = `
  SELECT a.product_id AS productId, round(sum(a.quantity_change), 6) AS change, min(a.adjustment_type = 'sale') AS isSold
  FROM json_each(?1) counted CROSS JOIN inventory_adjustments a
    ON a.product_id = counted.key AND a.created_at > counted.value
  WHERE a.reference_type IS NOT 'count'
    AND (a.location_id = ?2 OR (?3 NOTNULL AND a.location_id IS NULL AND a.store_id = ?3))
  GROUP BY 1 HAVING change <> 0`;

/** By product. A row without a location is the floor's. */
export async function readMovedSince(
  storeId: string,
  place: Place,
  countedAt: Record<string, string | null>,
  db?: LocalDb,
): Promise<ReadonlyMap<string, MovedSince>> {
  const values = [JSON.stringify(countedAt), place.id, place.locationType === 'floor' ? storeId : null];
  const rows = await withLocalDb((db) => db.all<MovedSince>(MOVED_SQL, values), db);
  return new Map(rows.map((row) => [row.productId, row]));
}

/** Signed, in base units. Without a location: on the outlet's floor. */
export async function readChangeSince(
  { storeId, productId, locationId }: { storeId: string; productId: string; locationId?: string },
  countedAt: string | null,
  db?: LocalDb,
): Promise<number> {
  if (!countedAt) return 0;
  return withLocalDb(async (db) => {
    const place = locationId
      ? { id: locationId, locationType: 'warehouse' }
      : { id: (await findFloorLocationId(db, storeId)) ?? '', locationType: 'floor' };
    const moved = await readMovedSince(storeId, place, { [productId]: countedAt }, db);
    return moved.get(productId)?.change ?? 0;
  }, db);
}
