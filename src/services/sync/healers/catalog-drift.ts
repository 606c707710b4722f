// What the outlet sells according to this device, measured as the cloud measures it.
import { createSlicedCheck } from '#db/slices.ts';
import type { LocalDb } from '#db/types.ts';
import { firstText } from '#lib/values.ts';
import { isCatalogListingMode, SELLABLE_LISTING_SQL } from '#services/catalog/listing-mode.ts';
import { SQL_MADE_HERE_ALONE } from '#services/outbox/kept-here.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { membershipIdDigest } from './digests.ts';
import { differs } from './refresh.ts';
import type { ServerCounts } from './server-counts.ts';

const walkProducts = createSlicedCheck('products');

/**
 * Both queries take the two ends of a rowid slice and then the outlet, so the listing condition
 * has to supply the third placeholder. `CROSS JOIN` makes SQLite read `products` first, and the
 * plus before `store_id` rules out an index on it; either way the slice bounds the work.
 */
export async function readSellableIds(db: LocalDb, storeId: string): Promise<string[]> {
  const sql = (await isCatalogListingMode(db, storeId))
    ? `SELECT p.id FROM products p CROSS JOIN store_products sp ON sp.product_id = p.id
       WHERE p.rowid BETWEEN ? AND ? AND ${SELLABLE_LISTING_SQL}`
    : 'SELECT id FROM products WHERE rowid BETWEEN ? AND ? AND +store_id = ? AND deleted_at IS NULL';
  const ids: string[] = [];
  await walkProducts(db, 'all', async (slice) => {
    const rows = await db.all<{ id: string }>(sql, [...slice, storeId]);
    ids.push(...rows.map(({ id }) => id));
    return rows.length;
  });
  return ids;
}

export async function detectServerCatalogDrift(db: LocalDb, storeId: string, counts?: ServerCounts | null) {
  const alone = await selectOutboxRows(`entity_type = 'products' AND ${SQL_MADE_HERE_ALONE}`, [], db);
  const leftHere = new Set(alone.map((row) => row.entity_id));
  // Products that exist only on this device are left out, since the cloud can't count them.
  const ids = (await readSellableIds(db, storeId)).filter((id) => !leftHere.has(id));
  // The digest finds what a count can't: with a and b here but a and c in the cloud, both count 2
  // and only the digests differ. Without a server digest no mismatch is reported.
  const [localDigest, serverDigest] = [membershipIdDigest(ids), firstText(counts?.products_id_digest)];
  return {
    localSellableCount: ids.length,
    localDigest,
    serverCountMismatch: differs(counts?.products, ids.length),
    serverDigestMismatch: serverDigest !== null && serverDigest !== localDigest,
  };
}
