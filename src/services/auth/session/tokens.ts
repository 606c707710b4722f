/*
 * Keeps the access token, refresh token, session id and user identity in secure storage, which is
 * the only state these functions share. A sign-in writes the tokens as one set and a sign-out
 * clears them as one set, so parts of two sessions do not mix. Readers can ask either whether
 * credentials exist at all or whether the access token is still good. A renewal writes the access
 * token alone, after checking that the session it started under still stands.
 */
import { firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isSessionTokenExpired } from './session-token.ts';

export interface SessionTokens {
  token: string;
  refresh_token?: string | null;
  session_id?: string | null;
}

export async function storeTokens({ token, refresh_token, session_id }: SessionTokens): Promise<void> {
  // A reply without a refresh token or session id clears the stored one. Otherwise the new access
  // token would sit beside leftovers of the previous session.
  const refreshToken = firstText(refresh_token);
  const sessionId = firstText(session_id);
  await Promise.all([
    secureStorage.setAuthToken(token),
    refreshToken ? secureStorage.setRefreshToken(refreshToken) : secureStorage.clearRefreshToken(),
    sessionId ? secureStorage.setAuthSessionId(sessionId) : secureStorage.clearAuthSessionId(),
  ]);
}

export async function clearTokens(): Promise<void> {
  await Promise.all([
    secureStorage.clearAuthToken(),
    secureStorage.clearRefreshToken(),
    secureStorage.clearAuthSessionId(),
  ]);
}

export async function readTokens(): Promise<{ token: string | null; refreshToken: string | null }> {
  return { token: await secureStorage.getAuthToken(), refreshToken: await secureStorage.getRefreshToken() };
}

export async function hasStoredCredentials(): Promise<boolean> {
  const { token, refreshToken } = await readTokens();
  // Presence is enough here: an expired token still counts, since there is still a session to end
  // or renew.
  return Boolean(token || refreshToken);
}

/**
 * A missing token, or one without a readable expiry, counts as expired and so as not usable.
 */
export const hasUsableToken = async (): Promise<boolean> => !isSessionTokenExpired(await secureStorage.getAuthToken());

export async function storeIdentity(user: { id: string; username: string }): Promise<void> {
  await Promise.all([secureStorage.setUserId(user.id), secureStorage.setUsername(user.username)]);
}

/** Runs a request that returns a new access token. The token is dropped if the session ended meanwhile. */
export async function withTokenRenewal<T extends { token?: string } | null>(request: () => Promise<T>): Promise<T> {
  // Has to be read before the request, because the user may change while the reply is on its way.
  const userId = await secureStorage.getUserId();
  const reply = await request();
  // Missing credentials mean a sign-out, another user id means that somebody else has signed in.
  // In both cases, storing the reply would revive a closed session or hand one user's token to
  // another.
  const sessionStands = (await hasStoredCredentials()) && (await secureStorage.getUserId()) === userId;
  if (reply?.token && sessionStands) await secureStorage.setAuthToken(reply.token);
  return reply;
}
