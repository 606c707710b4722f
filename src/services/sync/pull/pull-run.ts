// What the pull by feed and the pull by time share.
import { localDataEvents } from '#db/events.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { nowIso, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import { asRecord, asRecords, isRecord, type JsonRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { deviceDenialReason } from '#services/auth/devices/device-denial.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { noteCloudTime, questionNow } from '#services/cloud/clock.ts';
import { hasUnheardRows } from '#services/outbox/queries.ts';
import { isEnginePaused } from '#services/outbox/sync-pause.ts';
import { applyChanges, openApplyContext } from '../apply/apply-change.ts';
import { normalizeOplogChange } from '../apply/change.ts';
import { replayDeadLettersIfOnline } from '../apply/replay.ts';
import { COULD_NOT_SAVE, causeOf } from '../health/trouble.ts';
import { newestFeedPlace } from './feed-marks.ts';

/** Keeps a cycle short after a long time offline; the next one goes on from the stored cursor. */
const MAX_PAGES_PER_PULL = 40;

/** A full page is a few hundred kilobytes, too much for the usual limit on a weak line. */
const PAGE_TIMEOUT_MS = 45 * SECOND_MS;

export interface PullOutcome {
  processed: number;
  /** False falls back to the pull by time. */
  ok: boolean;
  error?: string;
  /** The error for the person at the till. */
  cause?: string;
  /** The cloud answered, but this device could not save the page. */
  pageFailed?: boolean;
  recoveryPending?: boolean;
  /** The next pull goes on from here. */
  hasMore?: boolean;
  skipped?: boolean;
  terminalDeviceDenial?: string | null;
}

export interface PullTarget {
  storeId: string;
  deviceId: string;
  signal?: AbortSignal;
  /** Somebody pressed Sync. */
  userRequested?: boolean;
}

export interface PullRun extends PullTarget {
  processed: number;
  /** After the last page: the cloud has further changes to send. */
  hasMore: boolean;
  changedTables: Set<string>;
}

export type PullEnd = Omit<PullOutcome, 'processed'>;

const NO_PAGE_MESSAGE = 'The server did not say what has changed.';

const PAGE_DISCARDED: PullEnd = { ok: true, skipped: true, recoveryPending: true };

const isBootstrapRequiredResponse = (answer: JsonRecord): boolean =>
  answer.bootstrap_required === true || answer.error === 'bootstrap_required';

/** A demand to download the outlet again is returned as a reply, even when it comes with an error status. */
export async function requestPull({ storeId, deviceId, signal }: PullTarget, body: JsonRecord): Promise<JsonRecord> {
  const headers = { 'X-Store-Id': storeId, 'X-Tenant-Id': storeId };
  const options = { skipSessionInvalidation: true, timeoutMs: PAGE_TIMEOUT_MS, signal };
  const has_unsent = (await hasUnheardRows()) || undefined;
  const feed = await newestFeedPlace(storeId);
  const request = { device_id: deviceId, has_unsent, sent_at: nowIso(), feed, ...body };
  const asked = questionNow();
  try {
    const answer = asRecord(await apiClient.post('/sync/pull', request, headers, options));
    noteCloudTime(answer.server_time, asked);
    return answer;
  } catch (error) {
    const refusal = asRecord(error instanceof ApiError && error.statusCode === 409 && error.payload);
    if (!isBootstrapRequiredResponse(refusal)) throw error;
    return refusal;
  }
}

/** A page is dropped when a download began, the cycle was given up or the outlet was left while it was on its way. */
const isPageUnwanted = async ({ storeId, signal }: PullTarget): Promise<boolean> =>
  isEnginePaused() || Boolean(signal?.aborted) || (await secureStorage.getCurrentStoreId()) !== storeId;

interface PageBookmark {
  /** False when somebody has moved the cursor since the page was asked for. */
  isCurrent(db: LocalDb): Promise<boolean>;
  advance(db: LocalDb): Promise<void>;
}

/** `leadsOn`: the next page would be another one. Taken for a page, any other answer would pass for "nothing new", or move the cursor past what it lacks. */
function assertIsPage({ changes, hasMore }: JsonRecord, leadsOn: boolean): void {
  const isList = Array.isArray(changes) && changes.every(isRecord);
  if (!isList || (hasMore === true && !leadsOn)) throw new Error(NO_PAGE_MESSAGE);
}

/** The changes and the cursor behind them are one transaction. Returns how the pull ends, or null to go on. */
export async function applyPulledPage(run: PullRun, page: JsonRecord, bookmark: PageBookmark): Promise<PullEnd | null> {
  const normalized = asRecords(page.changes).map(normalizeOplogChange);
  run.hasMore = page.hasMore === true;
  try {
    const batch = await withDbTransaction(
      async (db) => {
        if (!(await bookmark.isCurrent(db))) return null;
        const applied = await applyChanges(normalized, await openApplyContext(db, run.storeId, run));
        await bookmark.advance(db);
        return applied;
      },
      { label: 'pull:applyBatch', gather: run.changedTables },
    );
    if (!batch) return { ok: true, skipped: true };
    run.processed += batch.applied;
    return null;
  } catch (error) {
    console.error('[backgroundSync] Oplog batch failed:', error);
    return { ok: true, pageFailed: true, error: reportOf(error), cause: COULD_NOT_SAVE };
  }
}

interface Pages {
  request(cursor: string): Promise<JsonRecord>;
  /** The cloud wants the outlet downloaded again. Null asks for the same page once more. */
  onRefusal(answer: JsonRecord, cursor: string): Promise<PullEnd | null>;
  /** The cursor behind the page. */
  endOf(page: JsonRecord, cursor: string): string;
  /** Returns how the pull ends, or null to go on. */
  apply(page: JsonRecord, from: string, to: string): Promise<PullEnd | null>;
}

/** Returns how the pull ends before its time, or null when there is no more to read now. */
export async function readPages(run: PullRun, since: string, pages: Pages): Promise<PullEnd | null> {
  let cursor = since;
  for (let asked = 0; asked < MAX_PAGES_PER_PULL; asked++) {
    const page = await pages.request(cursor);
    if (await isPageUnwanted(run)) return PAGE_DISCARDED;
    if (isBootstrapRequiredResponse(page)) {
      const end = await pages.onRefusal(page, cursor);
      if (end) return end;
      continue;
    }
    const next = pages.endOf(page, cursor);
    assertIsPage(page, next !== cursor);
    const end = await pages.apply(page, cursor, next);
    if (end) return end;
    if (page.hasMore !== true) {
      run.hasMore = false;
      readUntilMs = parseTimeMs(page.server_time) ?? 0;
      break;
    }
    cursor = next;
  }
  return null;
}

let readUntilMs = 0;

/** Whether the last pull has read past a time of the cloud: what it did not bring from before that is no more. */
export const isReadPast = (time: unknown): boolean => (parseTimeMs(time) ?? Infinity) < readUntilMs;

const announce = (tables: Iterable<string>, reason: string) =>
  localDataEvents.emit({ tables: [...tables], source: 'background-sync', reason });

/** Screens hear of what was saved however the pull ends. */
export async function runPull(target: PullTarget, readPages: (run: PullRun) => Promise<PullEnd>): Promise<PullOutcome> {
  const run: PullRun = { ...target, processed: 0, hasMore: false, changedTables: new Set() };
  try {
    const end = await readPages(run).finally(() => announce(run.changedTables, 'pull:applied'));
    if (end.ok && !end.skipped) announce((await replayDeadLettersIfOnline(run)).replayedTables, 'dlq:replayed');
    return { ...end, processed: run.processed, hasMore: run.hasMore };
  } catch (error) {
    const terminalDeviceDenial = deviceDenialReason(error);
    return {
      processed: run.processed,
      ok: false,
      error: reportOf(error),
      cause: causeOf(error),
      terminalDeviceDenial,
    };
  }
}
