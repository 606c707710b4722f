import { useSyncExternalStore } from 'react';
import { type SyncHealth, syncEvents } from '#services/sync/health/sync-events.ts';

/** Whether a cycle runs, and how sync fares. */
export const useSync = (): Readonly<SyncHealth> =>
  useSyncExternalStore(syncEvents.subscribeHealth, syncEvents.getState);
