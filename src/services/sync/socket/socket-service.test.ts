/*
 * Runs the socket service against a test cloud with real connections that pass through a small
 * local TCP proxy, so that a test can cut the link and restore it. Before each test the device is
 * reset, pointed at the proxy and given a signed-in till's token and outlet. The throttled sync is
 * the one part mocked, and its calls show when a pull was asked for. As connecting goes on after
 * connect() resolves, the tests mostly poll for the state they expect.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { setCurrentStore, useAuthStore } from '#state/auth-store.ts';
import { DEMO_OUTLETS, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { sessionToken } from '#tests/session.ts';
import { readPullCursor, writePullCursor } from '../pull/pull-cursor.ts';
import type { RealtimeEvent } from './events.ts';
import { connectSocketWithSession } from './follow-session.ts';
import { socketService } from './socket-service.ts';

/**
 * Hoisted because vi.mock is lifted above the imports, and its factory needs this function to
 * exist by then.
 */
const triggerThrottledSync = vi.hoisted(() => vi.fn(async () => null));
vi.mock('#services/outbox/triggers.ts', () => ({ triggerThrottledSync }));

useTestDatabase();
const cloud = useTestCloud();
let till: TestTill;

/** The line between the till and the cloud, which a test can cut. */
const line = {
  up: true,
  open: new Set<Socket>(),
  server: createServer((near) => {
    // While the line is cut a new connection is accepted and dropped at once, so the client's
    // retries keep failing.
    if (!line.up) return void near.destroy();
    const { hostname, port } = new URL(cloud.url);
    const far = connect(Number(port), hostname);
    near.pipe(far).pipe(near);
    // Both ends are kept so that cut() can destroy them. Without the error handler, a reset
    // connection would raise an unhandled error event and end the test run.
    for (const end of [near, far]) line.open.add(end.on('error', () => end.destroy()));
  }),
  cut() {
    // Lowered before the sockets are destroyed, so that a quick retry can't slip through.
    line.up = false;
    for (const end of line.open) end.destroy();
  },
};

/**
 * The returned array goes on filling after the call, so a test can poll it. The listener is
 * removed at the end because all tests share one socketService.
 */
function listenTo(event: RealtimeEvent): JsonRecord[] {
  const heard: JsonRecord[] = [];
  const listener = (payload: JsonRecord) => heard.push(payload);
  socketService.on(event, listener);
  onTestFinished(() => void socketService.off(event, listener));
  return heard;
}

/** Done when the pull that follows every connect has been asked for. */
async function connected(): Promise<void> {
  // connect() resolves before the handshake is over, so the pull request is what proves the link
  // is up. The mock is then cleared, and a test counts only the calls that come after.
  await socketService.connect();
  await expect.poll(() => triggerThrottledSync).toHaveBeenCalled();
  triggerThrottledSync.mockClear();
}

beforeEach(async () => {
  line.up = true;
  // Port 0 takes any free port, which is known only once the server listens.
  await once(line.server.listen(0), 'listening');
  resetDevice(`http://127.0.0.1:${(line.server.address() as AddressInfo).port}/api`);
  useAuthStore.setState(useAuthStore.getInitialState());
  triggerThrottledSync.mockClear();
  till = await cloud.signIn('abena');
  await secureStorage.setAuthToken(till.token);
  await secureStorage.setCurrentStoreId(till.storeId);
});

afterEach(() => {
  // Disconnected first, or the cut would set the client retrying into the next test.
  socketService.disconnect();
  line.cut();
  line.server.close();
});

test('the till registers once, however many ask it to connect, and hears its outlet', async () => {
  // Each call outdates the one before, so only the last opens a socket and one device is listed.
  await Promise.all([socketService.connect(), socketService.connect(), connected()]);
  expect(await socketService.getOnlineDevices()).toHaveLength(1);

  // Registered ahead of the recording listener, to show that its rejection doesn't keep the event
  // from the next one.
  const brokenListener = () => Promise.reject(new Error('broken'));
  socketService.on('duty:update', brokenListener);
  const [duties, batches, demands] = (['duty:update', 'sync:catchup', 'sync:bootstrap_required'] as const).map(
    listenTo,
  );
  const outlet = { store_id: till.storeId };
  await cloud.emit('duty:update', { id: 'd1' }, outlet);
  await cloud.emit('sync:catchup', { bootstrap_required: true }, outlet);
  await expect.poll(() => demands).toHaveLength(1);
  // The batch that demands a bootstrap is passed on under that name alone, so the catch-up list
  // stays empty.
  expect([duties, batches]).toEqual([[{ id: 'd1' }], []]);

  await cloud.emit('device:removed', undefined, outlet);
  await expect.poll(socketService.getState).toBe('disconnected');
  expect(await socketService.getOnlineDevices()).toEqual([]);
});

test('after a cut it returns with the token of that moment, catches up and pulls', async () => {
  await connected();
  // Without a stored cursor the service would request no catch-up over the socket.
  await writePullCursor(toIso(nowMs() - MINUTE_MS), till.storeId);
  const batches = listenTo('sync:catchup');
  line.cut();
  await expect.poll(socketService.getState).toBe('disconnected');

  await cloud.change('product_categories', 'create', {
    id: crypto.randomUUID(),
    name: 'Missed',
    store_id: till.storeId,
  });
  // The first token is now logged out, so the return succeeds only if the token is read anew at
  // each attempt.
  await till.succeed('POST', '/auth/logout', {});
  await secureStorage.setAuthToken((await cloud.signIn('abena')).token);
  line.up = true;

  await expect.poll(() => JSON.stringify(batches)).toContain('Missed');
  await expect.poll(() => triggerThrottledSync).toHaveBeenCalledWith(5000, 'manual');
});

test('an expired token is never sent, and a refused one is tried again once it is renewed', async () => {
  // An expiry of 1 is one second after the epoch, so the service stops before it opens a socket.
  await secureStorage.setAuthToken(sessionToken({ exp: 1 }));
  await socketService.connect();
  expect(socketService.getState()).toBe('disconnected');

  await secureStorage.setAuthToken(sessionToken());
  // This token passes the local expiry check, so a socket is opened; it is the cloud that refuses
  // it. The service's own timer then tries again and finds the renewed token.
  await socketService.connect();
  expect(socketService.getState()).toBe('connecting');
  await expect.poll(socketService.getState).toBe('disconnected');
  await secureStorage.setAuthToken(till.token);
  await expect.poll(socketService.getState).toBe('authenticated');
});

test('three wake signals in a row make one pull', async () => {
  await connected();
  await Promise.all(['resume', 'unlock-screen', 'visibility'].map((reason) => socketService.recoverFromWake(reason)));
  // Outlasts the 300 ms by which the service delays its pull.
  await sleep(600);
  expect(triggerThrottledSync).toHaveBeenCalledOnce();
});

test('the connection follows the session from outlet to outlet, each with its own cursor', async () => {
  onTestFinished(connectSocketWithSession());
  const other = DEMO_OUTLETS.tafo.id;
  const cursor = toIso(nowMs() - MINUTE_MS);
  useAuthStore.setState({ isAuthenticated: true, authMode: 'online', currentStoreId: till.storeId });
  await expect.poll(socketService.isConnected).toBe(true);
  await cloud.emit('sync:current', { cursor }, { store_id: till.storeId });
  await expect.poll(() => readPullCursor(till.storeId)).not.toBeNull();

  setCurrentStore(other);
  await expect.poll(() => socketService.isConnected() && socketService.getStoreId()).toBe(other);
  // Leaves time for the first outlet's cursor to turn up under the second, which must not happen.
  await sleep(400);
  expect(await readPullCursor(other)).toBeNull();

  useAuthStore.setState({ isAuthenticated: false });
  await expect.poll(socketService.getState).toBe('disconnected');
});
