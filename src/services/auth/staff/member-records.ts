// Writes members as the cloud sends them, in staff answers and in an outlet's download.
import { upsertRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, isFlagOn, isRecord, type JsonRecord } from '#lib/values.ts';
import { upsertLocalStoreMemberRow, upsertLocalUserRow } from '../passcodes/local-users.ts';

export async function upsertMemberPasscodeRecord(userId: string, passcode: JsonRecord, db: LocalDb): Promise<void> {
  const row = {
    user_id: userId,
    passcode_hash: firstText(passcode.passcode_hash) ?? '',
    passcode_salt: String(passcode.passcode_salt ?? ''),
    algorithm: firstText(passcode.algorithm) ?? 'sha256',
    version: Math.max(1, firstNumber(passcode.version) ?? 1),
    requires_rotation: Number(isFlagOn(passcode.requires_rotation)),
    last_rotated_at: firstText(passcode.last_rotated_at),
    updated_at: firstText(passcode.updated_at) ?? nowIso(),
    updated_by: firstText(passcode.updated_by),
  };
  await upsertRow('user_passcodes', row, db);
}

export async function upsertMemberRecord(
  storeId: string,
  member: JsonRecord,
  passcode: JsonRecord | null | undefined,
  db: LocalDb,
): Promise<void> {
  const userId = String(member.user_id);
  const role = firstText(member.role) ?? 'staff';
  const updated_at = firstText(member.updated_at, member.created_at) ?? nowIso();
  if (isRecord(member.user)) {
    const user = coerceRow('users', member.user);
    await upsertLocalUserRow(db, { updated_at, ...user, id: userId, role: user.role || role });
  }
  await upsertLocalStoreMemberRow(db, {
    ...coerceRow('store_members', member),
    id: String(member.id),
    store_id: storeId,
    user_id: userId,
    role,
    permissions: JSON.stringify(asRecord(member.permissions)),
    updated_at,
  });
  if (passcode) await upsertMemberPasscodeRecord(userId, passcode, db);
}
