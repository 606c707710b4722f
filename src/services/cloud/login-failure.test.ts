/*
 * Checks which support code and message a failed sign-in leads to. Each error is tried twice,
 * first with a connectivity probe that fails and then with one that reports, which shows both the
 * code found without a probe and whether a probe may replace it.
 */
import { expect, test } from 'vitest';
import { ApiError, networkWantsLogIn } from './api-error.ts';
import { apiHooks } from './hooks.ts';
import { getLoginFailureDetails } from './login-failure.ts';

/**
 * The reason is the fifth argument, and no status is given, so no check by status can match.
 */
const withReason = (reason: string) => new ApiError('No answer', undefined, undefined, undefined, reason);
const NON_JSON = 'Server returned non-JSON response (404).';

test.each([
  [new ApiError('No', 401), 'BAD_PASSCODE', false],
  [new ApiError('No', 403), 'NO_ACCESS', false],
  [new ApiError('Wait', 429), 'TOO_MANY_TRIES', false],
  [withReason('network_timeout'), 'SLOW_CONNECTION', true],
  [withReason('device_offline'), 'SERVICE_DOWN', true],
  [new ApiError('Oops', 500), 'SERVICE_DOWN', true],
  [new TypeError('Failed to fetch'), 'SERVICE_DOWN', true],
  [new Error('Sign-in timed out'), 'SLOW_CONNECTION', true],
  [networkWantsLogIn(), 'CANT_REACH_VUNO', false],
  [new ApiError(NON_JSON, 404), 'SIGN_IN_UNAVAILABLE', true],
  [new ApiError(NON_JSON, 404, undefined, {}), 'SIGN_IN_UNAVAILABLE', false],
])('%s is %s, unless the connection is probed (%s)', async (error, supportCode, probed) => {
  // A probe that breaks must not hide the sign-in error: the code in the table is what is left
  // then.
  apiHooks.hang({ runLoginConnectivityProbes: () => Promise.reject(new Error('chunk missing')) });
  const isCredentialIssue = supportCode === 'BAD_PASSCODE';
  expect(await getLoginFailureDetails(error)).toMatchObject({ supportCode, isCredentialIssue });

  const report = { userTitle: 'T', userMessage: 'M.', supportCode: 'CORS_BLOCKED', supportDetailsLine: 'D' } as const;
  apiHooks.hang({ runLoginConnectivityProbes: async () => report });
  const { message } = await getLoginFailureDetails(error);
  // Compared with `probed`, so it also fails where a report is used for an error that should not
  // be probed, such as a 401.
  expect(message === 'M. If this keeps happening, tell support: CORS_BLOCKED.\n\nSupport details: D').toBe(probed);
});

// The cloud's own words are kept, unless they are blank or speak of a cooldown.
test.each([
  ['Try again in 3 minutes.', 'Try again in 3 minutes.'],
  [' ', 'Too many failed attempts.'],
  ['API rate limit cooldown active', 'Too many failed attempts.'],
])('a 429 that says "%s" is shown as "%s"', async (said, shown) => {
  expect((await getLoginFailureDetails(new ApiError(said, 429))).message).toContain(shown);
});
