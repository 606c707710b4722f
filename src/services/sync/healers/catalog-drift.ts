// What the outlet sells according to this device, measured as the cloud measures it.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import { createSlicedCheck } from '#db/slices.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { isCatalogListingMode, SELLABLE_LISTING_SQL } from '#services/catalog/listing-mode.ts';
import { catalogValueDigest, membershipIdDigest, storeSettingsDigest } from './digests.ts';
import { differs } from './refresh.ts';
import type { ServerCounts } from './server-counts.ts';

const walkProducts = createSlicedCheck('products');

async function readSellableIds(db: LocalDb, storeId: string): Promise<string[]> {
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

const orNull = async (digest: () => Promise<string>): Promise<string | null> =>
  (await attempt('[serverCatalogRefresh] Could not compute a local digest', digest)) ?? null;

export const countLocalSellableListings = async (db: LocalDb, storeId: string): Promise<number> =>
  (await readSellableIds(db, storeId)).length;

export const localSellableMembershipDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => membershipIdDigest(await readSellableIds(db, storeId)));

/** @public */
export const localStoreSettingsDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => storeSettingsDigest(await getRow('store_settings', storeId, db)));

export const localSellableValueDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => {
    const ids = await readSellableIds(db, storeId);
    const byProduct = async (sql: string, ...params: SqlParams) => {
      const rows = await db.all<JsonRecord>(`${sql} AND product_id IN ${SQL_LIST}`, [...params, listOf(ids)]);
      return Map.groupBy(rows, (row) => row.product_id);
    };
    const options = await byProduct('SELECT * FROM store_product_sell_options WHERE store_id = ?', storeId);
    const tiers = await byProduct(
      `SELECT id, product_id, uom_id, channel, store_id, COALESCE(min_quantity, 0) AS min_quantity,
         COALESCE(unit_price_cents, 0) AS unit_price_cents
       FROM product_price_tiers WHERE deleted_at IS NULL AND price_book_id IS NULL AND COALESCE(store_id = ?, 1)`,
      storeId,
    );
    const stacks = await byProduct(
      `SELECT id, product_id, uom_id, COALESCE(conversion_factor, 0) AS conversion_factor
       FROM product_uom_stacks WHERE deleted_at IS NULL`,
    );
    return catalogValueDigest(
      ids.map((id) => ({
        id,
        is_active: 1,
        sell_options: options.get(id),
        price_tiers: tiers.get(id),
        uom_stacks: stacks.get(id),
      })),
    );
  });

export async function detectServerCatalogDrift(db: LocalDb, storeId: string, counts?: ServerCounts | null) {
  const ids = await readSellableIds(db, storeId);
  const [localDigest, serverDigest] = [membershipIdDigest(ids), firstText(counts?.products_id_digest)];
  return {
    localSellableCount: ids.length,
    localDigest,
    serverCountMismatch: differs(counts?.products, ids.length),
    serverDigestMismatch: serverDigest !== null && serverDigest !== localDigest,
  };
}
