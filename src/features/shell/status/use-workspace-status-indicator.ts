import { useQueueSummary } from '#features/sync/use-queue-summary.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { useAttentionStore } from '#stores/attention-store.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useSyncAttentionStore } from '#stores/sync-attention-store.ts';
import { type Indicator, resolveIndicator } from './indicator.ts';

export function useWorkspaceStatusIndicator({ extraSyncing = false } = {}): Indicator {
  const { isOnline } = useNetworkStatus();
  const sync = useSyncAttentionStore();
  const attention = useAttentionStore();
  const summary = useQueueSummary(isOnline);
  const needsPasscode = useAuthStore((state) => state.authMode === 'reauth_required');
  const isSyncing = sync.isSyncing || extraSyncing;
  return resolveIndicator({ ...attention, ...sync, isSyncing, isOnline, needsPasscode, summary });
}
