// Which outlets the device holds and what they are. Reads of the device never throw.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { normalizeStoreTargets, type StoreTarget } from '#lib/trade/people/store-targets.ts';
import { firstText, isFlagOn, type JsonRecord, parseJson } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isDeviceBlockedAt } from '#services/auth/devices/device-authorization.ts';
import { SQL_MAY_WORK } from '#services/auth/passcodes/local-users.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { type BootstrapMetadata, getBootstrapMetadata } from '#services/cloud/bootstrap-metadata.ts';

export interface CachedStoreSummary {
  id: string;
  name: string;
  role: string;
  storeCode: string | null;
  logoUrl: string | null;
  merchantId: string | null;
  currencyCode: string | null;
  platformChannelId: string | null;
  target: StoreTarget[];
  metadata: BootstrapMetadata | null;
}

/**
 * The saved row, with the two columns that getLocalStore converts given their converted types.
 */
type LocalStore = Omit<Row<'stores'>, 'is_active' | 'target'> & { is_active: boolean; target: StoreTarget[] };

/** An outlet as the cloud answers it, with some of its settings. */
export type CloudStore = JsonRecord & { id: string; name: string; target: StoreTarget[] };

/**
 * Takes the fallback first and returns a handler for catch. A failed read is logged and then looks
 * like an empty one to the caller.
 */
const orElse =
  <T>(fallback: T, failure: string) =>
  (error: unknown): T => {
    console.warn(`[StoreService] ${failure}`, error);
    return fallback;
  };

/**
 * With a user id, the inner query finds that user's role and the outer WHERE drops outlets without
 * one. With null, COALESCE compares m.user_id with itself, so any member who passes SQL_MAY_WORK
 * matches, the lowest rowid gives the role, and no outlet is dropped.
 */
async function readCachedStores(): Promise<CachedStoreSummary[]> {
  const userId = await secureStorage.getUserId();
  const stores = await withLocalDb((db) =>
    db.all<Row<'stores'> & { role: string | null }>(
      `SELECT * FROM (
         SELECT s.*, (SELECT m.role FROM store_members m LEFT JOIN users u ON u.id = m.user_id
                      WHERE m.store_id = s.id AND m.user_id = COALESCE(?1, m.user_id) AND ${SQL_MAY_WORK}
                      ORDER BY m.rowid) AS role
         FROM stores s)
       WHERE ?1 IS NULL OR role IS NOT NULL ORDER BY name`,
      [userId],
    ),
  );
  // The answers are matched to the outlets by index, so the list must not be sorted or filtered
  // between here and the filter below.
  const blocked = await Promise.all(stores.map(({ id }) => isDeviceBlockedAt(id)));
  // The role can be null here just when nobody is signed in, and then reads 'member'.
  return Promise.all(
    stores
      .filter((_, index) => !blocked[index])
      .map(async (store) => ({
        id: store.id,
        name: store.name,
        role: store.role ?? 'member',
        storeCode: store.store_code,
        logoUrl: firstText(store.logo_url),
        merchantId: store.merchant_id,
        currencyCode: store.currency_code,
        platformChannelId: store.platform_channel_id,
        target: normalizeStoreTargets(store.target),
        metadata: await getBootstrapMetadata(store.id),
      })),
  );
}

/** The saved outlets that the signed-in user may open on this device; those of everybody when nobody is signed in. */
export const listCachedStores = (): Promise<CachedStoreSummary[]> =>
  readCachedStores().catch(orElse([], 'Failed to list cached stores'));

/**
 * Null can mean that the outlet is not saved or that the read failed; the log tells them apart.
 */
export async function getLocalStore(storeId: string, db?: LocalDb): Promise<LocalStore | null> {
  const store = await getRow('stores', storeId, db).catch(orElse(null, 'Failed to get local store:'));
  return store && { ...store, is_active: isFlagOn(store.is_active), target: normalizeStoreTargets(store.target) };
}

/**
 * Asks the cloud, not the device, so a failed request reaches the caller as an error.
 */
export async function getStore(storeId: string, { skipSessionInvalidation = false } = {}): Promise<CloudStore> {
  await requireToken();
  const store = await apiClient.get<CloudStore>(apiPath`/stores/${storeId}`, undefined, { skipSessionInvalidation });
  // The targets may come as JSON text or as a ready value. The text '["b2b"]' is parsed to a list,
  // text that parses to nothing counts as ['b2c'], and what is not text goes to the normaliser as
  // it came.
  const sent: unknown = store.target;
  return { ...store, target: normalizeStoreTargets(typeof sent === 'string' ? (parseJson(sent) ?? ['b2c']) : sent) };
}
