import { withLocalDb } from '#db/connection.ts';
import { createDbBusyError, isDbBusyError } from '#db/errors.ts';
import { exclusiveHeldMs, forceReleaseExclusiveWriter, isExclusiveDbAccessActive } from '#db/exclusive.ts';
import { StorageError } from '#db/storage-trouble.ts';
import { waitForDbTurnSlot, waitForLocalWriteIdle } from '#db/turns.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { type AuthUser, activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { refreshProfileFromServer } from '../account/profile.ts';
import { deviceMadeMemberId } from '../passcodes/local-users.ts';
import { OfflinePasscodeError } from '../passcodes/offline-passcode-error.ts';
import { hasPasscode } from '../passcodes/stored-passcode.ts';
import { findLocalRefusal } from '../passcodes/verify.ts';
import { lookupStoreMembershipRole } from '../permissions/membership-role.ts';
import { type LoginResponse, requestLoginAgain, requestMemberLogin } from '../sign-in/credentials.ts';
import { explainRefusal, resumeServerSession } from '../sign-in/reconnect.ts';
import { ensureActiveServerSession, isServerSessionUsable, revokeServerSession } from './server-session.ts';

/** On a dead line, this is how long a mistyped passcode keeps the cashier waiting. */
const CLOUD_CHECK_TIMEOUT_MS = 4000;

export const SESSION_UNLOCK_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap Unlock again.';

const NOT_CHECKED = 'The passcode could not be checked on this device. Try again.';

export function sessionUnlockFailure(error: unknown): { message: string; countsAsWrongPin: boolean } {
  if (isDbBusyError(error)) return { message: SESSION_UNLOCK_BUSY_HINT, countsAsWrongPin: false };
  if (error instanceof StorageError) {
    return { message: `${error.message} Connect to the internet to unlock this till.`, countsAsWrongPin: false };
  }
  // A fault of the device says nothing about what was typed, and must not lead to the lockout.
  if (error instanceof Error && !(error instanceof UserError))
    return { message: errorMessage(error, NOT_CHECKED), countsAsWrongPin: false };
  return { message: errorMessage(error, 'Incorrect passcode.'), countsAsWrongPin: true };
}

/** Frees the database connection for `work`, so that a hung writer cannot keep the cashier out. */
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

/** An expired token does not sign the user out here: the till keeps working offline. */
async function recoverSessionAfterVerifiedUnlock(): Promise<void> {
  if ((await isOnline()) && isServerSessionUsable(await ensureActiveServerSession())) await triggerForegroundSync();
}

/** By membership where there is one: a member may have no phone number, or have changed it elsewhere. */
async function askCloud(user: AuthUser, passcode: string): Promise<LoginResponse> {
  const storeId = activeStoreId();
  const sql = 'SELECT id FROM store_members WHERE user_id = ? AND store_id = ? AND id <> ? AND deleted_at IS NULL';
  const findMember = () =>
    withLocalDb((db) => db.first<{ id: string }>(sql, [user.id, storeId, deviceMadeMemberId(storeId ?? '', user.id)]));
  const member = storeId && (await attempt('[SessionLock] Could not read the membership', findMember));
  const options = { timeoutMs: CLOUD_CHECK_TIMEOUT_MS };
  if (member) return requestMemberLogin(member.id, passcode, options);
  // A device that was cleared without a network knows only the name of its user.
  const profile = user.phone
    ? user
    : await attempt('[SessionLock] Could not read the profile', refreshProfileFromServer);
  return requestLoginAgain({ phone: profile?.phone ?? '', passcode, storeId }, options);
}

/** The device's hash may be of a passcode that was changed elsewhere. The cloud's refusal deletes that hash. */
async function lockAgainIfOutdated(user: AuthUser, passcode: string): Promise<void> {
  if (!(await isOnline())) return;
  try {
    const { token, refresh_token } = await askCloud(user, passcode);
    await revokeServerSession(token, refresh_token);
  } catch (error) {
    if (!hasApiStatus(error, 401)) throw error;
    const isForgotten = !(await hasPasscode(user.id));
    if (isForgotten && useAuthStore.getState().user?.id === user.id) useSessionLockStore.getState().lock();
  }
}

/** Lifts the session lock for the signed-in user's own passcode. Only one that the device refuses waits for the cloud. */
export async function unlockSession(passcode: string): Promise<void> {
  const { user } = useAuthStore.getState();
  if (!user) throw new UserError('Current cashier details are unavailable. Sign in from the login screen.');
  const refusal = await runUnlockAgainstLocalDb(async () => {
    const refusal = await findLocalRefusal(user, passcode);
    if (!refusal && (await lookupStoreMembershipRole(activeStoreId(), user.id)).ended) {
      throw new OfflinePasscodeError(
        'Your account may not have access right now. Please contact your store owner.',
        'not-found',
      );
    }
    return refusal;
  });
  if (refusal) {
    if (!(await isOnline())) throw refusal;
    const reply = await askCloud(user, passcode).catch((error) => explainRefusal(error, user.id, refusal));
    await resumeServerSession(reply, passcode);
  }
  useSessionLockStore.getState().unlock();
  if (refusal) return;
  void attempt('[SessionLock] Failed to check the passcode with the cloud', () => lockAgainIfOutdated(user, passcode));
  void attempt('[SessionLock] Failed to recover the server session', recoverSessionAfterVerifiedUnlock);
}
