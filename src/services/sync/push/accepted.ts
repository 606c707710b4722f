// What follows on this device when the cloud has saved a row.
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { newOutboxRowId } from '../outbox/enqueue.ts';
import { queueRecordId } from '../outbox/entity.ts';
import { FRESH_START, markAccepted, patchOutboxRows } from '../outbox/marks.ts';
import { SQL_LIST, sqlNotTerminal } from '../outbox/rules.ts';
import { adoptCustomerAfterPush } from './adopt-customer.ts';
import { adoptServerStock, newestStockFigures } from './adopt-stock.ts';
import { adoptServerCodShortSupplyRow } from './short-supply.ts';
import type { Answered } from './types.ts';

const FIELD_TABLES = ['agent_visits', 'agent_visit_activities', 'agent_duty_sessions'] as const;

const ofType = (answers: Answered[], entityType: string) => answers.filter(({ row }) => row.entity_type === entityType);

const savedAt = ({ result }: Answered) => result.server_timestamp ?? nowIso();

async function markLocalRecordsSynced(accepted: Answered[], db: LocalDb): Promise<void> {
  const sales = ofType(accepted, 'transactions').map((answer) => [
    savedAt(answer),
    queueRecordId('transactions', answer.row.entity_id),
  ]);
  if (sales.length > 0) {
    await withDbTransaction(
      async (db) => {
        await db.runMany('UPDATE transactions SET synced = 1, upload_intent = 0, updated_at = ? WHERE id = ?', sales);
        await db.runMany('UPDATE sales SET synced = 1, updated_at = ? WHERE id = ? AND synced = 0', sales);
      },
      { db, changed: ['transactions', 'sales'], source: 'background-sync', reason: 'push-accepted' },
    );
  }
  for (const table of FIELD_TABLES) {
    const ids = ofType(accepted, table).map(({ row }) => row.entity_id);
    if (ids.length > 0) await db.run(`UPDATE ${table} SET synced = 1 WHERE id IN ${SQL_LIST}`, [JSON.stringify(ids)]);
  }
}

/**
 * A change may get through while an older one of the same record is still to be sent, which would then undo it: a paid
 * sale would turn unpaid again. So it stays in line, under a new id, because the cloud does each id only once.
 * Stock movements add up in any order.
 */
async function requeueOvertakers(accepted: Answered[], db: LocalDb): Promise<void> {
  const ids = JSON.stringify(accepted.filter(({ row }) => row.entity_type !== 'inventory').map(({ row }) => row.id));
  const overtakers = await db.all<{ id: string }>(
    `SELECT saved.id FROM sync_queue saved WHERE saved.id IN ${SQL_LIST} AND EXISTS (
       SELECT 1 FROM sync_queue older
       WHERE older.entity_type = saved.entity_type AND older.sync_status IN ('pending', 'processing', 'failed')
         AND older.entity_id IN (saved.entity_id, substr(saved.entity_id, instr(saved.entity_id, ':') + 1),
                                 (saved.payload ->> '$.transaction.store_id') || ':' || saved.entity_id)
         AND older.rowid < saved.rowid AND ${sqlNotTerminal('older')})`,
    [ids],
  );
  for (const { id } of overtakers) {
    const note = 'Waiting for an earlier change of this record';
    await patchOutboxRows(id, { ...FRESH_START, id: newOutboxRowId(), synced_at: null, last_error: note }, db);
  }
}

/** Call after the refusals of the same push are recorded. An adoption that fails is logged and undoes nothing else. */
export async function recordAccepted(accepted: Answered[], db: LocalDb): Promise<void> {
  if (accepted.length === 0) return;
  await markAccepted(
    accepted.map((answer) => ({ id: answer.row.id, at: savedAt(answer) })),
    db,
  );
  await requeueOvertakers(accepted, db);
  await markLocalRecordsSynced(accepted, db);

  const adopt = (what: string, work: (db: LocalDb) => Promise<unknown>) =>
    attempt(`[backgroundSync] Failed to adopt ${what} after push`, () => withSavepoint(db, work));
  for (const figure of newestStockFigures(accepted))
    await adopt('server inventory', (db) => adoptServerStock(figure, db));
  for (const answer of ofType(accepted, 'customers'))
    await adopt('customer', (db) => adoptCustomerAfterPush(answer, db));
  for (const { result } of ofType(accepted, 'credit_transactions')) {
    if (result.server_row) await adopt('short supply', (db) => adoptServerCodShortSupplyRow(result.server_row, db));
  }
}
