/*
 * Fixed texts, routes and chip lists for the team screens, with small pure functions that turn a
 * role, a status or a tap into a badge, a selection or a list of actions. They depend on their
 * arguments alone, so the rules can be tested without rendering a screen.
 */
import { titleOf } from '#features/shell/routing/pages.ts';
import { PATTERN_B_MASTER_WIDTH, PATTERN_B_SPLIT_MIN, type Tone } from '#ui/index.ts';

export const TEAM_TITLE = titleOf('/users');
export const TEAM_SUBTITLE = 'Team access, roles, and invitations';
export const TEAM_EMPTY_DETAIL_TITLE = 'Select a team member';
export const TEAM_EMPTY_DETAIL_COPY = 'Choose a row to view profile details, role, status, and management actions.';
export const TEAM_SALES_REP_LABEL = 'Sales Rep';
export const TEAM_REP_STOCK_LABEL = 'Van Inventory';
export const TEAM_PATTERN_B_SPLIT_MIN = PATTERN_B_SPLIT_MIN;
export const TEAM_PATTERN_B_MASTER_WIDTH = PATTERN_B_MASTER_WIDTH;

export const TEAM_ROUTE = '/(tabs)/users';
export const FIELD_ACTIVITIES_ROUTE = '/store/field-plan';

/**
 * Apart from `all`, a key is compared directly with a member's `status`, so it must be spelled the
 * same.
 */
export const TEAM_STATUS_CHIPS = [
  { key: 'all', label: 'All' },
  { key: 'active', label: 'Active' },
  { key: 'suspended', label: 'Suspended' },
  { key: 'revoked', label: 'Revoked' },
] as const;

/**
 * The keys index the counts of the users screen; `as const` keeps them literal, so the compiler
 * can check that each has a count.
 */
export const TEAM_KPI_CHIPS = [
  { key: 'total', label: 'Team' },
  { key: 'active', label: 'Active' },
  { key: 'suspended', label: 'Suspended' },
  { key: 'pending', label: 'Pending' },
] as const;

/**
 * Tapping the selected row again gives null, which closes it.
 */
export const nextStaffMemberSelection = (current: string | null, tapped: string) =>
  tapped === current ? null : tapped;

/**
 * A status other than these two takes the last branch, here and in the tone below, so the two
 * functions have to change together.
 */
export const staffStatusBadgeLabel = (status: string): string =>
  status === 'suspended' ? 'Suspended' : status === 'revoked' ? 'Revoked' : 'Active';

export const staffStatusBadgeTone = (status: string): Tone =>
  status === 'suspended' ? 'warning' : status === 'revoked' ? 'danger' : 'success';

export interface MemberViewer {
  isCurrentUser?: boolean;
  isOnline: boolean;
  canInviteMembers: boolean;
  canManageMembers: boolean;
  canRotatePasscodes: boolean;
}

export type MemberActionKey = 'role' | 'passcode' | 'suspend' | 'unsuspend' | 'restore' | 'remove';

/** Nothing is done to an owner here, except by themselves to their own passcode. */
export function memberActionKeys(
  { role, status }: { role: string; status: string },
  viewer: MemberViewer,
): MemberActionKey[] {
  const { isCurrentUser = false, isOnline, canInviteMembers, canRotatePasscodes } = viewer;
  const [owner, active] = [role === 'owner', status === 'active'];
  const manages = viewer.canManageMembers && !owner;
  // The order here is the order of the result. Only `passcode` depends on `isOnline`; the rest
  // stay on offer offline. For an active owner looking at themselves, `manages` is false and
  // `role` excludes owners, which leaves `passcode` alone.
  const offered: [MemberActionKey, boolean][] = [
    ['role', canInviteMembers && active && !owner],
    ['passcode', canRotatePasscodes && isOnline && (owner ? isCurrentUser : active)],
    ['suspend', manages && !isCurrentUser && active],
    ['unsuspend', manages && status === 'suspended'],
    ['restore', manages && status === 'revoked'],
    ['remove', manages && !isCurrentUser],
  ];
  // `flatMap` flattens the empty array away, so keys that don't apply leave no gap.
  return offered.flatMap(([key, shown]) => (shown ? key : []));
}
