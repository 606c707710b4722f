import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { isOfStore } from '#services/outbox/entity.ts';
import { countOutboxRows, listOpenQueueItems } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';

/** The outlet's changes that the cloud has not accepted yet, failed ones too. */
export async function countPendingSync(storeId: string, db?: LocalDb): Promise<number> {
  const rows = await attempt('[commercial-source] counting the unsent changes of all outlets', () =>
    listOpenQueueItems(db),
  );
  if (!rows) return countOutboxRows(SQL_OPEN, [], db);
  return rows.filter(isOfStore(storeId)).length;
}
