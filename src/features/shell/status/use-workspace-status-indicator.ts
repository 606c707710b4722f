import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import type { QueueCounts } from '#services/sync/health/queue-kind.ts';
import { useAttentionStore } from '#stores/attention-store.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useSyncAttentionStore } from '#stores/sync-attention-store.ts';
import { type Indicator, resolveIndicator } from './indicator.ts';

const POLL_MS = 15_000;

function useQueueCounts(isOnline: boolean): QueueCounts {
  const [counts, setCounts] = useState({ pending: 0, processing: 0, failed: 0, needsReview: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when the network comes or goes
  useEffect(() => {
    let current = true;
    async function read() {
      const summary = await attempt('[WorkspaceStatus] Could not count the outbox', getSummary);
      if (summary && current) setCounts(summary);
    }
    void read();
    const timer = setInterval(read, POLL_MS);
    const unsubscribe = syncEvents.subscribe((isSyncing) => isSyncing || read());
    return () => {
      current = false;
      clearInterval(timer);
      unsubscribe();
    };
  }, [isOnline]);
  return counts;
}

export function useWorkspaceStatusIndicator({ extraSyncing = false } = {}): Indicator {
  const { isOnline } = useNetworkStatus();
  const sync = useSyncAttentionStore();
  const attention = useAttentionStore();
  const summary = useQueueCounts(isOnline);
  const needsPasscode = useAuthStore((state) => state.authMode === 'reauth_required');
  const isSyncing = sync.isSyncing || extraSyncing;
  return resolveIndicator({ ...attention, ...sync, isSyncing, isOnline, needsPasscode, summary });
}
