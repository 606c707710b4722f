/*
 * Builds one StaffMember shape from two sources: entries sent by the server and rows joined from
 * the local database. Both end in toStaffMember, which reads the member, the user and the passcode
 * as separate records. A server entry has them nested, while a local row is flat and is passed for
 * all three, so the column names in the query decide which table each field comes from.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { formatPhoneForStorage } from '#lib/trade/people/phone-keys.ts';
import { asRecord, asRecords, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import type { RoleKey } from '../permissions/role-table.ts';

export interface RolePack {
  id: string;
  name: string;
}

export interface StaffMember {
  memberId: string;
  storeId: string;
  userId: string;
  username: string;
  displayName: string;
  email: string | null;
  phone: string | null;
  role: RoleKey;
  /** active, suspended or revoked. */
  status: string;
  /**
   * Derived from the version and not from the hash, so a colleague whose hash was withheld from
   * this device still counts as having a passcode.
   */
  hasPasscode: boolean;
  requiresRotation: boolean;
  lastRotatedAt: string | null;
  /** Refers to the passcode, as `updatedBy` does. */
  updatedAt: string | null;
  updatedBy: string | null;
  passcodeVersion: number | null;
  /** The device keeps none: only members fetched from the server have them. */
  packs: RolePack[];
}

/** A member as the server sends it. */
export interface StaffEntry {
  member: JsonRecord & { id: string; user_id: string };
  passcode?: JsonRecord | null;
}

function toStaffMember(member: JsonRecord, user: JsonRecord, passcode: JsonRecord): StaffMember {
  return {
    memberId: String(member.id),
    storeId: String(member.store_id),
    userId: String(member.user_id),
    username: firstText(user.username) ?? 'unknown',
    displayName: personName(user) ?? 'Staff Member',
    email: firstText(user.email),
    // The device keeps bare digits of whoever has signed in on it.
    phone: formatPhoneForStorage(firstText(user.phone), firstText(user.country_code)) || null,
    role: String(member.role),
    status: firstText(member.status) ?? (member.is_active ? 'active' : 'revoked'),
    hasPasscode: passcode.version != null,
    requiresRotation: isFlagOn(passcode.requires_rotation),
    lastRotatedAt: firstText(passcode.last_rotated_at),
    updatedAt: firstText(passcode.updated_at),
    updatedBy: firstText(passcode.updated_by),
    passcodeVersion: firstNumber(passcode.version),
    packs: asRecords(member.packs).map((pack) => ({ ...pack, id: String(pack.id), name: firstText(pack.name) ?? '' })),
  };
}

/**
 * A full passcode record wins. The status record steps in when the server sent none, or null.
 */
export const staffMemberFromEntry = ({ member, passcode }: StaffEntry): StaffMember =>
  toStaffMember(member, asRecord(member.user), passcode ?? asRecord(member.passcode_status));

/** From the local copy, suspended and removed members included. */
export async function readLocalMembers(
  storeId: string,
  memberId: string | null = null,
  db?: LocalDb,
): Promise<StaffMember[]> {
  // A null memberId turns the condition into `m.id = m.id`, which matches each member of the
  // outlet. The left joins keep members who have no user or passcode row, with nulls in those
  // columns. `updated_at` must come from the passcode table, because StaffMember uses it for the
  // passcode; selecting the member's own would change its meaning. Suspended and revoked members
  // appear because status is not filtered, but rows marked as deleted do not.
  const rows = await withLocalDb(
    (db) =>
      db.all<JsonRecord>(
        `SELECT m.id, m.store_id, m.user_id, m.role, m.status, u.username, u.email, u.phone, u.first_name, u.last_name,
              p.passcode_hash, p.version, p.requires_rotation, p.last_rotated_at, p.updated_at, p.updated_by
       FROM store_members m
       LEFT JOIN users u ON u.id = m.user_id
       LEFT JOIN user_passcodes p ON p.user_id = m.user_id
       WHERE m.store_id = ? AND m.id = COALESCE(?, m.id) AND m.deleted_at IS NULL
       ORDER BY COALESCE(u.first_name, u.username) COLLATE NOCASE`,
        [storeId, memberId],
      ),
    db,
  );
  return rows.map((row) => toStaffMember(row, row, row));
}
