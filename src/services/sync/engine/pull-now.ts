import { isOnline } from '#platform/network.ts';
import { isSyncInProgress, triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { openDeviceSyncRecoveryWizard, useSyncAttentionStore } from '#state/sync-attention-store.ts';

/** Nothing is sent or fetched before the user has entered it. */
async function asksForPasscode(): Promise<boolean> {
  const { authMode } = useAuthStore.getState();
  const isNeeded = (authMode === 'offline' || authMode === 'reauth_required') && (await isOnline());
  if (isNeeded) useOnlineReconnectStore.getState().open();
  return isNeeded;
}

/** A sync for a user who waits for it, and who is asked for the passcode also when only the sync finds out. */
export async function syncForUser<T>(sync: () => Promise<T>): Promise<T | null> {
  if (await asksForPasscode()) return null;
  const result = await sync();
  return (await asksForPasscode()) ? null : result;
}

/** The sync that a user asks for. One that was refused has fetched nothing, so it takes no warning away. */
export async function pullNow(): Promise<void> {
  if (isSyncInProgress()) return;
  const { markPendingPull, clearPendingPull } = useSyncAttentionStore.getState();
  try {
    const result = await syncForUser(triggerForegroundSync);
    if (!result) return;
    const { pullError, pullSuccess, pullRan } = result;
    if (openDeviceSyncRecoveryWizard()) return;
    if (pullError) markPendingPull('sync_failed');
    else if (pullSuccess && pullRan) clearPendingPull();
  } catch (error) {
    console.error('[CustomTabBar] Manual pull failed', error);
    markPendingPull('sync_failed');
  }
}
