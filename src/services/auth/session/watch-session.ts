import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { subscribeToNetworkStatus } from '#platform/network.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import {
  getOdStaffSession,
  installOdStaffSessionListener,
  isOdStaffEmbedRequest,
  subscribeOdStaffSession,
} from '../console-session.ts';
import { offerOnlineReconnect } from '../sign-in/reconnect.ts';
import { subscribeCrossTabAuthReload } from './cross-tab.ts';
import { enforceIdleLogoutIfDue } from './idle-logout.ts';
import { installQuitSignOutGuard } from './shutdown.ts';

function signInAsConsoleOwner(): void {
  const owner = getOdStaffSession()?.owner;
  if (!owner) return;
  const user = { ...owner, username: owner.username ?? owner.id, role: 'owner' };
  useAuthStore.setState({ user, isAuthenticated: true, isLoading: false, authMode: 'online', error: null });
}

function watchIdleTime(): void {
  const check = () => void attempt('[SessionPolicy] Idle check failed', () => enforceIdleLogoutIfDue());
  setInterval(check, MINUTE_MS);
  document.addEventListener('visibilitychange', check);
  useAuthStore.subscribe((now, before) => now.isAuthenticated && !before.isAuthenticated && check());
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
  subscribeToNetworkStatus(() => void offerOnlineReconnect());
}
