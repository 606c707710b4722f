import { keyInWords } from '#lib/key-in-words.ts';
import { JOBS, jobOf, RUNS_BUSINESS, RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { isStoreJob, type MaybeRole, type RoleKey } from './role-table.ts';
import { type CheckProgress, isSettled } from './roles.ts';

export const TEAM_MEMBER_ROLE_KEY = 'team_member';
export const PROMOTABLE_JOB_KEYS: readonly RoleKey[] = Object.keys(JOBS).filter(
  (key) => isStoreJob(key) && key !== TEAM_MEMBER_ROLE_KEY,
);
export const STORE_JOB_KEYS: readonly RoleKey[] = [TEAM_MEMBER_ROLE_KEY, ...PROMOTABLE_JOB_KEYS];

export const jobLabel = (key: RoleKey): string => jobOf(key)?.title ?? keyInWords(key);

export const jobBlurb = (key: RoleKey): string | undefined => jobOf(key)?.blurb;

export const isBareTeamMemberRole = (role: MaybeRole): boolean => role === TEAM_MEMBER_ROLE_KEY;

export const isSalesRepJob = (role: MaybeRole): boolean => role === 'agent';

/** A Sales Rep may only recommend it. */
export const canHardDeleteCustomer = (role: MaybeRole): boolean => Boolean(role) && !isSalesRepJob(role);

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

export function jobWithPacksLabel(key: RoleKey, packs?: readonly { name?: string | null }[] | null): string {
  const names = (packs ?? []).map((pack) => pack.name).filter(Boolean);
  return names.length > 0 ? `${jobLabel(key)} · ${names.join(', ')}` : jobLabel(key);
}

/** Whose screens may load such data without being asked. */
const AUTO_FETCH_JOBS = new Map<string, readonly RoleKey[]>([
  ['merchant_org', RUNS_BUSINESS.words],
  ['agent_bag', ['agent', ...RUNS_OUTLET.words]],
  ['field_plan', RUNS_OUTLET.words],
]);

export const jobMayAutoFetch = (job: MaybeRole, kind: string): boolean =>
  AUTO_FETCH_JOBS.get(kind)?.includes(job?.trim() ?? '') ?? false;

export const jobMayAutoFetchMerchantOrg = (job: MaybeRole): boolean => jobMayAutoFetch(job, 'merchant_org');
