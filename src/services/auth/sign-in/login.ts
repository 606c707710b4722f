/*
 * Signs a user in and opens the session in the app, in four ways: by phone and passcode, on a
 * shared till, offline with a stored passcode, and by registering. The online ways get a reply
 * from the server, store it along with what a later offline sign-in needs, and work out which
 * outlet to open. The offline way checks the passcode on the device and takes user and outlet from
 * the match. Each ends in `beginSession`, which writes the auth store last, so that no screen sees
 * a signed-in user before tokens and identity are stored.
 */
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, errorMessage, firstText, isFlagOn } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import type { ApiRequestOptions } from '#services/cloud/api-request.ts';
import { type AuthStoreState, type AuthUser, useAuthStore } from '#state/auth-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { migrateLegacyOfflinePasscodes } from '../passcodes/legacy-migration.ts';
import { clearPasscodeLocksFor } from '../passcodes/lockout.ts';
import type { OfflinePasscodeMatch, OfflinePasscodeQuery } from '../passcodes/match.ts';
import {
  endOfflineMembership,
  seedOfflineMembershipsForUser,
  seedOfflinePasscodeAfterLogin,
} from '../passcodes/seed.ts';
import { verifyOfflinePasscode } from '../passcodes/verify.ts';
import { seedMeaningfulActivity } from '../session/activity.ts';
import {
  isOutletDownloaded,
  rememberOutlet,
  restoreUserStoreState,
  runCriticalConvergence,
} from '../session/outlet-state.ts';
import { outboxTokens } from '../session/server-session.ts';
import { clearSessionStateForUserSwitch, NO_OUTLET, SIGNED_OUT } from '../session/session-cleanup.ts';
import { getSessionTokenRole } from '../session/session-token.ts';
import { markUncleanShutdown } from '../session/shutdown.ts';
import { clearTokens, storeIdentity } from '../session/tokens.ts';
import { trackedAction } from '../session/tracked-action.ts';
import { getUserStores } from '../user-stores.ts';
import {
  type LoginResponse,
  type Registration,
  requestLogin,
  requestMemberLogin,
  requestRegistration,
  storeAuthData,
} from './credentials.ts';

const SESSION_ENDED = 'Your session expired. Please sign in again.';
const ROTATION_NOTICE = 'Passcode rotation required soon. Ask an owner to rotate when you are back online.';

/** Reads the user from the 409 reply that asks for a choice of outlet. */
export function userFromPasscodeStoreChoice(error: unknown): AuthUser | null {
  const user = asRecord(asRecord(asRecord(error).payload).user);
  const [id, username] = [firstText(user.id), firstText(user.username)];
  // Without an id and a username there is no user to show beside the choice of outlets, so an
  // incomplete reply counts as none.
  if (!hasApiStatus(error, 409) || !id || !username) return null;
  return { ...user, id, username, phone: firstText(user.phone) ?? '', role: firstText(user.role) ?? 'team_member' };
}

/**
 * After a 409 the state is signed out, yet holds a user and no error, and this tells a pending
 * choice of outlet from a failed sign-in.
 */
const loginFailed = (error: unknown): Partial<AuthStoreState> => ({
  ...SIGNED_OUT,
  user: userFromPasscodeStoreChoice(error),
  error: hasApiStatus(error, 409) ? null : errorMessage(error, 'Login failed'),
});

/** Nobody else's stay readable here, also where they could not sign out. */
const openTokens = (userId: string, passcode: string, isOffline: boolean) =>
  attempt('[AuthStore] Failed to open author tokens', async () => {
    const tokens = await outboxTokens();
    // Has to come before the opening below, or it could forget the tokens just opened for this
    // user.
    await tokens.forgetAuthorTokens(!isOffline);
    await tokens.openAuthorTokens(userId, passcode, isOffline);
  });

/** The last step of every kind of sign-in. */
function beginSession(session: Partial<AuthStoreState> & Pick<AuthStoreState, 'requiresPasscodeRotation'>): void {
  useSessionLockStore.getState().unlock();
  seedMeaningfulActivity();
  markUncleanShutdown();
  // The order of the spreads matters. `NO_OUTLET` clears outlet fields left from an earlier
  // session, `session` fills in those it has, and the last three lines win over both. A demanded
  // passcode change leaves `isAuthenticated` false although the session is stored.
  useAuthStore.setState({
    ...NO_OUTLET,
    ...session,
    isAuthenticated: !session.requiresPasscodeRotation,
    isLoading: false,
    error: null,
  });
}

/** Stores the session, and the passcode's hash for the next time there is no network. */
export async function adoptLogin(reply: LoginResponse, passcode: string, loginPhone?: string): Promise<void> {
  const { user, store, membershipId } = reply;
  // Comes first, because a change of user clears the old user's state here; the tokens and offline
  // data written below belong to the new user.
  await storeAuthData(reply, { loginPhone });
  await openTokens(user.id, passcode, false);
  const role = getSessionTokenRole(reply.token);
  await seedOfflinePasscodeAfterLogin({
    user,
    passcode,
    loginPhone,
    store,
    membershipId,
    role,
    passcodeMeta: reply.passcode,
  });
  // The server has accepted the passcode, so earlier wrong tries no longer count, whether they
  // were made by member id, phone or username.
  clearPasscodeLocksFor({ memberId: membershipId, phone: loginPhone ?? user.phone, username: user.username });
}

/** Stores the reply and returns the outlet fields of the new session. */
async function prepareOnlineSession(
  reply: LoginResponse,
  passcode: string,
  asked: { phone?: string; storeId?: string | null },
) {
  const userId = reply.user.id;
  await adoptLogin(reply, passcode, asked.phone);
  // Three cases: a store in the reply is remembered; with none in the reply and none asked for,
  // null replaces the earlier outlet; with one asked for but missing from the reply, the
  // remembered outlet stays as it is.
  if (reply.store || !asked.storeId) await rememberOutlet(userId, reply.store?.id ?? null);
  // Offline access is an extra at this point, so a failed request for the stores does not undo a
  // sign-in that has worked.
  await attempt('[AuthStore] Failed to seed offline memberships after login', async () => {
    const stores = await getUserStores();
    // An empty list alone could be a server without that endpoint.
    if (stores.length === 0 && !reply.store) await endOfflineMembership(userId, null);
    else await seedOfflineMembershipsForUser(userId, stores);
  });
  // When the reply has no store and none was asked for, the user starts without an outlet, even if
  // some are already on this device.
  const outlet =
    reply.store || asked.storeId
      ? await restoreUserStoreState(userId)
      : { currentStoreId: null, cachedStoreIds: await secureStorage.getStoreIdsForUser(userId) };
  const requiresPasscodeRotation = isFlagOn(reply.passcode?.requires_rotation);
  return { ...outlet, user: reply.user, authMode: 'online' as const, requiresPasscodeRotation };
}

/** Fails with a 409 when the passcode fits several outlets and `storeId` names none. */
export function login(
  phone: string,
  passcode: string,
  storeId?: string | null,
  options?: ApiRequestOptions,
): Promise<void> {
  return trackedAction(async () => {
    const reply = await requestLogin({ phone, passcode, storeId }, options);
    const session = await prepareOnlineSession(reply, passcode, { phone, storeId });
    // An outlet that is not on this device yet needs no sync: it is downloaded after the device check.
    const catchesUp = !session.requiresPasscodeRotation && (await isOutletDownloaded(session.currentStoreId));
    // Null stands for no outlet to bring up to date. That is also passed when a passcode change is
    // due, since the user can't enter before it is done.
    const convergence = await runCriticalConvergence(catchesUp ? session.currentStoreId : null, 'login');
    // The sync may have ended the session.
    if ((await secureStorage.getUserId()) !== reply.user.id) throw new UserError(SESSION_ENDED);
    beginSession({ ...session, ...convergence });
    // Not awaited: the session is already open, and the user need not wait for old passcode
    // records to be moved.
    void migrateLegacyOfflinePasscodes({ username: reply.user.username, userId: reply.user.id });
  }, loginFailed);
}

/** The sign-in of a shared till. Outlet entry follows it, and brings the outlet up to date. */
export function storeLogin(memberId: string, passcode: string): Promise<LoginResponse> {
  return trackedAction(async () => {
    const reply = await requestMemberLogin(memberId, passcode);
    // The empty object means that neither phone nor outlet was asked for. The locks are then
    // cleared by the phone in the user's account, and a reply without a store opens no outlet.
    beginSession(await prepareOnlineSession(reply, passcode, {}));
    return reply;
  }, loginFailed);
}

export function loginWithOfflinePasscode(query: OfflinePasscodeQuery): Promise<OfflinePasscodeMatch> {
  return trackedAction(async () => {
    // A wrong passcode throws here, before tokens, identity or the previous user's state have been
    // touched.
    const match = await verifyOfflinePasscode(query);
    const { user, store } = match;
    const previousUserId = await secureStorage.getUserId();
    // Tokens of another user must not serve this session, and they go also when no previous user
    // is known. If the same user returns, they stay.
    if (previousUserId !== user.id) {
      await clearTokens();
      if (previousUserId) await clearSessionStateForUserSwitch(previousUserId, user.id);
    }
    await storeIdentity(user);
    await openTokens(user.id, query.passcode, true);
    await rememberOutlet(user.id, store?.id ?? null);
    // The outlet comes straight from the match, since there is no server to ask. With no store in
    // it, the session starts without an outlet.
    beginSession({
      user,
      authMode: 'offline',
      requiresPasscodeRotation: match.passcode.requires_rotation,
      offlineRecoveryMessage: match.passcode.requires_rotation ? ROTATION_NOTICE : null,
      currentStoreId: store?.id ?? null,
      selectedStore: store,
      cachedStoreIds: await secureStorage.getStoreIdsForUser(user.id),
      deviceAuthStatus: null,
    });
    return match;
  });
}

/** Creates the account and signs it in. */
export function register(registration: Registration): Promise<LoginResponse> {
  return trackedAction(
    async () => {
      const reply = await requestRegistration(registration);
      // The password chosen at registration takes the place of the passcode, so the new account
      // can later be opened offline with it.
      await adoptLogin(reply, registration.password, registration.phone);
      // No outlet fields are given, so `beginSession` leaves the new account without an open
      // outlet.
      beginSession({ user: reply.user, authMode: 'online', requiresPasscodeRotation: false });
      return reply;
    },
    (error) => ({ ...SIGNED_OUT, error: errorMessage(error, 'Registration failed') }),
  );
}
