/*
 * Lists the outlets of the signed-in user from the cloud and holds the answer in memory for a
 * short while. `getUserStores` serves a fresh list, joins a request that is under way or starts a
 * new one. Each successful fetch also updates the local outlet rows in the background. `cached`
 * and `inFlight` are shared by the whole module, and the identity of the promise in `inFlight`
 * decides which request may write to them.
 */
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { msSince, nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { normalizeStoreTargets } from '#lib/trade/people/store-targets.ts';
import { asRecords, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import type { RoleKey } from './permissions/role-table.ts';
import { requireToken } from './session/require-token.ts';

/** An outlet that the signed-in user belongs to. */
export interface UserStoreEntry {
  id: string;
  name: string;
  role: RoleKey;
  membershipId: string | null;
  storeCode: string | null;
  logoUrl: string | null;
  permissions: unknown;
  phone: string | null;
  hasDuplicatePhone: boolean;
  merchantId: string | null;
  currencyCode: string | null;
  platformChannelId: string | null;
  target: string[];
}

const CACHE_MS = 45 * SECOND_MS;

let cached: { stores: UserStoreEntry[]; at: number } | null = null;
let inFlight: Promise<UserStoreEntry[]> | null = null;

const toEntry = (store: JsonRecord): UserStoreEntry => ({
  id: String(store.id),
  name: firstText(store.name) ?? '',
  role: statusWord(store.role, 'cashier'),
  membershipId: firstText(store.membership_id),
  storeCode: firstText(store.store_code),
  logoUrl: firstText(store.logo_url),
  permissions: store.permissions,
  phone: firstText(store.phone),
  hasDuplicatePhone: Boolean(store.hasDuplicatePhone),
  merchantId: firstText(store.merchant_id),
  currencyCode: firstText(store.currency_code),
  platformChannelId: firstText(store.platform_channel_id),
  target: normalizeStoreTargets(store.target),
});

/** Keeps the business, the sales channel and the audience of the local outlet rows in step with the list. */
async function hydrateStoreChannels(stores: UserStoreEntry[]): Promise<void> {
  const now = nowIso();
  // The order must match the numbered SQL parameters: the time is ?5 and the business ?6. An
  // outlet with neither channel nor target is skipped. A null leaves the stored value standing
  // through COALESCE, and the name, with its 'Store' fallback, is used only for a new row.
  const rows = stores
    .filter((store) => store.platformChannelId || store.target.length > 0)
    .map(({ id, name, platformChannelId, target, merchantId }) => [
      id,
      name || 'Store',
      platformChannelId,
      target.length > 0 ? JSON.stringify(target) : null,
      now,
      merchantId,
    ]);
  if (rows.length === 0) return;
  await withDbTransaction(
    (db) =>
      db.runMany(
        `INSERT INTO stores (id, name, platform_channel_id, target, merchant_id, created_at, updated_at)
         VALUES (?1, ?2, ?3, ?4, ?6, ?5, ?5)
         ON CONFLICT (id) DO UPDATE SET merchant_id = COALESCE(?6, merchant_id),
           platform_channel_id = COALESCE(?3, platform_channel_id), target = COALESCE(?4, target), updated_at = ?5`,
        rows,
      ),
    { label: 'hydrate-store-channels' },
  );
}

export async function fetchUserStoresFromApi(): Promise<UserStoreEntry[]> {
  await requireToken();
  try {
    const stores = asRecords(await apiClient.get('/settings/stores')).map(toEntry);
    // Not awaited, so the list is returned without waiting for the local write.
    void attempt('[AuthService] Failed to hydrate local store channels', () => hydrateStoreChannels(stores));
    return stores;
  } catch (error) {
    // A 404 becomes an empty list, which `getUserStores` caches like any other. Other failures are
    // thrown and not cached.
    if (hasApiStatus(error, 404)) return [];
    throw error;
  }
}

export async function getUserStores({ force = false } = {}): Promise<UserStoreEntry[]> {
  // A list 44 seconds old is returned, one of 45 seconds is fetched again. `force` skips this and
  // the shared request, but the old list stays for `peekCachedUserStores` until the new one
  // arrives.
  if (!force && cached && msSince(cached.at) < CACHE_MS) return cached.stores;
  if (!force && inFlight) return inFlight;
  const request = fetchUserStoresFromApi();
  inFlight = request;
  try {
    const stores = await request;
    // A superseded request still resolves for its callers, but is not cached: the user may have changed.
    if (inFlight === request) cached = { stores, at: nowMs() };
    return stores;
  } finally {
    // An older request must not clear the slot of a newer one, or the next caller would start yet
    // another.
    if (inFlight === request) inFlight = null;
  }
}

/** Returns the cached list, however old, without a request. */
export const peekCachedUserStores = (): UserStoreEntry[] | null => cached?.stores ?? null;

/**
 * Emptying `inFlight` also disowns a running request, so its late answer cannot refill the cache.
 */
export function invalidateUserStoresCache(): void {
  cached = null;
  inFlight = null;
}

export function refreshUserStores(): Promise<UserStoreEntry[]> {
  invalidateUserStoresCache();
  // Needs no `force`: both slots are empty by now, and callers that follow can share this request.
  return getUserStores();
}
