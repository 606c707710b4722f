/*
 * Keeps one health record in memory, with a copy in key-value storage, and tells listeners when it
 * changes. The record is loaded at first use. `updateHealth` merges changes into a new object,
 * derives the status, saves it and then signals; the `record…` and `set…` helpers go through it.
 * `emit` only switches the syncing flag and signals without saving.
 */
import { createSignal } from '#lib/signal.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

export interface SyncHealth {
  status: 'healthy' | 'syncing' | 'warning' | 'error';
  isSyncing: boolean;
  lastSuccessfulSync: string | null;
  pendingCount: number;
  failedCount: number;
  needsReviewCount: number;
  lastError: string | null;
}

const STORAGE_KEY = 'sync:health_state';

const INITIAL: SyncHealth = {
  status: 'healthy',
  isSyncing: false,
  lastSuccessfulSync: null,
  pendingCount: 0,
  failedCount: 0,
  needsReviewCount: 0,
  lastError: null,
};

/**
 * `INITIAL` fills in fields that the saved record lacks. The syncing flag is forced to false,
 * since a cycle saved as running did not survive the restart.
 */
const load = (): SyncHealth => ({ ...INITIAL, ...asRecord(keyValueStorage.getItem(STORAGE_KEY)), isSyncing: false });

/**
 * The worst state wins: 6 failures are an error, 1 to 5 a warning, and so are 11 pending rows but
 * not 10. Syncing shows only when none of these holds.
 */
function statusOf({ failedCount, pendingCount, isSyncing }: SyncHealth): SyncHealth['status'] {
  if (failedCount > 5) return 'error';
  if (pendingCount > 10 || failedCount > 0) return 'warning';
  return isSyncing ? 'syncing' : 'healthy';
}

let loaded: SyncHealth | undefined;
const health = () => (loaded ??= load());
const syncingChanged = createSignal<boolean>('[syncEvents]');
const healthChanged = createSignal<SyncHealth>('[syncEvents]');

function updateHealth(changes: Partial<SyncHealth>): void {
  const next = { ...health(), ...changes };
  // The status is derived last, so one passed in `changes` has no effect.
  loaded = { ...next, status: statusOf(next) };
  // When storage fails, the new record still holds in memory and listeners are still told.
  try {
    keyValueStorage.setJson(STORAGE_KEY, loaded);
  } catch (error) {
    console.warn('[syncEvents] Failed to save health state:', error);
  }
  healthChanged.emit(loaded);
}

/** Tells screens when a cycle starts and ends, and keeps the health record across restarts. */
export const syncEvents = {
  /** Reads the saved record again. */
  init(): void {
    loaded = load();
  },
  /** The same object until something changes, so React can compare it. */
  getState: (): Readonly<SyncHealth> => health(),
  emit(isSyncing: boolean): void {
    // Set before either signal, so a listener that calls `getState` sees the new flag.
    loaded = { ...health(), isSyncing };
    syncingChanged.emit(isSyncing);
    healthChanged.emit(health());
  },
  updateHealth,
  recordSyncSuccess: (at?: string | null) => updateHealth({ lastSuccessfulSync: at ?? nowIso() }),
  // Adds one to the last known count; the next published summary replaces it with the outbox's
  // own. An empty message also becomes 'Sync failed'.
  recordSyncFailure: (message?: string | null) =>
    updateHealth({ failedCount: health().failedCount + 1, lastError: message || 'Sync failed' }),
  setPendingCount: (pendingCount: number) => updateHealth({ pendingCount }),
  subscribe: syncingChanged.subscribe,
  /** Unlike `subscribe`, calls the listener at once. */
  subscribeHealth(listener: (health: SyncHealth) => void): () => void {
    listener(health());
    return healthChanged.subscribe(listener);
  },
};
