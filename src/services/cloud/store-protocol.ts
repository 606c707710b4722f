import { deleteAppState, setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { lastBootstrapKey } from './bootstrap-metadata.ts';

// Each outlet runs a numbered version of the rules by which its data is synced.

export function persistStoreProtocolVersion(storeId: string, version: number, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await db.run('UPDATE store_settings SET store_protocol_version = ? WHERE store_id = ?', [version, storeId]);
      await setAppState(`store_protocol_version:${storeId}`, String(version), db);
    },
    { db, label: 'store-protocol-version' },
  );
}

/** The outlet's next download will not be skipped as fresh. */
export async function invalidateBootstrapFreshness(storeId: string, db?: LocalDb): Promise<void> {
  try {
    await deleteAppState(lastBootstrapKey(storeId), db);
  } catch (error) {
    console.warn('[storeProtocol] Failed to invalidate bootstrap freshness:', error);
  }
}
