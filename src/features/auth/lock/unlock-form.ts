/*
 * Holds the state and rules of the passcode prompt in a zustand store, with helpers that turn the
 * state into a status line and a button label. Digits enter through `setDigits`, the sixth one
 * submits, and the handler's outcome leads either to `reset` or to `refuse`. A refusal keeps the
 * digits if the passcode wasn't judged wrong; otherwise it clears them, counts the attempt, starts
 * any lockout and queues an audit event. While submitting, logging out or locked out, the form
 * takes no entry.
 */
import { createStore } from 'zustand';
import { attempt } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { formatLockWait } from '#services/auth/passcodes/lockout.ts';
import { OfflinePasscodeError } from '#services/auth/passcodes/offline-passcode-error.ts';
import { enqueueSecurityAuditEvent } from '#services/auth/security-audit-queue.ts';
import { SESSION_UNLOCK_BUSY_HINT, sessionUnlockFailure } from '#services/auth/session/unlock.ts';

const PASSCODE_LENGTH = 6;

export type UnlockVariant = 'lock' | 'reconnect';

interface UnlockForm {
  digits: string;
  error: string | null;
  submitting: boolean;
  loggingOut: boolean;
  /** Counted for the audit log; the lockout keeps its own count. */
  failedAttempts: number;
  /** Time left of a running lockout, renewed every second. */
  lockoutMs: number;
  /** Typed or pasted text in place of the digits. The sixth digit submits. */
  setDigits(text: string): Promise<void>;
  submit(): Promise<void>;
  /** Works during a lockout too. */
  logOut(): Promise<void>;
  /** For when the overlay is hidden. */
  reset(): void;
}

/**
 * Serves as the initial state and as what `reset` writes. Zustand merges it into the store, so the
 * actions survive a reset.
 */
const EMPTY = { digits: '', error: null, submitting: false, loggingOut: false, failedAttempts: 0, lockoutMs: 0 };

export const isEntryDisabled = (form: UnlockForm): boolean => form.submitting || form.loggingOut || form.lockoutMs > 0;

/** The one line under the dots. */
export function unlockStatusLine({ lockoutMs, error }: UnlockForm, variant: UnlockVariant): string {
  if (lockoutMs > 0) {
    return `Too many incorrect passcodes. Try again in ${formatLockWait(lockoutMs)}, or log out and use Forgot passcode.`;
  }
  return (
    error ?? (variant === 'lock' ? 'Enter your 6-digit passcode' : 'Enter your passcode to sync sales from this till.')
  );
}

export function unlockButtonLabel({ error }: UnlockForm, variant: UnlockVariant): string {
  if (variant === 'reconnect') return 'Sync';
  // The busy hint is recognised by its text, so it must reach `error` unaltered for the label to
  // change.
  return error === SESSION_UNLOCK_BUSY_HINT ? 'Retry' : 'Unlock';
}

function audit(lockedOut: boolean, failedAttempts: number): Promise<void> {
  return attempt('[SessionLock] Failed to record the attempt', () =>
    enqueueSecurityAuditEvent({
      action: lockedOut ? 'session_lockout' : 'session_unlock_fail',
      entityType: 'session',
      payload: { outcome: lockedOut ? 'lockout' : 'failure', failed_attempts: failedAttempts },
    }),
  );
}

/** Everything that the lock overlay does, apart from drawing. Read it with zustand's `useStore`. */
export function createUnlockForm(handlers: { onUnlock(passcode: string): Promise<void>; onLogout(): Promise<void> }) {
  return createStore<UnlockForm>((set, get) => {
    let countdown: ReturnType<typeof setTimeout> | undefined;

    // Works from a fixed end time and not by subtracting a second per tick, so late timers don't
    // lengthen the lockout. When time is up, the attempt count starts over too.
    function countDownTo(end: number): void {
      const lockoutMs = end - nowMs();
      if (lockoutMs <= 0) {
        set({ lockoutMs: 0, failedAttempts: 0, error: null });
        return;
      }
      set({ lockoutMs });
      // The last wait is cut to what is left: with 400 ms to go the next tick comes after 400 ms,
      // not after a full second.
      countdown = setTimeout(() => countDownTo(end), Math.min(SECOND_MS, lockoutMs));
    }

    async function refuse(error: unknown): Promise<void> {
      const { message, countsAsWrongPin } = sessionUnlockFailure(error);
      // After a busy database the digits stay, for "Retry".
      if (!countsAsWrongPin) return set({ error: message, submitting: false });
      const failedAttempts = get().failedAttempts + 1;
      // Zero for any other kind of error, and for an offline one that names no waiting time: the
      // attempt counts, but entry stays open.
      const lockoutMs = (error instanceof OfflinePasscodeError && error.retryAfterMs) || 0;
      set({ digits: '', error: message, submitting: false, failedAttempts });
      // Starts before the audit is awaited. `submitting` is already false here, so waiting first
      // would leave the field open to another guess.
      if (lockoutMs > 0) countDownTo(nowMs() + lockoutMs);
      await audit(lockoutMs > 0, failedAttempts);
    }

    return {
      ...EMPTY,
      async setDigits(text) {
        if (isEntryDisabled(get())) return;
        set({ digits: text.replace(/\D/g, '').slice(0, PASSCODE_LENGTH), error: null });
        // `set` takes effect at once, so this sees the cleaned text: "12-34" leaves four digits
        // and waits, "123 456-7" leaves 123456 and submits.
        if (get().digits.length === PASSCODE_LENGTH) await get().submit();
      },
      async submit() {
        if (isEntryDisabled(get())) return;
        if (get().digits.length < PASSCODE_LENGTH) return set({ error: 'Enter your 6-digit passcode to continue.' });
        set({ submitting: true, error: null });
        // With both callbacks in one `then`, `refuse` hears only of failures of `onUnlock`.
        // `submitting` stays true until one of them has run, which keeps a second Enter from
        // sending the passcode again.
        await handlers.onUnlock(get().digits).then(get().reset, refuse);
      },
      async logOut() {
        // Leaves out `lockoutMs`, unlike `isEntryDisabled`, since logging out is the way on for
        // somebody who is locked out.
        if (get().submitting || get().loggingOut) return;
        set({ loggingOut: true });
        await handlers.onLogout().finally(() => set({ loggingOut: false }));
      },
      reset() {
        // A timer left running would write the old lockout back into the emptied form.
        clearTimeout(countdown);
        set(EMPTY);
      },
    };
  });
}
