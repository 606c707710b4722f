import { countsAs, OWNER_OR_MANAGER, RUNS_BUSINESS } from '#lib/trade/people/rights.ts';
import type { MaybeRole, PermissionPair, RoleKey } from './role-table.ts';

export const isOwnerLikeRole = (role: MaybeRole): boolean => RUNS_BUSINESS.includes(role);

export const roleForCapabilityFallback = (role: MaybeRole): RoleKey | null => (role ? countsAs(role) : null);

export const isCatalogWriterRole = (role: MaybeRole): boolean => OWNER_OR_MANAGER.includes(role);

export interface CheckProgress {
  loading?: boolean;
  unresolved?: boolean;
}

export const isSettled = ({ loading, unresolved }: CheckProgress): boolean => !loading && !unresolved;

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
