import { registerActionSheet } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { authHooks, type SessionEnd } from '#services/auth/hooks.ts';
import { clearSessionPolicyActivity } from '#services/auth/session/activity.ts';
import { rememberOutlet } from '#services/auth/session/outlet-state.ts';
import { storeIdentity, storeTokens } from '#services/auth/session/tokens.ts';
import { login } from '#services/auth/sign-in/login.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import { wireApiToSession } from '../../src/start/auth.ts';

const replaceAddress = router.replace;

/** An unsigned access token, good for an hour unless `payload` says otherwise. */
export function sessionToken(payload: object = {}): string {
  const json = JSON.stringify({ exp: Date.now() / 1000 + 3600, ...payload });
  return `e30.${Buffer.from(json).toString('base64url')}.unsigned`;
}

/**
 * A page that has just loaded: nothing in memory, while storage and database stay. Answers what the session goes on
 * to do: the titles of its alerts (each is answered with its first button), its routes, and how each till was released.
 */
export function resetSession() {
  const seen = { alerts: [] as string[], routes: [] as string[], ends: [] as SessionEnd[] };
  wireApiToSession();
  useAuthStore.setState(useAuthStore.getInitialState());
  useSessionLockStore.getState().unlock();
  useOnlineReconnectStore.getState().dismiss();
  invalidateUserStoresCache();
  clearSessionPolicyActivity();
  router.replace = (href) => {
    if (typeof href === 'string') seen.routes.push(href);
    replaceAddress(href);
  };
  authHooks.hang({ releaseTill: async (end) => void seen.ends.push(end) });
  registerActionSheet((request) => {
    if (!request) return;
    seen.alerts.push(request.title);
    request.buttons[0]?.onPress?.();
  });
  return seen;
}

/** Somebody is signed in at an outlet, with no cloud asked and no row written. */
export async function pretendSignedIn({ userId = 'user-1', storeId = 'store-1', role = 'cashier' } = {}) {
  const user = { id: userId, username: userId, role };
  await storeTokens({ token: sessionToken({ sub: userId, ctx: { store_id: storeId, role } }) });
  await storeIdentity(user);
  await rememberOutlet(userId, storeId);
  useAuthStore.setState({
    user,
    isAuthenticated: true,
    isLoading: false,
    authMode: 'online',
    currentStoreId: storeId,
    selectedStore: { id: storeId, name: 'Store', currency_code: 'GHS' },
    cachedStoreIds: await secureStorage.getStoreIdsForUser(userId),
  });
}

/**
 * Signs a demo person in the way the sign-in screen does, on a device that `resetDevice(cloud.apiUrl)` has pointed at
 * a test cloud. It downloads nothing.
 */
export async function signInAs(person: DemoPersonKey = 'akosua', outlet: DemoOutletKey = 'adum') {
  const { id: userId, phone, passcode } = DEMO_PEOPLE[person];
  const storeId = DEMO_OUTLETS[outlet].id;
  wireApiToSession();
  await login(phone, passcode, storeId);
  return { userId, storeId };
}
