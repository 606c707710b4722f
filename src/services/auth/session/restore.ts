import { whenDatabaseRests } from '#db/rest.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { type AuthStoreState, type AuthUser, useAuthStore } from '#state/auth-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { getCurrentUser } from '../account/profile.ts';
import { isOdStaffEmbedRequest } from '../console-session.ts';
import { recallDeviceAuth } from '../devices/device-authorization.ts';
import { hasPasscode, isPasscodeRotationPending } from '../passcodes/stored-passcode.ts';
import { isOutletDownloaded, restoreUserStoreState, runCriticalConvergence } from './outlet-state.ts';
import { ensureActiveServerSession } from './server-session.ts';
import { SIGNED_OUT } from './session-cleanup.ts';
import { enforceLoginAfterUncleanShutdown } from './shutdown.ts';

/** How long the start waits to renew an expired token: enough for a slow line, less than the splash's timeout. */
const RENEWAL_WAIT_MS = 6 * SECOND_MS;

async function readStoredSession(): Promise<Partial<AuthStoreState>> {
  const { selectedStore: inView } = useAuthStore.getState();
  const keptOutlet = inView && { selectedStore: inView, currentStoreId: inView.id };
  if (await isOnline()) await withTimeoutOr(ensureActiveServerSession(), RENEWAL_WAIT_MS, null);
  const user = await getCurrentUser();
  const withoutUser = { ...SIGNED_OUT, currentStoreId: await secureStorage.getCurrentStoreId(), ...keptOutlet };
  if (!user) return withoutUser;

  const restored = await attempt('[AuthStore] Failed to restore store state:', () => restoreUserStoreState(user.id));
  const outlet = { ...withoutUser, ...restored, ...keptOutlet };
  // A reload during the first download leads back to the outlet choice, not into an empty till.
  if (!inView && !(await isOutletDownloaded(outlet.currentStoreId))) outlet.selectedStore = null;
  if (outlet.currentStoreId) await recallDeviceAuth(outlet.currentStoreId);
  const mustRotate = await isPasscodeRotationPending(user.id);
  return {
    ...outlet,
    user,
    authMode: 'online',
    isAuthenticated: !mustRotate,
    requiresPasscodeRotation: mustRotate,
  };
}

/** Behind the register's goods, which nobody should have to wait for. */
function bringUpToDate({ user, selectedStore }: Partial<AuthStoreState>): void {
  whenDatabaseRests(async () => {
    const isStillOpen = () => {
      const now = useAuthStore.getState();
      return now.isAuthenticated && now.user?.id === user?.id && now.selectedStore?.id === selectedStore?.id;
    };
    if (!selectedStore || !isStillOpen()) return;
    const convergence = await runCriticalConvergence(selectedStore.id, 'session-restore');
    if (isStillOpen()) useAuthStore.setState(convergence);
  });
}

/** In the middle of a sign-up there is nothing that could open the lock. */
const hasNoPasscodeYet = async (user: AuthUser) =>
  user.must_complete_profile &&
  attempt('[AuthStore] Failed to look for a passcode', async () => !(await hasPasscode(user.id)));

/** Rebuilds the auth store from what the device holds. Runs once for each page load and never fails. */
export async function checkAuth(): Promise<void> {
  if (isOdStaffEmbedRequest()) return useAuthStore.setState({ isLoading: false });
  await enforceLoginAfterUncleanShutdown();
  useAuthStore.setState({ isLoading: true });
  const session = (await attempt('[AuthStore] Failed to restore the session', readStoredSession)) ?? SIGNED_OUT;
  // The start gives up on a slow restore and shows the sign-in, so somebody may be signed in by now.
  if (useAuthStore.getState().isAuthenticated) return;
  useAuthStore.setState(session);
  if (session.isAuthenticated) bringUpToDate(session);
  if (!session.user || (await hasNoPasscodeYet(session.user))) useSessionLockStore.getState().unlock();
}
