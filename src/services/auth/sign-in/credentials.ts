// The calls that trade credentials for a server session, and the storing of that session.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { getDeviceSecret } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { type ApiRequestOptions, apiPath } from '#services/cloud/api-request.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { findLocalUserIdsByPhone, saveSignedInUser } from '../passcodes/login-phones.ts';
import { endOfflineMembership } from '../passcodes/seed.ts';
import { forgetRefusedPasscode, type PasscodeMeta } from '../passcodes/stored-passcode.ts';
import { membershipRefusalReason } from '../permissions/refusals.ts';
import { isOwnerLikeRole } from '../permissions/roles.ts';
import { revokeServerSession } from '../session/server-session.ts';
import { clearSessionStateForUserSwitch } from '../session/session-cleanup.ts';
import { readTokens, type SessionTokens, storeIdentity, storeTokens } from '../session/tokens.ts';
import { invalidateUserStoresCache } from '../user-stores.ts';

export interface LoginResponse extends SessionTokens {
  user: AuthUser;
  store?: { id: string; name: string } | null;
  /** From a shared till, where `store` may be missing. */
  store_id?: string;
  membershipId?: string | null;
  passcode?: PasscodeMeta | null;
}

/**
 * Without a `storeId`, a passcode that fits several outlets is answered with a 409 that lists the
 * choices.
 */
interface PasscodeCredentials {
  phone: string;
  passcode: string;
  storeId?: string | null;
}

/**
 * `password` is also what `register` passes on as the passcode to be kept for offline sign-in.
 */
export interface Registration {
  phone: string;
  username: string;
  password: string;
  otp_verification_token?: string;
  email?: string;
  country_code?: string;
  first_name?: string;
  defer_profile_completion?: boolean;
}

interface SharedTillMembers {
  store: { name: string };
  members: { id: string; displayName: string; role: string }[];
}

/** Stores the reply as this device's session, replacing any earlier one. */
export async function storeAuthData(reply: LoginResponse, { loginPhone }: { loginPhone?: string } = {}): Promise<void> {
  // The old user and tokens are read first, because the writes below replace them and the
  // revocation still needs them.
  const previousUserId = await secureStorage.getUserId();
  const previous = await readTokens();
  // Null both when the same user signs in again and when nobody was stored; in either case no user
  // switch takes place.
  const leavingId = previousUserId === reply.user.id ? null : previousUserId;
  // Has to finish before the new tokens and identity are written, so that clearing the old user's
  // state can't take the new session with it.
  if (leavingId) await clearSessionStateForUserSwitch(leavingId, reply.user.id);
  invalidateUserStoresCache();
  await secureStorage.clearLegacyGlobalStoreId();
  await Promise.all([storeTokens(reply), storeIdentity(reply.user)]);

  // A reply that carries the same refresh token continues the same session, and revoking it would
  // end the one just stored. The revocation is not awaited, so a slow server does not hold up the
  // sign-in.
  if (previous.refreshToken && previous.refreshToken !== firstText(reply.refresh_token)) {
    void attempt('[AuthService] Superseded session revocation unavailable', () =>
      revokeServerSession(previous.token, previous.refreshToken, leavingId),
    );
  }
  // The session is stored by now, so trouble with the local database is kept from failing the
  // sign-in.
  await attempt('[AuthService] Failed to save user to local DB:', () =>
    withLocalDb((db) => saveSignedInUser(db, reply.user, loginPhone)),
  );
}

/** Whoever the server refuses, for their passcode or their membership, must not get in by "Try Offline". */
async function postCredentials(
  path: string,
  body: JsonRecord & { passcode: string },
  findLocally: () => Promise<{ userIds: string[]; storeId: string | null }>,
  options?: ApiRequestOptions,
): Promise<LoginResponse> {
  try {
    const sent = { ...body, device_secret: getDeviceSecret() ?? undefined };
    return await apiClient.post<LoginResponse>(path, sent, undefined, options);
  } catch (error) {
    // A membership refusal decides first, whatever its status. Without one, a 401 means a refused
    // passcode. Other errors, such as a lost connection or the 409 that asks for an outlet, leave
    // the offline data untouched.
    const reason = membershipRefusalReason(error);
    if (!reason && !hasApiStatus(error, 401)) throw error;
    // The lookup belongs inside the guarded step: if it fails, the caller still gets the server's
    // refusal below and not a database error.
    await attempt('[AuthService] Failed to end offline access', async () => {
      const { userIds, storeId } = await findLocally();
      // The refused passcode is passed along so that a typing error does not delete a stored
      // passcode that differs from it. One phone number can belong to several local users, hence
      // the loop; a membership refusal is applied to the first one found.
      if (!reason) for (const userId of userIds) await forgetRefusedPasscode(userId, body.passcode);
      else if (userIds[0]) await endOfflineMembership(userIds[0], storeId, reason);
    });
    throw error;
  }
}

/** Stores no session: the caller decides whether it is the one it wanted. */
export function requestLogin(
  { phone, passcode, storeId }: PasscodeCredentials,
  options?: ApiRequestOptions,
): Promise<LoginResponse> {
  // Handed over as a function because the database is needed only after a refusal.
  const findLocally = async () => ({
    userIds: await withLocalDb((db) => findLocalUserIdsByPhone(db, phone)),
    storeId: storeId || null,
  });
  return postCredentials(
    '/auth/login-passcode',
    { phone, passcode, storeId: storeId || undefined },
    findLocally,
    options,
  );
}

/** For somebody who is signed in already: where the cloud asks which outlet, any of theirs will do. */
export async function requestLoginAgain(
  credentials: PasscodeCredentials,
  options?: ApiRequestOptions,
): Promise<LoginResponse> {
  try {
    return await requestLogin(credentials, options);
  } catch (error) {
    // With choices for a cashier role and then an owner-like role, the second is taken; with no
    // owner-like role, the first. For an error other than a 409 the list is empty, no store id
    // results, and the original error is thrown again.
    const choices = hasApiStatus(error, 409) ? asRecords(asRecord(asRecord(error).payload).choices) : [];
    const choice = choices.find(({ role }) => isOwnerLikeRole(firstText(role))) ?? choices[0];
    const storeId = firstText(asRecord(choice?.store).id);
    if (!storeId) throw error;
    // Outside the try block, so a refusal of this second request goes to the caller and there is
    // no third attempt.
    return requestLogin({ ...credentials, storeId }, options);
  }
}

/** Stores no session, like `requestLogin`. */
export async function requestMemberLogin(
  memberId: string,
  passcode: string,
  options?: ApiRequestOptions,
): Promise<LoginResponse> {
  // A member without a row on this device yields no user ids, and a refusal then has nothing to
  // delete.
  const findLocally = async () => {
    const member = await getRow('store_members', memberId);
    return { userIds: member ? [member.user_id] : [], storeId: member?.store_id ?? null };
  };
  const reply = await postCredentials(
    '/auth/store/store-login',
    { member_id: memberId, passcode },
    findLocally,
    options,
  );
  // Fills the gaps so that later steps can rely on one shape. A reply with `store_id` 's1' but no
  // `store` gets the store { id: 's1', name: '' }, and member 'm7' without a username becomes
  // 'member-m7'.
  return {
    ...reply,
    user: { ...reply.user, username: reply.user.username || `member-${memberId}`, phone: reply.user.phone ?? '' },
    store: reply.store ?? (reply.store_id ? { id: reply.store_id, name: '' } : null),
    membershipId: reply.membershipId ?? memberId,
  };
}

/**
 * Does not go through `postCredentials`, so a refused registration leaves stored passcodes and
 * memberships alone.
 */
export const requestRegistration = (body: Registration): Promise<LoginResponse> =>
  apiClient.post('/auth/register', body);

const STORE_CODE_KEY = 'shared_till:store_code';

/** The last one that led somewhere. A till stays where it is when its cashiers change. */
export const lastStoreCode = (): string => keyValueStorage.getItem(STORE_CODE_KEY) ?? '';

/** Who may sign in on a shared till at the outlet with this code. */
export async function getStoreMembers(storeCode: string): Promise<SharedTillMembers> {
  const found = await apiClient.get<SharedTillMembers>(apiPath`/auth/store/${storeCode}/members`);
  // Runs after the request has succeeded, so a code the server rejects does not replace the
  // remembered one. Trouble with the storage must not cost the caller the member list.
  attemptSync('[AuthService] Failed to remember the store code', () =>
    keyValueStorage.setItem(STORE_CODE_KEY, storeCode),
  );
  return found;
}
