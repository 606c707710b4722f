/*
 * Runs token renewal, outlet binding and the outlet list against a fake cloud, a function that
 * answers each request and may change storage before it does. That lets a test slip in a sign-out,
 * another tab or a change of outlet between request and reply. `withSession` stores the tokens
 * first, expired unless told otherwise, so that the code under test has something to renew. What
 * counts afterwards is what storage holds and how many requests were made.
 */
import { expect, test } from 'vitest';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type FakeCloud, resetDevice } from '#tests/device.ts';
import { resetSession, sessionToken } from '#tests/session.ts';
import { getSessionTokenStoreId } from '../offered.ts';
import { getUserStores, invalidateUserStoresCache, peekCachedUserStores } from '../user-stores.ts';
import { decideCrossTabAuthAction } from './cross-tab.ts';
import { ensureActiveServerSession, refreshSession, switchStoreContext } from './server-session.ts';
import { isSessionTokenExpired } from './session-token.ts';
import { readTokens, storeTokens } from './tokens.ts';

useTestDatabase();

/**
 * A token's `exp` counts seconds and `Date.now()` milliseconds, hence the division.
 */
const inSeconds = (seconds: number) => Date.now() / 1000 + seconds;
const refusal = (status: number) => Response.json({ error: 'No.' }, { status });
/**
 * An `exp` of 1 lies one second after the epoch, so this token has expired and forces a refresh.
 * The keys are those `readTokens` returns, while NEW has the shape of a cloud reply.
 */
const OLD = { token: sessionToken({ exp: 1 }), refreshToken: 'r1' };
const NEW = { token: sessionToken(), refresh_token: 'r2' };

/**
 * The resets come before `storeTokens`, or they could wipe the session that the test needs.
 */
async function withSession(cloud: FakeCloud, token = OLD.token) {
  const device = resetDevice(cloud);
  const seen = resetSession();
  await storeTokens({ token, refresh_token: OLD.refreshToken, session_id: 'session' });
  useAuthStore.setState({ isAuthenticated: true });
  return { ...device, ...seen };
}

// With 30 seconds left a token already counts as expired, with 120 it does not, so the margin lies
// between. An `exp` given as text is accepted, and one without `exp` is treated as expired.
test.each([
  [{ exp: inSeconds(30) }, true],
  [{ exp: inSeconds(120) }, false],
  [{ exp: String(inSeconds(120)), name: 'Ɔpɔku ~~~???' }, false],
  [{ exp: undefined }, true],
])('a token with %o is expired: %s', (payload, expired) => {
  expect(isSessionTokenExpired(sessionToken(payload))).toBe(expired);
});

test("a token's outlet is the one of its context, else its own", () => {
  expect(getSessionTokenStoreId(sessionToken({ ctx: { store_id: ' a ' }, store_id: 'b' }))).toBe('a');
  // An array as `ctx` has no `store_id`, so the token's own is used.
  expect(getSessionTokenStoreId(sessionToken({ ctx: [], store_id: 'b' }))).toBe('b');
  expect(getSessionTokenStoreId('not.a-token')).toBeNull();
});

test.each([
  ['a new pair', () => NEW, 'refreshed', { token: NEW.token, refreshToken: 'r2' }],
  ['401', () => refusal(401), 'missing', { token: null, refreshToken: null }],
  ['500', () => refusal(500), 'unavailable', OLD],
  ['nothing', () => ({}), 'unavailable', OLD],
])('two refreshes at once, answered with %s, make one request', async (_, cloud, state, tokens) => {
  const { requests } = await withSession(cloud);
  // The expired token sends `ensureActiveServerSession` into `refreshSession` as well, so both
  // calls meet in the single flight of `tradeRefreshToken` and get the same state.
  expect(await Promise.all([ensureActiveServerSession(), refreshSession()])).toEqual([state, state]);
  expect(requests).toHaveLength(1);
  expect(await readTokens()).toEqual(tokens);
});

test('a refused refresh leaves alone the tokens that another tab has stored meanwhile', async () => {
  // The tokens change before the 401 goes out. `tradeRefreshToken` sent r1, now finds r2 stored,
  // and so reports the usable session instead of clearing it.
  await withSession(() => storeTokens(NEW).then(() => refusal(401)));
  expect(await refreshSession()).toBe('active');
  expect(await secureStorage.getRefreshToken()).toBe('r2');
});

test.each([
  ['refresh', refreshSession],
  ['outlet switch', () => switchStoreContext('s1')],
])('the late answer to a %s does not undo a sign-out', async (_, request) => {
  // The token must be usable here, as `switchStoreContext` asks the cloud only then. Storage is
  // emptied while the request is under way, and the reply still brings a new pair.
  await withSession(() => secureStorage.clear().then(() => NEW), sessionToken());
  await request();
  expect(await readTokens()).toEqual({ token: null, refreshToken: null });
});

test('the late answer for one outlet does not bind the session away from the next', async () => {
  const token = sessionToken({ store_id: 's2' });
  // Outlet s2 becomes current before the answer for s1 arrives, so `switchStoreContext` passes
  // null on in place of the reply and the s2 token stays.
  await withSession(() => secureStorage.setCurrentStoreId('s2').then(() => NEW), token);
  await switchStoreContext('s1');
  expect(await secureStorage.getAuthToken()).toBe(token);
});

test.each([
  ['succeeds', () => NEW, { isAuthenticated: true, alerts: [] }],
  ['cannot be made', () => refusal(503), { isAuthenticated: true, alerts: [] }],
  ['is refused', () => refusal(401), { isAuthenticated: false, alerts: ['Session Expired'] }],
])('a burst of 401s whose refresh %s', async (_, answerRefresh, expected) => {
  const { alerts } = await withSession(({ path, headers }) => {
    if (path === '/auth/refresh') return answerRefresh();
    return headers.get('Authorization') === `Bearer ${NEW.token}` ? {} : refusal(401);
  });
  // Some calls reject in the rows where no new token comes, and `allSettled` waits for all ten
  // regardless. A refused refresh must still yield a single alert.
  await Promise.allSettled(Array.from({ length: 10 }, () => apiClient.get('/products')));
  expect({ isAuthenticated: useAuthStore.getState().isAuthenticated, alerts }).toEqual(expected);
});

test('the outlet list is fetched once, and one that was dropped on its way is not kept', async () => {
  const { requests } = await withSession(() => [{ id: 's1', name: 'Adum', role: '', logo_url: ' ' }]);
  // Left unawaited, so that the cache is dropped while the list is on its way.
  const overtaken = getUserStores();
  invalidateUserStoresCache();
  // The caller still gets the overtaken list, with a blank role read as cashier and a blank logo
  // as null.
  expect(await overtaken).toMatchObject([{ role: 'cashier', logoUrl: null }]);
  expect(peekCachedUserStores()).toBeNull();
  await Promise.all([getUserStores(), getUserStores()]);
  await getUserStores();
  // One request for the overtaken list and one shared by the two calls together; the last call is
  // answered from the cache.
  expect(requests).toHaveLength(2);
});

// A token replaced by another is a mere renewal, but a removed token or another user calls for a
// reload. Null and an empty string both mean no user, so going from one to the other changes
// nothing.
test.each([
  ['vuno_secure_auth_token', 'a', 'b', 'ignore'],
  ['vuno_secure_auth_token', 'a', null, 'reload'],
  ['vuno_secure_user_id', 'a', 'b', 'reload'],
  ['vuno_secure_user_id', null, '', 'ignore'],
])("another tab's change of %s from %s to %s means %s", (key, oldValue, newValue, action) => {
  expect(decideCrossTabAuthAction({ key, oldValue, newValue })).toBe(action);
});
