/*
 * Writes users and their outlet memberships into the device's database, inserting a row or
 * updating the one with the same id. The two writes differ: an empty email, phone or role leaves
 * the stored one of a user alone, while a membership is replaced by what is given. Saving a
 * membership also clears away the one the device made up for the same outlet and user. The SQL
 * condition for who may work is kept here for queries that join both tables.
 */
import type { LocalDb } from '#db/types.ts';
import { normalizePhoneDigits } from '#lib/phone.ts';
import { nowIso } from '#lib/time.ts';

type Text = string | null | undefined;
type Flag = boolean | number | null | undefined;

export interface LocalUserRow {
  id: string;
  username?: Text;
  email?: Text;
  phone?: Text;
  role?: Text;
  first_name?: Text;
  last_name?: Text;
  country_code?: Text;
  account_kind?: Text;
  /**
   * Missing leaves the stored value as it is, and means 0 in a new row.
   */
  must_complete_profile?: Flag;
  /**
   * Missing means active, on an update as well, so leaving it out switches an inactive user back
   * on.
   */
  is_active?: Flag;
  created_at?: Text;
  updated_at?: Text;
}

interface LocalStoreMemberRow {
  id: string;
  store_id: string;
  user_id: string;
  role: string;
  status?: Text;
  /** A JSON string. */
  permissions?: Text;
  invited_by?: Text;
  invited_at?: Text;
  accepted_at?: Text;
  is_active?: Flag;
  created_at?: Text;
  updated_at?: Text;
}

/** Of a membership that the device makes up itself, until the cloud sends the real one. The cloud does not know it. */
export const deviceMadeMemberId = (storeId: string, userId: string): string => `member-${storeId}-${userId}`;

/** For when the cloud has sent the real one, whose end would otherwise leave this one in force. Takes outlet, user and id. */
export const SQL_DROP_DEVICE_MADE_MEMBER = `DELETE FROM store_members WHERE id = 'member-' || ? || '-' || ? AND id <> ?`;

/** Joins `store_members m` and `users u`. A suspension leaves `is_active` at 1, so the status counts too. */
export const SQL_MAY_WORK = `(m.is_active = 1 AND m.status = 'active' AND m.deleted_at IS NULL AND COALESCE(u.is_active, 1) = 1)`;

/**
 * Missing and null give 1, while false and 0 give 0. `??` matters here: with `||` a 0 would turn
 * into 1.
 */
const activeFlag = (flag: Flag): number => Number(Boolean(flag ?? true));

/** Fields missing from `row` keep their stored values. */
export async function upsertLocalUserRow(db: LocalDb, row: LocalUserRow): Promise<void> {
  // One time serves both columns of a new row that brings none. On an update `created_at` is left
  // alone.
  const updatedAt = row.updated_at ?? nowIso();
  await db.run(
    `INSERT INTO users (id, username, email, phone, role, first_name, last_name, country_code, account_kind,
                        must_complete_profile, is_active, created_at, updated_at)
     VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, COALESCE(?10, 0), ?11, ?12, ?13)
     ON CONFLICT (id) DO UPDATE SET
       username = ?2, email = COALESCE(?3, email), phone = COALESCE(?4, phone), role = COALESCE(?5, role),
       first_name = COALESCE(?6, first_name), last_name = COALESCE(?7, last_name),
       country_code = COALESCE(?8, country_code), account_kind = COALESCE(?9, account_kind),
       must_complete_profile = COALESCE(?10, must_complete_profile), is_active = ?11, updated_at = ?13`,
    [
      row.id,
      row.username ?? null,
      row.email || null,
      normalizePhoneDigits(row.phone) || row.phone || null,
      row.role || null,
      row.first_name || null,
      row.last_name || null,
      row.country_code || null,
      row.account_kind || null,
      row.must_complete_profile == null ? null : Number(row.must_complete_profile),
      activeFlag(row.is_active),
      row.created_at ?? updatedAt,
      updatedAt,
    ],
  );
}

/**
 * Missing fields do not keep their stored values: a row without status or permissions is saved as
 * 'active' with '{}'. An active row also clears `deleted_at`, which brings a deleted membership
 * back; an inactive one leaves it.
 */
export async function upsertLocalStoreMemberRow(db: LocalDb, row: LocalStoreMemberRow): Promise<void> {
  const updatedAt = row.updated_at ?? nowIso();
  // The dates fall back in a chain. With just `updated_at` given, the invitation and its
  // acceptance both get that time.
  const invitedAt = row.invited_at ?? updatedAt;
  await db.run(
    `INSERT INTO store_members (id, store_id, user_id, role, status, permissions, invited_by, invited_at, accepted_at,
                                is_active, created_at, updated_at)
     VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12)
     ON CONFLICT (id) DO UPDATE SET
       store_id = ?2, user_id = ?3, role = ?4, status = ?5, permissions = ?6, invited_by = ?7, invited_at = ?8,
       accepted_at = ?9, is_active = ?10, updated_at = ?12, deleted_at = CASE WHEN ?10 THEN NULL ELSE deleted_at END`,
    [
      row.id,
      row.store_id,
      row.user_id,
      row.role,
      row.status ?? 'active',
      row.permissions ?? '{}',
      row.invited_by ?? null,
      invitedAt,
      row.accepted_at ?? invitedAt,
      activeFlag(row.is_active),
      row.created_at ?? updatedAt,
      updatedAt,
    ],
  );
  // Runs after the write, so a failed write does not cost the user the membership they had. For
  // outlet s1 and user u1 it deletes 'member-s1-u1', unless that is the very row just saved.
  await db.run(SQL_DROP_DEVICE_MADE_MEMBER, [row.store_id, row.user_id, row.id]);
}
