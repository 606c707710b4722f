/*
 * Keeps the queue's counts up to date for a component. They are read at once, every 15 seconds,
 * and when an event says that no sync is running.
 */
import { useEffect, useState } from 'react';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { NOT_READ_YET, readQueueCounts } from '#services/sync/health/queue-counts.ts';
import { useDecider } from './use-sync-access.ts';

const POLL_MS = 15_000;

export function useQueueSummary(isOnline: boolean, refreshes = 0) {
  const [counts, setCounts] = useState(NOT_READ_YET);
  const decider = useDecider();
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when the network comes or goes, or when asked
  useEffect(() => {
    // Cleared by the cleanup, so that a read still under way cannot overwrite the counts of the
    // effect that follows.
    let current = true;
    let last = counts;
    async function read() {
      last = await readQueueCounts(decider, last);
      if (current) setCounts(last);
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
