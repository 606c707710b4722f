import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { type ChangeCounts, countChangesWaiting, NO_CHANGES } from '#services/outbox/whole-changes.ts';
import { useDecider } from './use-sync-access.ts';

const POLL_MS = 15_000;

/** Zeros until the first read; a read that fails leaves the last one in place. */
export function useQueueSummary(isOnline: boolean, refreshes = 0): ChangeCounts {
  const [counts, setCounts] = useState(NO_CHANGES);
  const decider = useDecider();
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when the network comes or goes, or when asked
  useEffect(() => {
    let current = true;
    async function read() {
      const summary = await attempt('[SyncQueue] Could not count the outbox', () => countChangesWaiting(decider));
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
  }, [isOnline, refreshes, decider]);
  return counts;
}
