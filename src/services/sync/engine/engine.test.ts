/*
 * Runs whole sync cycles on a test device and checks what they leave behind: the result, the rows
 * still in the outbox, the session, the routes taken and the requests made. Each request is
 * answered by a function looked up by its path, so a test breaks the cloud by replacing an answer
 * and mends it by putting the healthy ones back, even halfway through a cycle. Before each test
 * the device, session, circuit breaker, device pause and attention store are reset, because they
 * would otherwise carry over from the test before. Some tests call the triggers themselves, while
 * the last ones use startSync and wait for it to act by its own accord.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { withDbTransaction } from '#db/transaction.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { ensureDeviceLabel } from '#platform/device-identity.ts';
import * as network from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { handleApiError } from '#services/auth/handle-api-error.ts';
import { clearTokens, hasUsableToken, storeTokens } from '#services/auth/session/tokens.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { clearDeviceSyncPause } from '#services/outbox/device-pause.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { freezeRows } from '#services/outbox/frozen-work.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { isSyncInProgress, requestSync, triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type SentRequest, type TestDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { pretendSignedIn, resetSession, sessionToken } from '#tests/session.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { reportSyncHealthHeartbeat } from '../health/heartbeat.ts';
import { syncNotice } from '../health/trouble.ts';
import { pullDuringCycle } from '../pull/pull.ts';
import { readLastSuccessfulSyncAt } from '../pull/pull-cursor.ts';
import { computeSyncCadence } from './cadence.ts';
import { breakerWaitMs, jitteredBackoffMs, openBreakerForRateLimit, resetBreaker } from './circuit-breaker.ts';
import { engineHooks } from './hooks.ts';
import { WATCHDOG_MS } from './run-cycle.ts';
import { startSync } from './start-sync.ts';

useTestDatabase();

type Answer = (request: SentRequest) => unknown;
/**
 * The least that a cycle needs to succeed: the contract is accepted, each pushed operation is
 * confirmed under its own id, and the pull has nothing new. Other paths are answered with 404.
 */
const HEALTHY: Record<string, Answer> = {
  '/sync/schema-handshake': () => ({ capability: { ok: true }, sync_features: { oplog_changefeed: true } }),
  '/sync/push': ({ body }) => ({ results: body.operations.map(({ id }: any) => ({ id, success: true })) }),
  '/sync/pull': () => ({ protocol: 'oplog', cursor: '1', hasMore: false, changes: [] }),
};

/**
 * The request itself succeeds and only the rows in it are refused, unlike refuse, which fails the
 * whole request.
 */
const REFUSES_ROWS: Answer = ({ body }) => ({
  results: body.operations.map(({ id }: any) => ({ id, success: false })),
});

/**
 * Looked up anew for each request, so an assignment takes effect at once. beforeEach makes a copy,
 * which tests may alter; after `answers = HEALTHY` it is the shared object and must be left as it
 * is.
 */
let answers: Record<string, Answer>;
let device: TestDevice;
let seen: ReturnType<typeof resetSession>;
let stopSync = () => {};

const refuse =
  (status: number, body: object = {}, headers = {}) =>
  () =>
    Response.json({ error: 'No', ...body }, { status, headers });
const callsTo = (path: string) => device.requests.filter((request) => request.path === path).length;
const automaticSync = () => triggerForegroundSync('realtime');

beforeEach(async () => {
  answers = { ...HEALTHY };
  device = resetDevice((request) => (answers[request.path] ?? refuse(404))(request));
  seen = resetSession();
  wireSyncEngine();
  resetBreaker();
  clearDeviceSyncPause();
  useSyncAttentionStore.setState(useSyncAttentionStore.getInitialState());
  await pretendSignedIn();
});

// A cycle that still runs would work on the data of the next test, so its end is awaited. stopSync
// keeps the function of the last startSync and is called again after later tests that start
// nothing, so it has to bear that. useRealTimers also puts back a date set with setSystemTime.
afterEach(async () => {
  stopSync();
  vi.useRealTimers();
  await expect.poll(isSyncInProgress).toBe(false);
});

test('impatient requests share one cycle, which sends, fetches and stamps its success', async () => {
  await queueChange('transactions', 't1');
  // Set beforehand, so that the last line shows the cycle clearing it.
  useSyncAttentionStore.getState().markPendingPull('offline');
  const [first, second] = await Promise.all([triggerForegroundSync(), triggerForegroundSync()]);
  // The very same result object, not an equal one: the second caller was given the first one's
  // cycle.
  expect(second).toBe(first);
  expect(first).toMatchObject({
    status: 'success',
    succeeded: 1,
    queueDepthBefore: 1,
    queueDepthAfter: 0,
    pullRan: true,
  });
  expect(callsTo('/sync/push')).toBe(1);
  expect(await readLastSuccessfulSyncAt('store-1')).not.toBeNull();
  expect(useSyncAttentionStore.getState().hasPendingPull).toBe(false);
});

test('a cycle with nothing to do costs one request', async () => {
  // As each device has had it since its sign-in.
  await ensureDeviceLabel();
  // The first cycle gets the requests out of the way that need not be repeated, such as the
  // handshake. Only what the second one asks for is counted.
  await automaticSync();
  device.requests.length = 0;
  await automaticSync();
  expect(device.requests.map((request) => request.path)).toEqual(['/sync/pull']);
});

// Each case has a name, the broken answers, the expected result and the number of rows that still
// wait. In the first the sale went up before the pull broke, so none waits and the status is
// 'partial'. The lost answer is no definite refusal, so no pull follows it. The refused row is a
// completed exchange, so the pull does run. The outdated app is stopped by the contract check
// before anything is sent.
test.each<[string, Record<string, Answer>, object, number]>([
  [
    'a failed pull',
    { '/sync/pull': refuse(500) },
    { status: 'partial', errorMessage: expect.stringMatching(/^Pull failed/) },
    0,
  ],
  [
    'a lost answer',
    { '/sync/push': () => Promise.reject(new TypeError('Failed to fetch')) },
    { status: 'failed', pullRan: false },
    1,
  ],
  ['a refused row', { '/sync/push': REFUSES_ROWS }, { status: 'failed', failed: 1, pullRan: true }, 1],
  [
    'an outdated app',
    { '/sync/schema-handshake': () => ({ client: { drift: { kind: 'client_schema_outdated' } } }) },
    { status: 'skipped' },
    1,
  ],
])('%s is never taken for a success', async (_, faults, result, waiting) => {
  Object.assign(answers, faults);
  await queueChange('transactions', 't1');
  expect(await triggerForegroundSync()).toMatchObject(result);
  expect(await listOpenQueueItems()).toHaveLength(waiting);
  expect(await readLastSuccessfulSyncAt('store-1')).toBeNull();
});

// The last column is the number of pulls. A plain 403, 404 or 422 says for certain that nothing
// was saved, so the pull may follow. After a 401, a denied device, a 503 or a 429 there must be
// none.
test.each([
  [403, {}, 1],
  [404, {}, 1],
  [422, {}, 1],
  [401, {}, 0],
  [403, { reason: 'device_pending' }, 0],
  [503, {}, 0],
  [429, {}, 0],
])('a push refused with %d %o keeps its row and is followed by %d pulls', async (status, body, pulls) => {
  answers['/sync/push'] = refuse(status, body);
  await queueChange('transactions', 't1');
  expect((await triggerForegroundSync()).status).not.toBe('success');
  expect(callsTo('/sync/pull')).toBe(pulls);
  expect(await listOpenQueueItems()).toHaveLength(1);
});

test('a fault in what follows a cycle does not fail it', async () => {
  // Two separate faults: a hook that rejects, and a table that is no longer there to be written
  // to.
  engineHooks.hang({ runIntegrityAfterSyncCycle: () => Promise.reject(new Error('broken')) });
  await withDbTransaction((db) => db.exec('DROP TABLE audit_logs'));
  expect((await triggerForegroundSync()).status).toBe('success');
});

// The number is how many automatic cycles reach the cloud before the next is held back: three for
// a 503, but a single one for a rate limit or a denied device, where the answer itself says to
// stop.
test.each([
  [refuse(503), 3, /^Circuit breaker OPEN/],
  [refuse(429, {}, { 'Retry-After': '30' }), 1, /^API rate limited \(wait 30s\)/],
  [refuse(403, { reason: 'device_pending' }), 1, /^Device access paused \(device_pending\)/],
])('automatic triggers hold back after failures, a person’s does not (%#)', async (fault, cycles, message) => {
  answers['/sync/push'] = fault;
  await queueChange('transactions', 't1');
  for (let cycle = 0; cycle < cycles; cycle += 1) await automaticSync();
  expect(await automaticSync()).toMatchObject({ status: 'skipped', errorMessage: expect.stringMatching(message) });
  // The skipped cycle has sent nothing, or there would be one push more.
  expect(callsTo('/sync/push')).toBe(cycles);

  answers = HEALTHY;
  // 31 s take the clock past the 30 s of Retry-After. In the case with three cycles the time stays
  // as it is, so the person's request goes through straight after the breaker opened, and its
  // success lets automatic ones through again.
  vi.setSystemTime(Date.now() + (cycles === 1 ? 31_000 : 0));
  expect((await triggerForegroundSync()).status).toBe('success');
  expect((await automaticSync()).status).toBe('success');
});

test.each([
  [0, 7500],
  [1, 15_000],
  [-1, 7500],
])('a backoff of 15 s with a draw of %d', (draw, waitMs) => {
  expect(jitteredBackoffMs(15_000, () => draw)).toBe(waitMs);
});

test('a blocked device is sent to its screen', async () => {
  answers['/sync/pull'] = refuse(403, { reason: 'device_blocked' });
  expect((await triggerForegroundSync()).status).toBe('skipped');
  expect(seen.routes).toEqual(['/(auth)/device-auth?storeId=store-1']);
  expect(useAuthStore.getState().deviceAuthStatus?.status).toBe('blocked');
});

// The first cycle meets the 401 and the second finds the session already refused. The row stays
// pending with 0 attempts: an ended session is not held against the sale.
test('a session that the cloud has ended asks for the passcode and keeps the sales', async () => {
  answers['/sync/push'] = refuse(401);
  await queueChange('transactions', 't1');
  await triggerForegroundSync();
  expect((await triggerForegroundSync()).errorMessage).toMatch(/^Session expired/);
  expect(useAuthStore.getState()).toMatchObject({ isAuthenticated: true, authMode: 'reauth_required' });
  expect(await listOpenQueueItems()).toMatchObject([{ sync_status: 'pending', push_attempts: 0 }]);
  await secureStorage.clear();
});

test('questions that follow a cycle are no reason to sign anybody out of a session that syncs', async () => {
  const HEALTHY_PATHS = Object.keys(HEALTHY);
  // Unknown paths now answer 401 instead of 404, so whatever is asked beyond the handshake, push
  // and pull is refused as if the session had ended.
  device = resetDevice((request) => (answers[request.path] ?? refuse(401))(request));
  await pretendSignedIn();
  expect((await triggerForegroundSync()).status).toBe('success');
  // Waits until such a question has really been asked; without it the checks below could pass
  // before anything was refused.
  await expect.poll(() => device.requests.some(({ path }) => !HEALTHY_PATHS.includes(path))).toBe(true);
  handleApiError(new ApiError('No', 401));
  await reportSyncHealthHeartbeat(skippedResult('manual', undefined));
  expect(seen).toMatchObject({ routes: [], ends: [] });
  expect(useAuthStore.getState()).toMatchObject({ isAuthenticated: true, authMode: 'online' });
});

// The token runs out an hour from now by the cloud's clock, which is 25 hours ago by the till's,
// so it first looks expired. The pull brings server_time, and with the 26 hours allowed for, the
// same token is usable again.
test('a till whose clock is a day ahead is told so, and keeps its session', async () => {
  const ahead = 26 * 3_600_000;
  const pull = HEALTHY['/sync/pull']!;
  answers['/sync/pull'] = (request) => ({ ...(pull(request) as object), server_time: toIso(Date.now() - ahead) });
  await storeTokens({ token: sessionToken({ exp: (Date.now() - ahead) / 1000 + 3600 }) });
  expect(await hasUsableToken()).toBe(false);
  await pullDuringCycle();
  expect(await hasUsableToken()).toBe(true);
  expect(syncNotice(useSyncAttentionStore.getState())).toContain("This device's clock is wrong: it is 26 hours ahead.");
});

test('the refusal of a session that has been replaced meanwhile ends nothing', async () => {
  // The new session is stored while the push of the old one is still waiting for its answer, and
  // only then does the 401 arrive. It concerns a session that is no longer in use.
  answers['/sync/push'] = async () => {
    await storeTokens({ token: `${await secureStorage.getAuthToken()}-new`, session_id: 'session-2' });
    answers = HEALTHY;
    return refuse(401)();
  };
  await queueChange('transactions', 't1');
  await triggerForegroundSync();
  expect(useAuthStore.getState().authMode).toBe('online');
  expect((await triggerForegroundSync()).status).toBe('success');
});

// No token is there, as after an expiry; authMode 'offline' is all that tells the two apart.
test('a sign-in without the cloud is not taken for a session that has expired', async () => {
  await clearTokens();
  useAuthStore.setState({ authMode: 'offline' });
  expect((await triggerForegroundSync()).status).toBe('skipped');
  expect(useAuthStore.getState().authMode).toBe('offline');
});

test('the daily purge waits for the open sale, and runs once a day', async () => {
  // Synced in 1970, so it is old enough for the purge whatever the day.
  const queueOldRow = () => queueChange('products', 'p1', {}, { sync_status: 'synced', synced_at: toIso(0) });
  const rowsAfterCycle = async (cartHasItems: boolean) => {
    useCartStore.setState({ items: cartHasItems ? [{} as never] : [] });
    await automaticSync();
    return (await getSummary()).synced;
  };
  await queueOldRow();
  // The two calls run in order, left to right. The open sale keeps the row, and that cycle does
  // not use up the day's purge, since the next one removes it. The second old row then stays,
  // because the purge has run today.
  expect([await rowsAfterCycle(true), await rowsAfterCycle(false)]).toEqual([1, 0]);
  await queueOldRow();
  expect(await rowsAfterCycle(false)).toBe(1);
});

// With the clock a day back, the wait is still 90 s and not a day and 90 s. Once those 90 s have
// passed on the changed clock, the breaker lets go.
test('a clock that is set back by a day holds up syncing no longer than the fault did', () => {
  openBreakerForRateLimit(90_000);
  vi.setSystemTime(Date.now() - DAY_MS);
  expect(breakerWaitMs()).toBe(90_000);
  vi.setSystemTime(Date.now() + 90_000);
  expect(breakerWaitMs()).toBe(0);
});

// Shows which reason wins when several hold: an open breaker goes before being offline, and that
// before the night. The night runs over midnight, with 22 and 4 both in it and 21 still outside.
test.each([
  [21, true, false, 'partition', 2],
  [22, true, false, 'overnight', 30],
  [4, true, false, 'overnight', 30],
  [23, false, false, 'offline', 15],
  [23, false, true, 'circuit_breaker', 2],
])('the cadence at %i h, online %s, breaker open %s, is %s', (hour, isOnline, breakerOpen, reason, intervalMinutes) => {
  vi.setSystemTime(new Date(2030, 0, 1, hour));
  if (breakerOpen) openBreakerForRateLimit(90_000);
  expect(computeSyncCadence({ ...network.getCachedNetworkStatus(), isOnline })).toMatchObject({
    reason,
    intervalMinutes,
  });
});

test('a cycle that hangs gives up its lock', async () => {
  // Only setTimeout is faked, so that the watchdog can be moved forward by hand while all else
  // keeps real time.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const hang = vi.fn(() => new Promise(() => {}));
  engineHooks.hang({ runIntegrityAfterSyncCycle: hang });
  const stuck = triggerForegroundSync();
  // The clock may move only once the cycle is stuck in the hook; then the hook is replaced, so
  // that the next cycle can finish.
  await expect.poll(() => hang).toHaveBeenCalled();
  engineHooks.hang({ runIntegrityAfterSyncCycle: () => {} });
  await vi.advanceTimersByTimeAsync(WATCHDOG_MS);
  expect(await stuck).toMatchObject({ status: 'failed', durationMs: WATCHDOG_MS });
  expect((await triggerForegroundSync()).status).toBe('success');
});

test('pauses nest', async () => {
  await withSyncPaused(async () => {
    await withSyncPaused(async () => {});
    // The inner pause has ended by now, and that must not lift the outer one.
    expect((await triggerForegroundSync()).errorMessage).toBe('Sync paused');
  });
  expect((await triggerForegroundSync()).status).toBe('success');
});

const allSent = () => expect.poll(() => listOpenQueueItems()).toEqual([]);

test('what waits is sent at the start, when the network is back, and by the poll', async () => {
  // setTimeout stays real, while the interval of the poll moves only with
  // advanceTimersByTimeAsync. The first two sends therefore cannot be the work of the poll.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  await queueChange('transactions', 'yesterday');
  stopSync = startSync();
  // An empty outbox is not the end of the cycle that emptied it. Waiting for that too makes each
  // part start from rest.
  const settled = () => allSent().then(() => expect.poll(isSyncInProgress).toBe(false));
  await settled();

  device.setOnline(false);
  await queueChange('transactions', 'offline');
  device.setOnline(true);
  await settled();

  await queueChange('transactions', 'unannounced');
  await vi.advanceTimersByTimeAsync(60_000);
  await settled();
});

test('what somebody left unsent when they lost their access goes up when the next one signs in', async () => {
  stopSync = startSync();
  useAuthStore.setState({ isAuthenticated: false });
  await queueChange('transactions', 'sale');
  await queueChange('inventory', 'its-stock');
  await freezeRows((await listOpenQueueItems()).map(({ id }) => id));
  // With nobody signed in, even a requested sync must leave both rows alone.
  await triggerForegroundSync();
  expect(await listOpenQueueItems()).toHaveLength(2);
  // No sync is asked for: the change of the auth store alone has to set it off.
  useAuthStore.setState({ isAuthenticated: true });
  await allSent();
});

test('a network that returns while a cycle is giving up for lack of it does not wait for the poll', async () => {
  stopSync = startSync();
  device.setOnline(false);
  await queueChange('transactions', 'offline');
  const looked = vi.spyOn(network, 'isOnline').mockImplementationOnce(async () => {
    device.setOnline(true);
    return false;
  });
  await automaticSync();
  expect(looked).toHaveBeenCalled();
  await allSent();
});

test('a sale made while a cycle is past its push does not wait for the poll', async () => {
  stopSync = startSync();
  answers['/sync/pull'] = async (request) => {
    // Put back first, so that only one pull makes a sale. The push of this cycle is over by then,
    // and the request for a sync comes while the cycle is still running, so it must lead to
    // another one.
    answers = HEALTHY;
    await withDbTransaction(async (db) => {
      await enqueue({ entityType: 'transactions', entityId: 'late', operation: 'create', payload: {} }, db);
      requestSync(db);
    });
    return HEALTHY['/sync/pull']!(request);
  };
  await triggerForegroundSync();
  await allSent();
});
