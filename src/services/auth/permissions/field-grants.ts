/*
 * Answers which parts of the field work a user may open, from either a raw collection of
 * permission keys or a check function that the caller supplies. Both ways into the workspace go by
 * the same list of entry rights, so they change together.
 */
import { type PermissionCheck, type PermissionPair, permissionKey } from './role-table.ts';

/** Any one of these opens the field workspace. */
export const FIELD_WORKSPACE_ENTRY_GRANTS: readonly PermissionPair[] = [
  ['agents', 'read'],
  ['visits', 'read'],
  ['visits', 'read_all'],
];

/** `permissions` is a set or a list of keys; anything else holds nothing. */
export function hasFieldOpsGrant(permissions: unknown, resource: string, action: string): boolean {
  // A plain string, null or an object becomes an empty list, and so is refused without an error.
  const held: unknown[] = permissions instanceof Set || Array.isArray(permissions) ? [...permissions] : [];
  return held.includes('*') || held.includes(permissionKey(resource, action));
}

/**
 * An empty list of pairs gives false, even to a holder of '*'.
 */
export const hasAnyFieldOpsGrant = (permissions: unknown, pairs: readonly PermissionPair[]): boolean =>
  pairs.some(([resource, action]) => hasFieldOpsGrant(permissions, resource, action));

export const canEnterFieldWorkspaceFromPermissions = (permissions: unknown): boolean =>
  hasAnyFieldOpsGrant(permissions, FIELD_WORKSPACE_ENTRY_GRANTS);

export const canEnterFieldWorkspace = (can: PermissionCheck): boolean =>
  FIELD_WORKSPACE_ENTRY_GRANTS.some((pair) => can(...pair));

export const canManageFieldActivities = (can: PermissionCheck): boolean => can('agents', 'manage');

/**
 * This right is not among the entry rights, so holding it alone does not open the workspace.
 */
export const canRunOwnVisits = (can: PermissionCheck): boolean => can('visits', 'create');

export const canReadAllVisits = (can: PermissionCheck): boolean => can('visits', 'read_all');

export const canDrillToFieldLedger = (can: PermissionCheck): boolean =>
  can('reports', 'view_staff') || can('agents', 'manage');
