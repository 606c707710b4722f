import { singleFlight } from '#lib/async.ts';
import { reportOf } from '#lib/attempt.ts';
import { asRecord, errorMessage } from '#lib/values.ts';
import { ensureDeviceLabel, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { API_ERROR_REASON, ApiError } from './api-error.ts';
import { isSalesNotFound } from './api-failures.ts';
import {
  type ApiHeaders,
  type ApiMethod,
  type ApiRequest,
  type ApiRequestOptions,
  isAuthExempt,
  routeKeyOf,
} from './api-request.ts';
import { apiHooks } from './hooks.ts';
import { buildStoreProtocolHeaders } from './protocol-headers.ts';
import { apiRequestFailed, salesRepsOutletRefused } from './signals.ts';
import { type Answer, exchange } from './transport.ts';

const SESSION_EXPIRED = 'Your session expired. Please sign in again to continue syncing changes.';

const bearer = (token: string) => `Bearer ${token}`;

async function buildHeaders(own: ApiHeaders = {}): Promise<Headers> {
  const headers = new Headers(own);
  const defaults = buildStoreProtocolHeaders({ 'Content-Type': 'application/json' });
  const token = await secureStorage.getAuthToken();
  if (token) defaults.Authorization = bearer(token);
  // A session belongs to the device that began it, so the sign-in names it too.
  // Outlets list a device from its sign-in on, and people tell it from the others by its label.
  await ensureDeviceLabel().catch(() => null);
  const deviceId = await getOrCreateDeviceId().catch(() => null);
  if (deviceId) defaults['X-Device-Id'] = deviceId;
  if (!headers.has('X-Store-Id') && !headers.has('X-Tenant-Id')) {
    const storeId = await secureStorage.getCurrentStoreId().catch(() => null);
    if (storeId) Object.assign(defaults, { 'X-Store-Id': storeId, 'X-Tenant-Id': storeId });
  }
  for (const [name, value] of Object.entries(defaults)) {
    if (!headers.has(name)) headers.set(name, value);
  }
  return headers;
}

async function carriesSessionToken({ headers }: ApiRequest): Promise<boolean> {
  const token = await secureStorage.getAuthToken();
  return token !== null && headers.get('Authorization') === bearer(token);
}

export const refreshSession = singleFlight(() => apiHooks.refreshSession());

/** The session's own calls, the refresh above all, would wait for themselves. */
const mayRefresh = (request: ApiRequest) =>
  !isAuthExempt(request) && !(request.options.skipSessionInvalidation && request.path.startsWith('/auth/'));

/** After a 401 on the session's token: gets a newer token and repeats the request, once. */
async function exchangeWithRefresh(request: ApiRequest): Promise<Answer> {
  const userId = await secureStorage.getUserId();
  const refreshable = mayRefresh(request) && (await carriesSessionToken(request));
  const answer = await exchange(request);
  if (!refreshable || answer.refusal?.statusCode !== 401) return answer;

  const alreadyReplaced = !(await carriesSessionToken(request));
  if (!alreadyReplaced && !(await refreshSession())) return answer;
  const token = await secureStorage.getAuthToken();
  // What one user asked for is never repeated in the name of the next.
  if (!token || (await secureStorage.getUserId()) !== userId) return answer;
  request.headers.set('Authorization', bearer(token));
  return exchange(request);
}

async function reactToRefusal(request: ApiRequest, refusal: ApiError): Promise<void> {
  const { skipSessionInvalidation, suppressPermissionDenied } = request.options;
  const forbidden = refusal.statusCode === 403;
  if (forbidden && refusal.code === 'SALES_REPS_OUTLET_UNAVAILABLE') salesRepsOutletRefused.emit();
  if (isAuthExempt(request)) return;
  if (forbidden && !suppressPermissionDenied) apiHooks.forbidden(routeKeyOf(request), asRecord(refusal.payload));
  // A 401 for any other token than the stored one says nothing about the present session.
  if (refusal.statusCode === 401 && !skipSessionInvalidation && (await carriesSessionToken(request))) {
    await apiHooks.invalidateSessionAndPrompt({ reason: SESSION_EXPIRED, source: routeKeyOf(request) });
  }
}

function isExpected(error: ApiError, path: string, options: ApiRequestOptions): boolean {
  if (error.statusCode === 409 || error.statusCode === 429) return true;
  if (error.reason === API_ERROR_REASON.NETWORK_TIMEOUT) return true;
  if (path.includes('/sync/') && /cancell?ed/i.test(error.message)) return true;
  if (error.statusCode !== 404) return false;
  return Boolean(
    options.suppressExpectedNotFoundLog ||
      path.includes('/push-token') ||
      (path.includes('/fulfillment-batches') && isSalesNotFound(error)),
  );
}

/** Such as a device whose storage cannot be read: nothing was sent. */
const unforeseen = (thrown: unknown): ApiError =>
  Object.assign(new ApiError(reportOf(thrown)), { told: errorMessage(thrown), cause: thrown });

function withMethod(method: ApiMethod) {
  return async <T = unknown>(
    path: string,
    json?: unknown,
    ownHeaders?: ApiHeaders,
    options: ApiRequestOptions = {},
  ): Promise<T> => {
    try {
      const body = json === undefined ? undefined : JSON.stringify(json);
      const request = { method, path, body, headers: await buildHeaders(ownHeaders), options };
      if (!request.headers.has('Authorization') && !isAuthExempt(request)) {
        console.warn('[ApiClient] No session token for', path);
      }
      const answer = await exchangeWithRefresh(request);
      if (!answer.refusal) return answer.value as T;
      await reactToRefusal(request, answer.refusal);
      throw answer.refusal;
    } catch (thrown) {
      const error = thrown instanceof ApiError ? thrown : unforeseen(thrown);
      if (!isExpected(error, path, options)) {
        console.error('[ApiClient] Fetch error:', error.name, error.message, method, path);
        apiRequestFailed.emit({ error, path, method });
      }
      throw error;
    }
  };
}

/** Every call to the cloud. Answers the parsed body (null when empty) and fails with an `ApiError` only. */
export const apiClient = {
  get: <T = unknown>(path: string, headers?: ApiHeaders, options?: ApiRequestOptions): Promise<T> =>
    withMethod('GET')<T>(path, undefined, headers, options),
  post: withMethod('POST'),
  put: withMethod('PUT'),
  patch: withMethod('PATCH'),
  delete: withMethod('DELETE'),
};
