/*
 * Keeps one salted passcode hash per user, so that the device can check a passcode without a
 * network. Storing writes a new salt and hash over the old row, and the same comparison that
 * checks a passcode also decides whether a refused one may be deleted. The row also carries the
 * server's rotation flag, which can be asked for on its own.
 */
import { withLocalDb } from '#db/connection.ts';
import { deleteRow, getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { randomHex, sha256Hex } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { firstNumber, isFlagOn } from '#lib/values.ts';

export interface PasscodeMeta {
  requires_rotation?: boolean;
  version?: number;
  last_rotated_at?: string | null;
}

/**
 * Works on the text, so leading zeros count: "000123" passes, while "12345" and "12345a" do not.
 */
export const isSixDigits = (passcode: string): boolean => /^\d{6}$/.test(passcode);

/**
 * Every stored hash depends on this exact salt, colon and passcode layout; with another one, no
 * existing row would match.
 */
const hashPasscode = (salt: string, passcode: string): string => sha256Hex(`${salt}:${passcode}`);

/**
 * A row with an empty salt matches nothing. Only the stored hash is trimmed and lower-cased, so
 * the computed one has to be lower-case hex already.
 */
export const matchesHash = (stored: { passcode_salt: string; passcode_hash: string }, passcode: string): boolean =>
  stored.passcode_salt !== '' &&
  hashPasscode(stored.passcode_salt, passcode) === stored.passcode_hash.trim().toLowerCase();

/** For a passcode that the server has just accepted. Only its salted hash is kept. */
export async function storePasscode(
  db: LocalDb,
  userId: string,
  passcode: string,
  meta?: PasscodeMeta | null,
): Promise<void> {
  // A fresh salt each time gives the same passcode a different hash on every sign-in.
  const salt = randomHex(16);
  // Runs on the caller's connection, so it commits or rolls back with the caller's other writes. A
  // missing, zero or negative version is stored as 1.
  await db.run(
    `INSERT OR REPLACE INTO user_passcodes (user_id, passcode_hash, passcode_salt, algorithm, version,
                                            requires_rotation, last_rotated_at, updated_at, updated_by)
     VALUES (?1, ?2, ?3, 'sha256', ?4, ?5, ?6, ?7, ?1)`,
    [
      userId,
      hashPasscode(salt, passcode),
      salt,
      Math.max(1, firstNumber(meta?.version) ?? 1),
      Number(isFlagOn(meta?.requires_rotation)),
      meta?.last_rotated_at ?? null,
      nowIso(),
    ],
  );
}

/** For a passcode that the server has just refused. A mistyped one matches no hash and deletes nothing. */
export async function forgetRefusedPasscode(userId: string, passcode: string): Promise<void> {
  // Reading and deleting share one transaction, so a passcode stored in between cannot be lost.
  await withDbTransaction(async (db) => {
    const stored = await getRow('user_passcodes', userId, db);
    if (stored && matchesHash(stored, passcode)) await deleteRow('user_passcodes', userId, db);
  }, {});
}

/** Whether this device can check the passcode of this person. */
export const hasPasscode = async (userId: string, db?: LocalDb): Promise<boolean> =>
  Boolean((await getRow('user_passcodes', userId, db))?.passcode_hash);

export async function isPasscodeRotationPending(userId: string): Promise<boolean> {
  // A user without a stored passcode gives no row, and so counts as having no rotation pending.
  const row = await withLocalDb((db) =>
    db.first('SELECT 1 FROM user_passcodes WHERE user_id = ? AND requires_rotation = 1', [userId]),
  );
  return row !== null;
}
