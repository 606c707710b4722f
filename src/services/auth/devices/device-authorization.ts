/*
 * Decides whether this device may work at an outlet, and remembers the decision for times without
 * a network. Online, the server's reply is reduced to blocked or not blocked, cached in secure
 * storage under outlet and device fingerprint, and returned. Offline, the cached reply is judged
 * by the same rule, `deviceAuthRequiresWall`. The functions that end in `useAuthStore.setState`
 * publish the result to the rest of the app; the others only compute or cache it.
 */
import { withLocalDb } from '#db/connection.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecord } from '#lib/values.ts';
import { ensureDeviceFingerprint, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { clearDeviceSyncPause } from '#services/outbox/device-pause.ts';
import { type DeviceAuthStatus, markDeviceBlocked, useAuthStore } from '#state/auth-store.ts';
import { requireToken } from '../session/require-token.ts';
import { failureText, trackedAction } from '../session/tracked-action.ts';
import { deviceAuthRequiresWall, isDeviceBlocked } from './device-denial.ts';

export const DEVICE_AUTHORIZED = { isAuthorized: true, requiresCode: false, requiresReclaim: false };

/**
 * The later `isAuthorized: false` overrides the spread, while `requiresCode` and `requiresReclaim`
 * stay false.
 */
const blocked = (storeId: string, deviceId: string) => ({
  ...DEVICE_AUTHORIZED,
  isAuthorized: false,
  status: 'blocked',
  reason: 'device_blocked',
  storeId,
  deviceId,
});

export const DEVICE_STATUS_KEY = 'device_auth:';

/** The last answer survives a sign-out and a new label, so that a blocked device stays blocked without a network. */
const cacheKey = async (storeId: string): Promise<string> =>
  `${DEVICE_STATUS_KEY}${storeId}:${(await ensureDeviceFingerprint()).fingerprint}`;

const readCached = async (storeId: string): Promise<Partial<DeviceAuthStatus>> =>
  asRecord(await secureStorage.getItem(await cacheKey(storeId)));

export const isDeviceBlockedAt = async (storeId: string): Promise<boolean> =>
  deviceAuthRequiresWall(await readCached(storeId));

/**
 * `?1` is used twice but bound once. An outlet that is missing from the local table gives a null
 * merchant, which matches no row.
 */
const OTHER_OUTLETS_SQL = `SELECT id FROM stores
  WHERE id <> ?1 AND merchant_id = (SELECT merchant_id FROM stores WHERE id = ?1)`;

/**
 * The status is returned even if caching fails, so a storage error cannot change the decision.
 */
export async function rememberDeviceStatus(
  status: DeviceAuthStatus & { storeId: string; deviceId: string },
): Promise<DeviceAuthStatus> {
  await attempt('[AuthService] Failed to cache the device status', async () => {
    const cache = async (storeId: string) =>
      secureStorage.setItem(await cacheKey(storeId), JSON.stringify({ ...status, storeId }));
    // The outlet that was asked about comes first, so its answer is kept even if the database read
    // for the others fails.
    await cache(status.storeId);
    // A block holds at all outlets of the business, and so does its end.
    for (const { id } of await withLocalDb((db) => db.all<{ id: string }>(OTHER_OUTLETS_SQL, [status.storeId]))) {
      // A block is copied to each other outlet. Any other answer replaces only an entry that says
      // blocked: if A is cleared while B is cached as blocked and C as active, B is rewritten and
      // C keeps its own answer.
      if (deviceAuthRequiresWall(status) || (await isDeviceBlockedAt(id))) await cache(id);
    }
  });
  return status;
}

async function lastKnownStatus(storeId: string, deviceId: string): Promise<DeviceAuthStatus> {
  const cached = await readCached(storeId);
  // An empty record means that no answer was ever cached. Otherwise the order of the spreads
  // matters: the cached details come first, then the defaults reset the code and reclaim flags,
  // and `isAuthorized` is worked out anew from the cached reason and status.
  if (Object.keys(cached).length > 0)
    return { ...cached, ...DEVICE_AUTHORIZED, isAuthorized: !deviceAuthRequiresWall(cached) };
  console.info('[AuthService] Offline with no blocked cache — allowing this device');
  const message = 'Offline — this device can keep selling until it reconnects.';
  return { ...DEVICE_AUTHORIZED, policyActive: false, storeId, deviceId, message };
}

export async function checkDeviceAuthorization(storeId: string): Promise<DeviceAuthStatus> {
  const deviceId = await getOrCreateDeviceId();
  // This comes before the token check, so that a signed-out device without a network still gets
  // its last answer instead of an error.
  if (!(await isOnline())) return lastKnownStatus(storeId, deviceId);
  await requireToken();
  try {
    const path = apiPath`/stores/${storeId}/devices/${deviceId}/status`;
    const reply: Partial<DeviceAuthStatus> = asRecord(
      await apiClient.get(path, undefined, { skipSessionInvalidation: true, suppressPermissionDenied: true }),
    );
    const isAuthorized = !deviceAuthRequiresWall(reply);
    // The local values follow the reply and win over it. Any status other than a block, such as a
    // pending one, therefore counts as authorized here.
    return await rememberDeviceStatus({
      ...reply,
      ...DEVICE_AUTHORIZED,
      isAuthorized,
      isExempt: Boolean(reply.isExempt),
      storeId,
      deviceId,
    });
  } catch (error) {
    // Instead of its status, when the session is over as well.
    if (isDeviceBlocked(error)) return rememberDeviceStatus(blocked(storeId, deviceId));
    // A server without device management must not stop the till.
    if (hasApiStatus(error, 404))
      return { ...DEVICE_AUTHORIZED, policyActive: false, status: 'unknown', storeId, deviceId };
    // Other failures say nothing about the device, so they are passed on and leave the cache as it
    // was.
    throw error;
  }
}

/** Asks whether this device may work at the outlet, and keeps the answer in the auth store. */
export function checkDeviceAuth(storeId: string): Promise<DeviceAuthStatus> {
  return trackedAction(async () => {
    const deviceAuthStatus = await checkDeviceAuthorization(storeId);
    // Only a fresh permission lifts the sync pause; `recallDeviceAuth` leaves it in place, since a
    // remembered answer proves nothing new.
    if (deviceAuthStatus.isAuthorized) clearDeviceSyncPause();
    useAuthStore.setState({ deviceAuthStatus });
    return deviceAuthStatus;
  }, failureText('Failed to check device authorization'));
}

/** Like `checkDeviceAuth`, from the cloud's last answer and without a request. */
export async function recallDeviceAuth(storeId: string): Promise<DeviceAuthStatus> {
  const deviceAuthStatus = await lastKnownStatus(storeId, await getOrCreateDeviceId());
  useAuthStore.setState({ deviceAuthStatus });
  return deviceAuthStatus;
}

/** Stores a block that another request's refusal reported, so that it also applies offline. */
export async function rememberDeviceBlocked(storeId: string): Promise<void> {
  // The store is marked before the awaits below, so the block shows without waiting for storage.
  // The full status replaces the mark afterwards.
  markDeviceBlocked();
  const deviceAuthStatus = await rememberDeviceStatus(blocked(storeId, await getOrCreateDeviceId()));
  useAuthStore.setState({ deviceAuthStatus });
}
