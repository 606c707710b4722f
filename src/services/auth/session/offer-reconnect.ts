// Apart from the reconnecting itself, which the lock brings along: this watches from the first screen on.
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { requireOnlineLogin, setAuthMode, setOfflineRecoveryMessage, useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { ensureActiveServerSession, isServerSessionUsable } from './server-session.ts';

function worksWithoutServerSession(): boolean {
  const { isAuthenticated, authMode } = useAuthStore.getState();
  return isAuthenticated && authMode !== 'online';
}

const serverAnswers = (): Promise<boolean> =>
  apiClient.get('/healthz', undefined, { skipSessionInvalidation: true }).then(
    () => true,
    (error) => error instanceof ApiError && (error.statusCode ?? 500) < 500,
  );

/** When the network is back: goes online by itself where the tokens allow, else a notice or a prompt asks for the passcode. */
export async function offerOnlineReconnect(mayPrompt: () => boolean = () => true): Promise<void> {
  if (!worksWithoutServerSession() || !(await isOnline())) return;
  const state = await ensureActiveServerSession();
  // With the network up and the server down, the passcode would be asked for in vain.
  if (state === 'missing' && !(await serverAnswers())) return;
  if (!worksWithoutServerSession()) return;
  if (isServerSessionUsable(state)) {
    // The session works again, so remove the "enter your passcode" notice.
    if (useAuthStore.getState().authMode === 'reauth_required') setOfflineRecoveryMessage(null);
    setAuthMode('online');
  }
  if (state === 'missing') {
    requireOnlineLogin();
    if (mayPrompt()) useOnlineReconnectStore.getState().open();
  }
}
