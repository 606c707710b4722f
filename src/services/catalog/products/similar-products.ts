/*
 * Looks up products on the device whose name holds the typed text. The database narrows them to
 * twenty at most, and `rankSimilarProductNames` then orders these and cuts them to the limit. Both
 * steps ignore case and give nothing for a query under three characters.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import type { ProductScope } from './code-lookups.ts';

const SHORTEST_QUERY = 3;

export type SimilarProduct = Pick<Row<'products'>, 'id' | 'name' | 'sku' | 'barcode' | 'price_cents' | 'is_active'>;

/** The same name first, then those that begin with the query, then those that hold it. */
export function rankSimilarProductNames<T extends { name: string }>(query: string, rows: readonly T[], limit = 5): T[] {
  const needle = query.trim().toLowerCase();
  if (needle.length < SHORTEST_QUERY) return [];
  const nameOf = (row: T) => row.name.trim().toLowerCase();
  // For "rice", "Rice" ranks 0, "Rice (1kg)" 1 and "Brown rice" 2; equal ranks go by name.
  const rankOf = (row: T) => (nameOf(row) === needle ? 0 : nameOf(row).startsWith(needle) ? 1 : 2);
  return rows
    .filter((row) => nameOf(row).includes(needle))
    .sort((a, b) => rankOf(a) - rankOf(b) || a.name.localeCompare(b.name))
    .slice(0, limit);
}

export async function findSimilarProducts(search: ProductScope & { query: string; limit?: number }, db?: LocalDb) {
  const { storeId = null, merchantId = null, excludeProductId = null, limit } = search;
  const query = search.query.trim();
  // Without an outlet or a merchant there is no scope to search, so nothing is read. If both are
  // given, the outlet decides.
  if (query.length < SHORTEST_QUERY || !(storeId || merchantId)) return [];
  // The nearest are read first: among twenty "Brown rice …" the very product about to be doubled would be cut off.
  const sql = `SELECT p.id, p.name, p.sku, p.barcode, p.price_cents, COALESCE(sp.is_active, p.is_active) AS is_active
    FROM products p LEFT JOIN store_products sp ON sp.product_id = p.id AND sp.store_id = ?1
    WHERE ${storeId ? '(sp.store_id IS NOT NULL OR p.store_id = ?1)' : 'p.merchant_id = ?2'}
      AND p.deleted_at IS NULL AND p.id IS NOT ?3 AND instr(lower(p.name), lower(?4))
    ORDER BY instr(lower(p.name), lower(?4)) > 1, p.name COLLATE NOCASE LIMIT 20`;
  // The values are bound by position, `?1` to `?4`. A null `excludeProductId` shuts nobody out,
  // since `IS NOT` against null holds for every real id.
  const rows = await withLocalDb(
    (db) => db.all<SimilarProduct>(sql, [storeId, merchantId, excludeProductId, query]),
    db,
  );
  return rankSimilarProductNames(query, rows, limit);
}
