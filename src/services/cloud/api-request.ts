export type ApiMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
export type ApiHeaders = Record<string, string>;

export interface ApiRequestOptions extends Omit<RequestInit, 'method' | 'body' | 'headers'> {
  /** For the rare answer that cannot come within the usual 15 seconds. */
  timeoutMs?: number;
  /** A 404 is expected: log nothing for it. */
  suppressExpectedNotFoundLog?: boolean;
  /** The caller handles a 401 itself: it must not end the session. */
  skipSessionInvalidation?: boolean;
  /** A 403 must not raise the permission notice. */
  suppressPermissionDenied?: boolean;
}

export interface ApiRequest {
  method: ApiMethod;
  path: string;
  /** JSON text. */
  body?: string;
  headers: Headers;
  options: ApiRequestOptions;
}

/** The sign-in and sign-up routes: no cool-down stops them, and their refusals say nothing about the session. */
export const AUTH_EXEMPT_PATHS = [
  '/auth/login',
  '/auth/login-passcode',
  '/auth/check-phone',
  '/auth/send-otp',
  '/auth/verify-otp',
  '/auth/register',
  '/auth/store/store-login',
  '/auth/request-passcode-reset',
  '/auth/verify-passcode-reset',
  '/auth/reset-passcode',
];

export const routeKeyOf = ({ path }: ApiRequest): string => path.replace(/\?.*/s, '');

export const isAuthExempt = (request: ApiRequest): boolean => AUTH_EXEMPT_PATHS.includes(routeKeyOf(request));

const GUESSING_PATHS = [
  /^\/auth\/(change-passcode|change-password|complete-onboarding)$/,
  /^\/stores\/(join|invitations\/[^/]+\/accept)$/,
  /^\/stores\/[^/]+\/(staff\/me|staff\/[^/]+\/passcode|devices\/reclaim)$/,
  /^\/auth\/store\/[^/]+\/members$/,
];

/** A 429 of these counts wrong tries at a passcode or a code, and must not stop the till's uploads. */
export const takesGuesses = (request: ApiRequest): boolean =>
  GUESSING_PATHS.some((path) => path.test(routeKeyOf(request)));

/** Appends the members that are given: `0` is sent; null, undefined and the empty text are not. */
export function withQuery(path: string, members: Record<string, string | number | boolean | null | undefined>): string {
  const given = Object.entries(members).filter(([, value]) => value != null && value !== '');
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return query ? `${path}?${query}` : path;
}

/** A path template whose values are each escaped, so that no id can change the route. */
export const apiPath = (parts: TemplateStringsArray, ...values: (string | number)[]): string =>
  String.raw({ raw: parts }, ...values.map(encodeURIComponent));
