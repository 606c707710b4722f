/*
 * Rebuilds an outlet's sales from its transactions after a pull, inside one transaction. Sales
 * marked for repair go first, each losing its mark only once it has enough lines; a sampled pass
 * then looks for others. Listeners are told after the transaction, and only if something was
 * repaired.
 */
import { deleteAppState, listAppState } from '#db/app-state.ts';
import { localDataEvents } from '#db/events.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';

/**
 * With three live transaction items and two sale items this returns no row. Surplus sale items
 * pass.
 */
const SALE_IS_WHOLE = `SELECT 1 FROM sales WHERE id = ?1
  AND (SELECT count(*) FROM sale_items WHERE sale_id = ?1 AND deleted_at IS NULL)
   >= (SELECT count(*) FROM transaction_items WHERE transaction_id = ?1 AND deleted_at IS NULL)`;

async function repairSales(db: LocalDb, storeId: string): Promise<number> {
  const prefix = `sales_projection_repair:${storeId}:`;
  let repaired = 0;
  for (const { key } of await listAppState(prefix, db)) {
    const saleId = key.slice(prefix.length);
    await legacyLocalToSales(db, storeId, saleId, { repairProjection: true });
    // The mark stays, so a later pull tries this sale again.
    if (!(await db.first(SALE_IS_WHOLE, [saleId]))) continue;
    await deleteAppState(key, db);
    repaired += 1;
  }
  return repaired + (await legacyLocalToSales(db, storeId, null, { reach: 'sample' }));
}

/** Rebuilds the sales that are marked as lacking lines, and those that are missing altogether. */
export async function repairSalesProjectionAfterPull(storeId: string): Promise<void> {
  try {
    const repaired = await withDbTransaction((db) => repairSales(db, storeId), { label: 'pull:repairSales' });
    if (repaired === 0) return;
    localDataEvents.emit({
      tables: ['sales', 'sale_items', 'sale_returns'],
      source: 'background-sync',
      reason: 'legacy-local-to-sales',
    });
  } catch (error) {
    // A failed repair doesn't fail the pull; marks deleted in the transaction come back with its
    // rollback.
    console.warn('[backgroundSync] legacyLocalToSales threw (non-fatal):', error);
  }
}
