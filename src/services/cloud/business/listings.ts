/*
 * Settles where a product is sold, in which units and at what price, and under which shelf label
 * it stands. The schemas are put together from two shared sets of fields, one naming the outlet
 * and one holding its marketplace choice. Most writes send only the wanted change and answer with
 * rows parsed from the server's reply, which callers should use in place of what they sent.
 * Amounts are in cents.
 */
import * as v from 'valibot';
import { normalizeStoreTargets } from '#lib/trade/people/store-targets.ts';
import { apiClient } from '../api-client.ts';
import { apiPath, withQuery } from '../api-request.ts';
import { createOfForm } from '../once-per-form.ts';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from '../reply.ts';
import { type PageOptions, pageQuery } from './page-query.ts';

/**
 * A missing `marketplace_override` stays missing, while a missing `marketplace_enabled` becomes
 * null, so code that reads the latter meets one empty value and not two.
 */
const marketplaceFlags = {
  /** The outlet's own choice; null where it inherits. */
  marketplace_override: v.nullish(flag),
  marketplace_enabled: v.nullish(flag, null),
};

/**
 * Accepts any value, and turns an absent one into null first, so `normalizeStoreTargets` decides
 * alone what a target means and is never handed undefined.
 */
export const audience = v.pipe(v.optional(v.unknown(), null), v.transform(normalizeStoreTargets));

/**
 * Bare fields and not a schema, so that they can be spread into several objects.
 */
const outlet = { store_id: v.string(), store_name: textOrNull, store_target: audience };

/**
 * `price_cents` may be null, but `effective_price_cents` must be a number: it is what is charged
 * after discounts. A price of 1550 under a 20 percent discount has an effective price of 1240.
 */
export const ProductListing = v.looseObject({
  ...outlet,
  ...marketplaceFlags,
  is_active: flag,
  is_listed: flag,
  price_cents: numericOrNull,
  effective_price_cents: numeric,
});
export type ProductListing = v.InferOutput<typeof ProductListing>;

/**
 * Holds neither outlet nor product, so whoever stores a unit has to add both from the call that
 * fetched it.
 */
const OutletUnit = v.looseObject({
  ...marketplaceFlags,
  uom_id: v.string(),
  display_name: textOrNull,
  is_active: flag,
  sell_price_cents: numericOrNull,
  master_sell_price_cents: numericOrNull,
});

const OutletSellOptions = v.looseObject({ ...outlet, units: listOf(OutletUnit) });
export type OutletSellOptions = v.InferOutput<typeof OutletSellOptions>;

const OutletCatalogProduct = v.looseObject({
  id: v.string(),
  name: v.string(),
  sku: textOrNull,
  price_cents: numeric,
  is_listed: flag,
  listing_price_cents: numericOrNull,
  shelf_label_id: textOrNull,
});

const ShelfLabel = v.looseObject({
  id: v.string(),
  name: v.string(),
  store_id: textOrNull,
  product_count: v.nullish(numeric),
  /** Where goods have come under it, whichever outlet made it. */
  outlet_ids: v.optional(listOf(v.string())),
});

const productPath = (merchantId: string, productId: string) => apiPath`/merchants/${merchantId}/products/${productId}`;
const labelsPath = (merchantId: string) => apiPath`/merchants/${merchantId}/shelf-labels`;

/**
 * Products come back whether the outlet lists them or not, so read `is_listed` before counting
 * them. Without a shelf label the query has no such filter.
 */
export const fetchOutletCatalogListings = (
  merchantId: string,
  outletId: string,
  filter: PageOptions & { shelfLabelId?: string | null } = {},
) =>
  checked(
    v.looseObject({ products: listOf(OutletCatalogProduct), total: numeric }),
    apiClient.get(
      withQuery(apiPath`/merchants/${merchantId}/outlets/${outletId}/catalog-listings`, {
        ...pageQuery(filter),
        shelf_label_id: filter.shelfLabelId,
      }),
    ),
  );

/**
 * The array need not name every outlet: one that is left out keeps its listing. An omitted
 * `price_cents` is not sent, whereas null is.
 */
export const updateProductCatalogListings = (
  merchantId: string,
  productId: string,
  listings: { store_id: string; is_active: boolean; price_cents?: number | null; loaded?: object }[],
) =>
  checked(
    v.looseObject({ listings: listOf(ProductListing) }),
    apiClient.put(`${productPath(merchantId, productId)}/listings`, listings),
  );

export const getProductStoreSellOptions = (merchantId: string, productId: string) =>
  checked(
    v.looseObject({ stores: listOf(OutletSellOptions) }),
    apiClient.get(`${productPath(merchantId, productId)}/sell-options`),
  );

export const updateProductStoreSellOptions = (
  merchantId: string,
  productId: string,
  storeId: string,
  units: {
    uom_id: string;
    is_active?: boolean;
    marketplace_enabled?: boolean | null;
    /**
     * Required although it may be null, so a caller has to state that there is no price of its
     * own; an undefined one would silently drop out of the JSON.
     */
    sell_price_cents: number | null;
    loaded?: object;
  }[],
) =>
  checked(
    v.looseObject({ units: listOf(OutletUnit) }),
    apiClient.put(productPath(merchantId, productId) + apiPath`/sell-options/${storeId}`, units),
  );

export const getBusinessShelfLabels = (merchantId: string) =>
  checked(v.looseObject({ shelf_labels: listOf(ShelfLabel) }), apiClient.get(labelsPath(merchantId)));

export const createMerchantShelfLabel = (
  merchantId: string,
  label: { name: string; store_id?: string | null },
  formId: string,
) => checked(ShelfLabel, createOfForm(labelsPath(merchantId), formId, label));

/** `shown` is the label that the product stood under, if that was seen. */
export const assignProductShelfLabel = (
  storeId: string,
  productId: string,
  shelf_label_id: string | null,
  shown?: string | null,
) =>
  apiClient.put(apiPath`/products/${productId}?store_id=${storeId}`, {
    shelf_label_id,
    loaded: shown === undefined ? undefined : { shelf_label_id: shown },
  });

/**
 * Lists or unlists everything under one label at one outlet, and leaves other outlets as they are.
 * `product_count` tells how many products that touched.
 */
export const bulkAssignCatalogByShelfLabel = (
  merchantId: string,
  assignment: { store_id: string; shelf_label_id: string; is_active: boolean },
) =>
  checked(
    v.looseObject({ product_ids: listOf(v.string()), product_count: numeric }),
    apiClient.post(`${labelsPath(merchantId)}/bulk-assign`, assignment),
  );
