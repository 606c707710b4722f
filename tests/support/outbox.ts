import { insertRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { patchOutboxRows } from '#services/outbox/marks.ts';
import { getOutboxRow } from '#services/outbox/queries.ts';
import type { OutboxOperation, OutboxRow } from '#services/outbox/types.ts';

/** Queues a change and puts its row into any state. Answers the row's id. */
export async function queueChange(
  entityType: string,
  entityId: string,
  payload: object = {},
  state: Partial<OutboxRow> = {},
): Promise<string> {
  const operation: OutboxOperation = 'create';
  const id = await enqueue({ entityType, entityId, operation, payload, assertPolicy: false });
  await patchOutboxRows(id, { operation, ...state });
  return id;
}

export const outboxRow = async (id: string): Promise<OutboxRow> => (await getOutboxRow(id))!;

/** A bare sale that was rung up here and is not in the cloud yet. Queues nothing. */
export function insertUnsentSale(id: string, columns: object = {}): Promise<void> {
  const times = { created_at: nowIso(), updated_at: nowIso() };
  return insertRow('transactions', { id, store_id: 'store-1', upload_intent: 1, ...times, ...columns });
}
