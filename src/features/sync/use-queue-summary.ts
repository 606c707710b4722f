import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import type { SyncQueueSummary } from '#services/outbox/types.ts';

const POLL_MS = 15_000;

/** Zeros until the first read; a read that fails leaves the last one in place. */
export function useQueueSummary(isOnline: boolean, refreshes = 0): SyncQueueSummary {
  const [counts, setCounts] = useState({ pending: 0, processing: 0, failed: 0, synced: 0, total: 0, needsReview: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when the network comes or goes, or when asked
  useEffect(() => {
    let current = true;
    async function read() {
      const summary = await attempt('[SyncQueue] Could not count the outbox', getSummary);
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
  }, [isOnline, refreshes]);
  return counts;
}
