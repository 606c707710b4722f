// The number that a user signed in with may differ from the one in their record, so the device remembers it.
import { setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { normalizePhoneDigits, phonesMatch } from '#lib/phone.ts';
import { type LocalUserRow, upsertLocalUserRow } from './local-users.ts';

const KEY_PREFIX = 'offline_login_phone:';

/** The remembered phone of the user `u`. */
export const SQL_LOGIN_PHONE = `(SELECT value FROM app_state WHERE key = '${KEY_PREFIX}' || u.id)`;

/** Writes the user's row and remembers the phone they typed, else the one in their record. */
export async function saveSignedInUser(db: LocalDb, user: LocalUserRow, loginPhone?: string | null): Promise<void> {
  const digits = normalizePhoneDigits(loginPhone || user.phone);
  await upsertLocalUserRow(db, { ...user, phone: digits || user.phone, is_active: true });
  if (digits) await setAppState(KEY_PREFIX + user.id, digits, db);
}

/** Everybody on this device whom the number fits; those who have signed in with it come first. */
export async function findLocalUserIdsByPhone(db: LocalDb, phone: string): Promise<string[]> {
  const users = await db.all<{ id: string; phone: string | null; login_phone: string | null }>(
    `SELECT u.id, u.phone, ${SQL_LOGIN_PHONE} AS login_phone FROM users u`,
  );
  const remembered = users.filter((user) => phonesMatch(user.login_phone, phone));
  const recorded = users.filter((user) => phonesMatch(user.phone, phone));
  return [...new Set([...remembered, ...recorded].map((user) => user.id))];
}
