import { createDbBusyError, isDbBusyError } from '#db/errors.ts';
import { exclusiveHeldMs, forceReleaseExclusiveWriter, isExclusiveDbAccessActive } from '#db/exclusive.ts';
import { waitForDbTurnSlot, waitForLocalWriteIdle } from '#db/turns.ts';
import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { activeStoreId, useAuthStore } from '#stores/auth-store.ts';
import { useSessionLockStore } from '#stores/session-lock-store.ts';
import { OfflinePasscodeError } from '../passcodes/offline-passcode-error.ts';
import { verifyOfflinePasscode } from '../passcodes/verify.ts';
import { lookupStoreMembershipRole } from '../permissions/membership-role.ts';
import { ensureActiveServerSession, isServerSessionUsable } from './server-session.ts';

export const SESSION_UNLOCK_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap Unlock again.';

export function sessionUnlockFailure(error: unknown): { message: string; countsAsWrongPin: boolean } {
  if (isDbBusyError(error)) return { message: SESSION_UNLOCK_BUSY_HINT, countsAsWrongPin: false };
  return { message: error instanceof Error ? error.message : 'Incorrect passcode.', countsAsWrongPin: true };
}

/** Clears the database for `work`, so that a hung writer cannot keep the cashier out. */
export function runUnlockAgainstLocalDb<T>(
  work: () => Promise<T>,
  { waitMs = 4000, writeWaitMs = 8000 } = {},
): Promise<T> {
  return withSyncPaused(async () => {
    await waitForDbTurnSlot('ui', waitMs);
    if (isExclusiveDbAccessActive()) forceReleaseExclusiveWriter(`session-unlock-hung:${exclusiveHeldMs()}ms`);
    if (!(await waitForLocalWriteIdle(writeWaitMs))) throw createDbBusyError();
    return work();
  });
}

/** An expired token never signs anybody out here: the till goes on offline. */
async function recoverSessionAfterVerifiedUnlock(): Promise<void> {
  if ((await isOnline()) && isServerSessionUsable(await ensureActiveServerSession())) await triggerForegroundSync();
}

/** Lifts the session lock for the signed-in user's own passcode. It does not wait for the network. */
export async function unlockSession(passcode: string): Promise<void> {
  const { user } = useAuthStore.getState();
  if (!user) throw new Error('Current cashier details are unavailable. Sign in from the login screen.');
  await runUnlockAgainstLocalDb(async () => {
    await verifyOfflinePasscode({ passcode, userId: user.id, phone: user.phone, username: user.username });
    if ((await lookupStoreMembershipRole(activeStoreId(), user.id)).ended) {
      throw new OfflinePasscodeError(
        'Your account may not have access right now. Please contact your store owner.',
        'not-found',
      );
    }
  });
  useSessionLockStore.getState().unlock();
  void attempt('[SessionLock] Failed to recover the server session', recoverSessionAfterVerifiedUnlock);
}
