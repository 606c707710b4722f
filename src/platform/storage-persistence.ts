/*
 * Finds out whether the browser promises to keep this app's storage, and how much of it is used.
 * Both ways of asking go through `takeSnapshot`; they differ only in whether the browser is asked
 * for the promise when it has not given it. Each finished snapshot replaces the cached one, which
 * can be read without waiting.
 */
import { singleFlight } from '#lib/async.ts';
import { nowIso } from '#lib/time.ts';

const TAG = '[storagePersistence]';

export type StoragePersistenceState = 'persisted' | 'denied' | 'unsupported' | 'unknown';

export interface StoragePersistenceSnapshot {
  state: StoragePersistenceState;
  usageBytes: number | null;
  quotaBytes: number | null;
  checkedAt: string;
}

/** Older engines offer only some of it. */
type Manager = Partial<StorageManager>;

/**
 * Null until the first snapshot is complete.
 */
let cached: StoragePersistenceSnapshot | null = null;

async function request(manager: Manager): Promise<StoragePersistenceState> {
  if (!manager.persist) return 'unsupported';
  if (await manager.persist()) {
    console.info(`${TAG} Browser granted persistent storage`);
    return 'persisted';
  }
  console.warn(`${TAG} Browser refused persistent storage — unsynced sales could be evicted under storage pressure`);
  return 'denied';
}

async function readState(manager: Manager, ask: boolean): Promise<StoragePersistenceState> {
  if (!manager.persisted) return 'unsupported';
  try {
    if (await manager.persisted()) return 'persisted';
    // Without asking, `denied` means only that the promise has not been given. The `await` keeps a
    // rejected request inside this `try`, where it becomes `unknown`.
    return ask ? await request(manager) : 'denied';
  } catch (error) {
    console.warn(`${TAG} Persistence request failed`, error);
    return 'unknown';
  }
}

async function takeSnapshot(ask: boolean): Promise<StoragePersistenceSnapshot> {
  const manager: Manager = globalThis.navigator?.storage ?? {};
  // A missing or failing estimate leaves both numbers null and does not stop the check of the
  // state.
  const estimate = await manager.estimate?.().catch(() => undefined);
  cached = {
    state: await readState(manager, ask),
    usageBytes: estimate?.usage ?? null,
    quotaBytes: estimate?.quota ?? null,
    checkedAt: nowIso(),
  };
  return cached;
}

/** Asks the browser never to evict this app's storage, where the unsynced sales lie. */
export const ensureStoragePersistence = singleFlight(() => takeSnapshot(true));

export const getStoragePersistenceSnapshot = (): Promise<StoragePersistenceSnapshot> => takeSnapshot(false);

export const getCachedStoragePersistence = (): StoragePersistenceSnapshot | null => cached;
