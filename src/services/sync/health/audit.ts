// One row for each cycle, and the last cycle's figures in `app_state`.

import { setAppStateEntries } from '#db/app-state-values.ts';
import { withLocalDb } from '#db/connection.ts';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import type { SyncCycleResult } from '#services/outbox/cycle-result.ts';
import { SYNC_STATE_KEYS as KEYS } from '#services/outbox/state-keys.ts';
import { plainLanguagePushError } from './stopped-uploads.ts';
import { describeFault } from './trouble.ts';

const KEPT_ROWS = 500;
/**
 * Compares moments and not texts, and `rowid` decides between rows of the same moment. A time that
 * SQLite can't parse gives NULL, which comes last here, so such rows are the first to be trimmed.
 */
const NEWEST_FIRST = 'ORDER BY julianday(created_at) DESC, rowid DESC';

/**
 * Missing values become null because `JSON.stringify` would drop an undefined field, and the
 * stored record would then lack the key.
 */
export const auditRecordOf = (result: SyncCycleResult) => ({
  trigger: result.trigger,
  outcome: result.status,
  queueDepthBefore: result.queueDepthBefore,
  queueDepthAfter: result.queueDepthAfter,
  processed: result.processed,
  succeeded: result.succeeded,
  failed: result.failed,
  durationMs: result.durationMs,
  errorMessage: result.errorMessage ?? null,
  serverTimestamp: result.serverTimestamp ?? null,
  clockSkewMs: result.clockSkewMs ?? null,
  cadenceIntervalMinutes: result.cadence?.intervalMinutes ?? null,
  cadenceReason: result.cadence?.reason ?? null,
  overrideIntervalMinutes: result.cadence?.overrideIntervalMinutes ?? null,
  overrideReason: result.cadence?.overrideReason ?? null,
});

/**
 * Gives null when the result carries no fault, so that callers can fall back on the raw error
 * message.
 */
const toldOf = ({ fault }: SyncCycleResult) => (fault ? describeFault(fault) : null);

/**
 * A skipped cycle changes none of these values. A failed one records its reason and time and
 * leaves the last push alone. Any other status, 'partial' included, counts as a push and clears
 * the failure.
 */
function outcomeValues(result: SyncCycleResult) {
  const { status, timestamp, durationMs, errorMessage } = result;
  if (status === 'skipped') return {};
  if (status === 'failed') {
    // `||` also passes over empty texts, so there is a reason to show even when the error message
    // is blank.
    const reason = toldOf(result) || errorMessage || 'Sync failed';
    return { [KEYS.LAST_FAILURE_REASON]: reason, [KEYS.LAST_FAILURE_AT]: timestamp };
  }
  return {
    [KEYS.LAST_PUSH_AT]: timestamp,
    [KEYS.LAST_PUSH_DURATION_MS]: durationMs,
    [KEYS.LAST_FAILURE_REASON]: null,
    [KEYS.LAST_FAILURE_AT]: null,
  };
}

/** Two rows a minute say that the device is offline. A day of them would leave none of the cycles that did something. */
async function dropSameSkipBefore({ errorMessage }: SyncCycleResult, db: LocalDb): Promise<void> {
  // Looks only at the newest row, so a run of equal skips shrinks to its latest one, while a skip
  // for another reason or a real cycle ends the run. `IS` also matches two missing messages, where
  // `=` would give NULL and delete nothing.
  await db.run(
    `DELETE FROM audit_logs WHERE id = (SELECT id FROM audit_logs ${NEWEST_FIRST} LIMIT 1)
     AND action = 'skipped' AND new_values ->> 'errorMessage' IS ?`,
    [errorMessage ?? null],
  );
}

export function logSyncAudit(result: SyncCycleResult, db?: LocalDb): Promise<void> {
  const { status, timestamp, cadence } = result;
  const write = async (db: LocalDb) => {
    // The wording is saved with the row because the fault itself is not; `toActivity` later reads
    // it back as `told`.
    const new_values = JSON.stringify({ ...auditRecordOf(result), told: toldOf(result) });
    // Has to run before the insert. Afterwards the newest row would be the one just written, and
    // it would delete itself.
    if (status === 'skipped') await dropSameSkipBefore(result, db);
    await insertRow(
      'audit_logs',
      { id: `sync_audit_${newSyncUuid()}`, action: status, new_values, created_at: timestamp },
      db,
    );
    // SQLite allows OFFSET only after a LIMIT, and -1 means no limit, so this deletes everything
    // after the newest 500. It runs after the insert, so the new row is counted too.
    await db.run(`DELETE FROM audit_logs WHERE id IN (SELECT id FROM audit_logs ${NEWEST_FIRST} LIMIT -1 OFFSET ?)`, [
      KEPT_ROWS,
    ]);
    // The last status is written for skipped cycles as well, while the time of the last push is
    // not. The two can therefore come from different cycles.
    await setAppStateEntries(
      {
        [KEYS.LAST_QUEUE_DEPTH]: result.queueDepthAfter,
        [KEYS.LAST_SERVER_TIMESTAMP]: result.serverTimestamp,
        [KEYS.LAST_SCHEDULE_INTERVAL]: cadence?.intervalMinutes,
        [KEYS.LAST_SCHEDULE_REASON]: cadence?.reason,
        [KEYS.OVERRIDE_INTERVAL]: cadence?.overrideIntervalMinutes,
        [KEYS.OVERRIDE_REASON]: cadence?.overrideReason,
        [KEYS.LAST_PUSH_STATUS]: status,
        ...outcomeValues(result),
      },
      db,
    );
  };
  // The row, the trimming and the figures share one transaction, so the history and the last
  // figures can't drift apart. A caller that already has a connection can pass it in.
  return withDbTransaction(write, { db, source: 'background-sync', label: 'sync-audit' });
}

/**
 * Turns a stored row back into an entry for display. The `action` column goes before the outcome
 * in the JSON, and a row without `told` gets its reason worked out from the raw error message.
 */
function toActivity(row: Row<'audit_logs'>) {
  const values = asRecord(row.new_values);
  return {
    id: row.id,
    timestamp: row.created_at,
    outcome: firstText(row.action, values.outcome) ?? 'unknown',
    trigger: firstText(values.trigger),
    processed: firstNumber(values.processed),
    succeeded: firstNumber(values.succeeded),
    failed: firstNumber(values.failed),
    durationMs: firstNumber(values.durationMs),
    errorMessage: firstText(values.errorMessage),
    /** In words for the person at the till. */
    reason: firstText(values.told) ?? plainLanguagePushError(firstText(values.errorMessage)),
    queueDepthAfter: firstNumber(values.queueDepthAfter),
  };
}

export type SyncActivityEntry = ReturnType<typeof toActivity>;

export async function listRecentSyncActivity(limit = 25, db?: LocalDb): Promise<SyncActivityEntry[]> {
  const sql = `SELECT * FROM audit_logs WHERE entity_type = 'sync' ${NEWEST_FIRST} LIMIT ${limit}`;
  // The entries come newest first, in the same order that decides which rows are kept.
  return (await withLocalDb((db) => db.all<Row<'audit_logs'>>(sql), db)).map(toActivity);
}
