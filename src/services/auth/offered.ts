// Offered to callers to come: who may do what, and what a till remembers of a sign-in.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText, isRecord } from '#lib/values.ts';
import { ensureDeviceLabel, getDeviceMetadata } from '#platform/device-identity.ts';
import { router } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { clearDeviceSyncPause } from '#services/outbox/device-pause.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getOdStaffSession } from './console-session.ts';
import { DEVICE_AUTHORIZED, rememberDeviceStatus } from './devices/device-authorization.ts';
import { findLocalUserIdsByPhone, SQL_LOGIN_PHONE } from './passcodes/login-phones.ts';
import { hasAnyFieldOpsGrant } from './permissions/field-grants.ts';
import { PROMOTABLE_JOB_KEYS } from './permissions/jobs.ts';
import {
  isStoreJob,
  type MaybeRole,
  type PermissionCheck,
  type PermissionPair,
  type RoleKey,
} from './permissions/role-table.ts';
import { isCatalogWriterRole } from './permissions/roles.ts';
import { isMembershipLossReason, type MembershipLossReason } from './session/membership-loss.ts';
import { requireToken } from './session/require-token.ts';
import { decodeSessionToken, type Token } from './session/session-token.ts';
import { failureText, trackedAction } from './session/tracked-action.ts';
import { mergePendingStoreLogin, readPendingStoreLogin, textOf } from './sign-in/pending-store-login.ts';
import { isSensitiveAuthQueryKey, pickSensitiveValues } from './sign-in/sensitive-keys.ts';
import { getStoreId, StoreContextError } from './store-context.ts';

/** Like `requireStoreId`, and sends the user to choose an outlet when there is none. */
export async function ensureStoreSelected(): Promise<string> {
  // The redirect does not end the call. The throw after it does, so a caller that gets past its
  // `await` holds an outlet id.
  const storeId = await getStoreId();
  if (storeId) return storeId;
  console.warn('[StoreContext] No store selected, redirecting to store selection');
  router.replace('/(auth)/store-selection');
  throw new StoreContextError();
}

/**
 * Counts different outlets, not entries: ids 'a' and 'a ' are one outlet after trimming and give
 * false, while 'a' and 'b' under the same merchant give true.
 */
export function hasMultipleStoresInSameMerchant(
  stores: readonly { id: string; merchantId?: string | null }[],
  merchantId: string | null | undefined,
): boolean {
  const wanted = firstText(merchantId);
  const ids = stores.filter((store) => firstText(store.merchantId) === wanted).map((store) => store.id.trim());
  // Without a merchant id `wanted` is null and equals that of stores that have no merchant either.
  // The null check keeps those from counting as one merchant's.
  return wanted !== null && new Set(ids.filter(Boolean)).size > 1;
}

/**
 * Having no staff session counts as not being allowed to write.
 */
export const odStaffCanWrite = (): boolean => getOdStaffSession()?.canWrite ?? false;

export const STORE_SCOPED_JOBS: readonly RoleKey[] = ['cashier', 'storekeeper', 'agent', 'manager', 'team_member'];

export const isPromotableJob = (key: MaybeRole): boolean => PROMOTABLE_JOB_KEYS.includes(key ?? '');

/**
 * Wider than its name: owner and admin pass as well. The comparison is exact, so 'Owner' does not.
 */
export const isCashierOrManagerJob = (role: MaybeRole): boolean =>
  ['cashier', 'manager', 'owner', 'admin'].includes(role ?? '');

/**
 * A missing key, or one that is not a store job, becomes cashier. The pack list is a new array on
 * each call, so a caller may change its own.
 */
export function defaultJobAssignment(key?: MaybeRole): { roleKey: RoleKey; packIds: string[] } {
  return { roleKey: key && isStoreJob(key) ? key : 'cashier', packIds: [] };
}

export const canManageInventoryProducts = isCatalogWriterRole;

/**
 * An admin does not pass, unlike in `isCashierOrManagerJob`.
 */
export const canSetupWarehouse = (role: MaybeRole): boolean => role === 'owner';

export const FIELD_OPS_PERMISSION_GRANTS: readonly PermissionPair[] = [
  ['agents', 'read'],
  ['agents', 'manage'],
  ['agents', 'loadout'],
  ['visits', 'create'],
  ['visits', 'read'],
  ['visits', 'read_all'],
];

export const hasAnyFieldOpsPermission = (permissions: unknown): boolean =>
  hasAnyFieldOpsGrant(permissions, FIELD_OPS_PERMISSION_GRANTS);

/**
 * Needs this one grant. Somebody who holds just the visits grants of the list above does not pass.
 */
export const canOpenFieldHome = (can: PermissionCheck): boolean => can('agents', 'read');

/**
 * Several users may fit one number. The first is taken, which prefers somebody who has signed in
 * with it over somebody who merely has it in their record.
 */
export const resolveOfflineUserIdByPhone = async (db: LocalDb, phone: string): Promise<string | null> =>
  (await findLocalUserIdsByPhone(db, phone))[0] ?? null;

/**
 * For a user without a remembered phone the subquery is NULL, the comparison is not true, and the
 * recorded phone stays. The text ends inside its WHERE clause so that a further condition can be
 * appended with AND.
 */
const REINFORCE = `UPDATE users AS u SET phone = ${SQL_LOGIN_PHONE} WHERE ${SQL_LOGIN_PHONE} <> ''`;

/** Puts the remembered phone back into a `users` row that a download has overwritten. */
export async function reinforceOfflineLoginPhone(userId: string, db?: LocalDb): Promise<void> {
  await attempt('[passcodeService] Failed to reinforce offline login phone', () =>
    withLocalDb((db) => db.run(`${REINFORCE} AND u.id = ?`, [userId]), db),
  );
}

/**
 * The same repair for all users at once, in one statement.
 */
export async function reinforceAllOfflineLoginPhones(db?: LocalDb): Promise<void> {
  await attempt('[passcodeService] Failed to reinforce offline login phones', () =>
    withLocalDb((db) => db.run(REINFORCE), db),
  );
}

/**
 * Asks for a 401 or 403 as well as a loss reason, whereas `handleApiError` goes by the reason
 * alone.
 */
export const isMembershipLossApiError = (error: unknown): error is ApiError & { reason: MembershipLossReason } =>
  error instanceof ApiError && hasApiStatus(error, 401, 403) && isMembershipLossReason(error.reason);

/**
 * The outlet inside `ctx` wins over the one at the top level of the token. Null when neither holds
 * a text.
 */
export function getSessionTokenStoreId(token: Token): string | null {
  const { ctx, store_id } = decodeSessionToken(token);
  return firstText(isRecord(ctx) ? ctx.store_id : null, store_id);
}

async function reclaimDevice(storeId: string, code: string): Promise<void> {
  const { deviceId, fingerprint, label, platformId } = await ensureDeviceLabel();
  await requireToken();
  // Checked before the request, so a device without an id or fingerprint does not use the reclaim
  // code.
  if (!deviceId || !fingerprint) throw new ApiError('Device identity is missing.');
  // The code may be typed loosely: ' ab12 ' is sent as 'AB12'.
  const body = { code: code.trim().toUpperCase(), deviceId, fingerprint, label, platformId, ...getDeviceMetadata() };
  const reply = await apiClient.post<{
    identity?: Partial<Record<'deviceId' | 'fingerprint' | 'label', string>>;
  } | null>(apiPath`/stores/${storeId}/devices/reclaim`, body);
  const taken = reply?.identity;
  // The identity in the reply is adopted only when all three parts are there, because a mix of old
  // and new parts would describe neither device. Otherwise the device keeps its own.
  if (taken?.deviceId && taken.fingerprint && taken.label) {
    await secureStorage.setDeviceFingerprint(taken.fingerprint);
    await secureStorage.setDeviceLabel(taken.label);
    await secureStorage.setDeviceId(taken.deviceId);
  }
  // Comes after the request, so a refused code leaves the stored outlet as it was.
  await secureStorage.setCurrentStoreId(storeId);
  await rememberDeviceStatus({ ...DEVICE_AUTHORIZED, storeId, deviceId: taken?.deviceId ?? deviceId });
}

/** Takes over a device's place at the outlet with the owner's reclaim code. */
export function authorizeDevice(storeId: string, code: string): Promise<void> {
  return trackedAction(async () => {
    // Must finish first. If it throws, the sync pause stays in force and the auth store does not
    // report the device as authorized.
    await reclaimDevice(storeId, code);
    clearDeviceSyncPause();
    useAuthStore.setState({ deviceAuthStatus: DEVICE_AUTHORIZED, currentStoreId: storeId });
  }, failureText('Device authorization failed'));
}

type RouteParams = Record<string, unknown>;

/**
 * A parameter may be repeated and arrive as an array, of which the first item counts: ['a', 'b']
 * gives 'a', and so does a plain 'a'.
 */
const firstValue = (value: unknown): string => textOf([value].flat()[0]);

/**
 * Moves sign-in values from the route into the pending login. `omitSensitiveAuthQueryParams` is
 * the counterpart that gives the parameters without them. Only '1' turns `offline` on; 'true' does
 * not.
 */
export function adoptPasscodeFromRouteParams(params: RouteParams): void {
  readPendingStoreLogin();
  const values = pickSensitiveValues(Object.entries(params).map(([key, value]) => [key, firstValue(value)]));
  mergePendingStoreLogin({ ...values, offline: firstValue(params.offline) === '1' });
}

/**
 * An empty array passes too, since `every` holds when there are no items.
 */
const isTextParam = (value: unknown): value is string | string[] =>
  [value].flat().every((item) => typeof item === 'string');

/**
 * `removed` reports sensitive keys alone. From { tab: '1', n: 5 }, with neither key sensitive,
 * `next` is { tab: '1' } and `removed` is false, although `n` was dropped for not being text.
 */
export function omitSensitiveAuthQueryParams(params: RouteParams) {
  const next: Record<string, string | string[]> = {};
  for (const [key, value] of Object.entries(params)) {
    if (!isSensitiveAuthQueryKey(key) && isTextParam(value)) next[key] = value;
  }
  return { next, removed: Object.keys(params).some(isSensitiveAuthQueryKey) };
}
