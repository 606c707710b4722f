/*
 * Handles what an outlet is tied to, namely its catalog, warehouses, suppliers and marketplace
 * presence, and the reset of its products. A change of catalog can be previewed first and is then
 * made by `putOutletAssets`. A reset answers with the id that its undo needs, and past resets can
 * be listed later to find one again. Only that list and the preview are checked against a schema;
 * other replies take their type from a cast.
 */
import * as v from 'valibot';
import { apiClient } from '../api-client.ts';
import { apiPath } from '../api-request.ts';
import { checked, listOf, numeric, numericOrNull } from '../reply.ts';

export interface OutletAssets {
  catalog_id: string | null;
  catalog_listing_mode: 'auto_all' | 'pick_listings';
  warehouse_ids: string[];
  supplier_ids: string[];
}

/**
 * `assigned_stores` may be absent, which is not the same as an empty list: the reply then says
 * nothing about outlets.
 */
interface SharedAsset {
  id: string;
  name: string;
  assigned_stores?: { id: string; name: string }[];
}

export interface MerchantWarehouse extends SharedAsset {
  merchant_id?: string | null;
  code?: string | null;
  /**
   * Nothing here converts the reply, so a flag may arrive as 1 or as true. Test whether it is
   * truthy, since `=== true` would miss the number.
   */
  is_default?: boolean | number | null;
  address_line1?: string | null;
  latitude?: number | null;
  longitude?: number | null;
  scope_tag?: string | null;
}

/** What people type about a supplier beside the name, in the order of the forms. */
export const SUPPLIER_TEXTS = ['contact_name', 'contact_phone', 'contact_email', 'address', 'description'] as const;

/**
 * Derived from the list above, so a text added there also becomes a required member of
 * `MerchantSupplier`.
 */
export type SupplierText = (typeof SUPPLIER_TEXTS)[number];

export interface MerchantSupplier extends SharedAsset, Record<SupplierText, string | null> {
  is_active: boolean;
}

export interface OutletMarketplaceAvailability {
  state: 'online' | 'partial' | 'offline';
  marketplace_listed: boolean;
  online_uom_count: number;
  uom_count: number;
}

export type ProductResetMode = 'unlist_all' | 'new_catalog';

/**
 * Keep `reset_id`, since the undo takes it in its path. `new_catalog` can be null and needs a
 * check before use.
 */
export interface ProductReset {
  mode: ProductResetMode;
  unlisted_count: number;
  new_catalog: { id: string; name: string } | null;
  reset_id: string;
}

const outletPath = (merchantId: string, outletId: string) => apiPath`/merchants/${merchantId}/outlets/${outletId}`;

export const getOutletAssets = (merchantId: string, outletId: string) =>
  apiClient.get<OutletAssets>(`${outletPath(merchantId, outletId)}/assets`);

/** What is left out stays as it is. */
export const putOutletAssets = (
  merchantId: string,
  outletId: string,
  assets: Partial<OutletAssets> & { list_all_catalog_products?: boolean; loaded?: Partial<OutletAssets> },
) => apiClient.put<OutletAssets>(`${outletPath(merchantId, outletId)}/assets`, assets);

export const listMerchantWarehouses = (merchantId: string) =>
  apiClient.get<MerchantWarehouse[]>(apiPath`/merchants/${merchantId}/warehouses`);

export const listMerchantSuppliers = (merchantId: string) =>
  apiClient.get<MerchantSupplier[]>(apiPath`/merchants/${merchantId}/suppliers`);

/**
 * The id travels in the path and the assigned outlets are no part of this change, so the type bars
 * both from the body.
 */
export const updateMerchantSupplier = (
  merchantId: string,
  supplierId: string,
  changes: Partial<Omit<MerchantSupplier, 'id' | 'assigned_stores'>> & { loaded?: object },
) => apiClient.patch<MerchantSupplier>(apiPath`/merchants/${merchantId}/suppliers/${supplierId}`, changes);

export const getOutletMarketplaceAvailability = (merchantId: string, outletId: string) =>
  apiClient.get<OutletMarketplaceAvailability>(`${outletPath(merchantId, outletId)}/marketplace`);

/**
 * Take the state from the reply and not from `enabled`, because an outlet can also be `partial`,
 * which a boolean cannot express.
 */
export const updateOutletMarketplaceAvailability = (merchantId: string, outletId: string, enabled: boolean) =>
  apiClient.put<OutletMarketplaceAvailability>(`${outletPath(merchantId, outletId)}/marketplace`, { enabled });

export const runOutletProductReset = (
  merchantId: string,
  outletId: string,
  reset: { mode: ProductResetMode; confirm_name: string; new_catalog_name?: string },
) => apiClient.post<ProductReset>(`${outletPath(merchantId, outletId)}/product-reset`, reset);

/**
 * An undo may be incomplete: look at `skipped_count` before telling the user that everything is
 * back.
 */
export const undoOutletProductReset = (merchantId: string, outletId: string, resetId: string) =>
  apiClient.post<{ restored_count: number; skipped_count: number }>(
    outletPath(merchantId, outletId) + apiPath`/product-reset/${resetId}/undo`,
  );

/**
 * The picklist refuses a mode it does not know, so a new member of `ProductResetMode` has to be
 * added here as well.
 */
const PastReset = v.looseObject({
  id: v.string(),
  mode: v.picklist(['unlist_all', 'new_catalog']),
  unlisted_count: numeric,
  created_at: v.string(),
});

/** Those that can still be undone, newest first. */
export const listOutletProductResets = (merchantId: string, outletId: string) =>
  checked(
    v.looseObject({ resets: listOf(PastReset) }),
    apiClient.get(`${outletPath(merchantId, outletId)}/product-reset`),
  );

/**
 * Any of these figures may be null, which a caller has to tell from a count of 0.
 */
const CatalogChange = v.looseObject({
  products_leaving: numericOrNull,
  products_joining: numericOrNull,
  stranded_floor_stock: numericOrNull,
  stranded_van_stock: numericOrNull,
  booked_orders_with_old_lines: numericOrNull,
});

/**
 * The catalog id is escaped inside the query too, so an `&` in it cannot start another parameter.
 */
export const previewOutletCatalogAssign = (merchantId: string, outletId: string, catalogId: string) =>
  checked(
    CatalogChange,
    apiClient.get(outletPath(merchantId, outletId) + apiPath`/assets/preview?catalog_id=${catalogId}`),
  );

export async function deleteMerchantSupplierLibrary(
  merchantId: string,
  supplierId: string,
  loaded?: object,
): Promise<void> {
  // Without `loaded` the member drops out of the JSON, and the request still carries the body
  // `{}`.
  await apiClient.delete(apiPath`/merchants/${merchantId}/suppliers/${supplierId}`, { loaded });
}
