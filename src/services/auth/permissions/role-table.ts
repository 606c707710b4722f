import { ALL_RIGHTS, jobOf, type RightPair, rightsOfJob } from '#lib/trade/people/rights.ts';
import { statusWord } from '#lib/values.ts';

/** A membership may name any other role too; such a role has no built-in permissions. */
export type RoleKey =
  | 'owner'
  | 'admin'
  | 'merchant_admin'
  | 'manager'
  | 'cashier'
  | 'agent'
  | 'storekeeper'
  | 'team_member'
  | (string & {});

export type MaybeRole = RoleKey | null | undefined;

/** "resource:action", or "*" for everything. */
export type PermissionKey = string;

export type PermissionPair = RightPair;

export type PermissionCheck = (...right: RightPair) => boolean;

export const permissionKey = (resource: string, action: string): PermissionKey => `${resource}:${action}`;

/** The people of an outlet can be given it. */
export const isStoreJob = (role: MaybeRole): boolean => Boolean(jobOf(role ?? '')?.blurb);

/** What a role may do when the server has sent no list of its own. */
export function roleCan(role: MaybeRole, resource: string, action: string): boolean {
  const key = permissionKey(resource, action);
  // Approvers are also looked up among the outlet's members, whose roles may be spelled in any way.
  const held: readonly string[] = rightsOfJob(key === 'agreed_prices:approve' ? statusWord(role) : (role ?? ''));
  return held.includes(ALL_RIGHTS) || held.includes(key);
}
