/*
 * Reads and changes a business's catalogs, the products in them and the price corrections that
 * wait for its attention. Each call builds an escaped path, adds a query where there are filters,
 * and hands both to `apiClient`, whose `ApiError` reaches the caller. Lists of products and
 * corrections go through `checked` with a schema that also fills in defaults, whereas catalogs get
 * their type from a cast alone. Product schemas borrow the listing and audience forms of the
 * listings module, so a change there alters the replies here too.
 */
import * as v from 'valibot';
import type { JsonRecord } from '#lib/values.ts';
import { apiClient } from '../api-client.ts';
import { apiPath, withQuery } from '../api-request.ts';
import { createOfForm } from '../once-per-form.ts';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from '../reply.ts';
import { audience, ProductListing } from './listings.ts';
import type { OutletAssets } from './outlet-assets.ts';
import { type PageOptions, pageQuery } from './page-query.ts';

export interface CatalogOutlet {
  id: string;
  name: string;
  /** How much of the catalog it sells. */
  listed_count?: number;
  catalog_listing_mode?: OutletAssets['catalog_listing_mode'];
}

/**
 * A promise to the compiler only: calls that answer with this type do not test the reply against
 * it.
 */
export interface MerchantCatalog {
  id: string;
  name: string;
  code: string | null;
  is_default: boolean;
  is_active: boolean;
  assigned_stores: CatalogOutlet[];
  productCount?: number;
  productCountKnown?: boolean;
}

/**
 * Members that are not named here are kept, since the object is loose. A missing or null
 * `is_active` counts as active and a missing `sellable_unit_count` as 0, but `stock_quantity` has
 * no default, so an unknown stock can still be told from an empty one.
 */
const CatalogProduct = v.looseObject({
  id: v.string(),
  name: v.string(),
  sku: textOrNull,
  barcode: textOrNull,
  base_price_cents: numeric,
  /** Of an offer at a fixed price. */
  offer_price_cents: numericOrNull,
  is_active: v.nullish(flag, true),
  catalog_id: textOrNull,
  sellable_unit_count: v.nullish(numeric, 0),
  listings: listOf(ProductListing),
  stock_quantity: v.nullish(numeric),
  uom_name: textOrNull,
  shelf_label_id: textOrNull,
  base_uom_id: textOrNull,
});

/**
 * Shares its name with the schema: TypeScript keeps types and values apart, so one import brings
 * both.
 */
export type CatalogProduct = v.InferOutput<typeof CatalogProduct>;

const CatalogProductPage = v.looseObject({ products: listOf(CatalogProduct), total: numeric });

/**
 * Spreading `entries` copies the fields but not the looseness, so the outer object has to be loose
 * again to keep unnamed members.
 */
const BusinessCatalogPage = v.looseObject({
  ...CatalogProductPage.entries,
  stores: listOf(v.looseObject({ id: v.string(), name: v.string(), target: audience })),
});
export type BusinessCatalogPage = v.InferOutput<typeof BusinessCatalogPage>;

interface CatalogDetailFilter extends PageOptions {
  categoryId?: string | null;
  soldAtStoreId?: string | null;
  notSold?: boolean;
  placeholderPrice?: boolean;
}

const PriceCorrection = v.looseObject({
  id: v.string(),
  product_id: v.string(),
  product_name: textOrNull,
  unit_name: textOrNull,
  unit_price_cents: numeric,
  old_price_cents: numericOrNull,
  kind: v.string(),
  status: v.string(),
  store_name: textOrNull,
});
export type PriceCorrection = v.InferOutput<typeof PriceCorrection>;

/**
 * The ids are already escaped in the result. Longer routes must add to it as plain text, because
 * passing it through `apiPath` again would escape its slashes.
 */
const catalogPath = (merchantId: string, catalogId: string) => apiPath`/merchants/${merchantId}/catalogs/${catalogId}`;

export const listMerchantCatalogs = (merchantId: string) =>
  apiClient.get<MerchantCatalog[]>(apiPath`/merchants/${merchantId}/catalogs`);

type CatalogForm = { name: string; code?: string | null; is_default?: boolean };

/**
 * Only the `id` is required of the reply; whatever else comes is kept but not checked.
 */
export const createMerchantCatalog = (merchantId: string, catalog: CatalogForm, formId: string) =>
  checked(v.looseObject({ id: v.string() }), createOfForm(apiPath`/merchants/${merchantId}/catalogs`, formId, catalog));

/**
 * An undefined member vanishes when the body becomes JSON, while null is sent. So `{ code: null }`
 * reaches the server and `{ code: undefined }` does not.
 */
export const updateMerchantCatalog = (merchantId: string, catalogId: string, changes: Partial<CatalogForm>) =>
  apiClient.patch<MerchantCatalog>(catalogPath(merchantId, catalogId), changes);

/**
 * Uses the route of an ordinary update, but `archive` is no member of `CatalogForm`, so that call
 * cannot send it by its type.
 */
export async function archiveMerchantCatalog(merchantId: string, catalogId: string): Promise<void> {
  await apiClient.patch(catalogPath(merchantId, catalogId), { is_active: false, archive: true });
}

export const getCatalogDetail = (merchantId: string, catalogId: string) =>
  apiClient.get<MerchantCatalog & { counts?: { products?: number } }>(catalogPath(merchantId, catalogId));

export const listCatalogProducts = (merchantId: string, catalogId: string, page: PageOptions = {}) =>
  checked(
    CatalogProductPage,
    apiClient.get(withQuery(`${catalogPath(merchantId, catalogId)}/products`, pageQuery(page))),
  );

/**
 * A false flag becomes null and leaves the query, since `withQuery` would send a bare `false` as
 * text. For example, `{ notSold: true, placeholderPrice: false }` adds `not_sold=1` and nothing
 * for the other. An empty or null category or outlet id is left out likewise, and so does not
 * filter.
 */
export const listCatalogDetailProducts = (merchantId: string, catalogId: string, filter: CatalogDetailFilter = {}) =>
  checked(
    CatalogProductPage,
    apiClient.get(
      withQuery(`${catalogPath(merchantId, catalogId)}/detail/products`, {
        ...pageQuery(filter),
        category_id: filter.categoryId,
        sold_at_store_id: filter.soldAtStoreId,
        not_sold: filter.notSold ? 1 : null,
        placeholder_price: filter.placeholderPrice ? 1 : null,
      }),
    ),
  );

/** The products of the whole business, each with its listing at every outlet. */
export const getBusinessCatalog = (merchantId: string, filter: PageOptions & { catalogId?: string | null } = {}) =>
  checked(
    BusinessCatalogPage,
    apiClient.get(
      withQuery(apiPath`/merchants/${merchantId}/catalog`, {
        ...pageQuery(filter),
        catalog_id: filter.catalogId?.trim(),
      }),
    ),
  );

/**
 * Unlike the creation of a catalog, this carries no form id and posts directly, so calling it
 * twice sends two requests.
 */
export const createCatalogProductMaster = (
  merchantId: string,
  catalogId: string,
  product: { name: string; price_cents: number } & JsonRecord,
) =>
  apiClient.post<{ id: string; name: string } & JsonRecord>(`${catalogPath(merchantId, catalogId)}/products`, product);

/** What lists show of a product's own fields. */
export const shownOfProduct = ({ name, sku, barcode, base_price_cents: price_cents }: CatalogProduct) => ({
  name,
  sku,
  barcode,
  price_cents,
});

/** Retires the product at every outlet. */
export const deleteCatalogProductMaster = (
  merchantId: string,
  productId: string,
  typed: { confirm_name: string; loaded?: object },
) => apiClient.delete(apiPath`/merchants/${merchantId}/products/${productId}`, typed);

export const getMerchantPriceCorrections = (merchantId: string) =>
  checked(
    v.looseObject({ items: listOf(PriceCorrection) }),
    apiClient.get(apiPath`/merchants/${merchantId}/price-corrections`),
  );

/**
 * Sends no body and names no correction, so a caller cannot pick out single ones.
 */
export const acknowledgeMerchantPriceCorrections = (merchantId: string) =>
  apiClient.post(apiPath`/merchants/${merchantId}/price-corrections/acknowledge`);
