// A removal that will not reach the cloud is taken back here, so that both sides have the customer again.
import { insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { customerColumns } from '#services/customers/customer-records.ts';
import { isCustomerRemovalPayload, isDuplicateDefaultMergePayload } from '#services/customers/upload-payloads.ts';
import { payloadStoreId } from '#services/outbox/entity.ts';
import { markServerWins, withOutboxWrite } from '#services/outbox/marks.ts';
import { getOutboxRow, selectOutboxRows } from '#services/outbox/queries.ts';
import { SQL_WAITING } from '#services/outbox/rules.ts';
import type { OutboxRow } from '#services/outbox/types.ts';

/**
 * Clears the removal on the row if it is still in the table, else builds the customer anew from
 * the queued payload.
 */
function restoreCustomer({ entity_id: id, payload }: OutboxRow, db: LocalDb): Promise<void> {
  const restore = async (db: LocalDb) => {
    const now = nowIso();
    // The payload is needed only if no row was updated. A row that is still here keeps its other
    // columns.
    if (await updateRow('customers', id, { deleted_at: null, is_active: 1, updated_at: now }, db)) return;
    const kept = asRecord(payload);
    const [store_id, name] = [payloadStoreId(kept), firstText(kept.name)];
    if (!store_id || !name) return;
    // The name and is_active come after the spread, so they win over what customerColumns returns.
    const columns = { ...customerColumns(kept), name, is_active: 1 };
    await insertRow('customers', { ...columns, id, store_id, created_at: now, updated_at: now }, db);
  };
  return withDbTransaction(restore, { db, changed: ['customers'], reason: 'drop-customer-removal' });
}

/**
 * Does nothing for a missing row, another entity type or a change that is already synced.
 */
export function dropLocalCustomerRemoval(id: string): Promise<void> {
  return withOutboxWrite(async (db) => {
    const row = await getOutboxRow(id, db);
    if (row?.entity_type !== 'customers' || row.sync_status === 'synced') return;
    // Restored first, then settled in the same outbox write.
    await restoreCustomer(row, db);
    await markServerWins(id, null, db);
  });
}

/** Takes back removals of the walk-in customer, and returns the ids of those restored. */
export async function reconcileDefaultCustomerRemovalRows(): Promise<string[]> {
  // The join needs the walk-in customer's row to be in the local table still.
  const walkInRows = await selectOutboxRows(
    `entity_type = 'customers' AND ${SQL_WAITING}
     AND EXISTS (SELECT 1 FROM customers WHERE customers.id = sync_queue.entity_id AND is_default = 1)`,
  );
  // Merging a duplicate walk-in customer also looks like a removal, but it has to go up, so it
  // stays queued.
  const removals = walkInRows.filter(({ operation, payload }) => {
    return isCustomerRemovalPayload(operation, asRecord(payload)) && !isDuplicateDefaultMergePayload(asRecord(payload));
  });
  // Each row has an outbox write of its own, so a failure leaves the earlier ones restored.
  for (const row of removals) {
    await withOutboxWrite(async (db) => {
      await restoreCustomer(row, db);
      await markServerWins(row.id, 'Walk-in customer cannot be removed; restored locally', db);
    });
  }
  // Several queued removals of one customer give its id once.
  return [...new Set(removals.map((row) => row.entity_id))];
}
