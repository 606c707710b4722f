import type { LocalDb } from '#db/types.ts';
import { firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { deviceMadeMemberId } from '#services/auth/passcodes/local-users.ts';
import { upsertMemberRecord } from '#services/auth/staff/member-records.ts';
import { openApplyContext } from '../../apply/apply-change.ts';
import { runForEach, valuesOf } from '../../apply/stored-rows.ts';
import type { ImportRun, Rows } from './import-run.ts';

export interface DownloadingUser {
  id: string;
  username: string;
}

/** Holds no rights. */
const LEAST_ROLE = 'team_member';

/** Adds a stub row for each unknown user; an existing row is never overwritten. */
function addMissingUsers(db: LocalDb, users: Rows): Promise<void> {
  const sql = 'INSERT OR IGNORE INTO users (id, username, role) VALUES (?, ?, ?)';
  return runForEach(db, sql, users, ['id', 'username', 'role']);
}

/** Members as the cloud sends them: each may carry its `user` and its `passcode`. */
export async function writeMembers({ db, storeId, now }: ImportRun, members: Rows): Promise<void> {
  for (const member of members) {
    const invited_at = member.invited_at ?? now;
    const dated = { ...member, invited_at, accepted_at: member.accepted_at ?? invited_at };
    await upsertMemberRecord(storeId, dated, isRecord(member.passcode) ? member.passcode : null, db);
  }
  await addMissingUsers(
    db,
    members.map(({ user_id, role }) => ({ id: user_id, username: user_id, role: role ?? 'staff' })),
  );
}

/** Beside those whom the device knows already. */
export const addMembers = async (db: LocalDb, storeId: string, members: Rows): Promise<void> =>
  writeMembers({ ...(await openApplyContext(db, storeId)), storeId }, members);

export const ownMembership = (storeId: string, userId: string, role: string): JsonRecord => ({
  id: deviceMadeMemberId(storeId, userId),
  user_id: userId,
  role,
  invited_by: userId,
});

/** The user who downloads stays a member even when the cloud does not list them, and is owner only if it says so. */
export async function replaceMembers(
  run: ImportRun,
  members: Rows,
  user: DownloadingUser,
  merchant: JsonRecord | null,
): Promise<void> {
  const { db, storeId } = run;
  const stored = await db.first<JsonRecord>(
    'SELECT role, status, is_active FROM store_members WHERE store_id = ? AND user_id = ? AND deleted_at IS NULL',
    [storeId, user.id],
  );
  const listed = members.find((member) => member.user_id === user.id);
  const role = firstText(listed?.role, merchant?.owner_user_id === user.id && 'owner', stored?.role) ?? LEAST_ROLE;
  const all = listed ? members : [...members, { ...stored, ...ownMembership(storeId, user.id, role) }];

  const known = new Set<unknown>(valuesOf(all, 'user_id'));
  await db.run('DELETE FROM store_members WHERE store_id = ?', [storeId]);
  await addMissingUsers(db, [{ ...user, role }]);
  await writeMembers(
    run,
    all.map((member) => (known.has(member.invited_by) ? member : { ...member, invited_by: user.id })),
  );
}
