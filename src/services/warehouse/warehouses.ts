import * as v from 'valibot';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import { createOfForm } from '../cloud/once-per-form.ts';
import { checked, flag, listOf, textOrNull } from '../cloud/reply.ts';

const Store = v.looseObject({ id: v.string(), name: textOrNull, merchant_id: textOrNull });

const Outlet = v.looseObject({ id: v.string(), name: v.string() });

const Warehouse = v.looseObject({
  id: v.string(),
  merchant_id: textOrNull,
  code: textOrNull,
  name: textOrNull,
  location_type: textOrNull,
  is_sellable: flag,
  is_default: flag,
  scope_tag: textOrNull,
  created_at: v.optional(textOrNull),
});

export type Warehouse = v.InferOutput<typeof Warehouse>;

export interface WarehouseForm {
  name: string;
  merchant_id?: string;
  /** The outlet that draws on it from the start. */
  store_id?: string;
  code?: string | null;
  address_line1?: string | null;
  phone?: string | null;
  latitude?: number | null;
  longitude?: number | null;
}

export const getStores = (signal?: AbortSignal) =>
  checked(listOf(Store), apiClient.get('/settings/stores', undefined, { signal }));

/** All outlets of the open one's business, for whoever may send goods there. */
export const getBusinessOutlets = (signal?: AbortSignal) =>
  checked(listOf(Outlet), apiClient.get('/warehouses/outlets', undefined, { signal }));

/** Also asked to find out what somebody may see, so a 401 never ends the session. */
export const getWarehouses = (options: { suppressPermissionDenied?: boolean; signal?: AbortSignal } = {}) =>
  checked(listOf(Warehouse), apiClient.get('/warehouses', undefined, { ...options, skipSessionInvalidation: true }));

/** `getWarehouses` answers for the open outlet's business; the workspace may be at another, or at no outlet. */
export const listBusinessWarehouses = (merchantId: string, signal?: AbortSignal) =>
  checked(
    listOf(Warehouse),
    apiClient.get(apiPath`/merchants/${merchantId}/warehouses`, undefined, { signal, skipSessionInvalidation: true }),
  );

export const createWarehouse = (form: WarehouseForm, formId: string) =>
  checked(Warehouse, createOfForm('/warehouses', formId, form));

export const updateWarehouse = (id: string, changes: Partial<Omit<WarehouseForm, 'merchant_id' | 'store_id'>>) =>
  checked(Warehouse, apiClient.patch(apiPath`/warehouses/${id}`, changes));
