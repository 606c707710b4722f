import { countsAs, OWNER_OR_MANAGER, RUNS_BUSINESS, RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { isStoreJob, type MaybeRole, type PermissionPair, type RoleKey } from './role-table.ts';

export const isOwnerLikeRole = (role: MaybeRole): boolean => RUNS_BUSINESS.includes(role);

export const roleForCapabilityFallback = (role: MaybeRole): RoleKey | null => (role ? countsAs(role) : null);

export const isCatalogWriterRole = (role: MaybeRole): boolean => OWNER_OR_MANAGER.includes(role);

interface CheckProgress {
  loading?: boolean;
  unresolved?: boolean;
}

const isSettled = ({ loading, unresolved }: CheckProgress): boolean => !loading && !unresolved;

export const shouldDenyCatalogWrite = (
  input: CheckProgress & { canWrite: boolean; membershipRole?: MaybeRole },
): boolean => isSettled(input) && !input.canWrite && !isCatalogWriterRole(input.membershipRole);

/** Either of them lets somebody write product masters. */
export const CATALOG_MASTER_WRITE_CHECKS: readonly PermissionPair[] = [
  ['products', 'create'],
  ['products', 'update'],
];

export const shouldOfferCatalogWriteCta = (
  loading: boolean,
  canWrite: boolean,
  unresolved = false,
  role: MaybeRole = null,
): boolean => !shouldDenyCatalogWrite({ loading, unresolved, canWrite, membershipRole: role });

/** "Not allowed" is shown only once the check has finished, never while the permission is still unknown. */
export const shouldFirePermissionGuard = (
  input: CheckProgress & { userId: string | null | undefined; allowed: boolean },
): boolean => Boolean(input.userId) && isSettled(input) && !input.allowed;

interface DeactivationInput extends CheckProgress {
  salesRepReadOnly?: boolean;
  membershipRole?: MaybeRole;
  canUpdateOrDelete?: boolean;
  userId?: string | null;
  storeOwnerUserId?: string | null;
  merchantOwnerUserId?: string | null;
  jwtRole?: string | null;
}

export function canDeactivateFromProductsList(input: DeactivationInput): boolean {
  const { membershipRole: role, userId } = input;
  if (input.salesRepReadOnly) return false;
  if (isStoreJob(role) && !RUNS_OUTLET.includes(role)) return false;
  if (RUNS_OUTLET.includes(role) || input.canUpdateOrDelete) return true;
  if (!role && userId && [input.storeOwnerUserId, input.merchantOwnerUserId].includes(userId)) return true;
  if (['admin', 'manager', 'super_admin'].includes(input.jwtRole?.toLowerCase() ?? '')) return true;
  return !isSettled(input);
}
