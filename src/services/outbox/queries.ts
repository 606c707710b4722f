import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { isOfStore } from './entity.ts';
import { SQL_OPEN, SQL_QUEUE_ORDER, sqlNotTerminal, sqlSendable } from './rules.ts';
import type { OutboxRow } from './types.ts';

type Names = readonly (string | null | undefined)[];

export async function hasOpenOutbox(entityTypes: Names, entityIds: Names, db?: LocalDb): Promise<boolean> {
  const lists = [entityTypes, entityIds].map((list) => list.filter(Boolean));
  if (lists.some((list) => list.length === 0)) return false;
  const sql = `SELECT 1 FROM sync_queue WHERE entity_type IN ${SQL_LIST} AND entity_id IN ${SQL_LIST} AND ${SQL_OPEN} LIMIT 1`;
  const params = lists.map(listOf);
  return (await withLocalDb((db) => db.first(sql, params), db)) !== null;
}

/** True while a change of the record has not reached the cloud: nothing from the cloud may overwrite it. */
export const hasPending = (entityType: string, entityId: string, db?: LocalDb): Promise<boolean> =>
  hasOpenOutbox([entityType], [entityId], db);

/** Rows that fit `where`, a condition made of the program's constants, in the order they were queued. */
export const selectOutboxRows = (where: string, params: SqlParams = [], db?: LocalDb): Promise<OutboxRow[]> =>
  withLocalDb(
    (db) => db.all<OutboxRow>(`SELECT * FROM sync_queue WHERE ${where} ORDER BY ${SQL_QUEUE_ORDER}`, params),
    db,
  );

export const getOutboxRow = (id: string, db?: LocalDb): Promise<OutboxRow | null> =>
  withLocalDb((db) => db.first<OutboxRow>('SELECT * FROM sync_queue WHERE id = ?', [id]), db);

/** The rows that a push would send, oldest first. */
export const getPending = (limit: number, db?: LocalDb): Promise<OutboxRow[]> =>
  selectOutboxRows(
    `rowid IN (SELECT rowid FROM sync_queue WHERE ${sqlSendable()} ORDER BY rowid LIMIT ${limit})`,
    [],
    db,
  );

export const listOpenQueueItems = (db?: LocalDb): Promise<OutboxRow[]> => selectOutboxRows(SQL_OPEN, [], db);

export async function countOutboxRows(where: string, params: SqlParams = [], db?: LocalDb): Promise<number> {
  const sql = `SELECT COUNT(*) AS count FROM sync_queue WHERE ${where}`;
  return (await withLocalDb((db) => db.first<{ count: number }>(sql, params), db))?.count ?? 0;
}

/** Whether the cloud has yet to hear of something here, and not only to take what it has refused or put off. */
export const hasUnheardRows = async (): Promise<boolean> =>
  (await countOutboxRows(
    `${SQL_OPEN} AND ${sqlNotTerminal()} AND COALESCE(retry_policy_reason, '') <> 'waiting_for_parent'`,
  )) > 0;

/** The outlet's rows that are pending or being sent; failed ones are not counted. */
export async function countOpenQueueForStore(storeId: string | null | undefined, db?: LocalDb): Promise<number> {
  if (!storeId) return 0;
  const rows = await selectOutboxRows(`sync_status IN ('pending', 'processing')`, [], db);
  return rows.filter(isOfStore(storeId)).length;
}

/** True when the record's create still waits and no push has ever taken it, so the cloud can't know the record. */
export async function wasNeverSent(entityType: string, entityId: string, db?: LocalDb): Promise<boolean> {
  const untouchedCreate = `entity_type = ? AND entity_id = ? AND operation = 'create'
    AND sync_status = 'pending' AND retry_count = 0 AND last_error IS NULL`;
  return (await countOutboxRows(untouchedCreate, [entityType, entityId], db)) > 0;
}
