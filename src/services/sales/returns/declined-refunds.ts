// Returns whose goods are back, but whose money the card or wallet provider would not refund.
import { withLocalDb } from '#db/connection.ts';
import { deleteRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { getTransaction, SALE_TABLES } from '../transactions/stored-sale.ts';
import { queueTransaction } from '../transactions/upload.ts';
import { REFUND_DECLINED_MESSAGE } from './codes.ts';

/**
 * One return whose refund is stuck: `id` is the return's own `transactions` row, `outboxId` the
 * parked queue row that has to go once it is paid, and `cents` is positive because the query
 * negates the return's total.
 */
export interface DeclinedRefund {
  id: string;
  outboxId: string;
  saleId: string;
  customerName: string | null;
  cents: number;
}

/** Only parked rows: one that is on its way again may yet be refunded by the provider. */
const DECLINED = `SELECT t.id, q.id AS outboxId, t.payment_ref AS saleId, customer.name AS customerName,
    -t.total_cents AS cents
  FROM sync_queue q JOIN transactions t ON t.id = substr(q.entity_id, instr(q.entity_id, ':') + 1)
  LEFT JOIN customers customer ON customer.id = t.customer_id
  WHERE q.entity_type = 'transactions' AND q.sync_status = 'failed' AND q.retry_policy_reason = 'needs_review'
    AND q.last_error = ? AND t.store_id = ? ORDER BY t.created_at`;

/**
 * Rows are matched on the exact text of `REFUND_DECLINED_MESSAGE`, so rewording it hides returns
 * that were parked under the old words. The query takes the part of `entity_id` after the colon as
 * the return's id.
 */
export const listDeclinedRefunds = (storeId: string, db?: LocalDb): Promise<DeclinedRefund[]> =>
  withLocalDb((db) => db.all<DeclinedRefund>(DECLINED, [REFUND_DECLINED_MESSAGE, storeId]), db);

/** The same return goes up again, as a cash refund. */
export function payDeclinedRefundInCash(storeId: string, returnId: string): Promise<void> {
  const override = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    // Looked up again inside the transaction: once a first call has deleted the parked row, a
    // second finds nothing and throws, so the cash isn't handed out twice.
    const declined = (await listDeclinedRefunds(storeId, db)).find(({ id }) => id === returnId);
    const row = declined && (await getTransaction(returnId, db));
    if (!declined || !row) throw new Error('This refund is no longer waiting. Hand back no cash.');
    const tender = {
      refundMethod: 'cash',
      refundStatus: 'completed',
      override: true,
      declinedMethod: row.payment_method,
    };
    // The tender fields are spread last so that they win over those of the declined attempt.
    // `declinedMethod` keeps the old method, which `changes` overwrites on the row.
    const metadata = JSON.stringify({ ...asRecord(row.metadata), ...tender });
    const changes = { payment_method: 'cash', metadata, updated_at: nowIso() };
    await updateRow('transactions', returnId, changes, db);
    // The parked row goes before the new one is queued, or the return would still be listed as
    // declined.
    await deleteRow('sync_queue', declined.outboxId, db);
    await queueTransaction(db, { ...row, ...changes }, { operation: 'create', idempotencyKey: returnId });
  };
  return withDbTransaction(override, {
    changed: [...SALE_TABLES, 'sync_queue'],
    reason: 'return-items',
    label: `payDeclinedRefundInCash:${returnId}`,
  });
}
