/*
 * Clears what a session or an outlet leaves behind in memory, in key-value storage and on the
 * till. A `SessionEnd` is described while the user and outlet can still be read, and is then
 * handed to the listeners and to the till. Sign-out and user switch share that path but treat
 * failure differently. An outlet switch ends no session and only moves the till. Sync is paused
 * while the till changes hands.
 */
import { attempt, attemptSync } from '#lib/attempt.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { hidePermissionDenied } from '#state/permission-denied-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { authHooks, outletEntered, type SessionEnd, type SessionEndCause, sessionEnded } from '../hooks.ts';
import { getStoreId } from '../store-context.ts';
import { invalidateUserStoresCache } from '../user-stores.ts';

/** Screen state that only makes sense within one session and outlet. */
const EPHEMERAL_KEY = /^pos-(ui|search|modal):/;

/**
 * Also merged into the auth store by itself on a user switch, so it must hold no user fields. The
 * cast keeps the empty list from being typed as one that can hold nothing.
 */
export const NO_OUTLET = {
  selectedStore: null,
  currentStoreId: null,
  cachedStoreIds: [] as string[],
  offlineRecoveryMessage: null,
  lastCriticalConvergenceAt: null,
  criticalConvergenceWarning: null,
};

export const SIGNED_OUT = {
  ...NO_OUTLET,
  user: null,
  isAuthenticated: false,
  authMode: null,
  isLoading: false,
  requiresPasscodeRotation: false,
};

/**
 * A storage failure here must not stop the rest of the clearing. The pattern needs the colon:
 * `pos-search:products` goes, `pos-searches` would stay.
 */
function removeEphemeralKeys(): void {
  attemptSync('[SessionCleanup] Failed to clear ephemeral UI keys', () => {
    for (const key of keyValueStorage.keys()) {
      if (EPHEMERAL_KEY.test(key)) keyValueStorage.removeItem(key);
    }
  });
}

/** Call this before any of the session's state is cleared. */
export async function describeSessionEnd(cause: SessionEndCause): Promise<SessionEnd> {
  // The stored user id comes first and the one in the auth store is the fallback. Work is given up
  // only on a logout or a user switch; any other cause, such as expiry or idling, keeps it.
  return {
    cause,
    userId: (await secureStorage.getUserId()) ?? useAuthStore.getState().user?.id ?? null,
    storeId: await getStoreId(),
    keepWork: cause !== 'logout' && cause !== 'user-switch',
  };
}

/**
 * Listeners of `sessionEnded` are told before the till is released. The release is awaited, so its
 * failure reaches the caller, and sync stays paused until it is done.
 */
async function clearSessionState(end: SessionEnd): Promise<void> {
  invalidateUserStoresCache();
  removeEphemeralKeys();
  hidePermissionDenied();
  useOnlineReconnectStore.getState().dismiss();
  useSessionLockStore.getState().unlock();
  sessionEnded.emit(end);
  await authHooks.releaseTill(end);
}

/**
 * A failure is logged and goes no further, so a sign-out can always finish, unlike a user switch.
 */
export async function clearSessionStateOnLogout(end: SessionEnd): Promise<void> {
  await attempt('[SessionCleanup] Error clearing logout state:', () => withSyncPaused(() => clearSessionState(end)));
}

/** A failure stops the sign-in: the next user must never find the last one's sale on the till. */
export function clearSessionStateForUserSwitch(previousUserId: string, nextUserId: string): Promise<void> {
  console.info('[SessionCleanup] User switch', { previousUserId, nextUserId });
  return withSyncPaused(async () => {
    // Nobody at the till: the last session ended by itself, as on a restart with an expired token, and its sales wait.
    const cause = useAuthStore.getState().user?.id === previousUserId ? 'user-switch' : 'expired';
    // The caller's id replaces the one that was looked up, since the end must be booked to the
    // previous user whatever storage or the auth store names. The description comes before the
    // clearing because it reads the outlet.
    const end = { ...(await describeSessionEnd(cause)), userId: previousUserId };
    await secureStorage.clearLegacyGlobalStoreId();
    await clearSessionState(end);
    const cachedStoreIds = await secureStorage.getStoreIdsForUser(nextUserId);
    // `cachedStoreIds` must follow the spread, or the empty list in NO_OUTLET would overwrite the
    // next user's outlets.
    useAuthStore.setState({ ...NO_OUTLET, cachedStoreIds, deviceAuthStatus: null });
  });
}

export async function clearSessionStateOnStoreSwitch(storeId: string): Promise<void> {
  // Entering the same outlet again leaves the cart and screen state alone, but `outletEntered` is
  // still emitted below. If binding the till fails, the error reaches the caller and no entry is
  // announced.
  if (useCartStore.getState().storeId !== storeId) {
    console.info('[SessionCleanup] Store switch', storeId);
    await withSyncPaused(async () => {
      await authHooks.bindTillToStore(storeId);
      removeEphemeralKeys();
    });
  }
  outletEntered.emit(storeId);
}
