import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import type { MaybeRole, RoleKey } from './role-table.ts';
import { isOwnerLikeRole, roleForCapabilityFallback } from './roles.ts';

interface WarmRoleState {
  /** From a settled lookup in the local database. */
  sqliteRole?: MaybeRole;
  busy?: boolean;
  /** The result of the last finished check for this user and outlet. */
  previousRole?: MaybeRole;
  cachedGrantRole?: MaybeRole;
  peekedStoreRole?: MaybeRole;
  accountRole?: MaybeRole;
  hasStoreId?: boolean;
  storeOwnerUserId?: string | null;
  userId?: string | null;
}

/** Picks the role from the most reliable source available. On an offline till any of them may be missing. */
export function resolvePermissionRoleFromWarmState(state: WarmRoleState): RoleKey | null {
  const { busy, previousRole, cachedGrantRole, peekedStoreRole, accountRole } = state;
  if (state.sqliteRole) return roleForCapabilityFallback(state.sqliteRole);
  const leading = [previousRole, cachedGrantRole, peekedStoreRole].find(OWNER_OR_MANAGER.includes);
  if (leading) return leading;
  if (state.userId && state.storeOwnerUserId === state.userId) return 'owner';
  if (!busy) return cachedGrantRole || peekedStoreRole || null;
  const ofAccount = !state.hasStoreId && isOwnerLikeRole(accountRole) ? roleForCapabilityFallback(accountRole) : null;
  return previousRole || cachedGrantRole || peekedStoreRole || ofAccount;
}
