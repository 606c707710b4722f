/*
 * Looks up an outlet's owner in the local rows: the lowest `rowid` wins among several owners, and
 * a failed query is logged and answered with null.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';

export function getStoreOwner(storeId: string, db?: LocalDb): Promise<Row<'users'> | null> {
  const sql = `SELECT u.* FROM store_members m JOIN users u ON u.id = m.user_id
    WHERE m.store_id = ? AND m.role = 'owner' ORDER BY m.rowid LIMIT 1`;
  return withLocalDb((db) => db.first<Row<'users'>>(sql, [storeId]), db).catch((error) => {
    console.warn('[StoreService] Failed to get store owner', error);
    return null;
  });
}
