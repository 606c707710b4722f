import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { SessionEnd, SessionEndCause } from '../hooks.ts';
import { clearSessionPolicyActivity } from './activity.ts';
import { outboxTokens, revokeServerSession } from './server-session.ts';
import { clearSessionStateOnLogout, describeSessionEnd, SIGNED_OUT } from './session-cleanup.ts';
import { clearTokens, readTokens } from './tokens.ts';
import { failureText, trackedAction } from './tracked-action.ts';

/** After this the request continues in the background, so a slow network delays neither the next cashier nor a quit. */
const REVOKE_WAIT_MS = 1.5 * SECOND_MS;

async function revokeStoredSession({ userId }: SessionEnd): Promise<void> {
  const { token, refreshToken } = await readTokens();
  if (!(token || refreshToken) || !(await isOnline())) return;
  const revoking = attempt('[AuthService] Server logout unavailable; clearing local session', () =>
    revokeServerSession(token, refreshToken, userId),
  );
  await withTimeoutOr(revoking, REVOKE_WAIT_MS, undefined);
}

const forgetTokens = async () => (await outboxTokens()).forgetAuthorTokens(await isOnline());

/** Without a cause it is the user's own "Log out", the one sign-out that wipes cart and parked tills. */
export function logout(cause: SessionEndCause = 'logout'): Promise<void> {
  return trackedAction(async () => {
    const end = await describeSessionEnd(cause);
    await revokeStoredSession(end);
    await secureStorage.clear();
    clearSessionPolicyActivity();
    useAuthStore.setState({ ...SIGNED_OUT, deviceAuthStatus: null });
    await clearSessionStateOnLogout(end);
    await attempt('[AuthService] Failed to forget author tokens', forgetTokens);
  }, failureText('Logout failed'));
}

/** Ends the session on this device alone. The outlet is remembered for the next sign-in. */
export async function invalidateSession(reason?: string, cause: SessionEndCause = 'expired'): Promise<void> {
  const end = await describeSessionEnd(cause);
  await Promise.all([
    clearTokens(),
    secureStorage.clearUserId(),
    secureStorage.clearUsername(),
    secureStorage.clearLegacyGlobalStoreId(),
  ]);
  useAuthStore.setState(({ currentStoreId, selectedStore, cachedStoreIds }) => ({
    ...SIGNED_OUT,
    error: reason || 'Session expired',
    currentStoreId: currentStoreId ?? selectedStore?.id ?? null,
    cachedStoreIds,
    deviceAuthStatus: null,
  }));
  await clearSessionStateOnLogout(end);
}

/** For sign-outs that nobody asked for and that must happen even when `logout` fails. */
export async function forceLogout(cause: SessionEndCause, reason: string): Promise<void> {
  try {
    await logout(cause);
  } catch (error) {
    console.warn('[AuthStore] logout() failed; invalidating session locally', error);
    await invalidateSession(reason, cause);
    clearSessionPolicyActivity();
  }
}
