// The outlets that a member may pick from.
import { attempt } from '#lib/attempt.ts';
import { asRecords, firstText, parseJson } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { checkDeviceAuth } from '#services/auth/devices/device-authorization.ts';
import { ensureStoredSessionIsActive } from '#services/auth/session/session-expiry.ts';
import { readPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { listCachedStores } from '../directory.ts';

/** picker: signed in, with no outlet yet. login: the sign-in waits for the choice. switch: from inside an outlet. */
export type SelectionVariant = 'picker' | 'login' | 'switch';

export interface StoreChoice {
  id: string;
  name: string;
  role: string;
  storeCode: string | null;
  logoUrl: string | null;
  /** An offline sign-in needs it. */
  memberId?: string | null;
}

export interface StoreChoices {
  stores: StoreChoice[];
  error?: string;
}

const SESSION_EXPIRED = 'Your session expired. Please sign in again to continue switching stores.';

/**
 * With no sign-in waiting, the fallback is an empty JSON list, so the result is an empty array and
 * not null. A choice without a role counts as a cashier, and one without a name gets an empty
 * name.
 */
export const pendingLoginChoices = () =>
  asRecords(parseJson(readPendingStoreLogin()?.choices ?? '[]')).map((choice) => ({
    id: String(choice.storeId),
    name: firstText(choice.name) ?? '',
    role: firstText(choice.role) ?? 'cashier',
    memberId: firstText(choice.memberId),
    logoUrl: firstText(choice.logoUrl),
    storeCode: null,
  }));

/**
 * A logo that came with the choice wins. Otherwise the outlet of the same id on this device lends
 * its logo, and null is left when neither has one.
 */
async function loginChoices(): Promise<StoreChoice[]> {
  const cached = await listCachedStores();
  const logoOf = (id: string) => cached.find((store) => store.id === id)?.logoUrl ?? null;
  return pendingLoginChoices().map((each) => ({ ...each, logoUrl: each.logoUrl ?? logoOf(each.id) }));
}

async function readChoices(variant: SelectionVariant): Promise<StoreChoice[]> {
  // An empty list does not end the search: a login variant with no waiting choices goes on to the
  // ordinary lookup below.
  if (variant === 'login' && pendingLoginChoices().length > 0) return loginChoices();
  if (!(await isOnline())) return listCachedStores();
  if (variant === 'switch') {
    // The token is read first, so the session check runs only when there is a token to check.
    const hasSession =
      (await secureStorage.getAuthToken()) &&
      (await ensureStoredSessionIsActive({ reason: SESSION_EXPIRED, source: 'store-selection' }));
    // A switch without a live session still gets a list, from this device, and the cloud is not
    // asked.
    if (!hasSession) return listCachedStores();
  }
  const stores = await getUserStores();
  const current = activeStoreId();
  // Deliberately not awaited: the list is returned at once, and a failed device check neither
  // delays nor changes it.
  if (current && stores.length > 0)
    void attempt('[StoreSelection] Device check failed', () => checkDeviceAuth(current));
  return stores;
}

/** Never throws: when the cloud fails, it answers the outlets on this device, and what to tell people. */
export async function loadStoreChoices(variant: SelectionVariant): Promise<StoreChoices> {
  try {
    // Awaiting inside the try is what brings a rejected read to the catch below.
    return { stores: await readChoices(variant) };
  } catch (error) {
    console.error('[StoreSelection] Could not load the outlets', error);
    const stores = await listCachedStores();
    const shown = 'Could not reach the server. Showing your cached stores. Some features may be limited.';
    // The error is set even when there are outlets to show. An offline device takes the cached
    // list through readChoices instead, and gets no error.
    return { stores, error: stores.length > 0 ? shown : 'Failed to load your stores. Please try again.' };
  }
}
