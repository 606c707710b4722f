// An order was paid at two tills, of which one had no network. Both wrote the payment down under the order's own id.
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { asRecord, firstText, type JsonRecord, omit } from '#lib/values.ts';
import { FRESH_START, patchOutboxRows } from '#services/outbox/marks.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { writeServerRows } from '../apply/apply-change.ts';

/** `serverSnapshot`: the payment that the cloud has under this id. */
export const isPaidTwice = (item: { entityType: string; serverSnapshot: JsonRecord | null }): boolean =>
  item.entityType === 'credit_transactions' && item.serverSnapshot !== null;

/** The payment taken here goes onto the account by itself, beside the one that has paid the order. */
export async function countBothPayments(row: OutboxRow, online: JsonRecord, db: LocalDb): Promise<void> {
  const apart = { id: newOutletId(firstText(online.store_id)), transaction_id: null, cause: 'added_to_credit' };
  const payload = { ...omit(asRecord(row.payload), ['conflict_hint']), ...apart };
  await withDbTransaction(
    async (db) => {
      const sql = 'UPDATE credit_transactions SET id = ?, transaction_id = ?, cause = ? WHERE id = ?';
      await db.run(sql, [apart.id, apart.transaction_id, apart.cause, row.entity_id]);
      await patchOutboxRows(row.id, { ...FRESH_START, entity_id: apart.id, payload: JSON.stringify(payload) }, db);
      await writeServerRows(db, 'credit_transactions', [online]);
    },
    { db, reason: 'review-count-both' },
  );
}
