/*
 * Takes a signed-in cashier through the ways a session can end or survive: sign-out, quit, crash,
 * expiry, idling, lost membership, reload and lock. The tests run against a test cloud and a test
 * database, and `seen` gathers the ends, alerts and routes that the code brings about. Several of
 * them let the next cashier sign in halfway through a slow step, to show that a late result does
 * not touch the new session. Others move the clock or count the queued rows that are not frozen.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { upsertRows } from '#db/rows.ts';
import { DAY_MS, HOUR_MS, setClock } from '#lib/time.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { noteCloudTime, questionNow } from '#services/cloud/clock.ts';
import { checkOpenOutletMembership } from '#services/navigation/member-status.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, sessionToken, signInAs } from '#tests/session.ts';
import { handleApiError } from '../handle-api-error.ts';
import { authHooks, outletEntered } from '../hooks.ts';
import { loginWithOfflinePasscode } from '../sign-in/login.ts';
import { recordMeaningfulActivity } from './activity.ts';
import { enforceIdleLogoutIfDue, getIdleLogoutReason } from './idle-logout.ts';
import { drainSyncThenLogout } from './membership-loss.ts';
import { checkAuth } from './restore.ts';
import { clearSessionStateOnStoreSwitch } from './session-cleanup.ts';
import { invalidateSessionAndPrompt } from './session-expiry.ts';
import { applyStartUpRule, signOutBeforeAppUpdate, signOutOnAppQuit } from './shutdown.ts';
import { logout } from './sign-out.ts';
import { hasStoredCredentials } from './tokens.ts';
import { unlockSession } from './unlock.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const { akosua, yaw } = DEMO_PEOPLE;
const { adum, tafo } = DEMO_OUTLETS;
const auth = useAuthStore.getState;
const isLocked = () => useSessionLockStore.getState().isLocked;
/**
 * Both `beforeEach` and `reload` replace this object, so read it afresh after a reload; what
 * happened before is not in it.
 */
let seen: ReturnType<typeof resetSession>;

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  seen = resetSession();
  await signInAs('akosua');
});

afterEach(() => {
  // Without an argument the real clock comes back, so a shifted one cannot leak into the next
  // test.
  setClock();
  vi.unstubAllGlobals();
});

/**
 * The person is in `created_by_user_id`, but the outlet is only inside the JSON payload. Freezing
 * by person and outlet has to look at both.
 */
const queued = (id: string, user: { id: string }, outlet: { id: string }) => ({
  id,
  entity_type: 'customers',
  entity_id: id,
  operation: 'create',
  payload: JSON.stringify({ store_id: outlet.id }),
  created_by_user_id: user.id,
});

/**
 * A queued row counts as frozen once it has a `retry_policy_reason`. The order by id lets tests
 * compare whole lists.
 */
async function unfrozen(): Promise<string[]> {
  const rows = await db.all<{ id: string }>(`SELECT id FROM sync_queue WHERE retry_policy_reason IS NULL ORDER BY id`);
  return rows.map(({ id }) => id);
}

/**
 * Stored tokens survive this, as on a page load. The start-up rule runs before `checkAuth`, so
 * that a session which the rule ends is not restored.
 */
async function reload(): Promise<void> {
  seen = resetSession();
  await applyStartUpRule();
  await checkAuth();
}

/**
 * With this global set, the start-up rule takes the session left over from the last run for a
 * crash and ends it, where a browser would keep it. `afterEach` removes the stub.
 */
function restartDesktop(): Promise<void> {
  vi.stubGlobal('__DESKTOP_HOST__', true);
  return reload();
}

test.each([
  ['logout', false, () => logout()],
  ['quit', true, signOutOnAppQuit],
  ['update', true, signOutBeforeAppUpdate],
  ['crash', true, restartDesktop],
  ['expired', true, () => invalidateSessionAndPrompt()],
  ['idle', true, () => enforceIdleLogoutIfDue(Date.now() + 6 * HOUR_MS)],
  ['membership-lost', true, () => drainSyncThenLogout({ reason: 'removed' })],
])('a session that ends by %s keeps the work on the till: %s', async (cause, keepWork, end) => {
  // Stands for screen state of the old session, which has to go even where the work on the till is
  // kept.
  keyValueStorage.setItem('pos-search:products', 'rice');
  await end();
  // The list has exactly one entry, so each way out reports its end once. The user and outlet are
  // still filled in, which works only if they are read before the state is cleared.
  expect(seen.ends).toEqual([{ cause, keepWork, userId: akosua.id, storeId: adum.id }]);
  expect(auth()).toMatchObject({ isAuthenticated: false, user: null, isLoading: false });
  expect([await hasStoredCredentials(), keyValueStorage.getItem('pos-search:products')]).toEqual([false, null]);
});

test('a sign-out ends the session at the server, and does not wait for one that hangs', async () => {
  // Read before `logout`, which removes it from the device. Offering it to the cloud afterwards
  // shows that the server has dropped it too.
  const refresh_token = await secureStorage.getRefreshToken();
  await logout();
  expect((await cloud.call('POST', '/auth/refresh', { refresh_token })).status).toBe(401);

  await signInAs('akosua');
  // The answer to the logout call is held back for 14 seconds, so a `logout` that waited for it
  // could not finish below that limit.
  const delay_ms = 14_000;
  await cloud.addRule({ when: { path: '/auth/logout' }, do: { delay_ms } });
  const started = Date.now();
  await logout();
  expect(Date.now() - started).toBeLessThan(delay_ms);
});

test('in a browser a reload keeps the session behind the lock, which only its own user lifts', async () => {
  // Both have signed in on this device, with akosua last, so the session is hers and yaw's
  // passcode is refused although he is known here.
  await signInAs('yaw');
  await signInAs('akosua');
  setNetworkOnline(false);
  await reload();
  expect([auth().isAuthenticated, auth().currentStoreId, isLocked()]).toEqual([true, adum.id, true]);
  await expect(unlockSession(yaw.passcode)).rejects.toMatchObject({ code: 'invalid' });
  await unlockSession(akosua.passcode);
  expect(isLocked()).toBe(false);

  // Everybody is suspended in the local table while the network is still off, so the refusal to
  // unlock has to come from what the device itself knows.
  await db.run(`UPDATE store_members SET status = 'suspended'`);
  await expect(unlockSession(akosua.passcode)).rejects.toThrow('contact your store owner');
});

test('with an expired token a start without a network is signed out, and one with a network refreshes', async () => {
  // The device and the cloud move on together by two days; otherwise they would disagree on
  // whether the token has expired.
  setClock(() => Date.now() + 2 * DAY_MS);
  await cloud.advanceClock(2 * DAY_MS);
  setNetworkOnline(false);
  await reload();
  // The outlet stays known after this sign-out, and there is no lock, as there is no session to
  // put behind it.
  expect([auth().isAuthenticated, auth().currentStoreId, isLocked()]).toEqual([false, adum.id, false]);
  setNetworkOnline(true);
  await reload();
  // The refresh token outlived the offline start, so this one can renew the session, which comes
  // back locked.
  expect([auth().isAuthenticated, isLocked()]).toEqual([true, true]);
});

test('a start with an expired token waits for a slow renewal', async () => {
  await secureStorage.setAuthToken(sessionToken({ exp: 1 }));
  // The renewal takes a second and a half; a start that gave up sooner would leave the cashier
  // signed out.
  await cloud.addRule({ when: { path: '/auth/refresh' }, do: { delay_ms: 1500 } });
  await reload();
  expect(auth().isAuthenticated).toBe(true);
});

test('a restore that ends after the next cashier has signed in leaves her alone', async () => {
  const outlets = vi.spyOn(secureStorage, 'getStoreIdsForUser');
  // Yaw signs in while the restore of akosua's session waits for her outlets. Only the first call
  // is replaced, so later ones work as usual.
  outlets.mockImplementationOnce(() => signInAs('yaw').then(() => []));
  await reload();
  expect(auth()).toMatchObject({ isAuthenticated: true, user: { id: yaw.id } });
});

test('a lost membership whose upload is slow does not sign the next cashier out', async () => {
  const runSyncCycle = vi.fn(async () => skippedResult('manual', undefined));
  // The first cycle, which is the upload for akosua, does not end until yaw has signed in.
  runSyncCycle.mockImplementationOnce(() => signInAs('yaw').then(() => skippedResult('manual', undefined)));
  outboxHooks.hang({ loadEngine: async () => ({ runSyncCycle }) });
  await upsertRows('sync_queue', [queued('sale', akosua, adum)]);
  await drainSyncThenLogout({ reason: 'suspended' });
  // Yaw stays signed in and sees no notice. Akosua's sale is not frozen either, as the whole
  // ending is called off once the user has changed.
  expect([auth().user?.id, seen.alerts, await unfrozen()]).toEqual([yaw.id, [], ['sale']]);
});

test('a suspension that two calls hear of at once ends in one sign-out and one notice', async () => {
  await cloud.addRule({ when: { path: '*/staff/me/status' }, do: { status: 200, body: { status: 'suspended' } } });
  await upsertRows('sync_queue', [queued('sale', akosua, adum)]);
  const frozenAtSignOut: string[][] = [];
  // Notes which rows are still unfrozen at the moment the till is released. The expected `[[]]`
  // means one release, with the work frozen before it.
  authHooks.hang({ releaseTill: async () => void frozenAtSignOut.push(await unfrozen()) });
  // Nothing waits for this call, so the membership check on the next line hears of the suspension
  // while the first sign-out is still under way.
  handleApiError(new ApiError('No.', 403, undefined, undefined, 'suspended'));
  await checkOpenOutletMembership();
  expect([seen.alerts, seen.routes, frozenAtSignOut]).toEqual([['Access Suspended'], ['/auth/login'], [[]]]);
});

test('work puts the idle sign-out off', async () => {
  const start = Date.now();
  // Work at hour 5 leaves five idle hours at hour 10, which is allowed, and six at hour 11, which
  // is not. Counted from the start, hour 10 would already be too late.
  recordMeaningfulActivity(start + 5 * HOUR_MS);
  expect(await enforceIdleLogoutIfDue(start + 10 * HOUR_MS)).toBe(false);
  expect(await enforceIdleLogoutIfDue(start + 11 * HOUR_MS)).toBe(true);
  // Polled because the notice and the move to the sign-in screen follow without being awaited.
  await expect.poll(() => seen).toMatchObject({ alerts: ['Signed Out'], routes: ['/auth/login'] });
  // Whole days are given in days, so 24 becomes 1 day and 48 becomes 2 days, but 36 stays in
  // hours.
  expect([1, 24, 36, 48].map((hours) => /after (.*) of/.exec(getIdleLogoutReason(hours))![1])).toEqual([
    '1 hour',
    '1 day',
    '36 hours',
    '2 days',
  ]);
});

test('a clock that is put right signs nobody out in mid-work', async () => {
  // The device runs two days slow when it hears the cloud's time and notes the activity. Putting
  // the clock right then makes it jump by 48 hours, which must not count as idling because the
  // error was already known.
  setClock(() => Date.now() - 2 * DAY_MS);
  noteCloudTime(new Date().toISOString(), questionNow());
  recordMeaningfulActivity();
  setClock();
  expect(await enforceIdleLogoutIfDue()).toBe(false);
  // Seven hours without work still end the session, so the correction does not switch the idle
  // limit off.
  expect(await enforceIdleLogoutIfDue(Date.now() + 7 * HOUR_MS)).toBe(true);
});

test('who left a device asleep with the till in sight is signed out, though its clock seems to have been set', async () => {
  noteCloudTime(new Date().toISOString(), questionNow());
  recordMeaningfulActivity();
  // The clock agreed with the cloud before this jump, so the seven hours count as time that has
  // passed.
  setClock(() => Date.now() + 7 * HOUR_MS);
  expect(await enforceIdleLogoutIfDue()).toBe(true);
});

test("a lost membership freezes all of that person's work at that outlet, and nobody else's", async () => {
  // With 700 rows, a freeze that stopped after a first portion would leave some of them in the
  // unfrozen list.
  const own = Array.from({ length: 700 }, (_, n) => queued(`own-${n}`, akosua, adum));
  await upsertRows('sync_queue', [queued('colleague', yaw, adum), queued('elsewhere', akosua, tafo), ...own]);

  // The reason matters more than the status: a 401 that says suspended is handled as a lost
  // membership, not as an expired session.
  const refusal = new ApiError('No.', 401, undefined, undefined, 'suspended');
  handleApiError(refusal);
  handleApiError(refusal);
  await expect.poll(() => seen).toMatchObject({ alerts: ['Access Suspended'], routes: ['/auth/login'] });
  // What a colleague queued here and what akosua queued at the other outlet can both still be
  // sent.
  expect(await unfrozen()).toEqual(['colleague', 'elsewhere']);
  // Her offline sign-in is gone from the device too, so the passcode cannot bring her back without
  // the cloud.
  await expect(loginWithOfflinePasscode(akosua)).rejects.toMatchObject({ code: 'not-found' });
});

test('only a change of outlet takes the cart to it; what was known of an outlet is forgotten at each entry', async () => {
  const entered = vi.fn();
  // The subscription would outlast this test and record entries made by others, so it is ended
  // here.
  onTestFinished(outletEntered.subscribe(entered));
  const bindTillToStore = vi.fn(async () => {});
  // The cart already belongs to adum, so entering adum is no change and only tafo moves the till.
  useCartStore.setState({ storeId: adum.id });
  authHooks.hang({ bindTillToStore });
  await clearSessionStateOnStoreSwitch(adum.id);
  await clearSessionStateOnStoreSwitch(tafo.id);
  // One binding, to tafo, and no session end: a change of outlet keeps the user signed in.
  expect([bindTillToStore.mock.calls, seen.ends]).toEqual([[[tafo.id]], []]);
  expect(entered.mock.calls).toEqual([[adum.id], [tafo.id]]);
});
