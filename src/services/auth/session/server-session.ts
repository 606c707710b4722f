import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError, hasApiStatus, SERVERS_UNAVAILABLE_MESSAGE } from '#services/cloud/api-error.ts';
import { rememberDeviceBlocked } from '../devices/device-authorization.ts';
import { isDeviceBlocked } from '../devices/device-denial.ts';
import { clearTokens, hasUsableToken, type SessionTokens, storeTokens, withTokenRenewal } from './tokens.ts';

/** missing: only a sign-in helps. unavailable: the cloud could not be asked, and the tokens are kept. */
export type ServerSessionState = 'active' | 'refreshed' | 'missing' | 'unavailable';

const HANDLES_ITS_OWN_401 = { skipSessionInvalidation: true };

async function requestTokens(refresh_token: string): Promise<SessionTokens | 'refused' | 'unavailable'> {
  try {
    const reply = await apiClient.post<SessionTokens | null>(
      '/auth/refresh',
      { refresh_token },
      undefined,
      HANDLES_ITS_OWN_401,
    );
    if (reply?.token) return reply;
    console.warn('[AuthService] Refresh response did not contain an access token');
  } catch (error) {
    if (hasApiStatus(error, 401)) return 'refused';
    const storeId = isDeviceBlocked(error) && (await secureStorage.getCurrentStoreId());
    if (storeId) await rememberDeviceBlocked(storeId);
    console.warn('[AuthService] Server session refresh unavailable', error);
  }
  return 'unavailable';
}

/** One at a time: a refresh token is good for one use. */
const tradeRefreshToken = singleFlight(async (): Promise<ServerSessionState | 'refused'> => {
  const sent = await secureStorage.getRefreshToken();
  if (!sent) return 'missing';
  const reply = await requestTokens(sent);
  // A sign-out, a sign-in or another tab replaced the token meanwhile; storing the reply would undo that.
  if ((await secureStorage.getRefreshToken()) !== sent) return (await hasUsableToken()) ? 'active' : 'missing';
  if (reply === 'refused') {
    console.warn('[AuthService] Refresh session is no longer valid');
    await secureStorage.clearRefreshToken();
  }
  if (typeof reply === 'string') return reply;
  await storeTokens({ ...reply, session_id: firstText(reply.session_id, await secureStorage.getAuthSessionId()) });
  console.info('[AuthService] Server session refreshed');
  return 'refreshed';
});

export async function refreshSession(): Promise<ServerSessionState> {
  const state = await attempt('[AuthService] Server session refresh unavailable', async () => {
    const outcome = await tradeRefreshToken();
    if (outcome !== 'refused') return outcome;
    await clearTokens();
    return 'missing';
  });
  return state ?? 'unavailable';
}

export const isServerSessionUsable = (state: ServerSessionState): boolean =>
  state === 'active' || state === 'refreshed';

const IN_USE_FOR_MS = 5 * MINUTE_MS;

let lastUse: { session: string; at: number } | null = null;

const currentSession = async () => [await secureStorage.getUserId(), await secureStorage.getAuthSessionId()].join();

/** Sync has just sent or fetched something in the present session. */
export async function noteSessionInUse(): Promise<void> {
  lastUse = { session: await currentSession(), at: nowMs() };
}

/** A 401 to any other call is then that call's own fault. */
export const isSessionInUse = async (): Promise<boolean> =>
  lastUse !== null && msSince(lastUse.at) < IN_USE_FOR_MS && lastUse.session === (await currentSession());

let rejectedToken: string | null = null;

/** Marks an unexpired token that the cloud refused and no refresh replaced, so that it is treated as missing. */
export function noteTokenRejected(token: string | null): void {
  rejectedToken = token;
}

export const isTokenRejected = async (): Promise<boolean> =>
  rejectedToken !== null && rejectedToken === (await secureStorage.getAuthToken());

/** For the API client after a 401. Keeps a refused access token, or the client would not end the session. */
export async function renewRejectedToken(): Promise<boolean> {
  const token = await secureStorage.getAuthToken();
  const outcome = await tradeRefreshToken();
  // An earlier page may have had the refresh refused. Without one, a 401 proves nothing where sync has just used the token.
  if (outcome === 'refused' || (outcome === 'missing' && !(await isSessionInUse()))) noteTokenRejected(token);
  if (outcome !== 'unavailable') return outcome !== 'refused' && isServerSessionUsable(outcome);
  throw new ApiError(SERVERS_UNAVAILABLE_MESSAGE, undefined, undefined, undefined, API_ERROR_REASON.SERVER_UNREACHABLE);
}

export async function ensureActiveServerSession(): Promise<ServerSessionState> {
  if (await isTokenRejected()) return 'missing';
  return (await hasUsableToken()) ? 'active' : refreshSession();
}

interface StoreContextReply {
  token?: string;
  store?: { id: string; name: string };
}

/** Makes the outlet current on this device and, where it can, binds the server session to it. Never fails. */
export async function switchStoreContext(
  storeId: string | null | undefined,
  merchantId?: string | null,
): Promise<StoreContextReply | null> {
  if (!storeId) return null;
  const reply = await attempt(
    '[AuthService] switchStoreContext failed; continuing with local store binding',
    async () => {
      await secureStorage.setCurrentStoreId(storeId);
      if (!(await isOnline()) || !(await hasUsableToken())) return null;
      const body = { store_id: storeId, merchant_id: merchantId || undefined };
      return withTokenRenewal(async () => {
        const bound = await apiClient.post<StoreContextReply | null>(
          '/auth/context',
          body,
          undefined,
          HANDLES_ITS_OWN_401,
        );
        // Outlet entry does not wait for a slow answer, so another outlet may be open by now.
        return (await secureStorage.getCurrentStoreId()) === storeId ? bound : null;
      });
    },
  );
  return reply ?? null;
}

/** Fetched here, as the sign-in screen needs none of it. */
export const outboxTokens = () => import('#services/outbox/forget-tokens.ts');

/**
 * Ends a session at the server. The request outlives a page that is closing. `userId`: who has worked here until now, so that
 * nobody else can send something as theirs.
 */
export async function revokeServerSession(
  token?: string | null,
  refreshToken?: string | null,
  userId?: string | null,
): Promise<void> {
  const look = async () => (userId ? (await outboxTokens()).hasWork(userId) : undefined);
  const has_unsent = await attempt('[AuthService] Could not look into the outbox', look);
  await apiClient.post(
    '/auth/logout',
    { refresh_token: refreshToken ?? undefined, has_unsent },
    token ? { Authorization: `Bearer ${token}` } : undefined,
    { ...HANDLES_ITS_OWN_401, keepalive: true },
  );
}
