/*
 * Gathers the state of sync into one flat set of figures. Part comes from the rows of
 * `sync_queue`, part from the values that the last cycles left in `app_state`, and part from the
 * records of schema faults. `getDiagnosticsSnapshot` starts all reads together, then fills each
 * gap with a fallback or null. It only reads and repairs nothing.
 */
import { getAppStateValues } from '#db/app-state-values.ts';
import { withLocalDb } from '#db/connection.ts';
import { SCHEMA_LAST_HEAL_AT_KEY } from '#db/schema-faults.ts';
import { parseTimeMs } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';
import { SQL_WAITING } from '#services/outbox/rules.ts';
import { countSchemaFaultDeadLetters, readSchemaFaultLedger } from '#services/outbox/schema-faults.ts';
import { SYNC_STATE_KEYS as KEYS } from '#services/outbox/state-keys.ts';
import { getSummary, openRowCount } from '#services/outbox/summary.ts';

/**
 * The filter applies to the oldest time alone, while the highest retry count covers all rows. On
 * an empty queue the first query still returns a row, with both values null, and the second
 * returns none.
 */
const readRowFigures = () =>
  withLocalDb(async (db) => ({
    extremes: await db.first<{ maxRetryCount: number | null; oldestPendingAt: string | null }>(
      `SELECT MAX(retry_count) AS maxRetryCount, MIN(created_at) FILTER (WHERE ${SQL_WAITING}) AS oldestPendingAt FROM sync_queue`,
    ),
    // The note on a settled row, such as "Superseded by …", is no failure.
    failure: await db.first<{ last_error: string | null; created_at: string }>(
      `SELECT last_error, created_at FROM sync_queue
       WHERE sync_status = 'failed' OR (last_error IS NOT NULL AND sync_status <> 'synced') ORDER BY created_at DESC LIMIT 1`,
    ),
  }));

/** The state of sync in figures, for support. */
export async function getDiagnosticsSnapshot() {
  const [summary, { extremes, failure }, letters, ledger, state] = await Promise.all([
    getSummary(),
    readRowFigures(),
    countSchemaFaultDeadLetters(),
    readSchemaFaultLedger(),
    getAppStateValues([...Object.values(KEYS), SCHEMA_LAST_HEAL_AT_KEY]),
  ]);
  // A key that was never written reads as null, so the snapshot has the same fields on a new
  // device.
  const text = (key: string) => state[key] ?? null;
  // The skew is server time minus device time: a server at 10:00:05 and a device at 10:00:00 give
  // 5000, so a positive number means that the device is behind. If either time is missing or can't
  // be read, the skew is null and not 0.
  const serverMs = parseTimeMs(state[KEYS.LAST_SERVER_TIMESTAMP]);
  const deviceMs = parseTimeMs(state[KEYS.LAST_PUSH_AT]);
  return {
    summary,
    queueDepth: openRowCount(summary),
    pendingCount: summary.pending,
    failedCount: summary.failed,
    maxRetryCount: extremes?.maxRetryCount ?? 0,
    oldestPendingAt: extremes?.oldestPendingAt ?? null,
    lastFailureMessage: failure?.last_error ?? text(KEYS.LAST_FAILURE_REASON),
    lastFailureAt: failure?.created_at ?? text(KEYS.LAST_FAILURE_AT),
    lastPushAt: text(KEYS.LAST_PUSH_AT),
    lastPushStatus: text(KEYS.LAST_PUSH_STATUS),
    lastPushDurationMs: firstNumber(state[KEYS.LAST_PUSH_DURATION_MS]),
    lastServerTimestamp: text(KEYS.LAST_SERVER_TIMESTAMP),
    clockSkewMs: serverMs === null || deviceMs === null ? null : serverMs - deviceMs,
    scheduleIntervalMinutes: firstNumber(state[KEYS.LAST_SCHEDULE_INTERVAL]),
    scheduleReason: text(KEYS.LAST_SCHEDULE_REASON),
    overrideIntervalMinutes: firstNumber(state[KEYS.OVERRIDE_INTERVAL]),
    overrideReason: text(KEYS.OVERRIDE_REASON),
    dlqSchemaFaultExhausted: letters.exhausted,
    dlqSchemaFaultReclaimed: letters.reclaimed,
    schemaLastHealAt: text(SCHEMA_LAST_HEAL_AT_KEY),
    schemaFaultSkipCycles: ledger.skipCycles,
    schemaFaultStuck: ledger.stuck,
    schemaFaultReclaimWithoutHeal: ledger.reclaimWithoutHeal,
  };
}
