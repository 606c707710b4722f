import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage, firstText } from '#lib/values.ts';

export const API_ERROR_REASON = {
  DEVICE_OFFLINE: 'device_offline',
  SERVER_UNREACHABLE: 'server_unreachable',
  NETWORK_TIMEOUT: 'network_timeout',
  RATE_LIMITED: 'rate_limited',
  UNEXPECTED_REPLY: 'unexpected_reply',
} as const;

export const TIMED_OUT_MESSAGE = 'The request timed out. Please check your connection and try again.';
export const SERVERS_UNAVAILABLE_MESSAGE = 'Our servers are temporarily unavailable.';
export const NOT_OFFERED_MESSAGE = 'This is not available here yet.';
/** A Wi-Fi that wants a log-in answers every request with its own page. */
export const NETWORK_WANTS_LOG_IN_MESSAGE = 'This network may need you to log in first.';
export const NETWORK_WANTS_LOG_IN_CODE = 'network_wants_log_in';
export const TOO_MANY_ATTEMPTS_MESSAGE =
  'Too many failed attempts. Please try again in 15 minutes, or use Forgot passcode.';

export const isGatewayStatus = (status?: number): boolean => status === 502 || status === 503 || status === 504;

/** Every failure of a call to the cloud. */
export class ApiError extends UserError {
  override name = 'ApiError';
  /** Absent when no HTTP answer came. */
  readonly statusCode?: number;
  readonly errors?: unknown;
  /** The whole JSON body of the refusal. */
  readonly payload?: unknown;
  /** One of `API_ERROR_REASON`, or the server's own. */
  readonly reason?: string;
  readonly retryAfterMs?: number;

  constructor(
    message: string,
    statusCode?: number,
    errors?: unknown,
    payload?: unknown,
    reason?: string,
    retryAfterMs?: number,
  ) {
    super(message);
    this.statusCode = statusCode;
    this.errors = errors;
    this.payload = payload;
    this.reason = reason;
    this.retryAfterMs = retryAfterMs;
  }

  /** The `code` of the server's refusal. */
  get code(): string | null {
    return firstText(asRecord(this.payload).code);
  }
}

export const networkWantsLogIn = (status?: number): ApiError =>
  new ApiError(
    NETWORK_WANTS_LOG_IN_MESSAGE,
    status,
    undefined,
    { code: NETWORK_WANTS_LOG_IN_CODE },
    API_ERROR_REASON.SERVER_UNREACHABLE,
  );

/** Whether `error` is a refusal of the cloud with one of these statuses. */
export const hasApiStatus = (error: unknown, ...statuses: number[]): boolean =>
  error instanceof ApiError && statuses.some((status) => status === error.statusCode);

/** Nothing was carried out. An expired session, a time-out and a rate limit say nothing of an earlier try. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof ApiError && Math.floor((error.statusCode ?? 0) / 100) === 4 && !hasApiStatus(error, 401, 408, 429);

/** What to tell the user: the cloud's own message, or `fallback` for any other error. */
export const apiErrorMessage = (error: unknown, fallback: string): string =>
  error instanceof ApiError ? errorMessage(error) : fallback;
