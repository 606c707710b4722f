// The pull by time: for a cloud without the feed, and for as long as the feed is down.
import { withDbTransaction } from '#db/transaction.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import { latestCloudMs } from '#services/cloud/clock.ts';
import { attemptLongOfflineBootstrap } from '../recovery/long-offline.ts';
import { clearSyncRecoveryState, getSyncRecoveryState, isOutletMissing } from '../recovery/recovery-state.ts';
import { keepFeedMark, saysItWasSetBack } from './feed-marks.ts';
import {
  clearOplogCursor,
  compareOplogCursors,
  getOplogCursor,
  isOplogCursorString,
  setOplogCursor,
} from './oplog-cursor.ts';
import {
  advancePullCursor,
  endPullRewind,
  evaluatePullCursor,
  isPullRewound,
  readLastSuccessfulSyncAt,
  readPullCursor,
  readPullRewind,
  safetyWindowCursorIso,
  setPullRewind,
  shouldAttemptLongOfflineBootstrap,
  writePullCursor,
} from './pull-cursor.ts';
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

/** The time to pull from. `refreshed` when the device had been away so long that the outlet was downloaded instead. */
export async function resolvePullCursor({
  storeId,
  signal,
}: PullTarget): Promise<{ cursor: string; refreshed: boolean }> {
  const wasLongAway = shouldAttemptLongOfflineBootstrap(await readLastSuccessfulSyncAt(storeId));
  if (wasLongAway && (await attemptLongOfflineBootstrap(storeId, null, { signal })) === 'downloaded') {
    return { cursor: (await readPullCursor(storeId)) ?? nowIso(), refreshed: true };
  }
  const rewoundTo = await readPullRewind(storeId);
  if (rewoundTo) return { cursor: rewoundTo, refreshed: false };

  const stored = await readPullCursor(storeId);
  const verdict = evaluatePullCursor(stored, latestCloudMs());
  if (verdict.ok) return { cursor: verdict.cursor, refreshed: false };

  const cursor = safetyWindowCursorIso(latestCloudMs());
  console.warn('[backgroundSync] Recovering pull cursor', { reason: verdict.reason, stored, cursor });
  await withDbTransaction(async (db) => {
    await writePullCursor(cursor, storeId, db);
    await clearOplogCursor(storeId, db);
    await clearSyncRecoveryState(storeId, db);
  });
  return { cursor, refreshed: false };
}

/** The cloud's status only covers the feed's cursor, so it can't overrule a refused pull by time. */
async function recoverFromRefusal(run: PullRun, answer: JsonRecord): Promise<PullEnd> {
  const recovery = { mustDownload: true };
  // What the cloud has lost goes up at once, also while a download that is due already has to wait.
  const waiting = saysItWasSetBack(answer) ? null : await resumeRecovery(run, recovery);
  return waiting ?? (await beginRecovery(run, answer, recovery)) ?? { ok: true };
}

/**
 * The place in the feed behind all that has come by time. Read again from where it stood, the feed would show older states
 * for a while. A device that has no place reads the feed from its start.
 */
function feedBehind({ feed, hasMore }: JsonRecord, feedCursor: string): string {
  const { cursor } = asRecord(feed);
  const leadsOn = hasMore !== true && feedCursor !== '0' && isOplogCursorString(cursor);
  return leadsOn && compareOplogCursors(cursor, feedCursor) > 0 ? cursor : feedCursor;
}

async function readSince(run: PullRun, since: string): Promise<PullEnd> {
  // The last weeks alone would make a till that looks whole.
  const download = isOutletMissing(await getSyncRecoveryState(run.storeId)) && (await resumeRecovery(run));
  if (download) return download;
  // A download moves the feed's cursor; a page asked for before it must not be laid over it.
  const feedCursor = await getOplogCursor(run.storeId);
  const end = await readPages(run, since, {
    request: (cursor) => requestPull(run, { last_sync: cursor }),
    onRefusal: (answer) => recoverFromRefusal(run, answer),
    endOf: (page) => firstText(page.server_timestamp) ?? '',
    async apply(page, _from, upTo) {
      if (parseTimeMs(upTo) === null) throw new Error('The server did not say up to when its changes reach');
      const feedUpTo = feedBehind(page, feedCursor);
      if (asRecords(page.changes).length === 0 && page.hasMore !== true && feedUpTo === feedCursor) {
        await keepFeedMark(run.storeId, page.feed, page.server_time);
        return null;
      }
      return applyPulledPage(run, page, {
        isCurrent: async (db) => (await getOplogCursor(run.storeId, db)) === feedCursor,
        async advance(db) {
          await advancePullCursor(upTo, run.storeId, db);
          if (feedUpTo !== feedCursor) await setOplogCursor(feedUpTo, run.storeId, db);
          await keepFeedMark(run.storeId, page.feed, page.server_time, db);
          // The page may have put rows back to states that the feed has passed, and will not bring again.
          if (page.hasMore === true) await setPullRewind(upTo, run.storeId, db);
        },
      });
    },
  });
  if (end) return end;
  if (!run.hasMore && (await isPullRewound(run.storeId))) await endPullRewind(run.storeId);
  return { ok: true };
}

export const pullSinceTimestamp = (target: PullTarget, cursor: string): Promise<PullOutcome> =>
  runPull(target, (run) => readSince(run, cursor));
