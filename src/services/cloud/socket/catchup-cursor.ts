import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { lastPullAtKeyForStore, SYNC_STATE_KEYS } from '#services/sync/health/state-keys.ts';

// The socket and the HTTP pull share one cursor for each outlet. It is never held in memory, where it would outlive
// a change of outlet or a wiped database.

export async function persistCatchupCursor(storeId: string, cursor: string): Promise<void> {
  try {
    await withDbTransaction(
      async (db) => {
        await setAppState(lastPullAtKeyForStore(storeId), cursor, db);
        await deleteAppState(SYNC_STATE_KEYS.LAST_PULL_AT, db);
      },
      { label: 'socket:cursor' },
    );
  } catch (error) {
    console.warn('[Socket] Failed to persist sync cursor', cursor, error);
  }
}

export async function readCatchupCursor(storeId: string): Promise<string | null> {
  try {
    const own = await getAppState(lastPullAtKeyForStore(storeId));
    if (own) return own;
    const ownerless = await getAppState(SYNC_STATE_KEYS.LAST_PULL_AT);
    if (ownerless) await persistCatchupCursor(storeId, ownerless);
    return ownerless;
  } catch (error) {
    console.warn('[Socket] Failed to read sync cursor', error);
    return null;
  }
}
