// Asks the cloud for an outlet's snapshot. Beside the API client, so that a 401 here never ends the session.
import { StorageError } from '#db/storage-trouble.ts';
import { delayWithAbort, throwIfAborted } from '#lib/abort.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { randomHex } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { requireToken } from '#services/auth/session/require-token.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { noteCloudTime, questionNow } from '#services/cloud/clock.ts';
import { buildStoreProtocolHeaders } from '#services/cloud/protocol-headers.ts';
import { refusal } from '#services/cloud/transport.ts';
import { saveOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { hasUnheardRows } from '#services/outbox/queries.ts';
import type { FeedMark } from '../../pull/feed-marks.ts';
import { getOplogCursor } from '../../pull/oplog-cursor.ts';
import { openImporter } from '../worker/importer.ts';
import { fetchPatiently, type PatientOptions } from './patient-fetch.ts';
import type { ReceivedJson } from './receive-json.ts';
import { normalizeBootstrapData, type SnapshotList, type StoreBootstrapData } from './snapshot.ts';

/**
 * Three waits make four tries at most, with 7 seconds of waiting between them in all.
 */
const RETRY_WAITS_MS = [1000, 2000, 4000];
const ACCESS_DENIALS = ['suspended', 'revoked', 'not_member'];
/**
 * For these reasons the reply's `message` is put in the place of its `error` before the refusal is
 * built.
 */
const UPDATE_DEMANDS = ['stock_authority_update_required', 'store_protocol_update_required'];

export interface BootstrapEnvelope {
  payload: JsonRecord;
  notModified: boolean;
}

export interface BootstrapStatusReply extends JsonRecord {
  /** The feed still holds everything after the device's cursor. */
  incremental_ok?: boolean;
  snapshot_required?: boolean;
  reason?: string;
}

/**
 * A missing token rejects, but a device id that can't be had does not: the request then goes out
 * without the `X-Device-Id` header, and `deviceId` is null for the query as well.
 */
async function identify(): Promise<{ headers: Record<string, string>; deviceId: string | null }> {
  const token = await requireToken();
  const deviceId = await getOrCreateDeviceId().catch(() => null);
  const headers = buildStoreProtocolHeaders({ Authorization: `Bearer ${token}`, Accept: 'application/json' });
  return { headers: deviceId ? { ...headers, 'X-Device-Id': deviceId } : headers, deviceId };
}

async function snapshotPath(
  storeId: string,
  deviceId: string | null,
  { download, lists }: { download?: string; lists?: readonly SnapshotList[] },
): Promise<string> {
  // A look into the outbox that gives nothing truthy leaves `has_unsent` null, so the cloud is not
  // told of unsent rows.
  const hasUnsent = await attempt('[StoreService] Could not look into the outbox', hasUnheardRows);
  // An empty `lists` joins to an empty string, which is falsy, so it goes out as `none`; two lists
  // go out as `customers,products`. Without `lists` the value stays undefined, which asks for no
  // selection.
  const about = {
    device_id: deviceId,
    has_unsent: hasUnsent ? 1 : null,
    sent_at: nowIso(),
    recent: download ? 1 : null,
    download,
    lists: lists && (lists.join() || 'none'),
  };
  return withQuery(apiPath`/stores/${storeId}/bootstrap`, about);
}

async function parseBootstrapResponse(
  { status, ok, json }: ReceivedJson,
  storeId: string,
  asked: ReturnType<typeof questionNow>,
): Promise<BootstrapEnvelope> {
  // This must come before the check of `ok`, which is false for a 304 too and would turn an
  // unchanged outlet into a refusal.
  if (status === 304) return { payload: {}, notModified: true };
  // An answer that is no JSON is refused whatever its status, so even a 200 that broke off midway
  // counts as a failure and can be tried again.
  if (json === undefined)
    throw Object.assign(refusal(status, null), { message: `Invalid bootstrap response (${status}).` });
  const payload = asRecord(json);
  const demandsUpdate = UPDATE_DEMANDS.includes(firstText(payload.reason) ?? '');
  if (!ok) throw refusal(status, demandsUpdate ? { ...payload, error: payload.message } : payload);
  // Reached by good answers alone. `asked` was taken before the request went out, so the cloud's
  // time can be set against the moment of asking.
  noteCloudTime(payload.generatedAt, asked);
  // A token that can't be saved is logged and does not fail the download.
  await saveOutboxAuthorToken(storeId, await secureStorage.getUserId(), firstText(payload.outbox_author_token)).catch(
    (error) => console.warn('[StoreService] Failed to persist outbox author token', error),
  );
  return { payload, notModified: false };
}

/**
 * An `ApiError` without a status code stands for a request that got no answer.
 */
const hasAnswer = (error: unknown): error is ApiError => error instanceof ApiError && error.statusCode !== undefined;

/**
 * Either sign is enough: status 403 with any reason, or one of the listed reasons with any status.
 */
const isAccessDenial = (error: unknown) =>
  error instanceof ApiError && (error.statusCode === 403 || ACCESS_DENIALS.includes(error.reason ?? ''));

/** On a weak line the next try often gets through. Whoever has signed out meanwhile need not wait for it. */
export async function withRetries<T>(
  request: () => Promise<T>,
  { signal, onRetry }: Pick<PatientOptions, 'signal' | 'onRetry'>,
): Promise<T> {
  // The loop ends by returning or throwing. On the fourth try `attempt` is 3, `RETRY_WAITS_MS[3]`
  // is undefined, and the error goes to the caller.
  for (let attempt = 0; ; attempt++) {
    throwIfAborted(signal);
    // Outside the `try`, so a session that has ended stops the loop at once and is not retried.
    await requireToken();
    try {
      return await request();
    } catch (error) {
      // A cancelled request must end as a cancellation, not as the network error it caused, and
      // must not be tried again.
      throwIfAborted(signal);
      const wait = RETRY_WAITS_MS[attempt];
      // Asking again helps neither against a denial nor against trouble with the local storage.
      if (isAccessDenial(error) || error instanceof StorageError || wait === undefined) throw error;
      console.warn(`[StoreService] Network error, retrying in ${wait}ms (attempt ${attempt + 1}/3)`, reportOf(error));
      onRetry?.();
      await delayWithAbort(wait, signal);
    }
  }
}

export async function fetchBootstrapEnvelope(
  storeId: string,
  options: PatientOptions & { isShort?: boolean } = {},
): Promise<BootstrapEnvelope> {
  // Each try builds its headers, path and download id anew, so it uses the current token and
  // outbox state, and asks for the rest of its own download, not of an earlier one.
  const request = async () => {
    const { headers, deviceId } = await identify();
    const download = options.isShort ? randomHex(8) : undefined;
    const path = await snapshotPath(storeId, deviceId, { download });
    const rest = { device_id: deviceId, download };
    // Without a download id there is no address for the rest, so a broken line fails the try and
    // `withRetries` starts from the first byte.
    const restPath = download && withQuery(apiPath`/stores/${storeId}/bootstrap/rest`, rest);
    const asked = questionNow();
    return parseBootstrapResponse(await fetchPatiently(path, headers, { ...options, restPath }), storeId, asked);
  };
  try {
    return await withRetries(request, options);
  } catch (error) {
    // Denials and failures without an answer pass unchanged. Other refusals become a new error
    // with just the message and `told`, so a 503 reaches the caller without its status code.
    if (!hasAnswer(error) || isAccessDenial(error)) throw error;
    throw Object.assign(new ApiError(error.message), { told: error.told });
  }
}

/**
 * One try, for callers that only read some lists of the snapshot. A cloud may send all the others too, years of sales
 * among them, so they are received beside the page. Null when the cloud has none of this outlet.
 */
export async function getBootstrapData(
  storeId: string,
  lists: readonly SnapshotList[],
): Promise<StoreBootstrapData | null> {
  const { headers, deviceId } = await identify();
  // Opened after `identify`, so a missing token leaves no importer behind.
  const importer = openImporter();
  try {
    const { ok, status, json } = await fetchPatiently(await snapshotPath(storeId, deviceId, { lists }), headers, {
      receive: (url, headers, options) => importer.receive(url, headers, { ...options, kept: lists }),
    });
    // Checked before `ok`, as a 404 is an expected outcome here and not a failure.
    if (status === 404) return null;
    if (!ok || json === undefined) throw refusal(status, json);
    const snapshot = asRecord(json);
    // A withheld snapshot gives null too, so callers can't mistake it for an outlet with empty
    // lists.
    return snapshot.is_withheld ? null : normalizeBootstrapData(snapshot);
  } finally {
    // Runs on success, null and failure alike, since the importer holds on to the received
    // snapshot until it is told to end.
    importer.end();
  }
}

/** Whether the feed can bring this device up to date, or it must download the outlet again. `place` asks for another one. */
export async function fetchBootstrapStatus(
  storeId: string,
  { signal, repair, place }: { signal?: AbortSignal; repair?: boolean; place?: FeedMark } = {},
): Promise<BootstrapStatusReply> {
  throwIfAborted(signal);
  const { headers, deviceId } = await identify();
  // With a `place` the stored cursor is not read at all. Without one, or when the place has no
  // mark, `mark` is null.
  const { cursor, mark = null } = place ?? { cursor: await getOplogCursor(storeId) };
  // A cursor of `0` is sent as null, like one that is not there.
  const query = { cursor: cursor === '0' ? null : cursor, mark, repair: repair ? 1 : null, device_id: deviceId };
  const path = withQuery(apiPath`/stores/${storeId}/bootstrap/status`, query);
  const { ok, status, json } = await fetchPatiently(path, headers, { signal });
  if (!ok || json === undefined) throw refusal(status, json);
  return asRecord(json);
}
