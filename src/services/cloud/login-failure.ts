/*
 * Turns the error of a failed sign-in into a title, a message and a support code. `diagnose` picks
 * a diagnosis, from a fixed set or from a connectivity probe, and `getLoginFailureDetails` shapes
 * it for the screen. The checks run from the most certain to the vaguest, and the first that
 * matches decides.
 */
import { hasErrorCode } from '#lib/error-codes.ts';
import { errorMessage } from '#lib/values.ts';
import {
  API_ERROR_REASON,
  ApiError,
  hasApiStatus,
  NETWORK_WANTS_LOG_IN_CODE,
  NETWORK_WANTS_LOG_IN_MESSAGE,
  TOO_MANY_ATTEMPTS_MESSAGE,
} from './api-error.ts';
import { isConnectivityFailure, isServerError, isServerUnreachableError, mentionsTimeout } from './api-failures.ts';
import { apiHooks, type LoginDiagnosis } from './hooks.ts';
import { type LoginSupportCode, withSupportCode } from './support-codes.ts';

export interface LoginFailureDetails {
  title: string;
  /** Ends with the sentence that carries the support code. */
  message: string;
  /** True only when the phone number or the passcode was refused. */
  isCredentialIssue: boolean;
  supportCode: LoginSupportCode;
  supportDetailsLine: string | null;
}

const diagnosis = (supportCode: LoginSupportCode, userTitle: string, userMessage: string): LoginDiagnosis => ({
  supportCode,
  userTitle,
  userMessage,
});

/**
 * `isCredentialIssue` hangs on this code, so giving it to another failure would blame the user's
 * number or passcode.
 */
const BAD_PASSCODE = diagnosis(
  'BAD_PASSCODE',
  'Sign-In Failed',
  'We could not sign you in with those details. Please check your mobile number and passcode and try again.',
);
const NO_ACCESS = diagnosis(
  'NO_ACCESS',
  'Sign-In Failed',
  'Your account may not have access right now. Please contact your store owner.',
);
const TOO_SLOW = diagnosis(
  'SLOW_CONNECTION',
  'Connection Too Slow',
  'Sign-in is taking too long. Check your connection and try again.',
);
const NETWORK_WANTS_LOG_IN = diagnosis(
  'CANT_REACH_VUNO',
  "This Network Can't Reach Tavo",
  NETWORK_WANTS_LOG_IN_MESSAGE,
);
const SERVICE_DOWN = diagnosis(
  'SERVICE_DOWN',
  'Sign-In Service Unavailable',
  "Your internet looks fine, but our sign-in service isn't responding right now. This is not a passcode problem — please try again in a few minutes.",
);
const UNAVAILABLE = diagnosis(
  'SIGN_IN_UNAVAILABLE',
  'Sign-In Unavailable',
  'We could not complete sign-in online right now. Please try again in a moment.',
);

/**
 * Shows the error's own text, which may say how long to wait, as in "Try again in 3 minutes." One
 * that mentions a cooldown gives way to the general message.
 */
function tooManyTries(error: unknown): LoginDiagnosis {
  const own = errorMessage(error, TOO_MANY_ATTEMPTS_MESSAGE);
  return diagnosis('TOO_MANY_TRIES', 'Too Many Attempts', /cooldown/i.test(own) ? TOO_MANY_ATTEMPTS_MESSAGE : own);
}

/**
 * Null both when the probe finds nothing and when it throws. `diagnose` then goes on with the
 * original error, so a broken probe never becomes the failure that the user sees.
 */
async function probeConnectivity(): Promise<LoginDiagnosis | null> {
  try {
    return await apiHooks.runLoginConnectivityProbes();
  } catch (error) {
    console.warn('[ApiClient] Connectivity probe failed:', error);
    return null;
  }
}

async function diagnose(error: unknown): Promise<LoginDiagnosis> {
  // A refusal by status is an answer from the cloud, so these three come first and cost no probe.
  if (hasApiStatus(error, 401)) return BAD_PASSCODE;
  if (hasApiStatus(error, 403)) return NO_ACCESS;
  if (hasApiStatus(error, 429)) return tooManyTries(error);
  // It answers a probe, too.
  if (hasErrorCode(error, NETWORK_WANTS_LOG_IN_CODE)) return NETWORK_WANTS_LOG_IN;
  // A probe's finding outranks the guesses below, but only connectivity failures are worth the
  // wait.
  const probed = isConnectivityFailure(error) ? await probeConnectivity() : null;
  if (probed) return probed;
  // Stands before the next check, so that a request that timed out is called slow even where it
  // would also count as unreachable.
  if (error instanceof ApiError && error.reason === API_ERROR_REASON.NETWORK_TIMEOUT) return TOO_SLOW;
  if (isServerUnreachableError(error) || isServerError(error)) return SERVICE_DOWN;
  // Catches timeouts known only by their text: a plain "Sign-in timed out" becomes
  // SLOW_CONNECTION, and whatever is left becomes SIGN_IN_UNAVAILABLE.
  return mentionsTimeout(error) ? TOO_SLOW : UNAVAILABLE;
}

/** Turns a failed sign-in into what the user is told. */
export async function getLoginFailureDetails(error: unknown): Promise<LoginFailureDetails> {
  // The default covers a diagnosis without the field, so the result holds null and not undefined.
  const { userTitle, userMessage, supportCode, supportDetailsLine = null } = await diagnose(error);
  return {
    title: userTitle,
    message: withSupportCode(userMessage, supportCode, supportDetailsLine),
    isCredentialIssue: supportCode === 'BAD_PASSCODE',
    supportCode,
    supportDetailsLine,
  };
}
