/*
 * Gathers what a business owns into one list of rows, and offers that list and some outlet lookups
 * as cloud queries. The four sources of the list load side by side and may fail one by one,
 * whereas the lookups fail as a whole. Rows are built only when each source has answered or
 * failed, because products need the names of the catalogs.
 */
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { getBusinessCatalog, listMerchantCatalogs } from '#services/cloud/business/catalogs.ts';
import { getOutletAssets, listMerchantSuppliers } from '#services/cloud/business/outlet-assets.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { listCachedStores } from '#services/outlets/directory.ts';
import { getOutletClosure } from '../outlet-closure.ts';
import { listOwnWarehouseRows } from '../outlet-config/hydrate.ts';
import type { OutletKey } from '../outlet-config/queries.ts';
import { currencyOf, listUserOutlets, type UserOutlet } from '../outlets.ts';
import { type AssetType, catalogToAsset, productToAsset, supplierToAsset, warehouseToAsset } from './records.ts';

/**
 * The most products one load asks for. What lies beyond is only counted, in `productsLeftOut`.
 */
const PRODUCT_LIMIT = 100;

interface ProductFilter {
  catalogId?: string | null;
  search?: string;
}

/** Never rejects. A source that fails adds no rows and is named in `failed`, so that it does not read as empty. */
export async function loadMerchantAssets(merchantId: string, { catalogId, search }: ProductFilter = {}) {
  // Filled by the reads as they fail, so its order is that of the failures and not of the rows.
  const failed: AssetType[] = [];
  async function read<Answer>(type: AssetType, source: () => Promise<Answer>) {
    const answer = await attempt(`[AssetHub] Could not load the ${type} list`, source);
    // An empty list is truthy and passes as an answer. Only a source that gave nothing counts as
    // failed.
    if (!answer) failed.push(type);
    return answer;
  }
  const filter = { limit: PRODUCT_LIMIT, catalogId: firstText(catalogId), search };
  const [catalogs, suppliers, warehouses, page] = await Promise.all([
    read('catalog', () => listMerchantCatalogs(merchantId)),
    read('supplier', () => listMerchantSuppliers(merchantId)),
    read('warehouse', () => listOwnWarehouseRows(merchantId)),
    read('product', () => getBusinessCatalog(merchantId, filter)),
  ]);
  const currency = currencyOf(await listUserOutlets(), merchantId);
  // If the catalogs failed, the map is empty and the products still show, only without a catalog
  // name to go by.
  const catalogNames = new Map(catalogs?.map(({ id, name }) => [id, name]));
  // The order of the rows is fixed here, whichever source answers first.
  const assets = [
    ...(page?.products ?? []).map((product) => productToAsset(product, catalogNames, currency)),
    ...(catalogs ?? []).map(catalogToAsset),
    ...(warehouses ?? []).map(warehouseToAsset),
    ...(suppliers ?? []).map(supplierToAsset),
  ];
  // A total of 130 with 100 products loaded gives 30. If the products failed it is 0, and `failed`
  // tells the difference.
  return { assets, failed, productsLeftOut: page ? page.total - page.products.length : 0 };
}

export const merchantAssetsQuery = cloudQuery({
  name: 'merchant/assets',
  fetch: ({ merchantId, ...filter }: { merchantId: string } & ProductFilter) => loadMerchantAssets(merchantId, filter),
});

export const outletClosureQuery = cloudQuery({
  name: 'merchant/outlet-closure',
  fetch: ({ storeId }: { storeId: string }) => getOutletClosure(storeId),
});

/**
 * A user may belong to several businesses, so the outlets of the others are dropped. An outlet
 * without a business matches none.
 */
const ofBusiness = (outlets: (UserOutlet & { logoUrl: string | null })[], merchantId: string) =>
  outlets.filter((outlet) => outlet.merchantId === merchantId).map(({ id, name, logoUrl }) => ({ id, name, logoUrl }));

/** Online it never falls back to the device, whose list may lack outlets: a failure shows as one. */
export const businessOutletsQuery = cloudQuery({
  name: 'merchant/business-outlets',
  fetch: async ({ merchantId }: { merchantId: string }) => ofBusiness(await getUserStores(), merchantId),
  // Used without a connection: the same filter over the outlets kept on the device.
  offline: async ({ merchantId }) => ofBusiness(await listCachedStores(), merchantId),
  failure: 'Could not load the outlets',
});

export const outletCatalogQuery = cloudQuery({
  name: 'merchant/outlet-catalog',
  async fetch({ merchantId, storeId }: OutletKey) {
    // Either request failing fails the query, since the choice of a catalog means little without
    // the list, or the list without the choice.
    const [catalogs, { catalog_id, catalog_listing_mode }] = await Promise.all([
      listMerchantCatalogs(merchantId),
      getOutletAssets(merchantId, storeId),
    ]);
    // Another listing mode, or none at all, reads as false.
    return { catalogs, catalogId: catalog_id, picksListings: catalog_listing_mode === 'pick_listings' };
  },
  failure: 'Could not load outlet catalog',
});
