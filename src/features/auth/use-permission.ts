/*
 * Tells components what the signed-in user may do at an outlet and redraws them when that changes.
 * usePermission takes the subject from the auth store, subscribes through watchAccess, reads the
 * present answer with knownAccess and wraps it in a handle. The answer is not copied into
 * component state, so a change of outlet is read in the same render. useSalesRepJob goes another
 * way and queries the local database for a given store and user.
 */
import { useCallback, useMemo, useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { SEES_COST_PAIR } from '#lib/trade/money/costs.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  type Access,
  accessAllows,
  accessSubjectOf,
  knownAccess,
  watchAccess,
} from '#services/auth/permissions/access.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { showPermissionDenied } from '#services/auth/permissions/permission-notice.ts';
import { type PermissionCheck, type PermissionPair, permissionKey } from '#services/auth/permissions/role-table.ts';
import { shouldFirePermissionGuard } from '#services/auth/permissions/roles.ts';
import { useAuthStore } from '#state/auth-store.ts';

export interface PermissionHandle extends Access {
  can: PermissionCheck;
  canAny(pairs: readonly PermissionPair[]): boolean;
  canAll(pairs: readonly PermissionPair[]): boolean;
  /** Runs `onAllowed`, or says why not. While the permission is unknown it does nothing. */
  guard(resource: string, action: string, onAllowed?: () => void): boolean;
}

function toHandle(access: Access, userId: string | null): PermissionHandle {
  const can: PermissionCheck = (resource, action) => accessAllows(access, resource, action);
  return {
    ...access,
    can,
    // For an empty list canAny gives false and canAll gives true.
    canAny: (pairs) => pairs.some((pair) => can(...pair)),
    canAll: (pairs) => pairs.every((pair) => can(...pair)),
    guard(resource, action, onAllowed) {
      const allowed = accessAllows(access, resource, action);
      if (allowed) onAllowed?.();
      if (shouldFirePermissionGuard({ ...access, userId, allowed })) {
        showPermissionDenied({ permission: permissionKey(resource, action) });
      }
      // Tells the caller whether it was allowed, whether or not a notice was shown; a false alone
      // does not say that the refusal is final.
      return allowed;
    },
  };
}

/** What the signed-in user may do at an outlet, by default the current one. */
export function usePermission(storeId?: string | null): PermissionHandle {
  // The shallow comparison keeps the same object while its fields are equal. A new one on each
  // render would change watch below and subscribe again every time.
  const subject = useAuthStore(useShallow((state) => accessSubjectOf(state, storeId)));
  const { isOnline } = useNetworkStatus();
  const watch = useCallback((redraw: () => void) => watchAccess(subject, isOnline, redraw), [subject, isOnline]);
  // React compares results by identity, so knownAccess has to return the same object until
  // something changes.
  const access = useSyncExternalStore(watch, () => knownAccess(subject));
  return useMemo(() => toHandle(access, subject.userId), [access, subject.userId]);
}

export const useSeesCost = (): boolean => usePermission().can(...SEES_COST_PAIR);

export function useSalesRepJob(storeId: string | null | undefined, userId: string | null | undefined) {
  const role = useLocalQuery(
    async (db) => (storeId ? getStoreMembershipRole(storeId, userId, db) : null),
    [storeId, userId],
  );
  // Stands after the query because hooks must run on each render. Without a store or a user there
  // is nothing to wait for, so it counts as resolved.
  if (!storeId || !userId) return { isSalesRep: false, resolved: true };
  return { isSalesRep: isSalesRepJob(role.data), resolved: !role.loading };
}
