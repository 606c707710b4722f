// Writes the cloud's list of what an outlet sells, and at which prices, around the changes that are unsent here.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { setCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { SQL_MADE_HERE_ALONE } from '#services/outbox/kept-here.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { applyMappedRows } from '../apply/mapped-row.ts';
import { readStored, textOf, valuesOf } from '../apply/stored-rows.ts';

export const CATALOG_OUTBOX_TYPES = ['products', 'store_products', 'store_product_sell_options'];

/**
 * The products of which this outlet has an unsent change, be it only waiting in Review, and those that were left on this
 * device alone.
 */
export async function readProtectedProductIds(db: LocalDb, storeId: string): Promise<string[]> {
  // The brackets matter: without them the second condition would let in rows of any entity type.
  const where = `entity_type IN ${SQL_LIST} AND (${SQL_OPEN} OR ${SQL_MADE_HERE_ALONE})`;
  const rows = await selectOutboxRows(where, [listOf(CATALOG_OUTBOX_TYPES)], db);
  return rows.flatMap(({ entity_type, entity_id, payload }) => {
    const change = asRecord(payload);
    // 'osu:p1' gives the outlet 'osu' and the product 'p1', and a third part would be ignored. An
    // id without a colon gives neither.
    const [idStore, idProduct] = entity_id.includes(':') ? entity_id.split(':') : [];
    const payloadStore = firstText(change.store_id, change.storeId);
    const isProduct = entity_type === 'products';
    // A product that names no outlet counts as this one's, but a listing or sell option must name
    // it in its payload or its id. An unnamed listing is therefore not protected.
    const isOurs = isProduct
      ? (payloadStore ?? idStore ?? storeId) === storeId
      : [payloadStore, idStore].includes(storeId);
    const productId = firstText(change.product_id, change.productId, isProduct ? entity_id : idProduct);
    // The empty array makes `flatMap` drop the row. A product with several changes appears several
    // times, which is harmless once the ids are put in a set.
    return isOurs && productId ? productId : [];
  });
}

/** The caller holds a transaction. */
export async function applyCatalogListingEnvelope(
  db: LocalDb,
  storeId: string,
  envelope: JsonRecord,
  { protectedProductIds = [] }: { protectedProductIds?: readonly string[] } = {},
): Promise<{ applied: number; missingProductIds: string[] }> {
  const asOf = firstText(envelope.as_of) ?? nowIso();
  const isProtected = new Set(protectedProductIds);
  // The spread comes first so that the outlet asked for overrides any in the row. A row without
  // `is_active` counts as on sale; only false or 0 turns it off. Rows without a product id, and
  // protected ones, are dropped.
  const unprotected = (rows: unknown, productOf: (row: JsonRecord) => unknown) =>
    asRecords(rows)
      .map((row): JsonRecord & { product_id: string; is_active: boolean } => ({
        ...row,
        store_id: storeId,
        product_id: textOf(productOf(row)),
        is_active: row.is_active !== false && row.is_active !== 0,
        marketplace_enabled: row.marketplace_enabled ?? null,
      }))
      .filter(({ product_id }) => product_id && !isProtected.has(product_id));
  const listings = unprotected(envelope.listings, (row) => row.product_id ?? row.id);
  const options = unprotected(envelope.sell_options, (row) => row.product_id);
  const products = await readStored(db, 'products', valuesOf([...listings, ...options], 'product_id'));
  const units = await readStored(db, 'global_units', valuesOf(options, 'uom_id'));

  // `Object.groupBy` leaves out a group that has no rows, hence the empty defaults.
  const { here = [], missing = [] } = Object.groupBy(listings, (row) =>
    products.has(row.product_id) ? 'here' : 'missing',
  );
  // An option is written only when both its product and its unit are stored here.
  const sold = options.filter((option) => products.has(option.product_id) && units.has(textOf(option.uom_id)));
  await applyMappedRows(db, 'store_products', here, {}, asOf);
  await applyMappedRows(db, 'store_product_sell_options', sold, {}, asOf);

  const switchOffOthers = async (table: string, key: string, kept: string[]) => {
    // A partial list says nothing about what it leaves out, so only a complete one may switch
    // other rows off. The update touches active rows alone, which keeps `updated_at` unchanged on
    // those already off and makes `changes` count real switches.
    if (envelope.complete !== true) return 0;
    const sql = `UPDATE ${table} SET is_active = 0, updated_at = ?
      WHERE store_id = ? AND is_active = 1 AND product_id NOT IN ${SQL_LIST} AND ${key} NOT IN ${SQL_LIST}`;
    return (await db.run(sql, [asOf, storeId, listOf(isProtected), listOf(kept)])).changes;
  };
  // An active listing whose product isn't on the device yet is kept, so that a row already stored
  // for it isn't switched off while the product is awaited.
  const keptProducts = valuesOf([...here, ...missing.filter((row) => row.is_active)], 'product_id');
  // Must be built just like the SQL key below: product 'p1' in unit 'kg' is 'p1:kg' in both.
  const keptOptions = sold.map((option) => `${option.product_id}:${option.uom_id}`);
  const swept =
    (await switchOffOthers('store_products', 'product_id', keptProducts)) +
    (await switchOffOthers('store_product_sell_options', `product_id || ':' || uom_id`, keptOptions));
  await setCatalogListingMode(db, storeId);
  // Rows switched off count as applied: 3 listings, 2 options and 1 switched off make 6.
  return { applied: here.length + sold.length + swept, missingProductIds: valuesOf(missing, 'product_id') };
}
