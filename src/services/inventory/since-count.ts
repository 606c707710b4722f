// What has moved at a place since its goods were counted. Other counts are no movements: they say what lies there.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { formatRecentTime } from '#lib/calendar/store-instants.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { TYPED_ANEW_WITHIN_MS } from '#lib/trade/goods/stock-count.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { toLikelyCloudTime } from '../cloud/clock.ts';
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
  /** When a colleague has counted the same since. That count stands. */
  recountedAt: string | null;
}

export const recountedText = (at: string): string =>
  `A colleague has counted this since, at ${formatRecentTime(at)}, and that count stands. If yours is right, type it again.`;

/** A row without a location is the floor's. */
const AT_PLACE = '(a.location_id = ?2 OR (?3 NOTNULL AND a.location_id IS NULL AND a.store_id = ?3))';

const placeValues = (storeId: string, { id, locationType }: Place) => [id, locationType === 'floor' ? storeId : null];

export const floorPlace = async (storeId: string, db: LocalDb): Promise<Place> => ({
  id: (await findFloorLocationId(db, storeId)) ?? '',
  locationType: 'floor',
});

const MOVED_SQL = `
  SELECT a.product_id AS productId,
    round(total(a.quantity_change) FILTER (WHERE a.reference_type IS NOT 'count'), 6) AS change,
    min(a.adjustment_type = 'sale') FILTER (WHERE a.reference_type IS NOT 'count') AS isSold,
    max(a.created_at) FILTER (WHERE a.reference_type = 'count' AND a.adjusted_by <> ?4) AS recountedAt
  FROM json_each(?1) counted CROSS JOIN inventory_adjustments a
    ON a.product_id = counted.key AND a.created_at > counted.value
  WHERE ${AT_PLACE}
  GROUP BY 1 HAVING change <> 0 OR recountedAt NOTNULL`;

export const UNMOVED = { change: 0, recountedAt: null };

/** By product, since times of this device. */
export async function readMovedSince(
  storeId: string,
  place: Place,
  countedAt: Record<string, string | null>,
  db?: LocalDb,
): Promise<ReadonlyMap<string, MovedSince>> {
  const ownId = useAuthStore.getState().user?.id ?? '';
  const since = Object.entries(countedAt).map(([id, at]) => [id, at && toLikelyCloudTime(at)]);
  const values = [JSON.stringify(Object.fromEntries(since)), ...placeValues(storeId, place), ownId];
  const rows = await withLocalDb((db) => db.all<MovedSince>(MOVED_SQL, values), db);
  return new Map(rows.map((row) => [row.productId, row]));
}

/** Without a location: on the outlet's floor. */
export async function readChangeSince(
  { storeId, productId, locationId }: { storeId: string; productId: string; locationId?: string },
  countedAt: string | null,
  db?: LocalDb,
): Promise<Pick<MovedSince, 'change' | 'recountedAt'>> {
  if (!countedAt) return UNMOVED;
  return withLocalDb(async (db) => {
    const place = locationId ? { id: locationId, locationType: 'warehouse' } : await floorPlace(storeId, db);
    const moved = await readMovedSince(storeId, place, { [productId]: countedAt }, db);
    return moved.get(productId) ?? UNMOVED;
  }, db);
}

/** The newest count of each product at the place. */
const LAST_COUNTS_SQL = `
  SELECT a.product_id AS productId, a.reference_id AS countId, a.adjusted_by AS countedBy, max(a.created_at) AS countedAt
  FROM json_each(?1) counted CROSS JOIN inventory_adjustments a ON a.product_id = counted.value AND a.created_at > ?4
  WHERE a.reference_type = 'count' AND ${AT_PLACE}
  GROUP BY 1`;

/** By product, which of this person's counts it is that they type anew: soon after it, that is one change with it. */
export async function readCountsTypedAnew(
  storeId: string,
  place: Place,
  productIds: readonly string[],
  db?: LocalDb,
): Promise<ReadonlyMap<string, string>> {
  const ownId = useAuthStore.getState().user?.id;
  const since = toLikelyCloudTime(toIso(nowMs() - TYPED_ANEW_WITHIN_MS));
  const values = [JSON.stringify(productIds), ...placeValues(storeId, place), since];
  const rows = await withLocalDb(
    (db) => db.all<{ productId: string; countId: string | null; countedBy: string | null }>(LAST_COUNTS_SQL, values),
    db,
  );
  return new Map(
    rows.flatMap(({ productId, countId, countedBy }) => (countId && countedBy === ownId ? [[productId, countId]] : [])),
  );
}
