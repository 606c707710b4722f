/*
 * Declares the catalog's cloud queries, each with its own name, a `fetch` that takes its arguments
 * as one object and, in places, a text for failure. Most hand the arguments straight to a service
 * function. The two product lists go through `readProducts`, which calls back with the page to
 * fetch, and two other queries reshape the reply before it is handed on.
 */
import { getBusinessCatalog, listCatalogProducts, listMerchantCatalogs } from '../cloud/business/catalogs.ts';
import { getBusinessShelfLabels, getProductStoreSellOptions } from '../cloud/business/listings.ts';
import { getOutletMarketplaceAvailability } from '../cloud/business/outlet-assets.ts';
import { readProducts } from '../cloud/business/page-query.ts';
import { cloudQuery } from '../cloud/query.ts';
import { listBusinessMedia, type MediaFilter } from './media-library.ts';
import { listOutletsSharingCatalog } from './outlet-catalog.ts';
import { readPriceGrid, tiersOf } from './price-update.ts';

export const merchantCatalogsQuery = cloudQuery({
  name: 'catalog/catalogs',
  fetch: ({ merchantId }: { merchantId: string }) => listMerchantCatalogs(merchantId),
});

/**
 * The same function is given for `fetch` and `offline`; no other query here has an offline source.
 */
export const catalogOutletsQuery = cloudQuery({
  name: 'catalog/outlets',
  fetch: listOutletsSharingCatalog,
  offline: listOutletsSharingCatalog,
});

export const businessMediaQuery = cloudQuery({
  name: 'catalog/media',
  // `merchantId` is split off so that the rest is just the filter, and `signal` is passed on so
  // that the request can be aborted.
  fetch: ({ merchantId, ...filter }: { merchantId: string } & MediaFilter, signal) =>
    listBusinessMedia(merchantId, filter, signal),
});

export const businessCatalogQuery = cloudQuery({
  name: 'catalog/business-products',
  // `limit` is taken out of the filter because it goes to `readProducts`. Each request gets the
  // filter with `page` spread over it last, so the page's values win if a key occurs in both.
  fetch: ({
    merchantId,
    limit,
    ...filter
  }: {
    merchantId: string;
    search: string;
    limit: number;
    catalogId?: string | null;
  }) => readProducts(limit, (page) => getBusinessCatalog(merchantId, { ...filter, ...page })),
  failure: 'Failed to load catalog',
});

export const catalogProductsQuery = cloudQuery({
  name: 'catalog/masters',
  fetch: ({
    merchantId,
    catalogId,
    search,
    limit,
  }: {
    merchantId: string;
    /**
     * Required here, as this list belongs to one catalog; in `businessCatalogQuery` it is an
     * optional part of the filter.
     */
    catalogId: string;
    search: string;
    limit: number;
  }) => readProducts(limit, (page) => listCatalogProducts(merchantId, catalogId, { search, ...page })),
  failure: 'Failed to load products',
});

export const branchUnitsQuery = cloudQuery({
  name: 'catalog/branch-units',
  fetch: ({ merchantId, productId }: { merchantId: string; productId: string }) =>
    getProductStoreSellOptions(merchantId, productId),
  failure: 'Failed to load unit settings',
});

/** Of all its units. */
export const volumePricesQuery = cloudQuery({
  name: 'catalog/volume-prices',
  // The grid is read for a set of one product and turned into a map from `uom_id` to its tiers, so
  // a caller finds a unit's prices without searching.
  fetch: async ({ merchantId, productId }: { merchantId: string; productId: string }) =>
    new Map((await readPriceGrid(merchantId, new Set([productId]))).map((unit) => [unit.uom_id, tiersOf(unit)])),
});

export const businessShelfLabelsQuery = cloudQuery({
  name: 'catalog/shelf-labels',
  // Labels with a count of zero are left out. The strict comparison keeps a label whose count is
  // null or absent.
  fetch: async ({ merchantId }: { merchantId: string }) =>
    (await getBusinessShelfLabels(merchantId)).shelf_labels.filter(({ product_count }) => product_count !== 0),
  failure: 'Failed to load categories',
});

export const outletMarketplaceQuery = cloudQuery({
  name: 'catalog/outlet-marketplace',
  fetch: ({ merchantId, storeId }: { merchantId: string; storeId: string }) =>
    getOutletMarketplaceAvailability(merchantId, storeId),
  failure: 'Could not load outlet Marketplace status',
});
