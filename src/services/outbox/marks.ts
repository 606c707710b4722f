// State changes of outbox rows. Each takes one id or many, and is one statement either way.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { countOutboxRows, selectOutboxRows } from './queries.ts';
import { SQL_WAITING } from './rules.ts';
import type { OutboxRow, RetryReason } from './types.ts';

type Ids = string | readonly string[];

interface FailureDetails {
  lastServerVersion?: number | null;
  lastConflictAt?: string | null;
  retryPolicyReason?: RetryReason | null;
}

/** Runs work that writes to the outbox in a transaction, and tells the screens afterwards. */
export const withOutboxWrite = <T>(work: (db: LocalDb) => Promise<T>, db?: LocalDb): Promise<T> =>
  withDbTransaction(work, { db });

const runOnOutbox = async (sql: string, params: SqlParams, db?: LocalDb): Promise<number> =>
  (await withOutboxWrite((db) => db.run(sql, params), db)).changes;

async function update(ids: Ids, assignments: string, params: SqlParams, db?: LocalDb): Promise<number> {
  const list = [ids].flat();
  if (list.length === 0) return 0;
  return runOnOutbox(`UPDATE sync_queue SET ${assignments} WHERE id IN ${SQL_LIST}`, [...params, listOf(list)], db);
}

/** Sets the given columns; returns how many rows there were. */
export function patchOutboxRows(ids: Ids, patch: Partial<OutboxRow>, db?: LocalDb): Promise<number> {
  const assignments = Object.keys(patch).map((column) => `${column} = ?`);
  return update(ids, assignments.join(', '), Object.values(patch), db);
}

/** For a row whose times are not all one clock's. */
export const NO_CLOCK = { clock_ahead_ms: null, clock_set_ms: null };

/** The columns of a row that gets a fresh set of attempts. */
export const FRESH_START = {
  sync_status: 'pending',
  last_error: null,
  retry_policy_reason: null,
  push_attempts: 0,
  processing_started_at: null,
} as const;

export async function markProcessing(ids: Ids, db?: LocalDb): Promise<void> {
  await patchOutboxRows(ids, { sync_status: 'processing', processing_started_at: nowIso() }, db);
}

/** Without a time of the cloud for a row that was settled here: it has overwritten nothing there. */
export async function markSynced(ids: Ids, serverTimestamp?: string | null, db?: LocalDb): Promise<void> {
  await markAccepted(
    [ids].flat().map((id) => ({ id, at: serverTimestamp ?? null })),
    db,
  );
}

/** `markSynced` for rows that the cloud saved at different times. */
export async function markAccepted(
  accepted: readonly { id: string; at: string | null; proof?: string | null }[],
  db?: LocalDb,
): Promise<void> {
  if (accepted.length === 0) return;
  await runOnOutbox(
    `UPDATE sync_queue SET sync_status = 'synced', server_timestamp = accepted.value ->> 'at', synced_at = ?,
       author_proof = accepted.value ->> 'proof',
       last_error = NULL, retry_count = 0, retry_policy_reason = NULL, processing_started_at = NULL
     FROM json_each(?) AS accepted WHERE sync_queue.id = accepted.value ->> 'id'`,
    [nowIso(), JSON.stringify(accepted.map(({ id, at, proof }) => ({ id, at, proof })))],
    db,
  );
}

/** Leaves the counters alone; a reason or server version that is not given stays as it was. */
export async function markFailed(ids: Ids, error: string, details: FailureDetails = {}, db?: LocalDb): Promise<void> {
  await update(
    ids,
    `sync_status = 'failed', last_error = ?, synced_at = NULL, processing_started_at = NULL,
     last_server_version = COALESCE(?, last_server_version), last_conflict_at = ?,
     retry_policy_reason = COALESCE(?, retry_policy_reason)`,
    [error, details.lastServerVersion ?? null, details.lastConflictAt ?? nowIso(), details.retryPolicyReason ?? null],
    db,
  );
}

/** Settles rows that a newer change of the same record has made needless. */
export const markSuperseded = (ids: Ids, note: string, db?: LocalDb): Promise<number> =>
  update(
    ids,
    `sync_status = 'synced', synced_at = ?, conflict_resolution = COALESCE(conflict_resolution, 'superseded'),
     last_error = ?, retry_policy_reason = 'compacted_latest_intent', processing_started_at = NULL`,
    [nowIso(), note],
    db,
  );

/** Gives the change up in favour of what the cloud holds. */
export const markServerWins = (ids: Ids, note: string | null, db?: LocalDb): Promise<number> =>
  patchOutboxRows(
    ids,
    {
      ...FRESH_START,
      sync_status: 'synced',
      conflict_resolution: 'server_wins',
      last_error: note,
      synced_at: nowIso(),
    },
    db,
  );

/** Stores a merged payload and queues the row to be sent again. */
export async function resolveConflictByMerging(
  id: string,
  payload: object,
  resolution: string,
  details: FailureDetails,
  db?: LocalDb,
): Promise<void> {
  await patchOutboxRows(
    id,
    {
      payload: JSON.stringify(payload),
      sync_status: 'pending',
      processing_started_at: null,
      conflict_resolution: resolution,
      last_server_version: details.lastServerVersion ?? null,
      last_conflict_at: details.lastConflictAt ?? nowIso(),
      retry_policy_reason: details.retryPolicyReason ?? null,
    },
    db,
  );
}

/**
 * Withdraws the record's waiting rows. The cloud may have one of them all the same: ask `wasNeverSent` first. They stay as
 * settled ones, since a backup from before would bring a missing row back as a lost one.
 */
export const cancelPending = (entityType: string, entityId: string, db?: LocalDb): Promise<number> =>
  withOutboxWrite(async (db) => {
    const where = `entity_type = ? AND entity_id = ? AND ${SQL_WAITING}`;
    const waiting = await selectOutboxRows(where, [entityType, entityId], db);
    return markSuperseded(
      waiting.map(({ id }) => id),
      'Withdrawn, as the record was discarded',
      db,
    );
  }, db);

/**
 * Housekeeping that mostly finds nothing to do, so it looks first: no write, and no screen reads again.
 * `where` takes `params`; `assignments` may use numbered parameters that follow them, from `values`.
 */
export async function updateOutboxWhere(
  assignments: string,
  where: string,
  params: SqlParams = [],
  values: SqlParams = [],
): Promise<number> {
  if ((await countOutboxRows(where, params)) === 0) return 0;
  return runOnOutbox(`UPDATE sync_queue SET ${assignments} WHERE ${where}`, [...params, ...values]);
}
