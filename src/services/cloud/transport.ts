import { combineAbortSignals, isAbortError } from '#lib/abort.ts';
import { SECOND_MS } from '#lib/time.ts';
import { NOT_DONE_MESSAGE } from '#lib/user-error.ts';
import { asRecord, firstText, parseJson } from '#lib/values.ts';
import { API_BASE_URL, atKnownCloud } from '#platform/api-base-url.ts';
import { isOnline } from '#platform/network.ts';
import {
  API_ERROR_REASON,
  ApiError,
  isGatewayStatus,
  NOT_OFFERED_MESSAGE,
  networkWantsLogIn,
  SERVERS_UNAVAILABLE_MESSAGE,
  TIMED_OUT_MESSAGE,
  TOO_MANY_ATTEMPTS_MESSAGE,
} from './api-error.ts';
import { type ApiRequest, isAuthExempt, takesGuesses } from './api-request.ts';
import { isApiRateLimited, skippedDuringCooldown, startCooldown } from './rate-limit.ts';
import { httpExchanged } from './signals.ts';

const TAG = '[ApiClient]';
const TIMEOUT_MS = 15 * SECOND_MS;
const { DEVICE_OFFLINE, NETWORK_TIMEOUT, SERVER_UNREACHABLE } = API_ERROR_REASON;

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

const platformFetch: Fetch = (url, init) => fetch(url, init);
let send = platformFetch;

/** Replaces the HTTP client, for tests; without an argument the platform's is back. */
export function setApiFetch(next: Fetch = platformFetch): void {
  send = next;
}

/** The bare HTTP client, for the one answer that is too large to be read in one go. */
export const apiFetch: Fetch = async (url, init) => send(await atKnownCloud(url), init);

const failure = (message: string, reason: string, status?: number) =>
  new ApiError(message, status, undefined, undefined, reason);

/** What to tell the user when no answer came, or only a part of one. */
export async function failureBelowHttp(
  error: unknown,
  { path, method }: Pick<ApiRequest, 'path' | 'method'>,
  cancelled: boolean,
): Promise<ApiError> {
  if (cancelled || isAbortError(error)) {
    console.warn(`${TAG} Request aborted (timeout or cancel):`, method, path);
    return failure(TIMED_OUT_MESSAGE, NETWORK_TIMEOUT);
  }
  console.warn(`${TAG} No answer:`, method, path, error);
  return (await isOnline())
    ? failure(SERVERS_UNAVAILABLE_MESSAGE, SERVER_UNREACHABLE)
    : failure('This device is offline.', DEVICE_OFFLINE);
}

/** The time-out covers the body too: a weak link often delivers the headers and then stalls. */
async function download(request: ApiRequest): Promise<{ response: Response; text: string }> {
  const { method, path, body, headers, options } = request;
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), options.timeoutMs ?? TIMEOUT_MS);
  const signal = combineAbortSignals(timeout.signal, options.signal);
  try {
    const response = await apiFetch(API_BASE_URL + path, { ...options, method, body, headers, signal });
    console.debug(TAG, method, API_BASE_URL + path, [...headers.keys()].join(' '), response.status);
    return { response, text: await response.text() };
  } catch (error) {
    throw await failureBelowHttp(error, request, signal.aborted);
  } finally {
    clearTimeout(timer);
  }
}

function meter({ path, body }: ApiRequest, text: string): void {
  try {
    httpExchanged.emit({ path, sent: body?.length ?? 0, received: text.length });
  } catch (error) {
    console.warn(`${TAG} Could not record data usage:`, error);
  }
}

function logRefusal({ path, options }: ApiRequest, { status, headers }: Response, text: string): void {
  if (status === 404 && options.suppressExpectedNotFoundLog) return;
  const log = [404, 409, 429].includes(status) ? console.warn : console.error;
  log(`${TAG} HTTP ${status}:`, API_BASE_URL + path, headers.get('content-type') ?? 'unknown', text.slice(0, 500));
}

function notJson(status: number, text: string): ApiError {
  if (status < 300 && text.trimStart().startsWith('<')) return networkWantsLogIn(status);
  if (status === 429) return new ApiError(TOO_MANY_ATTEMPTS_MESSAGE, status);
  if (isGatewayStatus(status)) return failure(SERVERS_UNAVAILABLE_MESSAGE, SERVER_UNREACHABLE, status);
  // The error page of a server that broke down. Users read this.
  if (status >= 500) return new ApiError(SERVERS_UNAVAILABLE_MESSAGE, status);
  const error = new ApiError(
    `Server returned non-JSON response (${status}). Check if the API endpoint exists.`,
    status,
  );
  error.told = status === 404 ? NOT_OFFERED_MESSAGE : NOT_DONE_MESSAGE;
  return error;
}

export function refusal(status: number, payload: unknown): ApiError {
  const body = asRecord(payload);
  const fallback = status === 429 ? TOO_MANY_ATTEMPTS_MESSAGE : `HTTP error ${status}`;
  const reason = firstText(body.reason) ?? (isGatewayStatus(status) ? SERVER_UNREACHABLE : undefined);
  const said = firstText(body.error, body.message);
  const error = new ApiError(said ?? fallback, status, body.errors, payload ?? undefined, reason);
  // What a broken cloud says of itself is for the log.
  if (status >= 500) error.told = SERVERS_UNAVAILABLE_MESSAGE;
  else if (!said && status !== 429) error.told = NOT_DONE_MESSAGE;
  return error;
}

export type Answer = { value: unknown; refusal?: undefined } | { refusal: ApiError };

/**
 * One trip to the cloud. What the API itself refuses is answered; what says nothing about the session (no
 * answer, the cool-down, the error page of a proxy) is thrown.
 */
export async function exchange(request: ApiRequest): Promise<Answer> {
  const obeysCooldown = !isAuthExempt(request);
  if (obeysCooldown && isApiRateLimited()) {
    const error = skippedDuringCooldown();
    console.warn(`${TAG} Skipping request during rate-limit cooldown`, request.path, error.retryAfterMs);
    throw error;
  }
  const { response, text } = await download(request);
  meter(request, text);
  const value = text ? parseJson(text) : null;
  if (response.ok && value !== undefined) return { value };

  logRefusal(request, response, text);
  if (response.status === 429 && obeysCooldown && !takesGuesses(request)) throw startCooldown(response.headers);
  if (value === undefined) throw notJson(response.status, text);
  return { refusal: refusal(response.status, value) };
}
