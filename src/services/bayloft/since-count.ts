// What has moved at a place since its goods were counted. Other counts are no movements: they say what lies there.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import type { BayloftPlace } from './model.ts';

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
  place: Pick<BayloftPlace, 'id' | 'locationType'>,
  countedAt: Record<string, string | null>,
  db?: LocalDb,
): Promise<ReadonlyMap<string, MovedSince>> {
  const values = [JSON.stringify(countedAt), place.id, place.locationType === 'floor' ? storeId : null];
  const rows = await withLocalDb((db) => db.all<MovedSince>(MOVED_SQL, values), db);
  return new Map(rows.map((row) => [row.productId, row]));
}
