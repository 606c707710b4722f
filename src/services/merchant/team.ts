// Who works for the business, outlet by outlet.
import * as v from 'valibot';
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, textOrNull } from '#services/cloud/reply.ts';
import { listCachedStores } from '#services/outlets/directory.ts';

/**
 * An 'outlet' group has its people in members. The 'unassigned' group keeps members empty and
 * carries its people in unassigned, so code that reads members alone misses them.
 */
export interface TeamGroup {
  kind: 'outlet' | 'unassigned';
  outlet: { id: string; name: string; role: string; merchantId: string | null; storeCode?: string | null };
  members: StaffMember[];
  unassigned?: StaffMember[];
  /** Missing when the device was offline. */
  pendingInvitations?: Invitation[];
  /**
   * Set together with an empty members list when the staff could not be read.
   */
  error?: string;
}

/**
 * Turns a team row of the cloud into a StaffMember. The passcode fields are fixed here and not
 * read from the reply, so they tell nothing about the member's real passcode. A null or missing
 * role becomes 'team_member', and an empty displayName gives way to the username, which may itself
 * be ''.
 */
const Member = v.pipe(
  v.object({
    memberId: v.nullish(v.string(), ''),
    storeId: v.nullish(v.string(), ''),
    userId: v.string(),
    username: v.nullish(v.string(), ''),
    displayName: textOrNull,
    phone: textOrNull,
    email: textOrNull,
    role: v.nullish(v.string(), 'team_member'),
    status: v.nullish(v.string(), 'active'),
    packs: listOf(v.object({ id: v.string(), name: v.string() })),
  }),
  v.transform(
    (member): StaffMember => ({
      ...member,
      displayName: member.displayName || member.username,
      hasPasscode: false,
      requiresRotation: false,
      lastRotatedAt: null,
      updatedAt: null,
      updatedBy: null,
      passcodeVersion: null,
    }),
  ),
);

const MerchantTeam = v.looseObject({
  outlets: listOf(v.object({ id: v.string(), name: v.string(), storeCode: textOrNull, members: listOf(Member) })),
  unassigned: listOf(Member),
});

export const getMerchantTeam = (merchantId: string) =>
  checked(MerchantTeam, apiClient.get(apiPath`/merchants/${merchantId}/team`));

/**
 * Needs the finished members list, because it leaves out invitations whose invitee is already on
 * the staff. A list that could not be loaded counts as empty, so the group still comes back.
 */
async function withInvitations(group: TeamGroup): Promise<TeamGroup> {
  const pending = await attempt('[MerchantTeam] Failed to load invitations', () =>
    staffService.listStoreInvitations(group.outlet.id, 'pending'),
  );
  const isMember = ({ invitee_user_id }: Invitation) => group.members.some(({ userId }) => userId === invitee_user_id);
  return { ...group, pendingInvitations: (pending ?? []).filter((invitation) => !isMember(invitation)) };
}

/**
 * A failure becomes a text beside an empty list, so that one outlet cannot make the Promise.all in
 * loadTeamGroupsByOutlet reject for the rest.
 */
async function readStaff(storeId: string, online: boolean): Promise<Pick<TeamGroup, 'members' | 'error'>> {
  try {
    if (!online) return { members: await staffService.listMembers(storeId) };
    // When the server fails and the device has three saved members, those three come back with no
    // error set. With none saved, the server's error goes on to the outer catch.
    const members = await staffService.fetchMembersFromServer(storeId, { refreshLocal: false }).catch(async (error) => {
      const saved = await staffService.listMembers(storeId);
      // An outlet that was never downloaded must not read as one without staff.
      if (saved.length === 0) throw error;
      return saved;
    });
    return { members };
  } catch (error) {
    return { members: [], error: errorMessage(error, 'Could not load staff') };
  }
}

const byName = (a: StaffMember, b: StaffMember) => a.displayName.localeCompare(b.displayName);

/**
 * Codes and names share one order: code 'A2' sorts before an outlet without a code named
 * 'Bantama'.
 */
const placeOf = ({ outlet }: TeamGroup): string => outlet.storeCode ?? outlet.name;

/** The cloud and the device list them differently, and nobody's row may jump when the line drops. */
const inOrder = (groups: TeamGroup[]): TeamGroup[] =>
  groups
    .map((group) => ({ ...group, members: group.members.toSorted(byName) }))
    .sort((a, b) => placeOf(a).localeCompare(placeOf(b)));

export async function loadTeamGroupsByOutlet(merchantId: string, online: boolean): Promise<TeamGroup[]> {
  const stores: TeamGroup['outlet'][] = await (online ? getUserStores() : listCachedStores());
  const groups = stores
    .filter((outlet) => outlet.merchantId === merchantId)
    .map(async (outlet) => {
      const group: TeamGroup = { kind: 'outlet', outlet, ...(await readStaff(outlet.id, online)) };
      return online ? withInvitations(group) : group;
    });
  return inOrder(await Promise.all(groups));
}

/**
 * One request covers the whole business. The 'unassigned' group leads the result even when it is
 * empty, but the outlet-by-outlet fallback has no such group, so callers cannot count on it.
 */
export async function loadTeamGroups(merchantId: string): Promise<TeamGroup[]> {
  const team = await getMerchantTeam(merchantId).catch((error) => {
    // A refusal is an answer: there is nothing to fall back to.
    if (hasApiStatus(error, 403)) throw error;
    console.warn('[MerchantTeam] GET /team failed, falling back to outlet staff', error);
  });
  // The handler above returns nothing after its warning, so a failure other than a 403 arrives
  // here as undefined.
  if (!team) return loadTeamGroupsByOutlet(merchantId, true);
  const outlets = team.outlets.map(({ members, ...outlet }) =>
    withInvitations({ kind: 'outlet', outlet: { ...outlet, role: 'member', merchantId }, members }),
  );
  // A made-up outlet whose id belongs to no store, which is why this group is not passed through
  // withInvitations.
  const nowhere = { id: 'unassigned', name: 'Unassigned', role: 'unassigned', merchantId };
  return [
    { kind: 'unassigned', outlet: nowhere, members: [], unassigned: team.unassigned },
    ...inOrder(await Promise.all(outlets)),
  ];
}

/** The cloud lists no former members, so those come from the device. */
export async function loadOutletMembers(storeId: string): Promise<StaffMember[]> {
  // No fallback here: without the cloud's list, everyone saved on the device would pass for a
  // former member.
  const current = await staffService.fetchMembersFromServer(storeId);
  // With m1 from the cloud and m1 and m2 on the device, m2 is added as 'revoked', whatever status
  // was saved for it.
  const former = (await staffService.listMembers(storeId))
    .filter(({ memberId }) => !current.some((member) => member.memberId === memberId))
    .map((member) => ({ ...member, status: 'revoked' }));
  return [...current, ...former].sort(byName);
}
