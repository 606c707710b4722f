// A change may get through while an older one of the same record is refused. When that one arrives after all, it
// undoes the newer: a paid sale turns unpaid again. So the newer is sent once more behind it.

import { SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutboxRowId } from './enqueue.ts';
import { FRESH_START, patchOutboxRows } from './marks.ts';
import { SQL_OPEN, sqlNotTerminal } from './rules.ts';

/** Stock movements add up in any order. A sale is named with and without its outlet. */
const FOLLOWS = `saved.sync_status = 'synced' AND saved.server_timestamp IS NOT NULL AND saved.entity_type <> 'inventory'
  AND older.entity_type = saved.entity_type AND older.rowid < saved.rowid
  AND older.entity_id IN (saved.entity_id, substr(saved.entity_id, instr(saved.entity_id, ':') + 1),
                          (saved.payload ->> '$.transaction.store_id') || ':' || saved.entity_id)`;

const OVERTOOK = `${FOLLOWS} AND older.${SQL_OPEN}`;

const WILL_UNDO = `(older.${SQL_OPEN} AND ${sqlNotTerminal('older')})`;

/** Where the answer was lost, only the cloud's times show it: a repeat gets its first answer, and changes nothing. */
const HAS_UNDONE = `(older.sync_status = 'synced' AND older.synced_at >= saved.created_at
  AND julianday(older.server_timestamp) > julianday(saved.server_timestamp))`;

/** Finished rows that may be deleted. One that overtook a row in Review is needed until somebody has decided. */
export const SQL_DONE_WITH = `sync_status = 'synced'
  AND rowid NOT IN (SELECT saved.rowid FROM sync_queue saved CROSS JOIN sync_queue older WHERE ${OVERTOOK})`;

async function requeue(side: 'saved' | 'older', ids: string[], db: LocalDb): Promise<void> {
  const overtakers = await db.all<{ id: string }>(
    `SELECT DISTINCT saved.id FROM sync_queue saved CROSS JOIN sync_queue older
     WHERE ${side}.id IN ${SQL_LIST} AND ${FOLLOWS} AND (${WILL_UNDO} OR ${HAS_UNDONE})`,
    [JSON.stringify(ids)],
  );
  const last_error = 'Waiting for an earlier change of this record';
  // Under a new id, because the cloud does each id only once.
  for (const { id } of overtakers) {
    await patchOutboxRows(id, { ...FRESH_START, id: newOutboxRowId(), synced_at: null, last_error }, db);
  }
}

/** For rows that the cloud has just saved. */
export const requeueIfAheadOfTheirTurn = (savedIds: string[], db: LocalDb): Promise<void> =>
  requeue('saved', savedIds, db);

/** For a parked row that is now sent after all. */
export const requeueWhatOvertook = (olderId: string, db: LocalDb): Promise<void> => requeue('older', [olderId], db);
