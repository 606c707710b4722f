import { sharedDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';

/** A new device gets the movements of so many days. */
const KEEP_DAYS = 90;

const cutoff = (): string => toIso(nowMs() - KEEP_DAYS * DAY_MS);

const NOTES_AT_ONCE = 1000;

/** Notes about movements are for whoever looks into a fault. A sale gets its turn between two steps. */
export async function deleteOldStockNotes(): Promise<void> {
  const sql = `DELETE FROM inventory_audit WHERE created_at < ?
    AND rowid IN (SELECT rowid FROM inventory_audit ORDER BY rowid LIMIT ${NOTES_AT_ONCE})`;
  while ((await sharedDb.run(sql, [cutoff()])).changes === NOTES_AT_ONCE);
}

/** The newest of each product and place stays: it tells what was left there. */
export async function deleteOldMovements(storeId: string, db: LocalDb): Promise<number> {
  const { changes } = await db.run(
    `DELETE FROM inventory_adjustments AS old WHERE store_id = ?1 AND created_at < ?2 AND EXISTS (
       SELECT 1 FROM inventory_adjustments newer WHERE newer.product_id = old.product_id AND newer.store_id = ?1
         AND newer.location_id IS old.location_id AND newer.created_at > old.created_at)`,
    [storeId, cutoff()],
  );
  return changes;
}
