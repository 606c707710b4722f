// What the socket missed while it was down, replayed in order.
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, asRecords, chunk, firstText, type JsonRecord } from '#lib/values.ts';
import { applyChangeToDatabase } from '../apply/apply-change.ts';
import { normalizeOplogChange, type SyncChange } from '../apply/change.ts';
import { valuesOf } from '../apply/stored-rows.ts';
import { APPLIERS } from '../apply/tables/index.ts';
import { readPullCursor } from '../pull/pull-cursor.ts';
import {
  createBootstrapRequiredState,
  getSyncRecoveryState,
  setSyncRecoveryState,
} from '../recovery/recovery-state.ts';
import { socketService } from '../socket/socket-service.ts';
import { announce, currentStoreId, mayWrite, note, schedulePullAfterSocketEvent, TAG } from './handling.ts';

const EVENTS_PER_TRANSACTION = 25;

const socketStoreId = async () => socketService.getStoreId() ?? currentStoreId();

export function mapCatchupEventToChange({ table, operation, data, rowId, timestamp }: JsonRecord): SyncChange {
  const row = asRecord(data);
  const entity_id = firstText(rowId, row.id);
  const named = { ...row, id: row.id ?? entity_id ?? undefined };
  // A row that came empty stays empty: given its id, it would overwrite the stored one with defaults.
  const change = { table, operation, entity_id, data: Object.keys(row).length > 0 ? named : row };
  return normalizeOplogChange({ ...change, server_timestamp: timestamp, source: 'catchup' });
}

/** Stops at the first event that fails, with the cursor before it. */
export async function applyCatchupEvents(db: LocalDb, events: readonly JsonRecord[], apply = applyChangeToDatabase) {
  const result = { advancedCursor: null as string | null, appliedCount: 0, skippedCount: 0, stoppedEarly: false };
  for (const event of events) {
    const change = mapCatchupEventToChange(event);
    try {
      result[(await withSavepoint(db, (db) => apply(db, change))) ? 'appliedCount' : 'skippedCount'] += 1;
    } catch (error) {
      console.warn('[Catchup] Failed to apply event, holding cursor', change.table, change.entity_id, error);
      return { ...result, stoppedEarly: true };
    }
    result.advancedCursor = firstText(event.timestamp) ?? result.advancedCursor;
  }
  return result;
}

/** True when all were applied. A pull that runs, or has run since, brings newer rows than these and is left to it. */
async function applyInChunks(events: JsonRecord[], storeId: string | null): Promise<boolean> {
  for (const part of chunk(events, EVENTS_PER_TRANSACTION)) {
    if (!mayWrite() || (await socketStoreId()) !== storeId) return false;
    const pulledUpTo = parseTimeMs(await readPullCursor(storeId)) ?? 0;
    const news = part.filter((event) => (parseTimeMs(event.timestamp) ?? Infinity) >= pulledUpTo);
    const result = await withDbTransaction(async (db) => (mayWrite() ? applyCatchupEvents(db, news) : null), {
      label: 'sync:catchup',
    });
    await socketService.persistAppliedCatchupCursor(result?.advancedCursor, storeId);
    if (!result || result.stoppedEarly) return false;
    await sleep(0);
  }
  return true;
}

/** A later message of the same catch-up would move the cursor past what was left out. */
let isBrokenOff = false;

/** One message at a time. */
export async function onCatchup({ events: sent, hasMore, cursor }: JsonRecord): Promise<void> {
  const events = asRecords(sent);
  console.info(`${TAG} Processing sync:catchup with ${events.length} events`);
  note('sync:catchup', `${events.length} events, hasMore=${hasMore}`, { eventCount: events.length, cursor });
  const wasBrokenOff = isBrokenOff;
  isBrokenOff = hasMore === true;
  if (wasBrokenOff) return;
  const isWhole = await applyInChunks(events, await socketStoreId());
  const tables = valuesOf(events, 'table').flatMap((table) => [table, ...(APPLIERS.get(table)?.touches ?? [])]);
  announce('sync:catchup', tables);
  if (!isWhole) return;
  isBrokenOff = false;
  if (hasMore !== true) schedulePullAfterSocketEvent('sync:catchup:complete');
}

/** No pull is asked for: the next cycle finds the state. */
export async function onBootstrapRequired({ code, cursor }: JsonRecord): Promise<void> {
  const storeId = await socketStoreId();
  if (!storeId) return;
  const state = createBootstrapRequiredState({
    code: firstText(code) ?? 'CURSOR_PAST_RETENTION',
    blockedCursor: firstText(cursor),
    previous: await getSyncRecoveryState(storeId),
  });
  await setSyncRecoveryState(storeId, state);
}
