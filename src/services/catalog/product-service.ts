/*
 * Answers what an outlet sells and in which units, from the device first and from the cloud when
 * the device has nothing or its query fails. A single product goes the other way round: the cloud
 * is asked first, and the device's list steps in when the cloud answers 404. Cloud replies pass
 * the schemas below before they are treated as local rows. The exported object joins these reads
 * with the code lookups and product changes of neighbouring modules.
 */
import * as v from 'valibot';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { shortestSpelling } from '#lib/barcode.ts';
import { UserError } from '#lib/user-error.ts';
import { isFlagOn, isRecord } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { hasApiStatus } from '../cloud/api-error.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, numeric } from '../cloud/reply.ts';
import { ALL_COLUMNS, listLocalSellableProducts, listSellableColumns, type ProductListRow } from './product-list.ts';
import { findProductByBarcode, findProductBySku, resolveCreateIdentifiers } from './products/code-lookups.ts';
import { createProduct } from './products/create-product.ts';
import { toggleActiveStatus, unlistProduct } from './products/listing-status.ts';
import { seedSampleProducts } from './products/sample-products.ts';
import { findSimilarProducts } from './products/similar-products.ts';
import { updateProduct } from './products/update-product.ts';
import { enrichLocalSellOptions, type SellOption, type SellOptions } from './sell-options.ts';

/** Takes a row, or its `is_active`. */
export const isProductRowActive = (product: unknown): boolean =>
  isFlagOn(isRecord(product) ? product.is_active : product);

// The cloud answers with the device's own row types, so only what a sale is priced by is checked.
const discount = { discount_price_cents: v.nullish(numeric), discount_percentage: v.nullish(numeric) };

/**
 * The loose object lets unlisted fields through, and the cast after it checks nothing. A field not
 * named here can therefore be absent even where `ProductListRow` says it is present.
 */
const CloudProduct = v.pipe(
  v.looseObject({ id: v.string(), price_cents: v.nullish(numeric), cost_cents: v.nullish(numeric), ...discount }),
  v.transform((row) => row as unknown as ProductListRow),
);

/**
 * A missing or null factor becomes 1, so the unit counts as one base unit, and a missing price
 * becomes null and not undefined.
 */
const CloudSellOption = v.pipe(
  v.looseObject({
    uom_id: v.string(),
    conversion_factor: v.nullish(numeric, 1),
    sell_price_cents: v.nullish(numeric, null),
    ...discount,
  }),
  v.transform((unit) => unit as unknown as SellOption),
);

const CloudSellOptions = v.object({
  sell_options: listOf(CloudSellOption),
  default_sell_option: v.nullish(CloudSellOption, null),
});

async function fetchProducts(storeId: string): Promise<ProductListRow[]> {
  try {
    const all = await checked(listOf(CloudProduct), apiClient.get(withQuery('/products', { store_id: storeId })));
    // Inactive rows are dropped here because the reply can contain them.
    const active = all.filter(isProductRowActive);
    if (active.length < all.length) {
      console.log('[productService] Filtered inactive products from API response:', all.length - active.length);
    }
    return active;
  } catch (error) {
    // The error is logged and thrown on, so callers can tell a failed request from an outlet with
    // no products.
    console.error('[productService] getProducts() FAILED ✗', error);
    throw error;
  }
}

/** What the outlet sells. The cloud is asked only when the device has nothing. */
async function getProductColumns<Column extends keyof ProductListRow>(
  storeId: string,
  columns: readonly Column[],
  db?: LocalDb,
): Promise<Pick<ProductListRow, Column>[]> {
  try {
    const local = await listSellableColumns(storeId, columns, undefined, db);
    // An empty list does not count as an answer. An outlet that sells nothing thus asks the cloud
    // on each call, and the call rejects when the cloud can't be reached.
    if (local.length > 0) return local;
  } catch (error) {
    console.warn('[productService] Local database query failed, falling back to API:', error);
  }
  // The cloud sends whole rows whichever columns were asked for; the narrower type merely hides
  // the rest.
  return fetchProducts(storeId);
}

const getProducts = (storeId: string): Promise<ProductListRow[]> => getProductColumns(storeId, ALL_COLUMNS);

async function searchProducts(storeId: string, query: string): Promise<ProductListRow[]> {
  // The shortest spelling of a code can be found inside a longer one, but not the other way round.
  // Trimming makes " 603 " match the barcode 6030.
  const needle = shortestSpelling(query.trim().toLowerCase());
  // A field that is null or not text counts as no match, so `toLowerCase` is not called on it.
  const holdsNeedle = (field: unknown) => typeof field === 'string' && field.toLowerCase().includes(needle);
  return (await getProducts(storeId)).filter(({ name, sku, barcode, metadata }) =>
    [name, sku, barcode, metadata].some(holdsNeedle),
  );
}

/** The cloud's record; the device's when the cloud doesn't know the product yet. */
async function getProduct(storeId: string, productId: string): Promise<ProductListRow> {
  try {
    const product = await checked(v.nullable(CloudProduct), apiClient.get(apiPath`/products/${productId}`));
    // A null reply passes the schema and becomes an error here. It is thrown inside the `try`, so
    // it is logged and handled like a failed request.
    if (!product?.id) throw new UserError('Product not found');
    return product;
  } catch (error) {
    console.warn('[productService] Failed to get product:', error);
    // Other failures than a 404 are thrown on without a look at the device. The search covers what
    // the outlet sells, so a product that isn't sold there is not found. If this second read
    // fails, its error replaces the 404.
    const local = hasApiStatus(error, 404) && (await getProducts(storeId)).find(({ id }) => id === productId);
    if (local) return local;
    throw error;
  }
}

/**
 * This is the product's own row, with its own price and not that of an outlet.
 */
const getById = (productId: string, db?: LocalDb): Promise<Row<'products'> | null> => getRow('products', productId, db);

/**
 * The local row decides the source: once it is found, the cloud is not asked, even if working out
 * the units fails.
 */
async function getSellOptions(productId: string, storeId?: string | null): Promise<SellOptions> {
  const product = await getById(productId).catch((error) => {
    console.warn('[productService] Local sell options lookup failed, falling back to API:', error);
    return null;
  });
  if (!product) return checked(CloudSellOptions, apiClient.get(apiPath`/products/${productId}/sell-options`));

  // Without an outlet, the prices are those of the outlet that owns the product. The catch returns
  // an empty array, so the destructuring gives undefined and the defaults below take over.
  const [enriched] = await enrichLocalSellOptions(storeId ?? product.store_id, [product]).catch((error) => {
    console.warn('[productService] Local sell-option enrichment failed; keeping catalog row offline:', error);
    return [];
  });
  return { sell_options: enriched?.sell_options ?? [], default_sell_option: enriched?.default_sell_option ?? null };
}

/**
 * The functions above call each other directly and not through this object, so replacing a member
 * here does not change what `searchProducts` or `getProduct` use.
 */
export const productService = {
  getProducts,
  getProductColumns,
  searchProducts,
  getProduct,
  getById,
  getSellOptions,
  enrichLocalSellOptions,
  listLocalSellableProducts,
  findProductBySku,
  findProductByBarcode,
  findSimilarProducts,
  resolveCreateIdentifiers,
  create: createProduct,
  update: updateProduct,
  toggleActiveStatus,
  unlistProduct,
  seedSampleProducts,
};
