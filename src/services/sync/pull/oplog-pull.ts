// Reads the outlet's change feed, page by page, from where it stood.

import { reportOf } from '#lib/attempt.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { STOCK_AUTHORITY_CAPABILITY } from '#services/cloud/protocol-headers.ts';
import { setLastPullServerCounts } from '../healers/server-counts.ts';
import { dropRowsInDoubt } from '../recovery/lost-rows.ts';
import { addDebugEvent } from '../signals.ts';
import { keepFeedMark } from './feed-marks.ts';
import {
  coerceOplogCursor,
  compareOplogCursors,
  getOplogCursor,
  isOplogCursorString,
  setOplogCursor,
} from './oplog-cursor.ts';
import { advancePullCursor } from './pull-cursor.ts';
import {
  applyPulledPage,
  type PullEnd,
  type PullOutcome,
  type PullRun,
  type PullTarget,
  readPages,
  requestPull,
  runPull,
} from './pull-run.ts';
import { beginRecovery, resumeRecovery } from './refusal.ts';
import { applyStoreCatalogFromPull } from './store-catalog.ts';

/**
 * Only picks the debug event in reportFailure. It matches the wording of errors thrown in endOf,
 * requestPage and the cursor helpers, so changing those messages can change the event.
 */
const FEED_IS_UNAVAILABLE = /oplog.*(unavailable|non-oplog|legacy cursor)|Invalid oplog cursor/i;

/**
 * A missing cursor or protocol is accepted. A cursor that isn't digits, such as an ISO time, or
 * another named protocol is not.
 */
const isOplogPage = ({ error, cursor, protocol }: JsonRecord): boolean =>
  error !== 'oplog_unavailable' &&
  (cursor == null || isOplogCursorString(String(cursor).trim())) &&
  (protocol ?? 'oplog') === 'oplog';

async function requestPage(run: PullRun, cursor: string): Promise<JsonRecord> {
  try {
    return await requestPull(run, {
      protocol: 'oplog',
      cursor,
      stock_authority_capability: STOCK_AUTHORITY_CAPABILITY,
    });
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    const refusal = asRecord(error.payload);
    // Both the 503 status and the error code must fit. Every other failure goes on unchanged, with
    // its type and payload.
    if (error.statusCode !== 503 || refusal.error !== 'oplog_unavailable') throw error;
    throw new Error(firstText(refusal.message) ?? 'Oplog feed temporarily unavailable');
  }
}

/**
 * The position never moves back: from '120', a page that offers '90' or no cursor gives '120', and
 * one that offers '150' gives '150'.
 */
function endOf(page: JsonRecord, cursor: string): string {
  if (!isOplogPage(page)) throw new Error('Oplog pull received non-oplog response (legacy cursor/protocol mismatch)');
  const offered = coerceOplogCursor(page.cursor, cursor);
  return compareOplogCursors(offered, cursor) > 0 ? offered : cursor;
}

async function applyPage(run: PullRun, page: JsonRecord, from: string, to: string): Promise<PullEnd | null> {
  await applyStoreCatalogFromPull(page.store_catalog);
  const changes = asRecords(page.changes);
  // With more pages to come, the cloud's present time would claim too much for this place, so the
  // last change's time is used. The final page can use the server's time.
  const savedAt = page.hasMore === true ? changes.at(-1)?.server_timestamp : page.server_time;
  if (changes.length === 0 && to === from) {
    // After an update the till has a cursor, and no mark yet.
    await keepFeedMark(run.storeId, page, savedAt);
    return null;
  }
  return applyPulledPage(run, page, {
    // Compares the stored cursor with the one this page was requested from, so a position moved in
    // the meantime shows up.
    isCurrent: async (db) => (await getOplogCursor(run.storeId, db)) === from,
    async advance(db) {
      // The feed cursor, its mark and the time cursor are all written through the handle passed
      // in, so that they belong to the same write as the page.
      await setOplogCursor(to, run.storeId, db);
      await keepFeedMark(run.storeId, page, savedAt, db);
      // Should the feed go down, the pull by time starts here.
      await advancePullCursor(changes.at(-1)?.server_timestamp, run.storeId, db);
    },
  });
}

/**
 * An unfinished recovery goes first, and its result ends the run. Otherwise pages are read from
 * the stored cursor, and the closing steps are reached only if readPages returns no end of its
 * own.
 */
async function readFeed(run: PullRun): Promise<PullEnd> {
  const recovery = await resumeRecovery(run);
  if (recovery) return recovery;

  const stored = await getOplogCursor(run.storeId);
  let serverCounts: unknown;
  let wasRefused = false;
  addDebugEvent('pull:oplog:start', `cursor=${stored}`, { device_id: run.deviceId, protocol: 'oplog' });
  const end = await readPages(run, stored, {
    request: (cursor) => requestPage(run, cursor),
    async onRefusal(answer, cursor) {
      // A cloud that calls the cursor fine and then refuses it again would keep the device out for ever.
      const end = await beginRecovery(run, answer, { cursor, mustDownload: wasRefused });
      // Set after the first refusal, so a second one in the same run passes mustDownload as true.
      wasRefused = true;
      return end;
    },
    endOf,
    async apply(page, from, to) {
      const end = await applyPage(run, page, from, to);
      // The latest counts win, and a page without them leaves the earlier ones in place.
      serverCounts = page.server_counts ?? serverCounts;
      return end;
    },
  });
  if (end) return end;
  // Waits for a run that has no more pages left to read.
  if (!run.hasMore) await dropRowsInDoubt(run.storeId);
  if (isRecord(serverCounts)) setLastPullServerCounts(serverCounts, run.storeId);
  return { ok: true };
}

/**
 * Records the failure and rethrows the same error, so runPull still sees it. The never return type
 * keeps the result of the catch a PullEnd.
 */
function reportFailure(error: unknown): never {
  const message = reportOf(error) || 'oplog pull failed';
  console.warn('[backgroundSync] Oplog pull failed:', message);
  addDebugEvent(FEED_IS_UNAVAILABLE.test(message) ? 'pull:oplog:unavailable' : 'pull:oplog:error', message);
  throw error;
}

export const pullOplogChanges = (target: PullTarget): Promise<PullOutcome> =>
  runPull(target, (run) => readFeed(run).catch(reportFailure));
