/*
 * Drives the unlock form without rendering it, through a fake unlock handler that fails on demand.
 * Covered are the length check, the cleaning of pasted text, the retry after a busy database, and
 * the lockout with its countdown and audit events. The lockout test runs on fake time, which is
 * set back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createDbBusyError } from '#db/errors.ts';
import { OfflinePasscodeError } from '#services/auth/passcodes/offline-passcode-error.ts';
import { flushSecurityAuditQueue } from '#services/auth/security-audit-queue.ts';
import { setCurrentStore } from '#state/auth-store.ts';
import { resetDevice } from '#tests/device.ts';
import { createUnlockForm, unlockButtonLabel, unlockStatusLine } from './unlock-form.ts';

/**
 * Each call to `onUnlock` uses up one failure, in the order given, and succeeds once none are
 * left. `form` is the store's `getState`, so `form()` has to be called anew to see the current
 * state.
 */
function openForm(...failures: Error[]) {
  const onUnlock = vi.fn(async (_passcode: string) => {
    if (failures.length > 0) throw failures.shift();
  });
  return { onUnlock, form: createUnlockForm({ onUnlock, onLogout: async () => {} }).getState };
}

afterEach(() => vi.useRealTimers());

test('fewer than six digits are not sent; pasted ones go at once', async () => {
  const { form, onUnlock } = openForm();
  await form().setDigits('1234');
  await form().submit();
  expect(form().error).toBe('Enter your 6-digit passcode to continue.');
  // Stripped of the space and the dash this is 1234567, which is cut to the first six digits and
  // submitted without a call to `submit`.
  await form().setDigits('123 456-7');
  expect(onUnlock.mock.calls).toEqual([['123456']]);
  expect(form()).toMatchObject({ digits: '', error: null, submitting: false });
});

test('a busy database keeps the digits for a retry', async () => {
  const { form } = openForm(createDbBusyError());
  await form().setDigits('123456');
  expect(form()).toMatchObject({ digits: '123456', failedAttempts: 0 });
  expect(unlockButtonLabel(form(), 'lock')).toBe('Retry');
});

test('a lockout takes no digits until it has run out, and the owner hears of it', async () => {
  const { requests } = resetDevice(() => ({}));
  setCurrentStore('s1');
  vi.useFakeTimers();
  const { form } = openForm(
    new OfflinePasscodeError('Wrong', 'invalid'),
    new OfflinePasscodeError('Locked', 'locked', { retryAfterMs: 90_000 }),
  );
  await form().setDigits('111111');
  await form().setDigits('222222');
  // Ignored, as the second failure has started a lockout of 90 seconds.
  await form().setDigits('3');
  expect(form().digits).toBe('');
  expect(unlockStatusLine(form(), 'lock')).toContain('in 2 minutes,');
  // 59 seconds remain, which the line gives as 1 minute, just as it gave the full 90 seconds as 2.
  vi.advanceTimersByTime(31_000);
  expect(unlockStatusLine(form(), 'lock')).toContain('in 1 minute,');
  // Now exactly 90 seconds have passed, and the last tick clears the error along with the lockout.
  vi.advanceTimersByTime(59_000);
  expect(unlockStatusLine(form(), 'lock')).toBe('Enter your 6-digit passcode');

  await flushSecurityAuditQueue();
  expect(requests[0]!.body.events).toMatchObject([
    { action: 'session_unlock_fail', payload: { failed_attempts: 1 } },
    { action: 'session_lockout', payload: { failed_attempts: 2 } },
  ]);
});
