/*
 * Builds the addresses under which the catalog and product screens are opened, so that callers
 * need not know paths or parameter names. The builders work from the ids they are given. The one
 * for adding a master product without a known catalog first has to look up the merchant's default,
 * and is therefore asynchronous.
 */
import { type Href, type Path, pathOf } from '#platform/navigation.ts';
import { catalogsOrNone, pickDefaultCatalog } from '#services/catalog/outlet-catalog.ts';
import { PRICE_UPDATE_MAX_PRODUCTS } from '#services/catalog/price-review.ts';
import { STORE_TILL_CREATE_PRODUCT_HREF } from '#services/navigation/paths.ts';

type Id = string | null | undefined;

export const catalogProductsHref = (catalogId?: Id): Path =>
  catalogId ? pathOf({ pathname: '/merchant/catalogs/[catalogId]', params: { catalogId } }) : '/merchant/catalogs';

/** `storeId` names the outlet that it is for, where that need not be the open one. */
export const addProductMasterHref = (catalogId: string, merchantId: string, storeId?: string): Href => ({
  pathname: STORE_TILL_CREATE_PRODUCT_HREF,
  params: { mode: 'master', catalogId, merchantId, storeId, from: 'merchant-catalog' },
});

export const productMasterHref = (id: string, catalogId: string, merchantId: string): Href => ({
  pathname: '/product/[id]',
  params: { id, mode: 'master', catalogId, merchantId, from: 'merchant-catalog' },
});

export async function resolveAddProductMasterHref(merchantId: Id): Promise<Href> {
  const catalog = pickDefaultCatalog(await catalogsOrNone(merchantId));
  // Without a default catalog or a merchant the way leads to the list of catalogs.
  return catalog && merchantId ? addProductMasterHref(catalog.id, merchantId) : catalogProductsHref();
}

export const productDetailHref = (id: string): Path => pathOf({ pathname: '/product/[id]', params: { id } });

export function priceUpdateHref(productIds: readonly string[]): Path {
  // Repeats go before the cut, so the limit counts different products: a, b, a gives
  // `product_ids=a,b`.
  const ids = [...new Set(productIds)].slice(0, PRICE_UPDATE_MAX_PRODUCTS);
  // Each id is encoded by itself, which leaves the joining commas as the only bare ones.
  return `/merchant/price-update?product_ids=${ids.map(encodeURIComponent).join(',')}`;
}
