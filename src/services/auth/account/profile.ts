/*
 * Reads and changes the signed-in user's profile at the server and keeps the copies on this device
 * in step: the identity in secure storage and the row in the local `users` table. Reading prefers
 * the local row and turns to the server when the identity or the row is missing. Both server paths
 * note the user id before the request and compare it afterwards, because the session can change
 * hands during the wait. Local writes run through `attempt`, so a failed copy does not spoil a
 * server answer.
 */
import { getRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { upsertLocalUserRow } from '../passcodes/local-users.ts';
import { requireToken } from '../session/require-token.ts';
import { hasUsableToken, storeIdentity, withTokenRenewal } from '../session/tokens.ts';

type ProfileChanges = Partial<Pick<AuthUser, 'username' | 'email' | 'first_name' | 'last_name'>>;

/**
 * Null means that there was no usable token, no user in the reply, or a different user by the time
 * it came. A failed request throws instead, which `getCurrentUser` catches with `attempt`.
 */
export async function refreshProfileFromServer(): Promise<AuthUser | null> {
  if (!(await hasUsableToken())) return null;
  const askedFor = await secureStorage.getUserId();
  const reply = await apiClient.get<{ user?: AuthUser } | null>('/auth/profile', undefined, {
    skipSessionInvalidation: true,
  });
  const user = reply?.user;
  // A late reply must not write the previous user's profile into the next user's session.
  if (!user || (await secureStorage.getUserId()) !== askedFor) return null;
  // The two copies are attempted separately: if storing the identity fails, the local row is still
  // tried, and the caller gets the user either way.
  await attempt('[AuthService] Failed to persist recovered user identity:', () => storeIdentity(user));
  await attempt('[AuthService] Failed to mirror refreshed profile locally:', () =>
    withDbTransaction((db) => upsertLocalUserRow(db, user)),
  );
  return user;
}

async function readLocalUser(id: string, username: string): Promise<AuthUser | null> {
  const row = await getRow('users', id);
  // The local column holds a number, so only 1 becomes true; 0 and null become false. The username
  // from secure storage fills in where the row has none.
  return row && { ...row, username: row.username ?? username, must_complete_profile: row.must_complete_profile === 1 };
}

/** The user behind a usable token: from this device where it can, else from the server. */
export async function getCurrentUser(): Promise<AuthUser | null> {
  if (!(await hasUsableToken())) return null;
  const id = await secureStorage.getUserId();
  const username = await secureStorage.getUsername();
  // Without both values there is neither a key for the local row nor a name to fall back on, so
  // only the server can help.
  if (!id || !username) {
    return (await attempt('[AuthService] Failed to recover user identity from API:', refreshProfileFromServer)) ?? null;
  }
  // A missing row and a failed read both fall through to the server. If that yields nothing
  // either, for example without a network, the bare id and username still keep the person signed
  // in.
  return (
    (await attempt('[AuthService] Failed to fetch user from local DB:', () => readLocalUser(id, username))) ??
    (await attempt('[AuthService] Failed to fetch user from API:', refreshProfileFromServer)) ?? { id, username }
  );
}

/** Unlike `upsertLocalUserRow`, this also clears the fields that the user has cleared. */
function mirrorProfile(user: AuthUser): Promise<void> {
  // `||` turns an emptied email or name into null, so the upsert overwrites the old value. `phone`
  // and `role` use `??`, which replaces only a missing value.
  const row = {
    id: user.id,
    username: user.username,
    email: user.email || null,
    phone: user.phone ?? null,
    role: user.role ?? null,
    first_name: user.first_name || null,
    last_name: user.last_name || null,
    updated_at: nowIso(),
  };
  return withDbTransaction((db) => upsertRow('users', row, db));
}

export async function updateProfile(changes: ProfileChanges): Promise<{ token: string; user: AuthUser }> {
  await requireToken('Not authenticated', 401);
  const askedFor = await secureStorage.getUserId();
  const reply = await withTokenRenewal(() =>
    apiClient.patch<{ token: string; user: AuthUser }>('/auth/profile', changes),
  );
  // This may run before the session check below: the row is keyed by the id in the reply, so it is
  // right whoever is signed in now.
  await attempt('[AuthService] Failed to mirror updated profile locally:', () => mirrorProfile(reply.user));
  // The caller would put the previous user in the place of the next.
  if ((await secureStorage.getUserId()) !== askedFor) throw new UserError('Somebody else has signed in since.');
  // Secure storage holds one username, that of the current session, so it is written only after
  // the check above. Changes without a username leave it alone.
  if (changes.username) await secureStorage.setUsername(changes.username);
  return reply;
}

export async function updatePassword(change: { currentPassword: string; newPassword: string }): Promise<void> {
  await requireToken('Not authenticated', 401);
  await apiClient.patch('/auth/change-password', change);
}
