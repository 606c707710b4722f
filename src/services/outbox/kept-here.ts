// Changes that a person has left on this device alone. They never go up, and hold until somebody changes the same field.
import type { TableName } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, isEqual, type JsonRecord, pick } from '#lib/values.ts';
import { isEdit, LOCAL_BEFORE, replacedFields, toWire, withoutFields } from './edit-payload.ts';
import { FRESH_START, markServerWins, patchOutboxRows } from './marks.ts';
import { countOutboxRows, hasPending, selectOutboxRows } from './queries.ts';
import type { OutboxEntry, OutboxRow } from './types.ts';

const KEPT_HERE = 'kept_here';

export const SQL_KEPT_HERE = `(sync_status = 'synced' AND conflict_resolution IS '${KEPT_HERE}')`;

/** Records that online never gets. */
export const SQL_MADE_HERE_ALONE = `(${SQL_KEPT_HERE} AND operation = 'create')`;

export const countKeptHere = (db?: LocalDb): Promise<number> => countOutboxRows(SQL_KEPT_HERE, undefined, db);

/** The record differs from the cloud's by what waits here, or was left here. Only the feed can lay the two together. */
export const hasOwnVersion = async (entityType: string, entityId: string, db: LocalDb): Promise<boolean> =>
  (await hasPending(entityType, entityId, db)) ||
  (await countOutboxRows(`${SQL_KEPT_HERE} AND entity_type = ? AND entity_id = ?`, [entityType, entityId], db)) > 0;

/** `online` is the record as the cloud has it, as far as that is known here. */
export async function keepHere(row: OutboxRow, online: JsonRecord | null, db: LocalDb): Promise<void> {
  const payload = asRecord(row.payload);
  const before = { ...asRecord(payload[LOCAL_BEFORE]), ...(online && pick(online, replacedFields(payload))) };
  const kept = isEdit(payload) ? JSON.stringify({ ...payload, [LOCAL_BEFORE]: before }) : row.payload;
  await markServerWins(row.id, null, db);
  await patchOutboxRows(row.id, { conflict_resolution: KEPT_HERE, outbox_author_token: null, payload: kept }, db);
}

async function release(row: OutboxRow, fields: readonly string[], db: LocalDb): Promise<void> {
  const left = withoutFields(asRecord(row.payload), fields);
  const settled = left ? { payload: JSON.stringify(left) } : { conflict_resolution: 'superseded' };
  await patchOutboxRows(row.id, settled, db);
}

const keptEdits = async (where: string, params: string[], db: LocalDb) =>
  (await selectOutboxRows(`${SQL_KEPT_HERE} AND ${where}`, params, db)).filter((row) => isEdit(row.payload));

const OF_RECORD = `(entity_type = ? AND entity_id = ? OR payload ->> '$.product_id' = ?)`;

/**
 * A new change of these fields goes up, and counts here too. Where online does not have the record at all, it goes up
 * whole, as its new author's.
 */
export async function releaseKept(
  { entityType: type, entityId: id, payload }: OutboxEntry,
  author: { userId: string | null; token: string | null },
  db: LocalDb,
): Promise<void> {
  const edit = asRecord(payload);
  const ofRecord = await selectOutboxRows(`${SQL_KEPT_HERE} AND ${OF_RECORD}`, [type, id, id], db);
  if (ofRecord.some((row) => row.operation === 'create' && row.entity_id === id)) {
    const theirs = { created_by_user_id: author.userId, outbox_author_token: author.token };
    const again = { ...FRESH_START, ...theirs, conflict_resolution: null, synced_at: null };
    await patchOutboxRows(
      ofRecord.map((row) => row.id),
      again,
      db,
    );
    return;
  }
  for (const row of await keptEdits('entity_type = ? AND entity_id = ?', [type, id], db))
    await release(row, replacedFields(edit), db);
}

/** The cloud's rows with what was left here laid over them, but for the fields that somebody has changed online since. */
export async function withKeptHere(
  table: TableName,
  rows: readonly JsonRecord[],
  keyOf: (row: JsonRecord) => string,
  db: LocalDb,
): Promise<readonly JsonRecord[]> {
  const kept = Map.groupBy(await keptEdits('entity_type = ?', [table], db), (row) => row.entity_id);
  if (kept.size === 0) return rows;
  const shown: JsonRecord[] = [];
  for (const row of rows) {
    const here: JsonRecord = {};
    for (const change of kept.get(keyOf(row)) ?? []) {
      const payload = asRecord(change.payload);
      const before = asRecord(payload[LOCAL_BEFORE]);
      const online = toWire(table, pick(row, replacedFields(payload)));
      const changed = Object.keys(online).filter((name) => !isEqual(online[name], before[name]));
      if (changed.length > 0) await release(change, changed, db);
      Object.assign(
        here,
        pick(
          payload,
          Object.keys(online).filter((name) => !changed.includes(name)),
        ),
      );
    }
    shown.push({ ...row, ...here });
  }
  return shown;
}
