/*
 * Runs the sign-in, reconnect, unlock and passcode flows of the app against a test cloud and a
 * real local database, and checks what each leaves behind on the device. Most cases first sign
 * somebody in online, which seeds the offline data, then change something in the cloud, the
 * database or the network, and try again. The outcome is read from the auth store, secure storage,
 * the recorded session ends and the requests the cloud received. Device and session are reset
 * before each test, because the stores are shared modules whose state would otherwise carry over.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { clearLocalDatabaseStorage } from '#db/connection.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { checkOpenOutletMembership } from '#services/navigation/member-status.ts';
import { setUser, useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { damageTable, useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn, resetSession, signInAs } from '#tests/session.ts';
import {
  requestPasscodeReset,
  resetPasscode,
  updatePasscode,
  verifyPasscodeReset,
} from '../account/passcode-change.ts';
import { updateProfile } from '../account/profile.ts';
import { deviceMadeMemberId } from '../passcodes/local-users.ts';
import { storePasscode } from '../passcodes/stored-passcode.ts';
import { currentUserCan } from '../permissions/access.ts';
import { offerOnlineReconnect } from '../session/offer-reconnect.ts';
import { checkAuth } from '../session/restore.ts';
import { logout } from '../session/sign-out.ts';
import { sessionUnlockFailure, unlockSession } from '../session/unlock.ts';
import { staffService } from '../staff/staff-service.ts';
import { getStoreMembers } from './credentials.ts';
import { login, loginWithOfflinePasscode, storeLogin } from './login.ts';
import { reconnectOnlineWithPasscode } from './reconnect.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const { abena, akosua, kwabena, yaw } = DEMO_PEOPLE;
const { adum } = DEMO_OUTLETS;
const auth = useAuthStore.getState;
/**
 * Records how sessions ended and which alerts were shown. It is reassigned within one test as
 * well, to count from a restart onwards.
 */
let seen: ReturnType<typeof resetSession>;

beforeEach(() => {
  resetDevice(cloud.apiUrl);
  seen = resetSession();
});

/**
 * Reduces an offline attempt to one word: 'signed in', or the error's code, such as 'invalid' for
 * a wrong passcode and 'not-found' when nothing stored fits. A successful attempt really signs in
 * and changes the state of the device.
 */
const offlineOutcome = ({ phone }: { phone: string }, passcode: string) =>
  loginWithOfflinePasscode({ phone, passcode }).then(
    () => 'signed in',
    (error) => error.code,
  );

/**
 * Changes the cashier's staff record with an owner's session at the cloud. The device under test
 * is not told, and learns of the change through its own later requests.
 */
async function asOwner(method: string, path: string, body?: object) {
  await (await cloud.signIn('abena')).succeed(
    method,
    `/stores/${adum.id}/staff/${demoMemberId('akosua')}${path}`,
    body,
  );
}

test('a lock whose passcode data is damaged asks the cloud, and without it counts no wrong passcode', async () => {
  await login(akosua.phone, akosua.passcode);
  useSessionLockStore.getState().lock();
  // With the table damaged, the device can't tell a right passcode from a wrong one. Offline, the
  // failure therefore must not count towards a lockout, even though the passcode entered is
  // correct.
  await damageTable('user_passcodes');
  setNetworkOnline(false);
  const refusal = await unlockSession(akosua.passcode).catch(sessionUnlockFailure);
  expect(refusal).toMatchObject({ message: expect.stringContaining('is damaged'), countsAsWrongPin: false });
  setNetworkOnline(true);
  // Back online the cloud decides, so a wrong passcode is refused as such and the right one opens
  // the lock without readable local data.
  await expect(unlockSession('111111')).rejects.toThrow('Incorrect passcode');
  await unlockSession(akosua.passcode);
  expect(useSessionLockStore.getState().isLocked).toBe(false);
});

test('a till that was cleared without a network opens for its user once it is back online', async () => {
  await login(akosua.phone, akosua.passcode);
  // Removes the local database together with the stored passcode, so the unlock at the end can't
  // be checked on the device.
  await clearLocalDatabaseStorage();
  setNetworkOnline(false);
  // Puts the store back to its signed-out state without calling `logout`, which leaves `checkAuth`
  // to restore the user from what the device still holds.
  useAuthStore.setState({ isAuthenticated: false, user: null });
  await checkAuth();
  setNetworkOnline(true);
  useSessionLockStore.getState().lock();
  await unlockSession(akosua.passcode);
  expect(useSessionLockStore.getState().isLocked).toBe(false);
});

test('one sign-in online is enough for the next without a network, and back online it syncs again', async () => {
  await login(akosua.phone, akosua.passcode);
  expect(auth()).toMatchObject({ isAuthenticated: true, authMode: 'online', selectedStore: { name: adum.name } });
  await logout();

  setNetworkOnline(false);
  // The number is typed with spaces, and the lookup still has to find the user who signed in
  // online.
  await loginWithOfflinePasscode({ phone: '024 481 2703', passcode: akosua.passcode });
  expect(auth()).toMatchObject({ isAuthenticated: true, authMode: 'offline', currentStoreId: adum.id });
  // The permissions have to come from the membership seeded at the online sign-in: a cashier may
  // create a sale but not void one.
  expect([await currentUserCan('sales', 'create'), await currentUserCan('sales', 'void')]).toEqual([true, false]);
  await expect(reconnectOnlineWithPasscode(akosua.passcode)).rejects.toThrow('Could not reach Tavo yet.');

  setNetworkOnline(true);
  // The case that may not prompt comes first: the mode changes to 'reauth_required' while the
  // prompt stays closed. The second pass then opens it from that same mode.
  for (const mayPrompt of [false, true]) {
    await offerOnlineReconnect(() => mayPrompt);
    expect([auth().authMode, useOnlineReconnectStore.getState().isOpen]).toEqual(['reauth_required', mayPrompt]);
  }
  await reconnectOnlineWithPasscode(akosua.passcode);
  expect([auth().authMode, useOnlineReconnectStore.getState().isOpen]).toEqual(['online', false]);
});

test('an owner of two outlets who has none open reconnects and unlocks without choosing one', async () => {
  await signInAs('abena');
  await logout();
  await loginWithOfflinePasscode(abena);
  await reconnectOnlineWithPasscode(abena.passcode);
  expect(auth()).toMatchObject({ authMode: 'online', currentStoreId: null });
  // Without a stored passcode the unlock has to ask the cloud, where this owner's passcode fits
  // two outlets. The check must succeed without opening either of them.
  await db.run('DELETE FROM user_passcodes');
  await unlockSession(abena.passcode);
  expect(auth().currentStoreId).toBeNull();
});

test('somebody with two outlets is asked which, and is not signed in until then', async () => {
  await expect(login(kwabena.phone, kwabena.passcode)).rejects.toMatchObject({ statusCode: 409 });
  // The 409 is a question and not a failure: the user is taken from the reply so that the choice
  // can be shown, while `error` stays null and nobody is signed in.
  expect(auth()).toMatchObject({ isAuthenticated: false, isLoading: false, error: null, user: { id: kwabena.id } });
  await signInAs('kwabena');
  // Offline, the same phone and passcode fit more than one stored membership, and the device must
  // not pick one by itself.
  expect(await offlineOutcome(kwabena, kwabena.passcode)).toBe('ambiguous');
});

test('a shared till signs a member in by code, name and passcode, and can be unlocked afterwards', async () => {
  const { members } = await getStoreMembers(adum.code);
  await storeLogin(members.find((member) => member.displayName === yaw.name)!.id, yaw.passcode);
  expect(auth()).toMatchObject({ isAuthenticated: true, user: { id: yaw.id }, currentStoreId: adum.id });
  // Signing in by member id also has to leave behind what a later unlock needs.
  await unlockSession(yaw.passcode);
});

test("another user's sign-in wipes the till and takes the tokens; the same user's does neither", async () => {
  await signInAs('yaw');
  await signInAs('akosua');
  // The user is the one already stored, so the tokens survive this offline sign-in; the next one
  // is by somebody else and clears them.
  await offlineOutcome(akosua, akosua.passcode);
  expect(await secureStorage.getAuthToken()).not.toBeNull();
  await offlineOutcome(yaw, yaw.passcode);
  expect(await secureStorage.getAuthToken()).toBeNull();
  // Two entries for two changes of user: the first when the second cashier signs in online, the
  // next when the first one returns offline. The repeated sign-in in between adds none.
  expect(seen.ends).toEqual(
    [yaw, akosua].map(({ id }) => ({ cause: 'user-switch', userId: id, storeId: adum.id, keepWork: false })),
  );
});

test('after a restart without tokens, the next cashier costs the last one no sale', async () => {
  await signInAs('yaw');
  await signInAs('akosua');
  await offlineOutcome(yaw, yaw.passcode);
  // The offline sign-in above has cleared the tokens, and this drops the state in memory as a
  // restart would. It also starts a new record, so the earlier switch is not counted below.
  seen = resetSession();
  await checkAuth();
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('signed in');
  // Work that could not be sent for lack of tokens has to be kept when the next cashier takes
  // over.
  expect(seen.ends).toMatchObject([{ userId: yaw.id, keepWork: true }]);
});

test("a reconnect that reaches somebody else's account stores nothing and leaves the till alone", async () => {
  await signInAs('akosua');
  const token = await secureStorage.getAuthToken();
  // Together with the next line this sets up the mix-up: the other person's passcode passes the
  // local check for the current user, while the other person's phone number makes the cloud answer
  // for the other account.
  await storePasscode(db, akosua.id, yaw.passcode);
  setUser({ ...auth().user!, phone: yaw.phone });
  await expect(reconnectOnlineWithPasscode(yaw.passcode)).rejects.toThrow('belongs to a different account');
  expect([await secureStorage.getAuthToken(), seen.ends]).toEqual([token, []]);
  // The session the cloud opened for the wrong account has to be given back. That happens in the
  // background, so the test waits for the request.
  await expect.poll(() => cloud.requests('/auth/logout')).toHaveLength(1);
});

test('a demanded passcode change survives a reload; then the new passcode works and the old one does not', async () => {
  await asOwner('POST', '/passcode/reminder');
  await signInAs('akosua');
  // Drops the state in memory, so the demand for a new passcode has to be restored from storage by
  // `checkAuth`.
  resetSession();
  await checkAuth();
  expect(auth()).toMatchObject({ isAuthenticated: false, requiresPasscodeRotation: true });

  await updatePasscode({ currentPasscode: akosua.passcode, newPasscode: '135790' });
  // 'invalid' rather than 'not-found' shows that a passcode is still stored, and that it is no
  // longer the old one.
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('invalid');
  expect(await offlineOutcome(akosua, '135790')).toBe('signed in');
  expect(auth().isAuthenticated).toBe(true);
});

test('a passcode that was reset stops working offline, also if its answers are lost at first', async () => {
  await signInAs('akosua');
  await requestPasscodeReset(akosua.phone);
  const code = await cloud.lastCode(akosua.phone);
  const pressAgain = async <Answer>(path: string, press: () => Promise<Answer>) => {
    // The cloud carries out the request but its answer is dropped. The second press therefore
    // repeats something already done, and has to succeed all the same.
    await cloud.addRule({ when: { path }, do: { drop: 'after' } });
    await expect(press()).rejects.toThrow();
    return press();
  };
  const { verification_token: verificationToken = '' } = await pressAgain('/auth/verify-passcode-reset', () =>
    verifyPasscodeReset(akosua.phone, code),
  );
  await pressAgain('/auth/reset-passcode', () =>
    resetPasscode({ phone: akosua.phone, verificationToken, newPasscode: '135790' }),
  );
  // After a reset without a new sign-in the device holds no passcode for this user, hence
  // 'not-found' and not 'invalid'.
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('not-found');
});

describe('a passcode that the owner has replaced', () => {
  const NEW = '135790';
  const lock = useSessionLockStore.getState;

  // From here on the device knows the old passcode and the cloud the new one, which is where each
  // case below starts.
  beforeEach(async () => {
    await signInAs('akosua');
    await asOwner('PATCH', '/passcode', { passcode: NEW });
  });

  test.each([
    ['by phone', (passcode: string) => login(akosua.phone, passcode)],
    ['on a shared till', (passcode: string) => storeLogin(demoMemberId('akosua'), passcode)],
  ])('stops working offline once the cloud has refused it %s; a typing error deletes nothing', async (_, signIn) => {
    // The cloud answers a typing error with the same 401 as a replaced passcode. It differs from
    // the stored one, so the old passcode still works offline afterwards.
    await expect(signIn('000000')).rejects.toMatchObject({ statusCode: 401 });
    expect(await offlineOutcome(akosua, akosua.passcode)).toBe('signed in');
    // Now the refused passcode is the stored one, and it is deleted.
    await expect(signIn(akosua.passcode)).rejects.toMatchObject({ statusCode: 401 });
    expect(await offlineOutcome(akosua, akosua.passcode)).toBe('not-found');
  });

  test.each([
    ['the lock', unlockSession],
    ['the reconnect prompt', reconnectOnlineWithPasscode],
  ])('gives way to the new one at %s, even at the last try before a lockout', async (_, enter) => {
    // Three wrong tries start a lockout, as the last test of this group shows. After these two,
    // the new passcode is entered on the final try: it fails against the stored one, and the cloud
    // has to accept it before a failure is counted.
    for (const wrong of ['000000', '111111']) await expect(enter(wrong)).rejects.toMatchObject({ code: 'invalid' });
    await enter(NEW);
    expect(await offlineOutcome(akosua, akosua.passcode)).toBe('invalid');
    expect(await offlineOutcome(akosua, NEW)).toBe('signed in');
  });

  test('opens the lock only until the cloud has answered', async () => {
    lock().lock();
    // The stored passcode opens the lock at once, and the cloud is asked in the background. Its
    // refusal locks the till again, so the test polls for it.
    await unlockSession(akosua.passcode);
    await expect.poll(() => lock().isLocked).toBe(true);
    await expect(unlockSession(akosua.passcode)).rejects.toThrow('Incorrect passcode.');
    await unlockSession(NEW);
    expect(lock().isLocked).toBe(false);
  });

  test('is no way around a running lockout', async () => {
    for (const wrong of ['000000', '111111', '222222']) await expect(unlockSession(wrong)).rejects.toThrow();
    // The passcode is right, yet the lockout is checked before the cloud gets a say.
    await expect(unlockSession(NEW)).rejects.toMatchObject({ code: 'locked' });
  });
});

test('a membership that the device made up itself does not lock its user out', async () => {
  await signInAs('akosua');
  // Gives the membership an id the cloud has never issued, as when the device had to create the
  // row itself. An unlock that asked the cloud by this id would be refused and cost the user her
  // offline access.
  await db.run(`UPDATE store_members SET id = ? WHERE user_id = ?`, [
    deviceMadeMemberId(adum.id, akosua.id),
    akosua.id,
  ]);
  await unlockSession(akosua.passcode);
  // The first request came from the sign-in and the second from the check behind the unlock, which
  // thus went by phone number. It leaves one server session too many, and the logout request ends
  // that.
  await expect.poll(() => cloud.requests('/auth/login-passcode')).toHaveLength(2);
  await expect.poll(() => cloud.requests('/auth/logout')).toHaveLength(1);
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('signed in');
});

test('a suspended cashier keeps her account, and gets into the outlet neither online nor offline until she is let back', async () => {
  await signInAs('akosua');
  await logout();
  await asOwner('POST', '/suspend', { reason: 'Till short' });
  // Naming the suspended outlet is refused, while the same credentials without an outlet still
  // open the account, only with no outlet selected.
  await expect(login(akosua.phone, akosua.passcode, adum.id)).rejects.toMatchObject({ statusCode: 403 });
  await login(akosua.phone, akosua.passcode);
  expect(auth()).toMatchObject({ isAuthenticated: true, currentStoreId: null, selectedStore: null });
  await logout();
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('not-found');

  await asOwner('POST', '/unsuspend');
  await signInAs('akosua');
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('signed in');
});

test('a cashier who got in offline is signed out when the reconnect hears of her suspension', async () => {
  await signInAs('akosua');
  await logout();
  await asOwner('POST', '/suspend', { reason: 'Till short' });
  // Still works, because the device has not yet heard of the suspension.
  await loginWithOfflinePasscode(akosua);
  await expect(reconnectOnlineWithPasscode(akosua.passcode)).rejects.toThrow();
  // The session ends with an alert, but sales made offline in the meantime are kept.
  expect([auth().user, seen.alerts, seen.ends.at(-1)?.keepWork]).toEqual([null, ['Access Ended'], true]);
});

test('a suspension that the start hears of closes the offline door too', async () => {
  await signInAs('akosua');
  await asOwner('POST', '/suspend', { reason: 'Till short' });
  await checkOpenOutletMembership();
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('not-found');
});

test('somebody who signs in with no outlet left cannot open their old one offline', async () => {
  await signInAs('akosua');
  const { login: reply } = await cloud.signIn('akosua');
  // Both answers are needed: a reply without a store and an empty list of stores.
  // `prepareOnlineSession` does not take an empty list alone as proof that no membership is left.
  await cloud.addRule({ when: { path: '/auth/login-passcode' }, do: { status: 200, body: { ...reply, store: null } } });
  await cloud.addRule({ when: { path: '/settings/stores' }, do: { status: 200, body: [] } });
  await login(akosua.phone, akosua.passcode);
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('not-found');
});

test('a member whose row was deleted signs in offline again once the staff list names her', async () => {
  await signInAs('akosua');
  await signInAs('abena');
  // Imitates a membership row marked as deleted, which the staff list from the server has to bring
  // back into use.
  await db.run(`UPDATE store_members SET is_active = 0, deleted_at = updated_at WHERE user_id = ?`, [akosua.id]);
  await staffService.fetchMembersFromServer(adum.id);
  expect(await offlineOutcome(akosua, akosua.passcode)).toBe('signed in');
});

test('a changed profile is what the next start shows, also without a network', async () => {
  await signInAs('abena');
  await updateProfile({ first_name: 'Maame' });
  setNetworkOnline(false);
  // Clears the state in memory, and with the network off the new name can only come from what
  // `updateProfile` stored.
  resetSession();
  await checkAuth();
  expect(auth()).toMatchObject({ isAuthenticated: true, user: { id: abena.id, first_name: 'Maame' } });
});

test('a profile whose answer is late does not reach the session of whoever has signed in since', async () => {
  const user = { id: 'ama', username: 'maame' };
  // The API is replaced by a function that signs somebody else in while the request is running,
  // and only then returns the answer meant for the first user.
  resetDevice(async () => {
    await pretendSignedIn({ userId: 'kofi' });
    return { user };
  });
  await pretendSignedIn({ userId: 'ama' });
  await expect(updateProfile({ username: 'maame' })).rejects.toThrow('Somebody else has signed in since.');
  expect(await secureStorage.getUsername()).toBe('kofi');
});
