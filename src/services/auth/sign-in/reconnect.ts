import { StorageError } from '#db/storage-trouble.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, firstText, isFlagOn } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError } from '#services/cloud/api-error.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { OfflinePasscodeError } from '../passcodes/offline-passcode-error.ts';
import { findLocalRefusal } from '../passcodes/verify.ts';
import { membershipRefusalReason } from '../permissions/refusals.ts';
import { revokeServerSession, switchStoreContext } from '../session/server-session.ts';
import { announceSignOut } from '../session/session-expiry.ts';
import { forceLogout } from '../session/sign-out.ts';
import { type LoginResponse, requestLoginAgain } from './credentials.ts';
import { adoptLogin } from './login.ts';

const OUT_OF_REACH: unknown[] = [
  API_ERROR_REASON.DEVICE_OFFLINE,
  API_ERROR_REASON.SERVER_UNREACHABLE,
  API_ERROR_REASON.NETWORK_TIMEOUT,
];

/** Signs out a user who signed in offline before the device knew of their suspension. Their sales stay queued. */
async function turnAway(userId: string, text: string): Promise<void> {
  if (useAuthStore.getState().user?.id !== userId) return;
  await forceLogout('membership-lost', text);
  announceSignOut({ title: 'Access Ended', text });
}

/** Throws what the user should read when the cloud did not accept the signed-in user's passcode. */
export async function explainRefusal(
  error: unknown,
  userId: string,
  localRefusal: OfflinePasscodeError | StorageError | null,
): Promise<never> {
  if (!(error instanceof ApiError)) throw error;
  if (membershipRefusalReason(error)) await turnAway(userId, error.message);
  // The device's own refusal carries the lockout's countdown.
  else if (localRefusal instanceof OfflinePasscodeError && localRefusal.code !== 'not-found') throw localRefusal;
  if (error.statusCode === 401) throw new UserError('Incorrect passcode.');
  if (OUT_OF_REACH.includes(error.reason)) {
    if (localRefusal instanceof StorageError) throw localRefusal;
    throw new UserError('Could not reach Tavo yet. Keep selling and try again in a moment.');
  }
  throw new UserError(errorMessage(error, 'Could not sync this till. Try again.'));
}

/** Gives a session that began offline, or has lost its tokens, a server session, without leaving the till. */
export async function reconnectOnlineWithPasscode(passcode: string): Promise<void> {
  const { user } = useAuthStore.getState();
  const phone = firstText(user?.phone);
  if (!phone) throw new UserError('This till does not have a saved phone number. Sign in from the login screen once.');
  if (!user?.id) throw new UserError('Current cashier details are unavailable. Sign in from the login screen.');
  const storeId = activeStoreId();

  const localRefusal = await findLocalRefusal(user, passcode);
  const reply = await requestLoginAgain({ phone, passcode, storeId }).catch((error) =>
    explainRefusal(error, user.id, localRefusal),
  );
  await resumeServerSession(reply, passcode);
}

/** Continues the signed-in user's work on the session in `reply`, and stores the passcode's hash. */
export async function resumeServerSession(reply: LoginResponse, passcode: string): Promise<void> {
  // Read only now: during a slow request the user may have signed out or changed.
  const { user, selectedStore } = useAuthStore.getState();
  if (reply.user.id !== user?.id) {
    void attempt('[AuthStore] Failed to revoke the other session', () =>
      revokeServerSession(reply.token, reply.refresh_token),
    );
    throw new UserError('That passcode belongs to a different account. Ask that person to sign in.');
  }

  await adoptLogin({ ...reply, store: reply.store ?? selectedStore }, passcode, user.phone ?? undefined);
  await switchStoreContext(activeStoreId(), selectedStore?.merchant_id);
  useAuthStore.setState({
    user: reply.user,
    isAuthenticated: true,
    authMode: 'online',
    error: null,
    offlineRecoveryMessage: null,
    requiresPasscodeRotation: isFlagOn(reply.passcode?.requires_rotation),
  });
  useOnlineReconnectStore.getState().dismiss();
  void attempt('[AuthStore] Sync after online reconnect failed', triggerForegroundSync);
}
