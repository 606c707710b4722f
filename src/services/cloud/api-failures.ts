import { reportOf } from '#lib/attempt.ts';
import { isRecord } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError, isGatewayStatus } from './api-error.ts';

const NO_ANSWER_REASONS: (string | undefined)[] = [
  API_ERROR_REASON.SERVER_UNREACHABLE,
  API_ERROR_REASON.NETWORK_TIMEOUT,
  API_ERROR_REASON.DEVICE_OFFLINE,
];

export const isDeviceOffline = (error: unknown): boolean =>
  error instanceof ApiError && error.reason === API_ERROR_REASON.DEVICE_OFFLINE;

export function isServerUnreachableError(error: unknown): boolean {
  if (!(error instanceof ApiError)) return error instanceof TypeError && error.message === 'Failed to fetch';
  return (
    NO_ANSWER_REASONS.includes(error.reason) ||
    isGatewayStatus(error.statusCode) ||
    /failed to fetch|network request failed/i.test(error.message)
  );
}

/** The server has no such route, which is to say that it does not offer the feature. */
export const isMissingApiRouteError = (error: unknown): boolean =>
  isRecord(error) &&
  error.statusCode === 404 &&
  error.payload == null &&
  /non-json response|endpoint exists/i.test(reportOf(error));

/** A batch of orders names one that has not gone up yet. */
export const isSalesNotFound = (error: unknown): boolean =>
  error instanceof ApiError &&
  (error.code === 'sales_not_found' || (error.statusCode === 404 && /orders were not found/i.test(error.message)));

export const isServerError = (error: unknown): boolean => error instanceof ApiError && (error.statusCode ?? 0) >= 500;

export const mentionsTimeout = (error: unknown): boolean => /timed out|timeout/i.test(reportOf(error));

/** The failure may lie in the network rather than in the account. */
export const isConnectivityFailure = (error: unknown): boolean =>
  isServerUnreachableError(error) ||
  isMissingApiRouteError(error) ||
  isServerError(error) ||
  mentionsTimeout(error) ||
  /network request failed/i.test(reportOf(error));
