import { useSyncExternalStore } from 'react';
import { type SyncHealth, syncEvents } from '#services/outbox/sync-events.ts';

/** Whether a cycle runs, and how sync fares. */
export const useSync = (): Readonly<SyncHealth> =>
  useSyncExternalStore(syncEvents.subscribeHealth, syncEvents.getState);
