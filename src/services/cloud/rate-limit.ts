/*
 * Holds back requests for a while after the cloud has answered 429. The single `cooldown` object
 * is shared by the whole module: `startCooldown` fills it from the reply's headers, and the
 * getters work out from it what is left at the moment of asking. Errors built here carry that
 * remaining wait.
 */
import { MINUTE_MS, nowMs, SECOND_MS, waitLeftMs } from '#lib/time.ts';
import { clamp, firstNumber } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError } from './api-error.ts';

const DEFAULT_WAIT_MS = MINUTE_MS;
const MIN_WAIT_MS = 5 * SECOND_MS;
const MAX_WAIT_MS = 15 * MINUTE_MS;
/** A RateLimit-Reset above this is a point in time, not a number of seconds. */
const EPOCH_SECONDS_FROM = 1_000_000_000;

const cooldown = { sinceMs: 0, waitMs: 0 };

export const getApiRateLimitWaitMs = (): number => waitLeftMs(cooldown);

export const isApiRateLimited = (): boolean => getApiRateLimitWaitMs() > 0;

export function clearApiRateLimitCooldown(): void {
  cooldown.waitMs = 0;
}

function askedWaitMs(headers: Headers): number {
  const retryAfter = headers.get('retry-after') ?? '';
  const seconds = firstNumber(retryAfter);
  if (seconds !== null && seconds >= 0) return seconds * SECOND_MS;
  if (seconds === null && Date.parse(retryAfter)) return Date.parse(retryAfter) - nowMs();
  const reset = firstNumber(headers.get('ratelimit-reset')) ?? 0;
  return reset * SECOND_MS - (reset > EPOCH_SECONDS_FROM ? nowMs() : 0);
}

function rateLimitError(describe: (seconds: number) => string): ApiError {
  const waitMs = getApiRateLimitWaitMs();
  const message = describe(Math.max(1, Math.ceil(waitMs / SECOND_MS)));
  return new ApiError(message, 429, undefined, { retry_after_ms: waitMs }, API_ERROR_REASON.RATE_LIMITED, waitMs);
}

const askToWait = (seconds: number) => `Too many requests. Please wait about ${seconds}s and try again.`;

/** Starts or extends the cool-down after a 429, and gives the error that announces it. */
export function startCooldown(headers: Headers): ApiError {
  const asked = askedWaitMs(headers);
  // A zero, past or absent time gives the one-minute default. Otherwise 2 s is raised to 5 s, and
  // an hour is cut to 15 minutes.
  const waitMs = asked > 0 ? clamp(asked, MIN_WAIT_MS, MAX_WAIT_MS) : DEFAULT_WAIT_MS;
  // The time left is read before the assignment overwrites it, so a later 429 cannot shorten the
  // wait: with 40 s left, a new 10 s keeps 40.
  Object.assign(cooldown, { sinceMs: nowMs(), waitMs: Math.max(getApiRateLimitWaitMs(), waitMs) });
  return rateLimitError(askToWait);
}

export function skippedDuringCooldown(): ApiError {
  const error = rateLimitError((seconds) => `API rate limit cooldown active (~${seconds}s). Skipping request.`);
  error.told = rateLimitError(askToWait).message;
  return error;
}
