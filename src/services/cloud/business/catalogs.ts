import type { JsonRecord } from '#lib/values.ts';
import { apiClient } from '../api-client.ts';
import { apiPath, withQuery } from '../api-request.ts';
import type { ProductListing } from './listings.ts';
import { type PageOptions, pageQuery } from './page-query.ts';

export interface MerchantCatalog {
  id: string;
  name: string;
  code: string | null;
  is_default: boolean;
  is_active: boolean;
  assigned_stores: { id: string; name: string }[];
  productCount?: number;
  productCountKnown?: boolean;
}

interface CatalogProduct {
  id: string;
  name: string;
  sku: string | null;
  barcode: string | null;
  base_price_cents: number;
  is_active: boolean;
  catalog_id: string | null;
  sellable_unit_count: number;
  listings: ProductListing[];
  stock_quantity?: number;
  uom_name?: string | null;
}

interface CatalogProductPage {
  products: CatalogProduct[];
  total: number;
}

export interface BusinessCatalogPage extends CatalogProductPage {
  stores: { id: string; name: string; target: string }[];
}

interface CatalogDetailFilter extends PageOptions {
  categoryId?: string | null;
  soldAtStoreId?: string | null;
  notSold?: boolean;
  placeholderPrice?: boolean;
}

export interface PriceCorrection {
  id: string;
  product_id: string;
  product_name: string;
  unit_name: string | null;
  unit_price_cents: number;
  old_price_cents: number | null;
  kind: string;
  status: string;
  store_name: string | null;
}

const catalogPath = (merchantId: string, catalogId: string) => apiPath`/merchants/${merchantId}/catalogs/${catalogId}`;

export const listMerchantCatalogs = (merchantId: string) =>
  apiClient.get<MerchantCatalog[]>(apiPath`/merchants/${merchantId}/catalogs`);

export const getCatalogDetail = (merchantId: string, catalogId: string) =>
  apiClient.get<MerchantCatalog & { counts?: { products?: number } }>(catalogPath(merchantId, catalogId));

export const listCatalogProducts = (merchantId: string, catalogId: string, page: PageOptions = {}) =>
  apiClient.get<CatalogProductPage>(withQuery(`${catalogPath(merchantId, catalogId)}/products`, pageQuery(page)));

export const listCatalogDetailProducts = (merchantId: string, catalogId: string, filter: CatalogDetailFilter = {}) =>
  apiClient.get<CatalogProductPage>(
    withQuery(`${catalogPath(merchantId, catalogId)}/detail/products`, {
      ...pageQuery(filter),
      category_id: filter.categoryId,
      sold_at_store_id: filter.soldAtStoreId,
      not_sold: filter.notSold ? 1 : null,
      placeholder_price: filter.placeholderPrice ? 1 : null,
    }),
  );

/** The products of the whole business, each with its listing at every outlet. */
export const getBusinessCatalog = (merchantId: string, filter: PageOptions & { catalogId?: string | null } = {}) =>
  apiClient.get<BusinessCatalogPage>(
    withQuery(apiPath`/merchants/${merchantId}/catalog`, {
      ...pageQuery(filter),
      catalog_id: filter.catalogId?.trim(),
    }),
  );

export const createCatalogProductMaster = (
  merchantId: string,
  catalogId: string,
  product: { name: string; price_cents: number } & JsonRecord,
) =>
  apiClient.post<{ id: string; name: string } & JsonRecord>(`${catalogPath(merchantId, catalogId)}/products`, product);

/** Retires the product at every outlet. */
export const deleteCatalogProductMaster = (merchantId: string, productId: string, typed: { confirm_name: string }) =>
  apiClient.delete(apiPath`/merchants/${merchantId}/products/${productId}`, typed);

export const getMerchantPriceCorrections = (merchantId: string) =>
  apiClient.get<{ items: PriceCorrection[] }>(apiPath`/merchants/${merchantId}/price-corrections`);

export const acknowledgeMerchantPriceCorrections = (merchantId: string) =>
  apiClient.post(apiPath`/merchants/${merchantId}/price-corrections/acknowledge`);
