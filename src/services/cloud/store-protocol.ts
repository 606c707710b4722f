import { deleteAppState, setAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber } from '#lib/values.ts';
import { lastBootstrapKey } from './bootstrap-metadata.ts';

// Each outlet runs a numbered version of the rules by which its data is synced.

/** 0 when it is not known. */
export async function getLocalStoreProtocolVersion(storeId: string, db?: LocalDb): Promise<number> {
  const sql = 'SELECT store_protocol_version AS version FROM store_settings WHERE store_id = ?';
  const row = await withLocalDb((db) => db.first<{ version: unknown }>(sql, [storeId]), db).catch((error) => {
    console.warn('[storeProtocol] Failed to read the protocol version:', error);
    return null;
  });
  return firstNumber(row?.version) ?? 0;
}

export function persistStoreProtocolVersion(storeId: string, version: number, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await db.run('UPDATE store_settings SET store_protocol_version = ? WHERE store_id = ?', [version, storeId]);
      await setAppState(`store_protocol_version:${storeId}`, String(version), db);
    },
    { db, label: 'store-protocol-version' },
  );
}

/** @public */
export const isLocalProtocolStale = async (storeId: string, serverVersion: number, db?: LocalDb): Promise<boolean> =>
  (await getLocalStoreProtocolVersion(storeId, db)) < serverVersion;

/** The outlet's next download will not be skipped as fresh. */
export async function invalidateBootstrapFreshness(storeId: string, db?: LocalDb): Promise<void> {
  try {
    await deleteAppState(lastBootstrapKey(storeId), db);
  } catch (error) {
    console.warn('[storeProtocol] Failed to invalidate bootstrap freshness:', error);
  }
}
