/*
 * Registers a new outlet in the cloud, then notes its id on the device as the current one. The
 * device is changed after the cloud has accepted, so a refused outlet leaves the current one in
 * place. The outlet's data is not downloaded here, nor is the selected store in the app's state
 * changed.
 */
import type { StoreTarget } from '#lib/trade/people/store-targets.ts';
import { firstNumber } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import type { CloudStore } from './directory.ts';

type OptionalText =
  | 'address_line1'
  | 'address_line2'
  | 'phone'
  | 'city'
  | 'state_province'
  | 'postal_code'
  | 'email'
  | 'timezone'
  | 'town_area'
  | 'location_captured_at'
  | 'store_type'
  | 'store_category'
  | 'store_type_scope';

interface NewStore extends Partial<Record<OptionalText, string | null>> {
  name: string;
  store_code: string;
  currency_code: string;
  country_code: string;
  tax_rate?: number;
  latitude?: number | null;
  longitude?: number | null;
  target?: StoreTarget[];
}

/** Creates the outlet in the cloud and makes it the current one. */
export async function createStore(input: NewStore): Promise<CloudStore> {
  await requireToken();
  // The type allows an empty string, so these two are checked before a request goes out.
  if (!input.store_code) throw new ApiError('Store code is required');
  if (!input.country_code) throw new ApiError('Country code is required');
  await getOrCreateDeviceId();
  const body = { ...input, latitude: firstNumber(input.latitude), longitude: firstNumber(input.longitude) };
  const store = await apiClient.post<CloudStore>('/settings/stores', body);
  await secureStorage.setCurrentStoreId(store.id);
  // The cached list was made before this outlet existed.
  invalidateUserStoresCache();
  return store;
}
