/*
 * Gathers network, sync, attention, queue and sign-in state into one input for resolveIndicator,
 * which makes the choice.
 */
import { useQueueSummary } from '#features/sync/use-queue-summary.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { type Indicator, resolveIndicator } from './indicator.ts';

export function useWorkspaceStatusIndicator({ extraSyncing = false } = {}): Indicator {
  const { isOnline } = useNetworkStatus();
  const sync = useSyncAttentionStore();
  const attention = useAttentionStore();
  const summary = useQueueSummary(isOnline);
  const needsPasscode = useAuthStore((state) => state.authMode === 'reauth_required');
  const isSyncing = sync.isSyncing || extraSyncing;
  // The named values come after the spreads to win over store fields of the same name. Otherwise
  // the store's isSyncing would undo extraSyncing.
  return resolveIndicator({ ...attention, ...sync, isSyncing, isOnline, needsPasscode, summary });
}
