// The calls that trade credentials for a server session, and the storing of that session.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import type { AuthUser } from '#stores/auth-store.ts';
import { findLocalUserIdsByPhone, saveSignedInUser } from '../passcodes/login-phones.ts';
import { endOfflineMembership } from '../passcodes/seed.ts';
import type { PasscodeMeta } from '../passcodes/stored-passcode.ts';
import { membershipRefusalReason } from '../permissions/permission-notice.ts';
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

interface PasscodeCredentials {
  phone: string;
  passcode: string;
  storeId?: string | null;
}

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

/** Makes the reply this device's session, in place of whoever's it held. */
export async function storeAuthData(reply: LoginResponse, { loginPhone }: { loginPhone?: string } = {}): Promise<void> {
  const previousUserId = await secureStorage.getUserId();
  const previous = await readTokens();
  if (previousUserId && previousUserId !== reply.user.id) {
    await clearSessionStateForUserSwitch(previousUserId, reply.user.id);
  }
  invalidateUserStoresCache();
  await secureStorage.clearLegacyGlobalStoreId();
  await Promise.all([storeTokens(reply), storeIdentity(reply.user)]);

  if (previous.refreshToken && previous.refreshToken !== firstText(reply.refresh_token)) {
    void attempt('[AuthService] Superseded session revocation unavailable', () =>
      revokeServerSession(previous.token, previous.refreshToken),
    );
  }
  await attempt('[AuthService] Failed to save user to local DB:', () =>
    withLocalDb((db) => saveSignedInUser(db, reply.user, loginPhone)),
  );
}

/** Somebody whom the server turns away for their membership must not get in by "Try Offline". */
async function postCredentials(path: string, body: object, closeOfflineDoor: (reason: string) => Promise<void>) {
  try {
    return await apiClient.post<LoginResponse>(path, body);
  } catch (error) {
    const reason = membershipRefusalReason(error);
    if (reason) await attempt('[AuthService] Failed to end offline access', () => closeOfflineDoor(reason));
    throw error;
  }
}

/** Stores nothing: the caller decides whether the session is the one it wanted. */
export function requestLogin({ phone, passcode, storeId }: PasscodeCredentials): Promise<LoginResponse> {
  return postCredentials('/auth/login-passcode', { phone, passcode, storeId: storeId || undefined }, async (reason) => {
    const [userId] = await withLocalDb((db) => findLocalUserIdsByPhone(db, phone));
    if (userId) await endOfflineMembership(userId, storeId || null, reason);
  });
}

/** Stores nothing, like `requestLogin`. */
export async function requestMemberLogin(memberId: string, passcode: string): Promise<LoginResponse> {
  const reply = await postCredentials('/auth/store/store-login', { member_id: memberId, passcode }, async (reason) => {
    const member = await getRow('store_members', memberId);
    if (member) await endOfflineMembership(member.user_id, member.store_id, reason);
  });
  return {
    ...reply,
    user: { ...reply.user, username: reply.user.username || `member-${memberId}`, phone: reply.user.phone ?? '' },
    store: reply.store ?? (reply.store_id ? { id: reply.store_id, name: '' } : null),
    membershipId: reply.membershipId ?? memberId,
  };
}

export const requestRegistration = (body: Registration): Promise<LoginResponse> =>
  apiClient.post('/auth/register', body);

/** Who may sign in on a shared till at the outlet with this code. */
export const getStoreMembers = (storeCode: string): Promise<SharedTillMembers> =>
  apiClient.get(apiPath`/auth/store/${storeCode}/members`);
