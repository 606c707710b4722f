// Makes sure that the newest change of a record is the last one that the cloud applies.
//
// The cloud accepts or refuses each row of a push separately, so a newer change can overtake an older one:
//
//   1. Row A (the sale, unpaid) is refused for now. Row B (the same sale, paid) is saved.
//   2. A is retried and saved. Payloads are whole records, so the sale would be unpaid again.
//
// To prevent that, B is queued again. It keeps its place in the queue, and so is sent after A.
// In the SQL below `saved` is B and `older` is A.
//
// An edit names only what it changed. There A gives up what B has named, so that B need not be repeated over what
// colleagues have changed since.

import { SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord } from '#lib/values.ts';
import { isEdit, isOutletChange, replacedFields, withoutFields } from './edit-payload.ts';
import { newOutboxRowId } from './enqueue.ts';
import { SQL_KEPT_HERE } from './kept-here.ts';
import { FRESH_START, markSuperseded, patchOutboxRows } from './marks.ts';
import { selectOutboxRows } from './queries.ts';
import { isInDoubt, SQL_OPEN, SQL_QUEUE_ORDER, SQL_WAITING, sqlNotTerminal } from './rules.ts';
import type { OutboxRow } from './types.ts';

/**
 * `saved` has reached the cloud, and `older` is an earlier change of the same record. Stock movements are left out:
 * they add up in any order, and a second copy would count twice. So are edits. A sale is queued under "<id>" or "<store id>:<id>",
 * so both forms are matched.
 */
const FOLLOWS = `saved.sync_status = 'synced' AND saved.server_timestamp IS NOT NULL AND saved.entity_type <> 'inventory'
  AND instr(saved.payload, '"base_version"') = 0 AND older.entity_type = saved.entity_type AND older.rowid < saved.rowid
  AND older.entity_id IN (saved.entity_id, substr(saved.entity_id, instr(saved.entity_id, ':') + 1),
                          (saved.payload ->> '$.transaction.store_id') || ':' || saved.entity_id)`;

/** `older` is still unsent, whether it will be retried or waits in Review. */
const OVERTOOK = `${FOLLOWS} AND older.${SQL_OPEN}`;

/** `older` will be retried automatically, and will then overwrite `saved`. */
const WILL_UNDO = `(older.${SQL_OPEN} AND ${sqlNotTerminal('older')})`;

/**
 * `older` has already overwritten `saved`. This happens when the reply to their push was lost: on the retry the cloud
 * applies `older`, and only repeats its first reply for `saved`. Both succeed, so only the cloud's timestamps show it.
 */
const HAS_UNDONE = `(older.sync_status = 'synced' AND older.synced_at >= saved.created_at
  AND julianday(older.server_timestamp) > julianday(saved.server_timestamp))`;

/**
 * Synced rows that may be deleted. What was left on this device stays. One that overtook an unsent row is kept: if that row is sent later, for instance
 * from Review, this one must be sent again after it.
 */
export const SQL_DONE_WITH = `sync_status = 'synced' AND NOT ${SQL_KEPT_HERE}
  AND rowid NOT IN (SELECT saved.rowid FROM sync_queue saved CROSS JOIN sync_queue older WHERE ${OVERTOOK})`;

/** Queues the overtaking rows again. `side` says which of the two rows `ids` names. */
async function requeue(side: 'saved' | 'older', ids: string[], db: LocalDb): Promise<void> {
  const overtakers = await db.all<{ id: string }>(
    `SELECT DISTINCT saved.id FROM sync_queue saved CROSS JOIN sync_queue older
     WHERE ${side}.id IN ${SQL_LIST} AND ${FOLLOWS} AND (${WILL_UNDO} OR ${HAS_UNDONE})`,
    [JSON.stringify(ids)],
  );
  const last_error = 'Waiting for an earlier change of this record';
  // The row needs a new id: the cloud applies each id once, and would ignore the repeat.
  for (const { id } of overtakers) {
    await patchOutboxRows(id, { ...FRESH_START, id: newOutboxRowId(), synced_at: null, last_error }, db);
  }
}

/** Call after a push with the rows that the cloud saved. Queues those again that overtook an older change. */
export const requeueIfAheadOfTheirTurn = (savedIds: string[], db: LocalDb): Promise<void> =>
  requeue('saved', savedIds, db);

/** Call when a row is sent again from Review. Queues the newer changes again that it would overwrite. */
export const requeueWhatOvertook = (olderId: string, db: LocalDb): Promise<void> => requeue('older', [olderId], db);

const saysWhatChanged = ({ entity_type, payload }: OutboxRow): boolean =>
  isEdit(payload) || isOutletChange(entity_type, payload);

const EARLIER_STEPS = `entity_type = ? AND entity_id = ? AND ${SQL_WAITING}
  AND ${SQL_QUEUE_ORDER} < (SELECT ${SQL_QUEUE_ORDER} FROM sync_queue WHERE id = ?)`;

/** Call after a push with the rows that the cloud saved. Earlier edits that still wait keep what the saved did not name. */
export async function trimOvertakenEdits(saved: readonly OutboxRow[], db: LocalDb): Promise<void> {
  for (const step of saved.filter(saysWhatChanged)) {
    const { id, entity_type, entity_id, payload } = step;
    const fields = replacedFields(asRecord(payload));
    if (fields.length === 0) continue;
    for (const row of await selectOutboxRows(EARLIER_STEPS, [entity_type, entity_id, id], db)) {
      if (!saysWhatChanged(row) || isInDoubt(row)) continue;
      const left = withoutFields(asRecord(row.payload), fields);
      if (left) await patchOutboxRows(row.id, { payload: JSON.stringify(left) }, db);
      else await markSuperseded(row.id, 'Superseded by a later change of this record', db);
    }
  }
}
