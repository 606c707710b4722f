import * as v from 'valibot';
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { nowIso } from '#lib/time.ts';
import { editSince, pick } from '#lib/values.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { type SelectedStore, setSelectedStore, useAuthStore } from '#state/auth-store.ts';

const Saved = v.nullish(v.looseObject({ store: v.nullish(v.looseObject({ updated_at: textOrNull })) }));

type Column = 'phone' | 'logo_url' | 'banner_image_url' | 'platform_channel_id' | 'store_type_scope' | 'open_market_id';

/** The time of the change. `signedOut` is said when there is no session. */
async function putProfile(storeId: string, body: object, signedOut: string): Promise<string> {
  await requireToken(signedOut);
  const reply = await checked(Saved, apiClient.put(apiPath`/stores/${storeId}/profile`, body));
  invalidateUserStoresCache();
  return reply?.store?.updated_at ?? nowIso();
}

async function mirror(storeId: string, row: Partial<Row<'stores'>>, held: Partial<SelectedStore>): Promise<void> {
  await withDbTransaction((db) => updateRow('stores', storeId, row, db));
  const { selectedStore } = useAuthStore.getState();
  if (selectedStore?.id === storeId) setSelectedStore({ ...selectedStore, ...held });
}

/**
 * Changes an outlet in the cloud, then on the device and in the session. Forms show it as the device has it; what they
 * leave as it is stays as a colleague may have changed it meanwhile.
 */
export async function saveStoreProfile(
  storeId: string,
  changes: Partial<Pick<Row<'stores'>, Column>>,
  signedOut = 'Authentication required',
): Promise<void> {
  const shown = await getRow('stores', storeId);
  const sent = shown ? editSince<typeof changes>(pick(shown, Object.keys(changes)), changes) : changes;
  const saved = { ...changes, updated_at: await putProfile(storeId, sent, signedOut) };
  await mirror(storeId, saved, saved);
}

/** For a store that is not on the device yet. */
export async function correctNewStore(
  storeId: string,
  typed: { name: string; phone: string; address: string; town: string },
): Promise<void> {
  const { name, phone, address: address_line1, town: city } = typed;
  await putProfile(storeId, { name, phone, address_line1, city }, 'Authentication required');
}

export async function saveShopperAudience(storeId: string): Promise<void> {
  await putProfile(storeId, { target: 'b2c' }, 'Authentication required to save store audience.');
  await mirror(storeId, { target: JSON.stringify(['b2c']) }, { target: ['b2c'] });
}
