import { isOnline } from '#platform/network.ts';
import { isSyncInProgress, triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useOnlineReconnectStore } from '#stores/online-reconnect-store.ts';
import { openDeviceSyncRecoveryWizard, useSyncAttentionStore } from '#stores/sync-attention-store.ts';

async function needsPasscodeFirst(): Promise<boolean> {
  const { authMode } = useAuthStore.getState();
  return (authMode === 'offline' || authMode === 'reauth_required') && isOnline();
}

/** The sync that a user asks for. One that was refused has fetched nothing, so it takes no warning away. */
export async function pullNow(): Promise<void> {
  if (isSyncInProgress()) return;
  if (await needsPasscodeFirst()) return useOnlineReconnectStore.getState().open();
  const { markPendingPull, clearPendingPull } = useSyncAttentionStore.getState();
  try {
    const { pullError, pullSuccess, pullRan } = await triggerForegroundSync();
    if (openDeviceSyncRecoveryWizard()) return;
    if (pullError) markPendingPull('sync_failed');
    else if (pullSuccess && pullRan) clearPendingPull();
  } catch (error) {
    console.error('[CustomTabBar] Manual pull failed', error);
    markPendingPull('sync_failed');
  }
}
