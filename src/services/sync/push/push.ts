// Empties the outbox into the cloud, a few hundred rows at a time: take them, send them, record the answers.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { createChain } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { asRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { markProcessing, patchOutboxRows, withOutboxWrite } from '#services/outbox/marks.ts';
import { countOutboxRows, selectOutboxRows } from '#services/outbox/queries.ts';
import { reclaimStuckProcessing } from '#services/outbox/reclaim.ts';
import { SQL_OPEN, sqlSendable } from '#services/outbox/rules.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { saysItWasSetBack } from '../pull/feed-marks.ts';
import { recordAccepted } from './accepted.ts';
import { conflictsOf, settleConflict } from './conflicts.ts';
import { type Refusal, recordRefusal } from './refused.ts';
import { pushOperations } from './send.ts';
import { SQL_IS_ITS_TURN, SQL_PUSH_ORDER } from './turns.ts';
import type { Answered, PushResponse } from './types.ts';

const ROWS_PER_ROUND = 500;

export interface PushOutcome {
  /** Rows that the cloud answered for. */
  processed: number;
  succeeded: number;
  /** Refused rows that only wait their turn, or were settled here. */
  excused: number;
  /** Why the first of the other refused rows was refused. */
  error?: string;
  /** The failure of a whole request, which ended the push. */
  interruptedBy?: unknown;
  serverTimestamp?: string;
}

interface PushOptions {
  signal?: AbortSignal;
  /** Noted on rows that an earlier push took and never answered for. */
  reclaimReason?: string;
  /** For a row that the cloud refuses without a word, or leaves out of its answer. */
  fallbackError?: string;
}

export function pushCycleStatus(accepted: number, sent: number, excused: number): 'success' | 'partial' | 'failed' {
  if (accepted === sent - excused) return 'success';
  return accepted > 0 ? 'partial' : 'failed';
}

const idsOf = (rows: readonly OutboxRow[]) => rows.map((row) => row.id);

type TakenRow = OutboxRow & { place: number };

/** The next rows to send. `done` holds the places in the queue that have had their turn in this push. */
async function takeRows(done: Set<number>): Promise<TakenRow[]> {
  const where = `${sqlSendable()} AND rowid NOT IN ${SQL_LIST} AND ${SQL_IS_ITS_TURN}`;
  const skipped = listOf(done);
  if ((await countOutboxRows(where, [skipped])) === 0) return [];
  return withOutboxWrite(async (db) => {
    const sql = `SELECT rowid AS place, * FROM sync_queue WHERE ${where} ORDER BY ${SQL_PUSH_ORDER} LIMIT ${ROWS_PER_ROUND}`;
    const rows = await db.all<TakenRow>(sql, [skipped]);
    await markProcessing(idsOf(rows), db);
    return rows;
  });
}

/** Leaves rows that were taken, but not sent, as they were. */
const putBack = (rows: TakenRow[], db: LocalDb) =>
  db.runMany(
    `UPDATE sync_queue SET sync_status = ?, processing_started_at = NULL WHERE id = ? AND sync_status = 'processing'`,
    rows.map(({ id, sync_status }) => [sync_status, id]),
  );

/** The sent rows as they stand now, without those that were given up on the way. Nobody rewrites a row that is being sent. */
const stillOpen = (sent: OutboxRow[], db: LocalDb): Promise<OutboxRow[]> =>
  selectOutboxRows(`id IN ${SQL_LIST} AND ${SQL_OPEN}`, [listOf(idsOf(sent))], db);

async function recordAnswers(sent: OutboxRow[], response: PushResponse, fallbackError: string, db: LocalDb) {
  const results = new Map(response.results.map((result) => [result.id, result]));
  const conflicts = new Map(conflictsOf(response.unsent?.cause).map((conflict) => [conflict.id, conflict]));
  const unsentIds = new Set(response.unsent?.ids);
  const accepted: Answered[] = [];
  const refusals: Refusal[] = [];
  const unanswered: OutboxRow[] = [];
  let hadConflict = false;

  for (const row of await stillOpen(sent, db)) {
    const result = results.get(row.id) ?? { id: row.id };
    const conflict = conflicts.get(row.id);
    if (result.success === true && result.applied !== false) accepted.push({ row, result });
    else if (conflict) {
      hadConflict = true;
      const error = await settleConflict(row, conflict, db);
      if (error) refusals.push({ excused: false, error });
    } else if (unsentIds.has(row.id)) unanswered.push(row);
    else refusals.push(await recordRefusal({ row, result }, fallbackError, db));
  }
  // A network failure is not the row's fault, so it uses up no attempt.
  const back = {
    sync_status: 'pending',
    processing_started_at: null,
    last_error: response.unsent?.error ?? null,
  } as const;
  await patchOutboxRows(idsOf(unanswered), back, db);
  await recordAccepted(accepted, db);
  return { accepted, refusals, hadConflict };
}

const send = (rows: OutboxRow[]): Promise<PushResponse> =>
  pushOperations(rows).catch((cause) => ({
    results: [],
    unsent: { ids: idsOf(rows), error: reportOf(cause) || 'Push request failed', cause },
  }));

/** The cloud took the rows as they were, so nothing it said can change those behind them. */
const isPlain = (rows: OutboxRow[], { results, unsent }: PushResponse): boolean =>
  !unsent &&
  results.length === rows.length &&
  results.every(
    ({ success, applied, server_row, row, winner_id }) =>
      success === true && applied !== false && !server_row && !row && !winner_id,
  );

/** What the cloud has lost then goes first, in the same push. */
async function goesOnAfterSetBack(cause: unknown): Promise<boolean> {
  const storeId = await secureStorage.getCurrentStoreId();
  if (!storeId || !(cause instanceof ApiError && saysItWasSetBack(asRecord(cause.payload)))) return false;
  const isQueued = await attempt('[backgroundSync] Could not send again what the cloud has lost', async () => {
    await (await import('../recovery/set-back.ts')).sendAgainWhatIsLost(storeId);
    return true;
  });
  return isQueued === true;
}

async function drain({ signal, reclaimReason, fallbackError = 'Push failed' }: PushOptions): Promise<PushOutcome> {
  // No other push of this page runs, so whatever is still marked as being sent was left by one that died.
  await reclaimStuckProcessing(reclaimReason, { leaseMs: 0 });
  const outcome: PushOutcome = { processed: 0, succeeded: 0, excused: 0 };
  const done = new Set<number>();
  const takeNext = async () => (signal?.aborted ? [] : takeRows(done));
  const sendOff = (rows: TakenRow[]) => (rows.length > 0 ? { rows, answer: send(rows) } : undefined);

  let next = sendOff(await takeNext());
  while (next) {
    const { rows, answer } = next;
    for (const row of rows) done.add(row.place);
    // The next rows are read while these travel, and travel while the answers to these are saved.
    const [response, ahead] = await Promise.all([answer, takeNext()]);
    const unsent = new Set(response.unsent?.ids);
    for (const row of rows) if (unsent.has(row.id)) done.delete(row.place);
    const mayFollow = isPlain(rows, response) && !signal?.aborted;
    next = mayFollow ? sendOff(ahead) : undefined;
    const { accepted, refusals, hadConflict } = await withOutboxWrite(async (db) => {
      if (!mayFollow) await putBack(ahead, db);
      return recordAnswers(rows, response, fallbackError, db);
    });
    for (const { followUp } of refusals) await followUp?.();

    outcome.processed += accepted.length + refusals.length;
    outcome.succeeded += accepted.length;
    outcome.excused += refusals.filter(({ excused }) => excused).length;
    outcome.error ??= refusals.find(({ excused }) => !excused)?.error;
    outcome.serverTimestamp = accepted.at(-1)?.result.server_timestamp ?? outcome.serverTimestamp;
    // A conflict saves nothing of its request: those rows go again, merged. Each conflict costs an attempt, so this ends.
    if (response.unsent && !hadConflict && !(await goesOnAfterSetBack(response.unsent.cause)))
      return { ...outcome, interruptedBy: response.unsent.cause };
    // Some may have waited for what has been saved now.
    next ??= sendOff(await takeNext());
  }
  return outcome;
}

const inTurn = createChain();

/** Sends every row that may be sent, once. Pushes take turns; only a fault of this device's database is thrown. */
export const pushOutbox = (options: PushOptions = {}): Promise<PushOutcome> => inTurn(() => drain(options));
