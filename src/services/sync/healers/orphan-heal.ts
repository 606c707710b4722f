import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';

const CONFIRM_ORPHANS = `UPDATE transactions SET synced = 1
  WHERE synced = 0 AND upload_intent = 0 AND deleted_at IS NULL AND NOT EXISTS (
    SELECT 1 FROM sync_queue WHERE entity_type = 'transactions'
      AND entity_id IN (transactions.id, transactions.store_id || ':' || transactions.id))`;

/** A transaction that was neither made nor changed here came from the cloud, whatever its flag says. */
export async function healUnconfirmedTransactionOrphans(db?: LocalDb): Promise<number> {
  const { changes } = await withLocalDb((db) => db.run(CONFIRM_ORPHANS), db);
  if (changes > 0) console.info(`[transactionOrphanHeal] Marked ${changes} server-sourced transaction(s) synced`);
  return changes;
}
