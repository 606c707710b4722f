import type { MaybeRole, RoleKey } from './role-table.ts';
import { isOwnerLikeRole, roleForCapabilityFallback } from './roles.ts';

interface WarmRoleState {
  /** From a settled lookup in the local database. */
  sqliteRole?: MaybeRole;
  busy?: boolean;
  /** What the check last settled on, for this same user and outlet. */
  previousRole?: MaybeRole;
  cachedGrantRole?: MaybeRole;
  peekedStoreRole?: MaybeRole;
  accountRole?: MaybeRole;
  hasStoreId?: boolean;
  storeOwnerUserId?: string | null;
  userId?: string | null;
}

/** The best role that the sources at hand give, each of which may be missing on an offline till. */
export function resolvePermissionRoleFromWarmState(state: WarmRoleState): RoleKey | null {
  const { busy, previousRole, cachedGrantRole, peekedStoreRole, accountRole } = state;
  if (state.sqliteRole) return roleForCapabilityFallback(state.sqliteRole);
  const leading = [previousRole, cachedGrantRole, peekedStoreRole].find(
    (role) => role === 'owner' || role === 'manager',
  );
  if (leading) return leading;
  if (state.userId && state.storeOwnerUserId === state.userId) return 'owner';
  if (!busy) return cachedGrantRole || peekedStoreRole || null;
  const ofAccount = !state.hasStoreId && isOwnerLikeRole(accountRole) ? roleForCapabilityFallback(accountRole) : null;
  return previousRole || cachedGrantRole || peekedStoreRole || ofAccount;
}
