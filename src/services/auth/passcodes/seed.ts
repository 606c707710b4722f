// What an online sign-in leaves on the device, so that the next one can do without a network.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { deviceMadeMemberId, SQL_DROP_DEVICE_MADE_MEMBER } from './local-users.ts';
import { saveSignedInUser } from './login-phones.ts';
import { isSixDigits, type PasscodeMeta, storePasscode } from './stored-passcode.ts';

interface MembershipSeed {
  /** The outlet's id. */
  id: string;
  name?: string | null;
  membershipId?: string | null;
  /** The job at that outlet, where it is known. Never the role of the account. */
  role?: string | null;
}

/** The server has just named the membership as active. A known row keeps its permissions. */
async function seedMembership(db: LocalDb, userId: string, seed: MembershipSeed): Promise<void> {
  if (!seed.membershipId) return;
  const now = nowIso();
  await db.run('INSERT OR IGNORE INTO stores (id, name, created_at, updated_at) VALUES (?1, ?2, ?3, ?3)', [
    seed.id,
    firstText(seed.name) ?? 'Store',
    now,
  ]);
  await db.run(
    `INSERT INTO store_members (id, store_id, user_id, role, invited_by, invited_at, accepted_at, created_at, updated_at)
     VALUES (?1, ?2, ?3, COALESCE(?4, (SELECT role FROM store_members WHERE id = ?6), 'staff'), ?3, ?5, ?5, ?5, ?5)
     ON CONFLICT (id) DO UPDATE SET
       role = COALESCE(?4, role), status = 'active', is_active = 1, deleted_at = NULL, updated_at = ?5`,
    [seed.membershipId, seed.id, userId, seed.role || null, now, deviceMadeMemberId(seed.id, userId)],
  );
  await db.run(SQL_DROP_DEVICE_MADE_MEMBER, [seed.id, userId, seed.membershipId]);
}

export async function seedOfflinePasscodeAfterLogin(input: {
  user: AuthUser;
  passcode: string;
  loginPhone?: string | null;
  store?: { id: string; name?: string | null } | null;
  membershipId?: string | null;
  role?: string | null;
  passcodeMeta?: PasscodeMeta | null;
}): Promise<void> {
  const { user, passcode, store, membershipId, role } = input;
  if (!isSixDigits(passcode)) return;
  await attempt('[passcodeService] Failed to seed offline passcode after login', () =>
    withDbTransaction(async (db) => {
      await saveSignedInUser(db, user, input.loginPhone);
      await storePasscode(db, user.id, passcode, input.passcodeMeta);
      if (store) await seedMembership(db, user.id, { id: store.id, name: store.name, membershipId, role });
    }, {}),
  );
}

/** `stores` is the server's whole list: an outlet that is no longer on it stops opening offline. */
export async function seedOfflineMembershipsForUser(userId: string, stores: MembershipSeed[]): Promise<void> {
  if (!stores.some((store) => store.membershipId)) return;
  await attempt('[passcodeService] Failed to seed offline memberships for user', () =>
    withDbTransaction(async (db) => {
      for (const store of stores) await seedMembership(db, userId, store);
      await db.run(`UPDATE store_members SET is_active = 0 WHERE user_id = ? AND store_id NOT IN ${SQL_LIST}`, [
        userId,
        listOf(stores.map((store) => store.id)),
      ]);
    }, {}),
  );
}

/** Blocks offline sign-in at an outlet where the server refused the user; with a null `storeId`, at every outlet. */
export async function endOfflineMembership(userId: string, storeId: string | null, reason?: string): Promise<void> {
  await withDbTransaction(
    (db) =>
      db.run(
        `UPDATE store_members SET status = ?3, updated_at = ?4
         WHERE user_id = ?1 AND store_id = COALESCE(?2, store_id) AND status = 'active'`,
        [userId, storeId, reason === 'suspended' ? 'suspended' : 'revoked', nowIso()],
      ),
    {},
  );
}
