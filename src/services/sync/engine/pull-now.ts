import { openDeviceSyncRecoveryWizard, useSyncAttentionStore } from '#stores/sync-attention-store.ts';
import { isSyncInProgress, triggerForegroundSync } from './triggers.ts';

/** The sync that a user asks for. One that was refused has fetched nothing, so it takes no warning away. */
export async function pullNow(): Promise<void> {
  if (isSyncInProgress()) return;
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
