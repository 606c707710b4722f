import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row, TableName } from '#db/schema/index.ts';
import { isLocalFileImageRef, pickPrimaryImage, planProductImageMerge } from '#services/catalog/image-merge.ts';
import { setCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { applyMappedRows, mapRows } from '../../apply/mapped-row.ts';
import { runForEach, textOf, valuesOf } from '../../apply/stored-rows.ts';
import { IMAGE_MAPPING } from '../../apply/tables/catalog.ts';
import { applierOf } from '../../apply/tables/index.ts';
import type { StoreBootstrapData } from '../receiving/snapshot.ts';
import {
  clearOutletRows,
  type ImportRun,
  importRows,
  inBatches,
  inSteps,
  liveRows,
  parkRows,
  type Rows,
  withStore,
} from './import-run.ts';

/** Binds the outlet as the first value. */
const IS_OF_OUTLET = '(store_id = ?1 OR catalog_id = (SELECT catalog_id FROM stores WHERE id = ?1))';

/**
 * Products that the snapshot should name, and doesn't: they were withdrawn, or sell from another catalog now. One that
 * another outlet on the device lists stays for that outlet, whose feed would never bring it again.
 */
async function readGoneProducts({ db, storeId, work }: ImportRun, sent: ReadonlySet<string>): Promise<string[]> {
  const ofOutlet = await db.all<{ id: string }>(
    `SELECT id FROM products WHERE ${IS_OF_OUTLET}
       AND id NOT IN ${SQL_LIST} AND id NOT IN (SELECT product_id FROM store_products WHERE store_id <> ?1)`,
    [storeId, listOf(work.idsOf('products'))],
  );
  return valuesOf(ofOutlet, 'id').filter((id) => !sent.has(id));
}

async function replaceProductImages(run: ImportRun, images: Rows, products: Set<string>, replaced: string[]) {
  const { db, now, work } = run;
  const unsent = work.idsOf('product_images');
  const ofReplaced = `FROM product_images WHERE product_id IN ${SQL_LIST}`;
  const stored = await db.all<Row<'product_images'>>(`SELECT * ${ofReplaced}`, [listOf(replaced)]);
  // An uploaded photo has a bare path too, the one at the image service.
  const isOnlyHere = (image: Row<'product_images'>) =>
    unsent.has(image.id) || (!image.imagekit_file_id && isLocalFileImageRef(image.image_path, image.image_url));
  const sent = liveRows(images).filter(
    ({ id, product_id }) =>
      id && products.has(textOf(product_id)) && !unsent.has(textOf(product_id)) && !unsent.has(textOf(id)),
  );
  const { toWrite } = planProductImageMerge({
    preservedImages: stored.filter((image) => products.has(image.product_id) && isOnlyHere(image)),
    serverImages: mapRows('product_images', sent, IMAGE_MAPPING, now),
  });

  await db.run(`DELETE ${ofReplaced}`, [listOf(replaced)]);
  await inSteps(run, 'photos', toWrite, (images) => applyMappedRows(db, 'product_images', images, {}, now));
  const shown = toWrite.filter((image) => !image.deleted_at);
  const primaries = [...Map.groupBy(shown, (image) => image.product_id).values()].flatMap(
    (images) => pickPrimaryImage(images) ?? [],
  );
  const copied = ['image_path', 'image_url', 'image_thumbnail_url', 'imagekit_file_id'];
  const sql = `UPDATE products SET (${copied}) = (?1, ?2, ?3, ?4) WHERE id = ?5 AND (${copied}) IS NOT (?1, ?2, ?3, ?4)`;
  await runForEach(db, sql, primaries, [...copied, 'product_id']);
}

async function replaceUnitsAndTiers(run: ImportRun, data: StoreBootstrapData, replaced: string[]): Promise<void> {
  const { db, storeId, work } = run;
  await db.run(`DELETE FROM global_units WHERE id NOT IN ${SQL_LIST}`, [listOf(work.idsOf('global_units'))]);
  await importRows(run, 'global_units', 'units', data.global_units);

  await db.run(`DELETE FROM product_uom_stacks WHERE product_id IN ${SQL_LIST} AND id NOT IN ${SQL_LIST}`, [
    listOf(replaced),
    listOf(work.idsOf('product_uom_stacks')),
  ]);
  await inBatches(run, data.product_uom_stacks, (counted, rows) =>
    importRows(counted, 'product_uom_stacks', 'pack sizes', liveRows(rows)),
  );

  // Another outlet's own tiers of a shared product are not this snapshot's to remove.
  await db.run(
    `DELETE FROM product_price_tiers
     WHERE (store_id = ? OR (store_id IS NULL AND product_id IN ${SQL_LIST})) AND id NOT IN ${SQL_LIST}`,
    [storeId, listOf(replaced), listOf(work.idsOf('product_price_tiers'))],
  );
  await inBatches(run, data.product_price_tiers, (counted, rows) =>
    importRows(counted, 'product_price_tiers', 'volume prices', liveRows(rows)),
  );
}

/** A product made here is listed without an outbox row for the listing, so its rows stay with it. */
async function replaceListings(run: ImportRun, data: StoreBootstrapData): Promise<void> {
  const { db, storeId, work } = run;
  const clear = (table: 'store_products' | 'store_product_sell_options', outboxId: string) =>
    db.run(
      `DELETE FROM ${table} WHERE store_id = ? AND product_id NOT IN ${SQL_LIST} AND ${outboxId} NOT IN ${SQL_LIST}`,
      [storeId, listOf(work.idsOf('products')), listOf(work.idsOf(table))],
    );
  await clear('store_products', `store_id || ':' || product_id`);
  await setCatalogListingMode(db, storeId);
  await inBatches(run, data.store_products, (counted, rows) => importRows(counted, 'store_products', 'listings', rows));
  await clear('store_product_sell_options', `store_id || ':' || product_id || ':' || uom_id`);
  await inBatches(run, data.store_product_sell_options, (counted, rows) =>
    importRows(counted, 'store_product_sell_options', 'store prices', rows),
  );
}

/** Returns the ids of the snapshot's products, and of all whose rows it replaces. */
async function replaceProducts(run: ImportRun, products: Rows): Promise<{ sent: Set<string>; replaced: string[] }> {
  const { db, storeId, work } = run;
  const sent = new Set(valuesOf(products, 'id'));
  const gone = await readGoneProducts(run, sent);
  await db.run(
    `DELETE FROM products WHERE id IN ${SQL_LIST} OR (id IN ${SQL_LIST} AND +store_id = ? AND id NOT IN ${SQL_LIST})`,
    [listOf(gone), listOf(sent), storeId, listOf(work.idsOf('products'))],
  );
  if (products.length === 0) console.warn('[LocalStoreService] No products to insert!');
  await importRows(run, 'products', 'products', withStore(products, storeId));
  return { sent, replaced: [...sent, ...gone] };
}

/**
 * What was edited here and is not in the snapshot, the cloud has removed. Its removal waits for the edit to go up, as one
 * from the feed does: the feed goes on behind it, and would never bring it.
 */
async function removeEdited(run: ImportRun, table: TableName, isOfOutlet: string, outlet: string): Promise<void> {
  const edited = [...run.work.editsOf(table).keys()];
  if (edited.length === 0) return;
  // The snapshot's copies of edited records are parked.
  const removed = await run.db.all<{ id: string }>(
    `SELECT id FROM ${table} WHERE ${isOfOutlet} AND id IN ${SQL_LIST} AND deleted_at IS NULL
       AND id NOT IN (SELECT payload ->> 'entity_id' FROM sync_dead_letters WHERE table_name = '${table}')`,
    [outlet, listOf(edited)],
  );
  const rows = removed.map(({ id }) => ({ id, deleted_at: run.now }));
  const applier = applierOf(table);
  if (applier.removesRegardless) await applier.remove(rows, run);
  else await parkRows(run, table, rows);
}

export async function replaceCatalog(run: ImportRun, data: StoreBootstrapData): Promise<void> {
  await clearOutletRows(run, 'product_categories');
  // A shared product may stand under the label of the outlet that made it.
  const categories = data.categories.map((label) => ({ ...label, store_id: label.store_id ?? run.storeId }));
  await importRows(run, 'product_categories', 'shelf labels', categories);

  const { sent, replaced } = await replaceProducts(run, data.products);
  await replaceProductImages(run, data.product_images, sent, replaced);
  await replaceUnitsAndTiers(run, data, replaced);
  await replaceListings(run, data);

  const isOfReplaced = 'product_id IN (SELECT value FROM json_each(?1))';
  await removeEdited(run, 'product_categories', 'store_id = ?1', run.storeId);
  await removeEdited(run, 'product_uom_stacks', isOfReplaced, listOf(replaced));
  await removeEdited(run, 'product_price_tiers', isOfReplaced, listOf(replaced));
  await removeEdited(run, 'products', IS_OF_OUTLET, run.storeId);
}
