import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS, nowMs, waitLeftMs } from '#lib/time.ts';
import { subscribeToNetworkStatus } from '#platform/network.ts';
import { toStoredKey } from '#platform/secure-storage.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import {
  getOdStaffSession,
  installOdStaffSessionListener,
  isOdStaffEmbedRequest,
  subscribeOdStaffSession,
} from '../console-session.ts';
import { checkDeviceAuth, DEVICE_STATUS_KEY, recallDeviceAuth } from '../devices/device-authorization.ts';
import { membershipRefused, refreshEffectivePermissions } from '../permissions/grants.ts';
import { deviceDoubted, membershipDoubted } from '../permissions/refusals.ts';
import { subscribeCrossTabAuthReload } from './cross-tab.ts';
import { enforceIdleLogoutIfDue } from './idle-logout.ts';
import { offerOnlineReconnect } from './offer-reconnect.ts';
import { installQuitSignOutGuard } from './shutdown.ts';

const ASK_AGAIN_MS = 15 * MINUTE_MS;

function signInAsConsoleOwner(): void {
  const owner = getOdStaffSession()?.owner;
  if (!owner) return;
  const user = { ...owner, username: owner.username ?? 'merchant', phone: owner.phone ?? '', role: 'owner' };
  useAuthStore.setState({ user, isAuthenticated: true, isLoading: false, authMode: 'online', error: null });
}

function watchIdleTime(): void {
  const check = () => void attempt('[SessionPolicy] Idle check failed', () => enforceIdleLogoutIfDue());
  setInterval(check, MINUTE_MS);
  document.addEventListener('visibilitychange', check);
  useAuthStore.subscribe((now, before) => now.isAuthenticated && !before.isAuthenticated && check());
}

/** A suspended cashier is out with the next sync, whether or not a push message reaches this device. */
function watchMembership(): void {
  membershipDoubted.subscribe(() => {
    const [userId, storeId] = [useAuthStore.getState().user?.id, activeStoreId()];
    if (userId && storeId) void attempt('[MembershipLoss] Refused', () => refreshEffectivePermissions(storeId, userId));
  });
  membershipRefused.subscribe(({ storeId, userId, reason }) => {
    void attempt('[MembershipLoss] Failed to sign out', async () => {
      const { drainSyncThenLogout, isMembershipLossReason } = await import('./membership-loss.ts');
      const atTheTill = useAuthStore.getState().user?.id === userId && activeStoreId() === storeId;
      if (atTheTill && isMembershipLossReason(reason)) await drainSyncThenLogout({ reason, storeId });
    });
  });
}

/** Whichever screen hears of a block first: the route guard then leads to the wall. */
function watchDevice(): void {
  deviceDoubted.subscribe(() => {
    const storeId = activeStoreId();
    if (storeId) void attempt('[DeviceWall] Device check failed', () => checkDeviceAuth(storeId));
  });
  // Another tab has heard of a block, or of its end.
  globalThis.window?.addEventListener('storage', ({ key }) => {
    const storeId = activeStoreId();
    if (storeId && key?.startsWith(toStoredKey(DEVICE_STATUS_KEY)))
      void attempt('[DeviceWall] Device status not read', () => recallDeviceAuth(storeId));
  });
}

/** The timer covers what no network event reports: a server that recovers, and a prompt that was dismissed. */
function watchForTheServer(): void {
  const quiet = { sinceMs: 0, waitMs: ASK_AGAIN_MS };
  // On a line that comes and goes, the prompt would cover one sale after another and take the digits typed into them.
  const mayPrompt = () => waitLeftMs(quiet) === 0 && useCartStore.getState().items.length === 0;
  const offer = () => void attempt('[AuthStore] Could not offer to reconnect', () => offerOnlineReconnect(mayPrompt));
  subscribeToNetworkStatus(offer);
  useOnlineReconnectStore.subscribe((_, before) => {
    if (before.isOpen) quiet.sinceMs = nowMs();
  });
  // Only the prompt may wait: nothing goes up until the passcode is entered, and the notice says so.
  let isTold = false;
  useAuthStore.subscribe(({ authMode, offlineRecoveryMessage: notice }, before) => {
    isTold = authMode === 'reauth_required' && (isTold || notice !== null);
    if (authMode === 'reauth_required' && before.authMode !== authMode && !notice) offer();
  });
  setInterval(() => (mayPrompt() || !isTold) && offer(), MINUTE_MS);
}

/** Everything that watches over the session for as long as the page lives. */
export function watchSession(): void {
  if (typeof document === 'undefined') return;
  if (isOdStaffEmbedRequest()) {
    installOdStaffSessionListener();
    subscribeOdStaffSession(signInAsConsoleOwner);
    return;
  }
  installQuitSignOutGuard();
  subscribeCrossTabAuthReload();
  watchIdleTime();
  watchMembership();
  watchDevice();
  watchForTheServer();
}
