/*
 * Brings the cloud's catalog rows into the local tables: products, photos, unit stacks, listings,
 * price books and what hangs on them. Each applier takes its table's rows in batches, and the ones
 * with their own logic look at the unsent work in the context first. Unsent work either holds a
 * cloud row back, as for photos and unit stacks, or is laid over it, as for products and listings.
 * Product and unit stack writes are followed by a pass over prices in base units, and listing
 * writes by a reset of each store's listing mode.
 */
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import type { Row } from '#db/schema/index.ts';
import { discountAfter } from '#lib/trade/money/product-prices.ts';
import type { JsonRecord } from '#lib/values.ts';
import { readWaitingPictures } from '#services/catalog/images/upload-items.ts';
import { setCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { followInBaseUnits } from '#services/catalog/price-changes.ts';
import { retireProducts } from '#services/catalog/products/retire-product.ts';
import { type Applier, type ApplyContext, deleteRows, keyFrom, mapped, mirror, nothingHeld } from '../applier.ts';
import { applyMappedRows, type RowMapping } from '../mapped-row.ts';
import { readStored, runForEach, textOf, valuesOf } from '../stored-rows.ts';

/**
 * Only an absent field falls back to the older name. A null under the new name is a value of its
 * own and clears the column.
 */
const either = (name: string, olderName: string) => (row: JsonRecord) =>
  row[name] === undefined ? row[olderName] : row[name];

const writeProducts = mapped('products', {
  from: {
    shelf_label_id: either('shelf_label_id', 'category_id'),
    taxonomy_leaf_id: either('taxonomy_leaf_id', 'subcategory_id'),
  },
  skipOnUpdate: ['stock_quantity'],
  preserveIfNull: ['merchant_id', 'catalog_id'],
});

/** Where a price or a discount waits here, the two are settled as the cloud will do it. */
const mergedDiscount = (row: JsonRecord, unsent: JsonRecord | undefined) =>
  unsent && discountAfter(enteredRow('products', row) as Row<'products'>, enteredRow('products', unsent));

const products = mirror('products', {
  touches: ['inventory', 'inventory_balances', 'store_products', 'store_product_sell_options', 'product_uom_stacks'],
  async write(rows, context) {
    const edits = context.work.editsOf('products');
    const pictures = await readWaitingPictures(context.db);
    const merged = (row: JsonRecord) => {
      const id = textOf(row.id);
      // The later spreads win: the settled discount goes over the cloud's row, and waiting
      // pictures go over both. Where nothing waits, they are undefined and add nothing.
      return { ...row, ...mergedDiscount(row, edits.get(id)), ...pictures.get(id) };
    };
    await writeProducts(edits.size + pictures.size > 0 ? rows.map(merged) : rows, context);
    // Must come after the write, as it works from the product ids whose rows have just been
    // stored.
    await followInBaseUnits(valuesOf(rows, 'id'), context.db);
  },
  // A product that the business has withdrawn must stop selling, whatever was edited here.
  removesRegardless: true,
  remove: (rows, { db }) => retireProducts(db, rows),
});

export const IMAGE_MAPPING: RowMapping<'product_images'> = {
  from: {
    image_thumbnail_url: (image) => image.image_thumbnail_url ?? image.thumbnail_url,
    uploaded_at: (image, now) => image.uploaded_at ?? now,
  },
};

const images = mirror('product_images', {
  // The removal of all of a product's photos is queued under the product's id.
  findHeld: (_rows, { work }) => {
    const unsent = work.idsOf('product_images');
    return (image) => unsent.has(textOf(image.id)) || unsent.has(textOf(image.product_id));
  },
  write: mapped('product_images', IMAGE_MAPPING),
});

const unitOf = keyFrom('product_id', 'uom_id');

const unitStacks = mirror('product_uom_stacks', {
  async findHeld(_rows, { db, work }) {
    const unsent = await readStored(
      db,
      'product_uom_stacks',
      [...work.idsOf('product_uom_stacks')],
      ['product_id', 'uom_id'],
    );
    // An unsent stack also holds back a cloud row with another id for the same product and unit,
    // which would otherwise replace it.
    const editedUnits = new Set([...unsent.values()].map(unitOf));
    return (stack) => unsent.has(textOf(stack.id)) || editedUnits.has(unitOf(stack));
  },
  async write(rows, { db, now }) {
    // One row for each product and unit: one that the cloud made anew replaces the old.
    const newest = [...new Map(rows.map((row) => [unitOf(row), row])).values()];
    const stored = await db.all<JsonRecord>(
      `SELECT id, product_id, uom_id FROM product_uom_stacks WHERE product_id IN ${SQL_LIST}`,
      [listOf(valuesOf(newest, 'product_id'))],
    );
    const idByUnit = new Map(newest.map((row) => [unitOf(row), row.id]));
    // If a is stored for a unit and b comes in for it, a is replaced. A stored unit that is not
    // among the rows falls back to its own id and stays.
    const replaced = stored.filter((stack) => (idByUnit.get(unitOf(stack)) ?? stack.id) !== stack.id);
    // The old rows go first, so that no unit has two stacks once the new ones are written.
    await runForEach(db, 'DELETE FROM product_uom_stacks WHERE id = ?', replaced, ['id']);
    await applyMappedRows(db, 'product_uom_stacks', newest, {}, now);
    await followInBaseUnits(valuesOf(newest, 'product_id'), db);
  },
  remove: deleteRows('product_uom_stacks'),
});

const switchedOff = (rows: readonly JsonRecord[]) => rows.map((row) => ({ ...row, is_active: 0 }));

const listingOf = keyFrom('store_id', 'product_id');

async function writeListings(rows: readonly JsonRecord[], { db, now, work }: ApplyContext): Promise<void> {
  // Only these two columns can be overlaid, each on its own. An unsent false or 0 still wins over
  // the cloud's value, but null or undefined gives way to it.
  const unsentOver = (column: 'is_active' | 'shelf_label_id') => (listing: JsonRecord) =>
    work.listings.get(listingOf(listing))?.[column] ?? listing[column];
  const from = { is_active: unsentOver('is_active'), shelf_label_id: unsentOver('shelf_label_id') };
  await applyMappedRows(db, 'store_products', rows, { from }, now);
  // Runs once for each store, after all its listings are in place.
  for (const storeId of valuesOf(rows, 'store_id')) await setCatalogListingMode(db, storeId);
}

const listings = mirror('store_products', {
  findHeld: nothingHeld,
  write: writeListings,
  // A removed listing stays as a row with is_active 0. It takes the same path as a write, so an
  // unsent is_active is laid over that 0 as well.
  remove: (rows, context) => writeListings(switchedOff(rows), context),
});

const sellOptions = mirror('store_product_sell_options', {
  remove: (rows, { db, now }) => applyMappedRows(db, 'store_product_sell_options', switchedOff(rows), {}, now),
});

/**
 * Keeps the day alone: '2026-03-01T00:00:00Z' becomes '2026-03-01'. A value that does not start
 * with a date passes unchanged, null included.
 */
const dateOf = (column: string) => (book: JsonRecord) =>
  textOf(book[column]).match(/^\d{4}-\d\d-\d\d/)?.[0] ?? book[column];

export const CATALOG_APPLIERS: Applier[] = [
  mirror('global_units', { remove: deleteRows('global_units') }),
  mirror('product_categories', { write: mapped('product_categories', { skipOnUpdate: ['store_id', 'is_demo'] }) }),
  products,
  images,
  unitStacks,
  mirror('price_books', {
    write: mapped('price_books', { from: { valid_from: dateOf('valid_from'), valid_to: dateOf('valid_to') } }),
  }),
  mirror('price_book_sell_options'),
  mirror('product_price_tiers', { remove: deleteRows('product_price_tiers') }),
  listings,
  sellOptions,
];
