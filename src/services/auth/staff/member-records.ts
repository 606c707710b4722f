// Writes members as the cloud sends them, in staff answers and in an outlet's download.
import { getRow, upsertRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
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

/**
 * A colleague's passcode reaches this device only once they have signed in on it. Until then it knows that they have one;
 * a hash that it holds from before stays until that passcode is changed.
 */
async function noteWithheldPasscode(userId: string, status: JsonRecord, db: LocalDb): Promise<void> {
  const stored = await getRow('user_passcodes', userId, db);
  const heldSince = parseTimeMs(stored?.last_rotated_at ?? stored?.updated_at) ?? 0;
  if (stored?.passcode_hash && heldSince >= (parseTimeMs(status.last_rotated_at) ?? 0)) return;
  await upsertMemberPasscodeRecord(userId, status, db);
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
  else if (isRecord(member.passcode_status)) await noteWithheldPasscode(userId, member.passcode_status, db);
}
