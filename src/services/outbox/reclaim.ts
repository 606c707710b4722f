// A row that keeps failing must neither block the queue nor be lost: it goes to Review, or is retried after a pause.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import { updateOutboxWhere } from './marks.ts';
import { MAX_PUSH_ATTEMPTS, SQL_NO_FAULT, SQL_WAITING, sqlNotTerminal } from './rules.ts';
import { SERVER_FAULT_COOLDOWN_MS, sqlLastErrorLooksLikeServerFault } from './server-fault.ts';

const PROCESSING_LEASE_MS = 2 * MINUTE_MS;
const REJECTED_REPEATEDLY = 'Needs review: the server rejected this change repeatedly.';

export async function escalateExhaustedPushRows(maxAttempts = MAX_PUSH_ATTEMPTS): Promise<number> {
  const count = await updateOutboxWhere(
    `sync_status = 'failed', retry_policy_reason = 'needs_review', processing_started_at = NULL,
     last_error = COALESCE(last_error, '${REJECTED_REPEATEDLY}')`,
    `${SQL_WAITING} AND push_attempts >= ? AND ${sqlNotTerminal()} AND ${SQL_NO_FAULT}`,
    [maxAttempts],
  );
  if (count > 0) {
    console.warn('[syncService] Dead-lettered exhausted outbox rows into Needs review', { count, maxAttempts });
  }
  return count;
}

/** Gives waiting rows whose error fits `errorTest` the fault's reason. Rows that may never be sent stay parked. */
export const tagFaultRows = (reason: 'server_fault' | 'local_schema_fault', errorTest: string): Promise<number> =>
  updateOutboxWhere(
    `retry_policy_reason = '${reason}'`,
    `${SQL_WAITING} AND ${errorTest}
     AND COALESCE(retry_policy_reason, '') NOT IN ('version_conflict', 'non_retriable', '${reason}')`,
  );

export const SQL_NEW_ATTEMPTS = `sync_status = 'pending', push_attempts = 0, processing_started_at = NULL`;

export async function reclaimServerFaultRows(
  cooldownMs = SERVER_FAULT_COOLDOWN_MS,
  maxAttempts = MAX_PUSH_ATTEMPTS,
): Promise<number> {
  await tagFaultRows('server_fault', sqlLastErrorLooksLikeServerFault());
  const now = nowMs();
  // A failure that lies ahead was noted before the clock was set back. Nothing else frees such a row, or shows it.
  const count = await updateOutboxWhere(
    SQL_NEW_ATTEMPTS,
    `${SQL_WAITING} AND retry_policy_reason = 'server_fault' AND push_attempts >= ?
     AND (COALESCE(last_conflict_at, '') <= ? OR last_conflict_at > ?)`,
    [maxAttempts, toIso(now - Math.max(0, cooldownMs)), toIso(now)],
  );
  if (count > 0) console.warn('[syncService] Requeued server-fault outbox rows after cooldown', { count, cooldownMs });
  return count;
}

/** Frees rows that a push took and never answered for. A lease of 0 frees all, whatever the clock has done since. */
export async function reclaimStuckProcessing(
  reason = 'Reclaimed after interrupted sync',
  { leaseMs = PROCESSING_LEASE_MS, nowMs: now = nowMs() } = {},
): Promise<number> {
  const count = await updateOutboxWhere(
    `sync_status = 'pending', last_error = ?3, processing_started_at = NULL`,
    `sync_status = 'processing' AND (?1 <= 0 OR COALESCE(julianday(processing_started_at), 0) <= julianday(?2))`,
    [leaseMs, toIso(now - leaseMs)],
    [reason],
  );
  if (count > 0) console.warn('[syncService] Reclaimed stuck processing queue rows', { count, reason, leaseMs });
  return count;
}

interface ProcessingDiagnostics {
  count: number;
  oldestStartedAt: string | null;
  maxRetryCount: number;
}

export async function getProcessingDiagnostics(db?: LocalDb): Promise<ProcessingDiagnostics> {
  const found = await withLocalDb(
    (db) =>
      db.first<ProcessingDiagnostics>(
        `SELECT COUNT(*) AS count, MIN(COALESCE(processing_started_at, created_at)) AS oldestStartedAt,
              COALESCE(MAX(retry_count), 0) AS maxRetryCount
       FROM sync_queue WHERE sync_status = 'processing'`,
      ),
    db,
  );
  return found ?? { count: 0, oldestStartedAt: null, maxRetryCount: 0 };
}
