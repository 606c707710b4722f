/*
 * Changes who is responsible for an order, in one database transaction that covers the permission
 * check, the reads and the writes. The rows read at the start decide whether there is anything to
 * assign and which stage the order is in. The new assignee then goes to the transaction row and,
 * through `writeOrderChange`, to the details and the sale.
 */
import { updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { stageWords } from '#lib/trade/orders/fulfillment-stage.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import {
  assertStands,
  detailsOf,
  inBothStyles,
  readOrderRows,
  writeOrderChange,
} from '../fulfillment/orders/order-rows.ts';

const WAITING = stageWords('placed');

/** Hands an order to a member of staff; one that was still waiting is now being processed. */
export function assignTransaction(id: string, assigneeId: string, db?: LocalDb): Promise<void> {
  const assign = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    const rows = await readOrderRows(id, db);
    const { sale, transaction } = rows;
    if (!transaction) console.warn('[transactionService] assignTransaction: no local transaction to enqueue', id);
    if (!sale) console.warn('[transactionService] assignTransaction: no local sales row to enqueue', id);
    // One of the two rows is enough to go on; with neither, the call ends quietly and writes
    // nothing.
    if (!sale && !transaction) return;
    assertStands(rows);

    const at = nowIso();
    const details = detailsOf(rows);
    // `||` also passes over an empty string, so an order with no stage anywhere counts as
    // 'placed'.
    const stage = String(sale?.fulfillment_status || details.fulfillmentStatus || 'placed');
    const started = WAITING.includes(stage) ? 'processing' : undefined;
    await updateRow('transactions', id, { cashier_id: assigneeId }, db);
    await writeOrderChange(db, rows, {
      at,
      upload: true,
      details: { ...inBothStyles({ fulfillmentStatus: started }), assignedAt: at, assignedTo: assigneeId },
      sale: { cashier_id: assigneeId, fulfillment_status: started },
    });
  };
  return withDbTransaction(assign, {
    db,
    reason: 'assign-sale',
    label: `assignTransaction:${id}`,
  });
}
