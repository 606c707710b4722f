import type { JsonRecord } from '#lib/values.ts';
import { apiClient } from '../api-client.ts';
import { apiPath, withQuery } from '../api-request.ts';
import { type PageOptions, pageQuery } from './page-query.ts';

interface MarketplaceFlags {
  /** The outlet's own choice; null where it inherits. */
  marketplace_override?: boolean | null;
  marketplace_enabled: boolean | null;
}

export interface ProductListing extends MarketplaceFlags {
  store_id: string;
  store_name: string;
  store_target: string;
  is_active: boolean;
  is_listed: boolean;
  price_cents: number | null;
  effective_price_cents: number;
}

interface OutletUnit extends MarketplaceFlags {
  uom_id: string;
  display_name: string;
  is_active: boolean;
  sell_price_cents: number | null;
  master_sell_price_cents: number | null;
}

interface OutletSellOptions {
  store_id: string;
  store_name: string;
  store_target: string;
  units: OutletUnit[];
}

interface OutletCatalogProduct extends JsonRecord {
  id: string;
  name: string;
  sku: string | null;
  price_cents: number;
  is_listed: boolean;
  listing_price_cents: number | null;
}

interface ShelfLabel {
  id: string;
  name: string;
  store_id: string | null;
  product_count?: number;
}

const productPath = (merchantId: string, productId: string) => apiPath`/merchants/${merchantId}/products/${productId}`;
const labelsPath = (merchantId: string) => apiPath`/merchants/${merchantId}/shelf-labels`;

export const fetchOutletCatalogListings = (
  merchantId: string,
  outletId: string,
  filter: PageOptions & { shelfLabelId?: string | null } = {},
) =>
  apiClient.get<{ products: OutletCatalogProduct[]; total: number }>(
    withQuery(apiPath`/merchants/${merchantId}/outlets/${outletId}/catalog-listings`, {
      ...pageQuery(filter),
      shelf_label_id: filter.shelfLabelId,
    }),
  );

export const updateProductCatalogListings = (
  merchantId: string,
  productId: string,
  listings: { store_id: string; is_active: boolean; price_cents?: number | null }[],
) => apiClient.put<{ listings: ProductListing[] }>(`${productPath(merchantId, productId)}/listings`, listings);

export const getProductStoreSellOptions = (merchantId: string, productId: string) =>
  apiClient.get<{ stores: OutletSellOptions[] }>(`${productPath(merchantId, productId)}/sell-options`);

export const updateProductStoreSellOptions = (
  merchantId: string,
  productId: string,
  storeId: string,
  units: {
    uom_id: string;
    is_active: boolean;
    marketplace_enabled?: boolean | null;
    sell_price_cents: number | null;
  }[],
) =>
  apiClient.put<{ units: OutletUnit[] }>(productPath(merchantId, productId) + apiPath`/sell-options/${storeId}`, units);

export const getBusinessShelfLabels = (merchantId: string) =>
  apiClient.get<{ shelf_labels: ShelfLabel[] }>(labelsPath(merchantId));

export const createMerchantShelfLabel = (merchantId: string, label: { name: string; store_id?: string | null }) =>
  apiClient.post<ShelfLabel>(labelsPath(merchantId), label);

export const bulkAssignCatalogByShelfLabel = (
  merchantId: string,
  assignment: { store_id: string; shelf_label_id: string; is_active: boolean },
) =>
  apiClient.post<{ product_ids: string[]; product_count: number }>(`${labelsPath(merchantId)}/bulk-assign`, assignment);
