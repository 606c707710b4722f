// A device that has not synced for a day no longer knows stock, prices or who may sell, so it becomes read-only.
import { getAppState, setAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { isTransactionHandle } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { HOUR_MS, MINUTE_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { cloudNowMs } from '#services/cloud/clock.ts';
import { lastAcceptedUploadAtKeyForStore, successfulSyncFreshnessKeys } from '#services/outbox/state-keys.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';

export const OFFLINE_READONLY_CAP_HOURS = 24;
export function getOfflineReadOnlyMessage(online?: boolean, { escalated = false } = {}): string {
  if (online === false) return 'Been offline a while — view only. Reconnect to sync and resume.';
  if (online && escalated) return 'Still catching up — view only until sync finishes.';
  return 'Welcome back — your device is catching up.';
}

export class OfflineReadOnlyError extends UserError {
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

async function readAcceptedUpload(db: LocalDb): Promise<number | null> {
  const storeId = await secureStorage.getCurrentStoreId();
  return storeId ? parseTimeMs(await getAppState(lastAcceptedUploadAtKeyForStore(storeId), db)) : null;
}

/** A till whose sales go up is no device that was away, whatever else the cloud fails to do. */
async function getLastInTouchMs(db?: LocalDb): Promise<number | null> {
  const times = await Promise.all([
    attempt('[SessionPolicy] Failed to read the last accepted upload', () => withLocalDb(readAcceptedUpload, db)),
    getLastSuccessfulSyncMs(db),
  ]);
  return Math.max(0, ...times.map((time) => time ?? 0)) || null;
}

/** Being back online is not enough: the block lasts until a sync has succeeded. */
export const isOfflineMutationBlockedAt = (now: number, online: boolean, lastSyncMs: number | null): boolean =>
  lastSyncMs === null ? !online : now - lastSyncMs >= OFFLINE_READONLY_CAP_HOURS * HOUR_MS;

export async function isOfflineMutationBlocked(now = nowMs(), db?: LocalDb): Promise<boolean> {
  // The stored times can only be later, so a sale need not read them.
  const { lastSyncAt } = useSyncAttentionStore.getState();
  if (lastSyncAt && !isOfflineMutationBlockedAt(now, false, lastSyncAt)) return false;
  return isOfflineMutationBlockedAt(now, await isOnline(), await getLastInTouchMs(db));
}

export const isOfflineSalesBlocked = isOfflineMutationBlocked;

/** The cloud has just taken changes or a report of this device. After a day away that ends no block. */
export async function noteAcceptedUpload(): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  if (storeId && !(await isOfflineMutationBlocked()))
    await setAppState(lastAcceptedUploadAtKeyForStore(storeId), toIso(Math.max(nowMs(), cloudNowMs())));
}

export const STALE_SYNC_CATCHUP_ESCALATE_MS = 3 * MINUTE_MS;

let catchingUpSince: number | null = null;

/** Call whenever the block is read; true once the device has been online and view-only for long. */
export function isCatchingUpForLong(isCatchingUp: boolean): boolean {
  catchingUpSince = isCatchingUp ? (catchingUpSince ?? nowMs()) : null;
  return catchingUpSince !== null && nowMs() - catchingUpSince >= STALE_SYNC_CATCHUP_ESCALATE_MS;
}

export function getStaleSyncBannerTone(online: boolean, escalated = false): 'warning' | 'danger' | 'info' {
  if (!online) return 'warning';
  return escalated ? 'danger' : 'info';
}

export const getOfflineSalesBlockMessage = getOfflineReadOnlyMessage;

const mayWrite = new WeakSet<LocalDb>();

/** For what a sync sets right by itself: the block lasts until one has succeeded. Holds for this transaction only. */
export const liftOfflineReadOnly = (db: LocalDb): void => void mayWrite.add(db);

/** Inside a transaction, pass its `db`: what it has asked once holds until it ends. */
export async function assertCanMutateOffline(db?: LocalDb): Promise<void> {
  if (db && mayWrite.has(db)) return;
  if (await isOfflineMutationBlocked(nowMs(), db)) {
    const online = await isOnline();
    throw new OfflineReadOnlyError(getOfflineReadOnlyMessage(online, { escalated: isCatchingUpForLong(online) }));
  }
  if (isTransactionHandle(db)) mayWrite.add(db);
}
