/*
 * Reads an outlet's timezone setting and passes it through `resolveStoreTimezone`, which gets
 * undefined when there is no settings row.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';

export async function loadStoreTimezone(storeId: string, db?: LocalDb): Promise<string> {
  const sql = 'SELECT timezone FROM store_settings WHERE store_id = ?';
  const row = await withLocalDb((db) => db.first<{ timezone: string | null }>(sql, [storeId]), db);
  return resolveStoreTimezone(row?.timezone);
}
