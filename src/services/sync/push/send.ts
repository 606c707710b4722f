import { reportOf } from '#lib/attempt.ts';
import { MINUTE_MS, msSince, nowIso, nowMs } from '#lib/time.ts';
import { asRecords } from '#lib/values.ts';
import { getDeviceMetadata, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { APP_VERSION } from '#platform/version.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError } from '#services/cloud/api-error.ts';
import { isClockMeasured, likelyClockAheadMs, noteCloudTime, questionNow, setSinceMs } from '#services/cloud/clock.ts';
import { STOCK_AUTHORITY_CAPABILITY } from '#services/cloud/protocol-headers.ts';
import { findOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { queuedChange } from '#services/outbox/queued-change.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { keepFeedMark, newestFeedPlace } from '../pull/feed-marks.ts';
import { addDebugEvent } from '../signals.ts';
import { pushBatchesIsolatingFailures, pushTimeoutMs, splitPushBatches } from './batches.ts';
import type { PushResponse } from './types.ts';

export const SESSION_EXPIRED_MESSAGE = 'Session expired. Please sign in again to continue syncing changes.';

const NO_RESULTS_MESSAGE = 'The server did not say what became of the changes.';

type Author = Pick<OutboxRow, 'created_by_user_id' | 'outbox_author_token'>;

/**
 * Whoever signed in without a network had no token here, and their colleagues may have tried to send what they did. They are
 * signed in again, so it is proven now to be theirs.
 */
async function whoIsHere(): Promise<Author> {
  const [storeId, userId] = await Promise.all([secureStorage.getCurrentStoreId(), secureStorage.getUserId()]);
  return { created_by_user_id: userId, outbox_author_token: await findOutboxAuthorToken(storeId, userId) };
}

const tokenOf = (row: OutboxRow, here: Author): string | null =>
  row.outbox_author_token ??
  (row.created_by_user_id === here.created_by_user_id && !row.restored_at ? here.outbox_author_token : null);

const toOperation = (row: OutboxRow, here: Author) => ({
  ...queuedChange(row),
  retry_count: row.retry_count,
  clock_set_ms: row.clock_set_ms,
  outbox_author_token: tokenOf(row, here),
});

type Operation = ReturnType<typeof toOperation>;

/** An answer that names none of the rows says nothing of them: they may have been saved, or not. */
async function post(operations: Operation[], about: object): Promise<PushResponse> {
  // Stock and edits are judged by their time, and after a start nothing may have shown yet how wrong this clock is.
  const clock = { sentAt: nowIso(), clockAheadMs: likelyClockAheadMs(), clockIsGuessed: !isClockMeasured() };
  // The network may put the clock right as soon as it is back, between two parts of what waits.
  const dated = operations.map((operation) => ({ ...operation, clock_set_ms: setSinceMs(operation) }));
  const device = { ...about, ...clock };
  const storeId = await secureStorage.getCurrentStoreId();
  const feed = await newestFeedPlace(storeId);
  const body = { stock_authority_capability: STOCK_AUTHORITY_CAPABILITY, device, feed, operations: dated };
  const options = { skipSessionInvalidation: true, timeoutMs: pushTimeoutMs(operations) };
  const asked = questionNow();
  const answer = await apiClient.post<PushResponse | null>('/sync/push', body, undefined, options);
  // By the answer itself: a row that the cloud has had before gets its first one again, which is as old.
  noteCloudTime(answer?.server_time, asked);
  const sent = new Set<unknown>(operations.map(({ id }) => id));
  if (answer && asRecords(answer.results).some(({ id }) => sent.has(id))) {
    const savedAt = answer.results.findLast(({ server_timestamp }) => server_timestamp)?.server_timestamp;
    if (storeId) await keepFeedMark(storeId, answer.feed, savedAt);
    return answer;
  }
  throw new ApiError(NO_RESULTS_MESSAGE, undefined, undefined, undefined, API_ERROR_REASON.UNEXPECTED_REPLY);
}

const SEARCH_AGAIN_AFTER_MS = 10 * MINUTE_MS;

let refusedAllAt: number | null = null;

/** Rows can't be told from the cloud's own fault while it takes none of them, and finding that out costs many requests. */
const isSearchedInVain = () => msSince(refusedAllAt) < SEARCH_AGAIN_AFTER_MS;

/** A lone row may be at fault itself, unless the cloud sends nothing either. */
function isOutage({ results, unsent }: PushResponse): boolean {
  const isAlone = results.length === 1 && !unsent && !useSyncAttentionStore.getState().trouble?.downloadsSince;
  return !isAlone && results.length > 0 && results.every((result) => result.request_status !== undefined);
}

/**
 * Sends the rows in their order and returns what the cloud said of each. Writes nothing; throws when nothing landed.
 */
export async function pushOperations(rows: readonly OutboxRow[]): Promise<PushResponse> {
  if (!(await secureStorage.getAuthToken())) throw new ApiError(SESSION_EXPIRED_MESSAGE, 401);
  const metadata = getDeviceMetadata();
  const device = {
    id: await getOrCreateDeviceId(),
    appVersion: APP_VERSION,
    platform: metadata.platform,
    metadata,
  };
  addDebugEvent('push:start', `count=${rows.length}`, {
    storeId: await secureStorage.getCurrentStoreId(),
    deviceId: device.id,
    ids: rows.map((row) => row.id),
  });
  try {
    const here = await whoIsHere();
    const batches = splitPushBatches(rows.map((row) => toOperation(row, here)));
    const [first = []] = batches;
    const firstAnswer = isSearchedInVain() ? await post(first, device) : null;
    const response = await pushBatchesIsolatingFailures(batches, async (operations) =>
      firstAnswer && operations === first ? firstAnswer : post(operations, device),
    );
    refusedAllAt = isOutage(response) ? nowMs() : null;
    const [refusal] = response.results;
    if (refusedAllAt) throw new ApiError(refusal?.error ?? NO_RESULTS_MESSAGE, refusal?.request_status);
    addDebugEvent('push:ok', `applied=${response.results.length}`);
    return response;
  } catch (error) {
    addDebugEvent('push:error', reportOf(error) || 'push failed');
    throw error;
  }
}
