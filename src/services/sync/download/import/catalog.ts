import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import { isLocalFileImageRef, pickPrimaryImage, planProductImageMerge } from '#services/catalog/image-merge.ts';
import { setCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { applyMappedRows, mapRows } from '../../apply/mapped-row.ts';
import { runForEach, textOf, valuesOf } from '../../apply/stored-rows.ts';
import { IMAGE_MAPPING } from '../../apply/tables/catalog.ts';
import type { StoreBootstrapData } from '../receiving/snapshot.ts';
import {
  clearOutletRows,
  type ImportRun,
  importRows,
  inBatches,
  inSteps,
  liveRows,
  type Rows,
  withStore,
} from './import-run.ts';

/**
 * The products whose rows the snapshot replaces: its own, and those made at the outlet that it no longer names.
 * One that another outlet on the device lists stays for that outlet, whose feed would never bring it again.
 */
async function readReplacedProducts({ db, storeId, work }: ImportRun, products: Rows): Promise<string[]> {
  const madeHere = await db.all<{ id: string }>(
    `SELECT id FROM products WHERE store_id = ? AND id NOT IN ${SQL_LIST}
       AND id NOT IN (SELECT product_id FROM store_products WHERE store_id <> ?)`,
    [storeId, listOf(work.idsOf('products')), storeId],
  );
  return valuesOf([...products, ...madeHere], 'id');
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
  const replaced = await readReplacedProducts(run, products);
  await db.run(`DELETE FROM products WHERE id IN ${SQL_LIST} AND +store_id = ? AND id NOT IN ${SQL_LIST}`, [
    listOf(replaced),
    storeId,
    listOf(work.idsOf('products')),
  ]);
  if (products.length === 0) console.warn('[LocalStoreService] No products to insert!');
  await importRows(run, 'products', 'products', withStore(products, storeId));
  return { sent: new Set(valuesOf(products, 'id')), replaced };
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
}
