// What a person can do about a feed that seems to have missed something.
import { withDbTransaction } from '#db/transaction.ts';
import { HOUR_MS, nowMs, toIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { clearOplogCursor } from '../pull/oplog-cursor.ts';
import { clearPullCursor, readPullCursor, rewindPullCursor } from '../pull/pull-cursor.ts';
import { clearSyncRecoveryState } from './recovery-state.ts';

function syncSoon(): void {
  triggerForegroundSync('manual').catch((error) =>
    console.error('[backgroundSync] Sync after full resync failed', error),
  );
}

/** Forgets where the pull stood: the next one reads the feed from its start. @public */
export async function forceFullResync({ autoSync = true } = {}): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  await withDbTransaction(async (db) => {
    await clearPullCursor(storeId, db);
    await clearOplogCursor(storeId, db);
    await clearSyncRecoveryState(storeId, db);
  });
  if (autoSync) syncSoon();
}

/** The next pull fetches the last `hours` again. */
export async function resetSyncCursor(hours = 24, { autoSync = true } = {}): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  if (!storeId) return;
  await rewindPullCursor(toIso(nowMs() - hours * HOUR_MS), storeId);
  if (autoSync) syncSoon();
}

/** @public */
export const getSyncCursor = async (): Promise<string | null> =>
  readPullCursor(await secureStorage.getCurrentStoreId());
