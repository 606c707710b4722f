// A device that has not synced for a day no longer knows stock, prices or who may sell, so it becomes read-only.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { HOUR_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { successfulSyncFreshnessKeys } from '#services/outbox/state-keys.ts';
import { useSyncAttentionStore } from '#stores/sync-attention-store.ts';

export const OFFLINE_READONLY_CAP_HOURS = 24;
export function getOfflineReadOnlyMessage(online?: boolean, { escalated = false } = {}): string {
  if (online === false) return 'Been offline a while — view only. Reconnect to sync and resume.';
  if (online && escalated) return 'Still catching up — view only until sync finishes.';
  return 'Welcome back — your device is catching up.';
}

export class OfflineReadOnlyError extends Error {
  override name = 'OfflineReadOnlyError';
  constructor(message = getOfflineReadOnlyMessage()) {
    super(message);
  }
}

async function readStoredSyncTimes(db: LocalDb): Promise<(number | null)[]> {
  const keys = successfulSyncFreshnessKeys(await secureStorage.getCurrentStoreId());
  const rows = await db.all<{ value: string }>(`SELECT value FROM app_state WHERE key IN ${SQL_LIST}`, [listOf(keys)]);
  return rows.map((row) => parseTimeMs(row.value));
}

export async function getLastSuccessfulSyncMs(db?: LocalDb): Promise<number | null> {
  const stored = await attempt('[SessionPolicy] Failed to read last successful sync', () =>
    withLocalDb(readStoredSyncTimes, db),
  );
  const times = [...(stored ?? []), useSyncAttentionStore.getState().lastSyncAt];
  return Math.max(0, ...times.map((time) => time || 0)) || null;
}

/** Being back online is not enough: the block lasts until a sync has succeeded. */
export const isOfflineMutationBlockedAt = (now: number, online: boolean, lastSyncMs: number | null): boolean =>
  lastSyncMs === null ? !online : now - lastSyncMs >= OFFLINE_READONLY_CAP_HOURS * HOUR_MS;

export const isOfflineMutationBlocked = async (now = nowMs(), db?: LocalDb): Promise<boolean> =>
  isOfflineMutationBlockedAt(now, await isOnline(), await getLastSuccessfulSyncMs(db));

export const isOfflineSalesBlocked = isOfflineMutationBlocked;

export const getOfflineSalesBlockMessage = getOfflineReadOnlyMessage;

const exempt = new WeakSet<LocalDb>();

/** For what a sync sets right by itself: the block lasts until one has succeeded. Holds for this transaction only. */
export const liftOfflineReadOnly = (db: LocalDb): void => void exempt.add(db);

/** Inside a transaction, pass its `db`. */
export async function assertCanMutateOffline(db?: LocalDb): Promise<void> {
  if (db && exempt.has(db)) return;
  if (await isOfflineMutationBlocked(nowMs(), db)) {
    throw new OfflineReadOnlyError(getOfflineReadOnlyMessage(await isOnline()));
  }
}
