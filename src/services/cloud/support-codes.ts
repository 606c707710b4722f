/** What a user reads out to support when signing in fails. */
export const LOGIN_SUPPORT_CODE = {
  DEVICE_OFFLINE: 'DEVICE_OFFLINE',
  PHONE_OFFLINE: 'PHONE_OFFLINE',
  SERVICE_DOWN: 'SERVICE_DOWN',
  VUNO_SERVICE_DOWN: 'VUNO_SERVICE_DOWN',
  CANT_REACH_VUNO: 'CANT_REACH_VUNO',
  SLOW_CONNECTION: 'SLOW_CONNECTION',
  BAD_PASSCODE: 'BAD_PASSCODE',
  NO_ACCESS: 'NO_ACCESS',
  TOO_MANY_TRIES: 'TOO_MANY_TRIES',
  CORS_BLOCKED: 'CORS_BLOCKED',
  SIGN_IN_UNAVAILABLE: 'SIGN_IN_UNAVAILABLE',
  SIGN_IN_GLITCH: 'SIGN_IN_GLITCH',
} as const;

/**
 * `API_ROUTE_MISMATCH` is a valid code without an entry in the table, so it has to be passed as a
 * literal.
 */
export type LoginSupportCode = keyof typeof LOGIN_SUPPORT_CODE | 'API_ROUTE_MISMATCH';

/**
 * `message` should end with its own full stop, since another sentence follows it directly. A null
 * or empty `detailsLine` drops the whole details paragraph, heading included.
 */
export function withSupportCode(message: string, code: LoginSupportCode, detailsLine?: string | null): string {
  const text = `${message} If this keeps happening, tell support: ${code}.`;
  return detailsLine ? `${text}\n\nSupport details: ${detailsLine}` : text;
}
