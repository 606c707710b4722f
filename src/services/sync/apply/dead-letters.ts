// Dead letters: changes from the cloud that can't be applied yet. Only the newest is kept for each row.
import { getAppState, setAppState } from '#db/app-state.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { SyncChange } from './change.ts';
import { runForEach } from './stored-rows.ts';

export const MAX_DEAD_LETTER_REPLAYS = 6;

const QUARANTINE_COUNT_KEY = 'sync:catchup_quarantine_count';

export interface ParkedChange {
  /** Its `entity_id` is the applier's key of the row. */
  change: SyncChange;
  reason: string;
}

export const pendingLocalReason = (table: string, key: string): string => `DEFERRED_PENDING_LOCAL:${table}:${key}`;

export const PROVISIONAL = 'DEFERRED_UNSENT';

/** A newer state mostly follows. Where none does, this one is written once the cloud has sent all. */
export const SAVED_SINCE = 'DEFERRED_SAVED_SINCE';

/** Throws when the letters can't be written, so that the cursor does not move past changes that would be lost. */
export function recordDeferredChanges(
  db: LocalDb,
  letters: readonly (ParkedChange & { id?: string })[],
): Promise<void> {
  const rows = letters.map(({ id = newSyncUuid(), change, reason }) => ({
    id,
    table: change.table || 'unknown',
    operation: change.operation,
    payload: JSON.stringify({ entity_id: change.entity_id ?? change.data?.id ?? null, data: change.data ?? {} }),
    reason,
    at: nowIso(),
  }));
  const sql = `INSERT INTO sync_dead_letters (id, table_name, operation, payload, error_message, created_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (id) DO UPDATE SET payload = excluded.payload, error_message = excluded.error_message`;
  return runForEach(db, sql, rows, ['id', 'table', 'operation', 'payload', 'reason', 'at']);
}

const LETTER_KEY = `CASE WHEN json_valid(payload) THEN payload ->> 'entity_id' END`;

/** The row as the cloud last sent it, while it is parked; null when nothing is, or its removal. */
export async function findParkedRow(db: LocalDb, table: string, key: string): Promise<JsonRecord | null> {
  const letter = await db.first<{ payload: string }>(
    `SELECT payload FROM sync_dead_letters WHERE table_name = ? AND ${LETTER_KEY} = ? AND operation <> 'delete'`,
    [table, key],
  );
  return letter && asRecord(asRecord(letter.payload).data);
}

/** Deletes the parked changes of these rows, which a newer change has replaced. */
export async function dropLettersOf(db: LocalDb, table: string, keys: readonly string[]): Promise<void> {
  await db.run(`DELETE FROM sync_dead_letters WHERE table_name = ? AND ${LETTER_KEY} IN ${SQL_LIST}`, [
    table,
    listOf(keys),
  ]);
}

/** Keeps a change of a table that this build does not know; returns how many have come so far. */
export async function quarantineUnknownSyncChange(db: LocalDb, change: SyncChange): Promise<number> {
  const id = `quarantine:${change.table}:${change.entity_id ?? 'row'}`;
  await recordDeferredChanges(db, [{ id, change, reason: 'CATCHUP_QUARANTINE_UNKNOWN_TABLE' }]);
  const count = (Number(await getAppState(QUARANTINE_COUNT_KEY, db)) || 0) + 1;
  await setAppState(QUARANTINE_COUNT_KEY, String(count), db);
  return count;
}
