import { attempt, attemptSync } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { nowIso } from '#lib/time.ts';
import { FIRST_KNOWN } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, isRecord, statusWord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { endOfflineMembership } from '../passcodes/seed.ts';
import { membershipRefusalReason } from './refusals.ts';
import { type MaybeRole, type PermissionKey, permissionKey, type RoleKey, roleCan } from './role-table.ts';

/** What the server says one user may do at one outlet. */
export interface EffectivePermissions {
  role: RoleKey | null;
  fullAccess: boolean;
  permissions: PermissionKey[];
  /** What the server could have listed. A device that has just been updated may ask for newer rights, and be offline. */
  known?: readonly PermissionKey[];
  fetchedAt: string;
}

const CACHE_FAILED = '[effectivePermissions] The cache failed';

export const grantsChanged = createSignal<{ storeId: string; userId: string; grants: EffectivePermissions | null }>(
  '[effectivePermissions]',
);

/** The server says that this user no longer works at this outlet. */
export const membershipRefused = createSignal<{ storeId: string; userId: string; reason: string }>(
  '[effectivePermissions]',
);

const cacheKey = (storeId: string, userId: string): string => `pos:effective_permissions:${storeId}:${userId}`;

export function loadCachedPermissions(storeId: string, userId: string): EffectivePermissions | null {
  const cached = attemptSync(CACHE_FAILED, () => keyValueStorage.getJson(cacheKey(storeId, userId)));
  if (!isRecord(cached) || !Array.isArray(cached.permissions)) return null;
  return { known: FIRST_KNOWN, ...cached } as unknown as EffectivePermissions;
}

export function saveCachedPermissions(storeId: string, userId: string, grants: EffectivePermissions): void {
  attemptSync(CACHE_FAILED, () => keyValueStorage.setJson(cacheKey(storeId, userId), grants));
  grantsChanged.emit({ storeId, userId, grants });
}

/** The server has turned the user away at this outlet: their rights and their offline sign-in end on this device too. */
export async function withdrawAccess(storeId: string, userId: string, reason?: string): Promise<void> {
  attemptSync(CACHE_FAILED, () => keyValueStorage.removeItem(cacheKey(storeId, userId)));
  grantsChanged.emit({ storeId, userId, grants: null });
  await attempt('[effectivePermissions] Failed to end offline access', () =>
    endOfflineMembership(userId, storeId, reason),
  );
}

async function fetchGrants(storeId: string, userId: string): Promise<EffectivePermissions> {
  // The server returns the permissions of the token's user, who may not be the user asked about.
  if ((await secureStorage.getUserId()) !== userId || !(await secureStorage.getAuthToken())) {
    throw new UserError('Not authenticated');
  }
  try {
    const path = apiPath`/stores/${storeId}/staff/me/permissions`;
    // Somebody who signed in offline keeps selling when a left-over token turns out to be dead.
    const skipSessionInvalidation = useAuthStore.getState().authMode !== 'online';
    const reply = asRecord(
      await apiClient.get(path, undefined, { suppressPermissionDenied: true, skipSessionInvalidation }),
    );
    const permissions: PermissionKey[] = Array.isArray(reply.permissions) ? reply.permissions : [];
    const fullAccess = Boolean(reply.full_access) || permissions.includes('*');
    const known: readonly PermissionKey[] = Array.isArray(reply.known) ? reply.known : FIRST_KNOWN;
    const grants = { role: statusWord(reply.role) || null, fullAccess, permissions, known, fetchedAt: nowIso() };
    saveCachedPermissions(storeId, userId, grants);
    return grants;
  } catch (error) {
    const reason = membershipRefusalReason(error);
    if (reason) {
      await withdrawAccess(storeId, userId, reason);
      membershipRefused.emit({ storeId, userId, reason });
    }
    throw error;
  }
}

const requests = new Map<string, Promise<EffectivePermissions>>();

/** All the checks of a screen share one request. */
export function refreshEffectivePermissions(storeId: string, userId: string): Promise<EffectivePermissions> {
  const key = cacheKey(storeId, userId);
  const request = requests.get(key) ?? fetchGrants(storeId, userId).finally(() => requests.delete(key));
  requests.set(key, request);
  return request;
}

/** Uses the server's permission list for the rights that it knows, else the built-in role table. */
export function effectiveCan(
  grants: EffectivePermissions | null,
  role: MaybeRole,
  resource: string,
  action: string,
): boolean {
  const listed = grants?.permissions ?? [];
  if (grants?.fullAccess || listed.includes('*') || grants?.role === 'owner' || role === 'owner') return true;
  const key = permissionKey(resource, action);
  const isListed = listed.length > 0 && grants?.known?.includes(key) !== false;
  return isListed ? listed.includes(key) : roleCan(role, resource, action);
}
