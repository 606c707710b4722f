/*
 * Keeps the session, the device's identity and the users' outlets as text entries under prefixed
 * names. `read` and `write` are the path to the stores: they pick a store by the key, add the
 * prefix and deal with failures. The outlet functions above them keep one current outlet for each
 * user, plus a shared one for the time when nobody is signed in. The exported object wraps these
 * synchronous steps in promises. The user id has to be stored before the outlet, or the outlet
 * lands in the shared entry.
 */
import { parseJson } from '#lib/values.ts';
import { durableStorage } from './durable-storage.ts';
import { platformHooks } from './hooks.ts';
import { keyValueStorage } from './storage.ts';

const TAG = '[SecureStorage Web]';

const SECURE_KEY_PREFIX = 'vuno_secure_';
export const USER_CURRENT_STORE_ID_PREFIX = 'current_store_id__';

export const STORAGE_KEYS = {
  AUTH_TOKEN: 'auth_token',
  REFRESH_TOKEN: 'refresh_token',
  AUTH_SESSION_ID: 'auth_session_id',
  USER_ID: 'user_id',
  USERNAME: 'username',
  DEVICE_ID: 'device_id',
  DEVICE_FINGERPRINT: 'device_fingerprint',
  DEVICE_LABEL: 'device_label',
  CURRENT_STORE_ID: 'current_store_id',
  CURRENT_STORE_IDS_PREFIX: 'current_store_ids_',
  DEVICE_AUTH_CODE: 'device_auth_code',
} as const;

/** What a sign-out removes. The device's identity and each user's outlets stay. */
const SESSION_KEYS = [
  STORAGE_KEYS.AUTH_TOKEN,
  STORAGE_KEYS.REFRESH_TOKEN,
  STORAGE_KEYS.AUTH_SESSION_ID,
  STORAGE_KEYS.USER_ID,
  STORAGE_KEYS.USERNAME,
  STORAGE_KEYS.CURRENT_STORE_ID,
  STORAGE_KEYS.DEVICE_AUTH_CODE,
];

/**
 * Callers may not know the user or the outlet yet. The readers then answer null or an empty list,
 * and the writers do nothing.
 */
type MaybeId = string | null | undefined;

/** The name under which an entry lies in the key-value storage. */
export const toStoredKey = (key: string): string => SECURE_KEY_PREFIX + key.replaceAll(':', '__');

/**
 * For `ama` this gives `current_store_id__ama`, which cannot clash with the shared
 * `current_store_id` or with her list under `current_store_ids_ama`.
 */
export const getUserCurrentStoreIdKey = (userId: string): string => USER_CURRENT_STORE_ID_PREFIX + userId;

export const isStoreInUserCache = (storeId: string, storeIds: readonly string[]): boolean => storeIds.includes(storeId);

const getStoreIdsKey = (userId: string): string => STORAGE_KEYS.CURRENT_STORE_IDS_PREFIX + userId;

/** A device that forgot itself or its outlets could not open offline. Tokens stay out of the database. */
const DURABLE_KEYS = /^(device_(id|fingerprint|label)$|device_auth:|current_store_ids?_)/;

/**
 * The pattern sees the key before prefixing, while its colon is still there. So
 * `device_auth:osu:d1` is durable but `device_auth_code` is not, and `current_store_id__ama` is
 * durable but the shared `current_store_id` is not. A new key goes to the plain storage unless the
 * pattern is widened.
 */
const storageOf = (key: string) => (DURABLE_KEYS.test(key) ? durableStorage : keyValueStorage);

/**
 * A failed read looks the same to the caller as a missing entry: both give null.
 */
function read(key: string): string | null {
  try {
    return storageOf(key).getItem(toStoredKey(key));
  } catch (error) {
    console.error(`${TAG} Failed to read ${key}:`, error);
    return null;
  }
}

/** Null removes the entry. */
function write(key: string, value: string | null): void {
  try {
    if (value === null) storageOf(key).removeItem(toStoredKey(key));
    else storageOf(key).setItem(toStoredKey(key), value);
  } catch (error) {
    console.error(`${TAG} Failed to write ${key}:`, error);
    // Unlike a failed read, a failed write reaches the caller, who would otherwise take the value
    // as stored.
    throw error;
  }
}

function readStoreIds(userId: MaybeId): string[] {
  const text = userId ? read(getStoreIdsKey(userId)) : null;
  const list = parseJson(text);
  // A missing entry is normal and stays silent; only text that does not parse is worth a warning.
  if (text && list === undefined) console.warn(`${TAG} Failed to parse cached store IDs`);
  // Valid JSON of another shape, such as `{}`, counts as an empty list, and entries that are not
  // strings are dropped.
  return Array.isArray(list) ? list.filter((id) => typeof id === 'string') : [];
}

function writeStoreIds(userId: string, storeIds: string[]): void {
  // An empty list is not stored as `[]`; its entry is removed.
  write(getStoreIdsKey(userId), storeIds.length > 0 ? JSON.stringify(storeIds) : null);
}

/**
 * The user's own entry is written first. If that throws, the shared entry is still there to be
 * adopted later.
 */
function writeCurrentStoreId(userId: string, storeId: string | null): void {
  write(getUserCurrentStoreIdKey(userId), storeId);
  write(STORAGE_KEYS.CURRENT_STORE_ID, null);
}

/** An outlet stored without a user is adopted only by somebody who is known to work there. */
function readCurrentStoreId(userId: string): string | null {
  const own = read(getUserCurrentStoreIdKey(userId));
  // While the user has an outlet of their own, the shared entry is neither used nor touched.
  if (own) return own;
  const ownerless = read(STORAGE_KEYS.CURRENT_STORE_ID);
  if (!ownerless) return null;
  const adopted = isStoreInUserCache(ownerless, readStoreIds(userId)) ? ownerless : null;
  // Runs after a refusal too: with `osu` shared and only `tema` known, null is written and the
  // shared entry goes, so no later user can adopt it. This makes reading an outlet a possible
  // write, which can throw.
  writeCurrentStoreId(userId, adopted);
  return adopted;
}

function writeSignedInStoreId(storeId: string | null): void {
  const userId = read(STORAGE_KEYS.USER_ID);
  if (userId) writeCurrentStoreId(userId, storeId);
  else write(STORAGE_KEYS.CURRENT_STORE_ID, storeId);
}

/**
 * These three build the plain accessors below. Being async, they turn a throw from `write` into a
 * rejected promise.
 */
const getter = (key: string) => async () => read(key);
const setter = (key: string) => async (value: string) => write(key, value);
const remover = (key: string) => async () => write(key, null);

/** Who is signed in, which device this is, and where each user last worked. */
export const secureStorage = {
  getItem: async (key: string) => read(key),
  setItem: async (key: string, value: string) => write(key, value),
  removeItem: async (key: string) => write(key, null),
  // Once the user id is gone, `getCurrentStoreId` looks at the shared entry, which this loop
  // removes as well, so it answers null after a sign-out.
  async clear() {
    for (const key of SESSION_KEYS) write(key, null);
  },

  // A token from the platform hook wins over the stored one, so clearing the stored token does not
  // change the answer while the hook supplies one.
  getAuthToken: async () => platformHooks.getOdStaffToken() ?? read(STORAGE_KEYS.AUTH_TOKEN),
  setAuthToken: setter(STORAGE_KEYS.AUTH_TOKEN),
  clearAuthToken: remover(STORAGE_KEYS.AUTH_TOKEN),
  getRefreshToken: getter(STORAGE_KEYS.REFRESH_TOKEN),
  setRefreshToken: setter(STORAGE_KEYS.REFRESH_TOKEN),
  clearRefreshToken: remover(STORAGE_KEYS.REFRESH_TOKEN),
  getAuthSessionId: getter(STORAGE_KEYS.AUTH_SESSION_ID),
  setAuthSessionId: setter(STORAGE_KEYS.AUTH_SESSION_ID),
  clearAuthSessionId: remover(STORAGE_KEYS.AUTH_SESSION_ID),
  getUserId: getter(STORAGE_KEYS.USER_ID),
  setUserId: setter(STORAGE_KEYS.USER_ID),
  clearUserId: remover(STORAGE_KEYS.USER_ID),
  getUsername: getter(STORAGE_KEYS.USERNAME),
  setUsername: setter(STORAGE_KEYS.USERNAME),
  clearUsername: remover(STORAGE_KEYS.USERNAME),

  getDeviceId: getter(STORAGE_KEYS.DEVICE_ID),
  setDeviceId: setter(STORAGE_KEYS.DEVICE_ID),
  getDeviceFingerprint: getter(STORAGE_KEYS.DEVICE_FINGERPRINT),
  setDeviceFingerprint: setter(STORAGE_KEYS.DEVICE_FINGERPRINT),
  getDeviceLabel: getter(STORAGE_KEYS.DEVICE_LABEL),
  setDeviceLabel: setter(STORAGE_KEYS.DEVICE_LABEL),

  getCurrentStoreIdForUser: async (userId: MaybeId) => (userId ? readCurrentStoreId(userId) : null),
  async setCurrentStoreIdForUser(userId: MaybeId, storeId: MaybeId) {
    // A missing outlet does not clear the stored one; that takes `clearCurrentStoreIdForUser`.
    if (userId && storeId) writeCurrentStoreId(userId, storeId);
  },
  async clearCurrentStoreIdForUser(userId: MaybeId) {
    // Leaves the shared entry alone, so the user's next read may still adopt it.
    // `clearCurrentStoreId` removes both for the signed-in user.
    if (userId) write(getUserCurrentStoreIdKey(userId), null);
  },
  clearLegacyGlobalStoreId: remover(STORAGE_KEYS.CURRENT_STORE_ID),
  async getCurrentStoreId() {
    const userId = read(STORAGE_KEYS.USER_ID);
    return userId ? readCurrentStoreId(userId) : read(STORAGE_KEYS.CURRENT_STORE_ID);
  },
  setCurrentStoreId: async (storeId: string) => writeSignedInStoreId(storeId),
  clearCurrentStoreId: async () => writeSignedInStoreId(null),

  getStoreIdsKey,
  getStoreIdsForUser: async (userId: MaybeId) => readStoreIds(userId),
  async addStoreIdForUser(userId: MaybeId, storeId: MaybeId) {
    const storeIds = readStoreIds(userId);
    // An outlet already on the list is not added twice, and a new one goes to the end.
    if (userId && storeId && !storeIds.includes(storeId)) writeStoreIds(userId, [...storeIds, storeId]);
  },
  async removeStoreIdForUser(userId: MaybeId, storeId: MaybeId) {
    // Removing the last outlet leaves an empty list, which deletes the entry.
    const others = readStoreIds(userId).filter((id) => id !== storeId);
    if (userId) writeStoreIds(userId, others);
  },
  async clearStoreIdsForUser(userId: MaybeId) {
    if (userId) writeStoreIds(userId, []);
  },
};
