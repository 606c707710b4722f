import { useEffect, useEffectEvent } from 'react';
import { syncEvents } from '#services/outbox/sync-events.ts';

/** Calls `onEnd` each time a sync run has ended. */
export function useSyncEnd(onEnd: () => unknown): void {
  const ended = useEffectEvent(onEnd);
  useEffect(
    () =>
      syncEvents.subscribe((isSyncing) => {
        if (!isSyncing) ended();
      }),
    [],
  );
}
