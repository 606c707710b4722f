// Rows that failed on a missing local column or table are held until a schema repair has run.
import { getAppState } from '#db/app-state.ts';
import { getAppStateValues, setAppStateEntries } from '#db/app-state-values.ts';
import { withLocalDb } from '#db/connection.ts';
import {
  SCHEMA_FAULT_ATTENTION_RAISED_KEY as ATTENTION_RAISED,
  SCHEMA_FAULT_RECLAIM_WITHOUT_HEAL_KEY as HELD_AT_BUDGET,
  SCHEMA_FAULT_SKIP_CYCLE_BUDGET,
  SCHEMA_FAULT_SKIP_MAX_MS,
  SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE,
  SCHEMA_LAST_HEAL_AT_KEY,
  SCHEMA_FAULT_SKIP_CYCLES_KEY as SKIP_CYCLES,
  SCHEMA_FAULT_STUCK_KEY as STUCK,
  SCHEMA_FAULT_STUCK_SINCE_KEY as STUCK_SINCE,
  sqlHealAppliedSinceRowFailed,
  sqlLastErrorLooksLikeLocalSchemaFault,
} from '#db/schema-faults.ts';
import { nowIso, nowMs, parseTimeMs } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { updateOutboxWhere } from './marks.ts';
import { countOutboxRows } from './queries.ts';
import { SQL_NEW_ATTEMPTS, tagFaultRows } from './reclaim.ts';
import { MAX_PUSH_ATTEMPTS } from './rules.ts';

/**
 * Matches failed rows only. Once a row is set back to pending it no longer counts as held, even
 * though its reason stays.
 */
const HELD = `sync_status = 'failed' AND retry_policy_reason = 'local_schema_fault'`;
const FAULTY_LETTER = sqlLastErrorLooksLikeLocalSchemaFault('error_message');
const LETTERS_RECLAIMED_FOR_HEAL = 'schema:dead_letters_reclaimed_for_heal';

/**
 * The order matters. Tagging comes first, so that fresh failures are covered too. Then rows that
 * failed before the last repair get new attempts, and what still matches afterwards is held. That
 * count decides whether the episode goes on or ends.
 */
export async function reclaimLocalSchemaFaultRows(): Promise<number> {
  await tagFaultRows('local_schema_fault', sqlLastErrorLooksLikeLocalSchemaFault());
  const reclaimed = await updateOutboxWhere(SQL_NEW_ATTEMPTS, `${HELD} AND ${sqlHealAppliedSinceRowFailed()}`);
  // Holding works through the attempt limit: `sqlSendable` takes only rows below it, and this
  // reason alone does not stop a push. A row that failed after 2 attempts is lifted to 6 and stays
  // put until `SQL_NEW_ATTEMPTS` sets it to 0.
  await updateOutboxWhere(`push_attempts = ${MAX_PUSH_ATTEMPTS}`, `${HELD} AND push_attempts < ${MAX_PUSH_ATTEMPTS}`);
  const held = await countOutboxRows(HELD);
  await (held > 0 ? noteHeldRun(held) : endEpisode());
  if (reclaimed > 0) console.warn('[syncService] Requeued local-schema-fault outbox rows', { reclaimed });
  if (held > 0) console.warn('[syncService] Skipped schema-fault reclaim (no heal since last fail)', { held });
  return reclaimed;
}

/**
 * The ledger lives in `app_state`, so an episode goes on across restarts. Absent values read as
 * zero, null or false.
 */
export async function readSchemaFaultLedger() {
  const values = await getAppStateValues([SKIP_CYCLES, STUCK_SINCE, STUCK, HELD_AT_BUDGET, ATTENTION_RAISED]);
  return {
    skipCycles: firstNumber(values[SKIP_CYCLES]) ?? 0,
    since: values[STUCK_SINCE] ?? null,
    stuck: values[STUCK] === '1',
    reclaimWithoutHeal: firstNumber(values[HELD_AT_BUDGET]) ?? 0,
    attentionRaised: values[ATTENTION_RAISED] === '1',
  };
}

export const isLocalSchemaFaultStuck = async (): Promise<boolean> => (await getAppState(STUCK)) === '1';

/**
 * Called once for each reclaim run that leaves rows held. `since` is set by the first run of an
 * episode and kept by the later ones.
 */
async function noteHeldRun(held: number): Promise<void> {
  const ledger = await readSchemaFaultLedger();
  const runs = ledger.skipCycles + 1;
  const since = ledger.since ?? nowIso();
  // A start time that can't be parsed gives an age of about 0, so then only the number of runs can
  // make the episode stuck.
  const age = nowMs() - (parseTimeMs(since) ?? nowMs());
  const stuck = runs >= SCHEMA_FAULT_SKIP_CYCLE_BUDGET || age >= SCHEMA_FAULT_SKIP_MAX_MS;
  const sum = ledger.reclaimWithoutHeal + held;
  // Equality, not `>=`, so that each episode adds to the sum once, on the run that reaches the
  // budget. With 3 rows held then, and 2 in a later episode, the sum goes from 3 to 5.
  const budgetJustSpent = runs === SCHEMA_FAULT_SKIP_CYCLE_BUDGET;
  await setAppStateEntries({
    [SKIP_CYCLES]: runs,
    [STUCK_SINCE]: since,
    [STUCK]: Number(stuck),
    ...(budgetJustSpent && { [HELD_AT_BUDGET]: sum }),
    ...(stuck && { [ATTENTION_RAISED]: 1 }),
  });
  if (budgetJustSpent) {
    console.warn('[syncService] Schema-fault reclaim skipped Nth time with no intervening heal', { runs, held, sum });
  }
  // `ledger` was read before the write above, so the first stuck run still sees the flag unset and
  // raises the notice. Later runs find it set and stay quiet.
  if (stuck && !ledger.attentionRaised) {
    useSyncAttentionStore.getState().markPendingPull('schema_drift', SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE);
  }
}

async function endEpisode(): Promise<void> {
  const { skipCycles, since, stuck, attentionRaised } = await readSchemaFaultLedger();
  // With nothing noted there is no episode to end, which spares ordinary runs a write.
  if (!skipCycles && !since && !stuck && !attentionRaised) return;
  // `HELD_AT_BUDGET` is left out on purpose of this reset: its sum runs on over all episodes.
  await setAppStateEntries({ [SKIP_CYCLES]: 0, [STUCK_SINCE]: null, [STUCK]: 0, [ATTENTION_RAISED]: null });
  const attention = useSyncAttentionStore.getState();
  // The store holds one message for several causes. Only the one raised here is cleared, so
  // another cause keeps its notice.
  if (attention.upgradeMessage === SCHEMA_FAULT_STUCK_ATTENTION_MESSAGE) attention.clearPendingPull();
}

/**
 * Kept in memory for diagnostics: 0 after a restart, and overwritten by each reclaim, also when it
 * changed nothing.
 */
let lastLettersReclaimed = 0;

/** Lets the replay start again on changes from the cloud that this device's schema could not take. */
export async function reclaimLocalSchemaFaultDeadLetters(): Promise<number> {
  const sql = `UPDATE sync_dead_letters SET replay_count = 0, support_reported_at = NULL WHERE ${FAULTY_LETTER}`;
  const { changes } = await withLocalDb((db) => db.run(sql));
  if (changes > 0) console.warn('[syncService] Reclaimed local-schema-fault pull dead letters', { count: changes });
  lastLettersReclaimed = changes;
  return changes;
}

/** Runs once after each schema repair. */
export async function reclaimLocalSchemaFaultDeadLettersIfHealApplied(): Promise<number> {
  const values = await getAppStateValues([SCHEMA_LAST_HEAL_AT_KEY, LETTERS_RECLAIMED_FOR_HEAL]);
  const healedAt = values[SCHEMA_LAST_HEAL_AT_KEY];
  // The mark holds the time of the repair already dealt with. No repair yet, or the same time
  // again, means there is nothing to do.
  if (!healedAt || healedAt === values[LETTERS_RECLAIMED_FOR_HEAL]) return 0;
  const count = await reclaimLocalSchemaFaultDeadLetters();
  // Written after the reclaim: if that throws, the mark stays old and the next call tries again.
  await setAppStateEntries({ [LETTERS_RECLAIMED_FOR_HEAL]: healedAt });
  return count;
}

export async function countSchemaFaultDeadLetters(): Promise<{ exhausted: number; reclaimed: number }> {
  // A reclaim sets `replay_count` to 0, so its letters leave this count until they have failed
  // their way back to 6.
  const sql = `SELECT COUNT(*) AS count FROM sync_dead_letters WHERE ${FAULTY_LETTER} AND replay_count >= 6`;
  // Diagnostics are wanted most when the database is broken.
  const found = await withLocalDb((db) => db.first<{ count: number }>(sql)).catch(() => null);
  // A failed query is reported as 0 exhausted, the same as an empty table.
  return { exhausted: found?.count ?? 0, reclaimed: lastLettersReclaimed };
}
