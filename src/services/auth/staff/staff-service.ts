/*
 * Carries staff changes to the cloud and keeps the device's member rows in step. The methods first
 * demand a sign-in, then send the request, so a refused request throws before any local row is
 * touched. Once it is accepted, the answer goes through one of the mirror helpers, which swallow
 * their own failures. Methods that return a member after a change then read it back from the local
 * rows, so callers get the same shape as from `getMember`. Creating a member, searching by phone
 * and checking one's own status write nothing locally.
 */
import { updateRow } from '#db/rows.ts';
import type { Row, WordOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { createOfForm } from '#services/cloud/once-per-form.ts';
import { clearPasscodeLocksFor } from '../passcodes/lockout.ts';
import { storePasscode } from '../passcodes/stored-passcode.ts';
import type { RoleKey } from '../permissions/role-table.ts';
import { invalidateUserStoresCache } from '../user-stores.ts';
import { type FieldStockChoice, invitations, requireSignIn } from './invitations.ts';
import { upsertMemberRecord } from './member-records.ts';
import { readLocalMembers, type StaffEntry, type StaffMember, staffMemberFromEntry } from './staff-member.ts';

interface MemberInvite {
  displayName: string;
  role: RoleKey;
  passcode: string;
  phone?: string | null;
  username?: string | null;
}

interface NewMember {
  firstName: string;
  /** Like the passcode, only for somebody without an account. */
  lastName?: string;
  /** E.164. */
  phone: string;
  passcode?: string;
  role: RoleKey;
}

interface RoleChange {
  /**
   * Left out, it goes up as an empty list.
   */
  packIds?: string[];
  /**
   * Left out or empty, it is not sent at all, unlike `packIds`.
   */
  roleIds?: string[];
  field_stock?: Partial<FieldStockChoice>;
  /** What they held when the form was opened. */
  loaded?: { role: string; pack_ids: string[] };
}

/**
 * Names `deleted_at` as well, so bringing a member back also clears the mark of a deletion on the
 * local row.
 */
const ACTIVE = { is_active: 1, status: 'active', deleted_at: null } as const;
const REVOKED = { is_active: 0, status: 'revoked' } as const;

const staff = (storeId: string): string => apiPath`/stores/${storeId}/staff`;
const one = (storeId: string, memberId: string): string => apiPath`/stores/${storeId}/staff/${memberId}`;

/** The server has already accepted the change, so a failure to update the local copy must not fail the call. */
async function mirror(work: (db: LocalDb) => Promise<unknown>, db?: LocalDb): Promise<void> {
  await attempt('[StaffService] Failed to mirror the change locally', () => withDbTransaction(work, { db }));
}

/**
 * The entries are written one after another within one `mirror` call, so an entry that throws ends
 * the loop and the later ones are not written.
 */
const mirrorEntries = (storeId: string, entries: StaffEntry[], db?: LocalDb) =>
  mirror(async (db) => {
    for (const { member, passcode } of entries) await upsertMemberRecord(storeId, member, passcode, db);
  }, db);

/** It was typed on this device, so their first sign-in here needs no network. */
const mirrorPasscode = ({ member }: StaffEntry, passcode: string) =>
  mirror((db) => storePasscode(db, member.user_id, passcode, asRecord(member.passcode_status)));

/**
 * Matches on both the member and the outlet. `updated_at` is spread last, so it wins over one
 * passed in `changes`.
 */
const mirrorMember = (storeId: string, id: string, changes: Partial<Row<'store_members'>>) =>
  mirror((db) => updateRow('store_members', { id, store_id: storeId }, { ...changes, updated_at: nowIso() }, db));

const getMember = async (storeId: string, memberId: string): Promise<StaffMember | null> =>
  (await readLocalMembers(storeId, memberId))[0] ?? null;

/**
 * Because `mirror` hides its failures, this is where a member who never reached the local rows is
 * noticed. The caller words the error and may give it a status, as `changeRole` does with 404.
 */
async function readBack(storeId: string, memberId: string, failure: string, status?: number): Promise<StaffMember> {
  const member = await getMember(storeId, memberId);
  if (!member) throw new ApiError(failure, status);
  return member;
}

/** The people of an outlet. Every change goes to the server first; offline sign-in then sees it at once. */
export const staffService = {
  ...invitations,
  getMember,

  /** From this device, suspended and removed members included. */
  listMembers: (storeId: string, db?: LocalDb): Promise<StaffMember[]> => readLocalMembers(storeId, undefined, db),

  // With `refreshLocal` false the list is only returned and the local rows stay as they are.
  async fetchMembersFromServer(storeId: string, { refreshLocal = true } = {}, db?: LocalDb): Promise<StaffMember[]> {
    await requireSignIn('load staff');
    const reply = await apiClient.get<{ members?: StaffEntry[] } | null>(`${staff(storeId)}?include_suspended=true`);
    // A null reply, or one whose `members` is no array, counts as an empty list. Nothing is then
    // mirrored, and members already on the device are not removed.
    const entries = Array.isArray(reply?.members) ? reply.members : [];
    if (refreshLocal) await mirrorEntries(storeId, entries, db);
    // Built from the reply and not from the local rows, so the caller gets the full list even when
    // mirroring failed.
    return entries.map(staffMemberFromEntry);
  },

  async inviteMember(storeId: string, invite: MemberInvite): Promise<StaffMember> {
    await requireSignIn('manage staff');
    // JSON drops undefined fields, so a missing phone or username is sent as an explicit null.
    const body = { ...invite, phone: invite.phone ?? null, username: invite.username ?? null };
    const entry = await apiClient.post<StaffEntry & { reusedExistingUser?: boolean }>(staff(storeId), body);
    await mirrorEntries(storeId, [entry]);
    // For somebody who already had an account the typed passcode is not stored on this device. A
    // reply without the flag counts as a new user.
    if (!entry.reusedExistingUser) await mirrorPasscode(entry, invite.passcode);
    return readBack(storeId, entry.member.id, 'Failed to load staff member after invitation.');
  },

  // Returns the server's entry as it came and mirrors nothing, so `getMember` may not find the new
  // person until the rows are refreshed, for instance by `fetchMembersFromServer`.
  async createMember(
    storeId: string,
    member: NewMember,
    formId: string,
  ): Promise<StaffEntry & { reusedExistingUser?: boolean }> {
    await requireSignIn('create members');
    const made = createOfForm(`${staff(storeId)}/create-member`, formId, member);
    // A cast for the compiler only: the shape of the reply is not checked when this runs.
    return made as Promise<StaffEntry & { reusedExistingUser?: boolean }>;
  },

  async searchUserByPhone(
    phone: string,
  ): Promise<{ found: boolean; user: { id: string; firstName: string | null; username: string } | null }> {
    await requireSignIn('search users');
    return apiClient.post('/users/search-by-phone', { phone });
  },

  async changeRole(storeId: string, memberId: string, role: RoleKey, change: RoleChange = {}): Promise<StaffMember> {
    await requireSignIn('change roles');
    const { member } = await apiClient.patch<{
      member: StaffEntry['member'] & { role: RoleKey; roleVersion?: number; roleUpdatedAt?: string };
    }>(`${one(storeId, memberId)}/role`, {
      role,
      pack_ids: change.packIds ?? [],
      role_ids: change.roleIds?.length ? change.roleIds : undefined,
      field_stock: change.field_stock,
      loaded: change.loaded,
    });
    // Takes the role from the server's answer, not the one asked for. The version and time are
    // overwritten with null when the answer lacks them, so they never describe an earlier role.
    await mirrorMember(storeId, memberId, {
      role: member.role,
      role_version: member.roleVersion ?? null,
      role_updated_at: member.roleUpdatedAt ?? null,
    });
    // The workspace also changes jobs at outlets that this device has never downloaded.
    if (member.user_id && !(await getMember(storeId, memberId))) return staffMemberFromEntry({ member });
    // The 404 is mainly for an answer that names no user and has no local row. With a `user_id`
    // and no local row, the line above has already returned the server's member.
    return readBack(storeId, memberId, 'Member not found after update', 404);
  },

  async rotatePasscode(storeId: string, memberId: string, passcode: string): Promise<StaffMember> {
    await requireSignIn('manage staff');
    const body = { passcode, requireRotation: false };
    const entry = await apiClient.patch<StaffEntry>(`${one(storeId, memberId)}/passcode`, body);
    await mirrorEntries(storeId, [entry]);
    await mirrorPasscode(entry, passcode);
    const member = await readBack(storeId, memberId, 'Failed to refresh staff member after passcode rotation.');
    // Comes last, so the locks stay in place if the server refuses the new passcode or the member
    // cannot be read back.
    clearPasscodeLocksFor(member);
    return member;
  },

  async triggerPasscodeReminder(storeId: string, memberId: string): Promise<StaffMember> {
    await requireSignIn('manage staff');
    // The request is awaited while the argument is being built, so a refused reminder never
    // reaches the mirror.
    await mirrorEntries(storeId, [await apiClient.post<StaffEntry>(`${one(storeId, memberId)}/passcode/reminder`)]);
    return readBack(storeId, memberId, 'Failed to refresh staff member after reminder update.');
  },

  async removeMember(storeId: string, memberId: string): Promise<void> {
    await requireSignIn('remove staff members');
    await apiClient.delete(one(storeId, memberId));
    // The local row is marked and not deleted, which is why `listMembers` can still show removed
    // members.
    await mirrorMember(storeId, memberId, REVOKED);
  },

  async suspendMember(storeId: string, memberId: string, reason?: string): Promise<void> {
    await requireSignIn('suspend staff members');
    await apiClient.post(`${one(storeId, memberId)}/suspend`, { reason });
    await mirrorMember(storeId, memberId, { status: 'suspended' });
  },

  async unsuspendMember(storeId: string, memberId: string): Promise<void> {
    await requireSignIn('unsuspend staff members');
    await apiClient.post(`${one(storeId, memberId)}/unsuspend`);
    await mirrorMember(storeId, memberId, ACTIVE);
  },

  /** Without a role the former job comes back. */
  async restoreMember(storeId: string, memberId: string, role?: RoleKey): Promise<void> {
    await requireSignIn('restore staff members');
    // Without a role this is undefined: no body is sent, and spreading it below adds no column, so
    // the local row keeps the role it has. With 'cashier' the row gets the active columns plus
    // that role.
    const job = role ? { role } : undefined;
    await apiClient.post(`${one(storeId, memberId)}/restore`, job);
    await mirrorMember(storeId, memberId, { ...ACTIVE, ...job });
  },

  async checkMemberStatus(storeId: string): Promise<{ status: WordOf<'store_members', 'status'>; storeName?: string }> {
    await requireSignIn('check member status');
    return apiClient.get(`${staff(storeId)}/me/status`);
  },

  async leaveStore(storeId: string, passcode: string): Promise<void> {
    await requireSignIn('leave a store');
    const reply = await apiClient.delete<{ memberId?: string } | null>(`${staff(storeId)}/me`, { passcode });
    // Runs whether or not the reply names a membership. Otherwise `getUserStores` could go on
    // listing the outlet the user has just left until its cache ran out.
    invalidateUserStoresCache();
    // The caller passes no member id, so only the reply tells which local row to revoke. Without
    // it the local row is left alone.
    if (reply?.memberId) await mirrorMember(storeId, reply.memberId, REVOKED);
  },
};
