/*
 * Runs apiClient against a fake cloud, a function that answers each request. signedIn resets the
 * device, connects spies to the client's hooks and signals, and stores a user, tokens and an
 * outlet; it has to run before the first call. The tests then compare what was sent, which error
 * came back and which spies were called. Clock and cool-down are shared by the calls of a test, so
 * their order matters there.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { DAY_MS, setClock } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { type FakeCloud, resetDevice, type SentRequest } from '#tests/device.ts';
import { apiClient } from './api-client.ts';
import { ApiError } from './api-error.ts';
import { apiPath, withQuery } from './api-request.ts';
import { apiHooks } from './hooks.ts';
import { getApiRateLimitWaitMs } from './rate-limit.ts';
import { apiRequestFailed, salesRepsOutletRefused } from './signals.ts';

const NOW = Date.parse('2026-03-02T09:00:00Z');
const json = (status: number, body: unknown = {}, headers = {}) => Response.json(body, { status, headers });
const text = (status: number, body: string) => new Response(body, { status });
/**
 * Turns a refusal into a value to inspect. A call that succeeds fails the test, because what the
 * first handler throws does not reach the second.
 */
const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => expect.unreachable(),
    (error: ApiError) => error,
  );
const tokenOf = ({ headers }: SentRequest) => headers.get('authorization')?.replace('Bearer ', '');

async function signedIn(cloud: FakeCloud) {
  const device = resetDevice(cloud);
  const hooks = {
    refreshSession: vi.fn(async () => {
      // Keeps the refresh open for a moment, so that a second 401 can arrive while it is still
      // running.
      await sleep(5);
      // The token must be stored before the refresh reports success, as the repeated request is
      // expected to carry it.
      await secureStorage.setAuthToken('new');
      return true;
    }),
    invalidateSessionAndPrompt: vi.fn(async () => {}),
    forbidden: vi.fn(),
    logError: vi.fn(),
    flagSalesRepsOutletUnavailableFromApi: vi.fn(),
  };
  // These two listen to signals; the others are hooks that the client calls directly.
  const { logError, flagSalesRepsOutletUnavailableFromApi, ...hung } = hooks;
  apiHooks.hang(hung);
  onTestFinished(apiRequestFailed.subscribe(logError));
  onTestFinished(salesRepsOutletRefused.subscribe(flagSalesRepsOutletUnavailableFromApi));
  await secureStorage.setUserId('ama');
  await secureStorage.setAuthToken('old');
  await secureStorage.setRefreshToken('refresh');
  await secureStorage.setCurrentStoreId('osu');
  return { ...device, ...hooks };
}

// Keeps a clock set by one test from reaching the next.
afterEach(() => setClock());

test("the caller's headers win over the session's, in any letter case", async () => {
  const { requests } = await signedIn(() => text(200, ''));
  expect(await apiClient.delete('/a', { why: 1 })).toBeNull();
  await apiClient.get('/b', { authorization: 'Bearer own', 'x-tenant-id': 'tema' });
  expect(requests[0]!.body).toEqual({ why: 1 });
  expect(Object.fromEntries(requests[0]!.headers)).toEqual({
    authorization: 'Bearer old',
    'content-type': 'application/json',
    'x-device-id': await getOrCreateDeviceId(),
    'x-max-store-protocol-version': '1',
    'x-stock-authority-capability': 'balances_v1',
    'x-store-id': 'osu',
    'x-tenant-id': 'osu',
  });
  // With the caller's own token and tenant, the session's outlet is not sent along.
  expect([tokenOf(requests[1]!), requests[1]!.headers.get('x-store-id')]).toEqual(['own', null]);
});

test('no id can change a route, and a query carries only what is given', () => {
  // The slash and question mark are encoded, so the id stays one path segment. An offset of 0 is
  // kept although it is falsy; blank and null values are dropped.
  const path = withQuery(apiPath`/stores/${'../a?b'}/x`, { search: '', offset: 0, id: null, q: 'a&b' });
  expect(path).toBe('/stores/..%2Fa%3Fb/x?offset=0&q=a%26b');
});

// A web page with status 200 is taken for a network's log-in page, and `error` goes before
// `message`. Statuses 503 and 504 count as an unreachable server, 500 does not. Each row holds one
// Response, whose body can be read only once, so a test may send just one request with it.
test.each([
  [text(200, 'OK'), 'Server returned non-JSON response (200). Check if the API endpoint exists.', undefined, true],
  [text(200, '<html>'), 'This network may need you to log in first.', 'server_unreachable', true],
  [text(503, '<html>'), 'Our servers are temporarily unavailable.', 'server_unreachable', true],
  [text(500, '<html>'), 'Our servers are temporarily unavailable.', undefined, true],
  [text(504, ''), 'HTTP error 504', 'server_unreachable', true],
  [text(500, ''), 'HTTP error 500', undefined, true],
  [json(400, { error: 'Bad SKU', message: 'other', reason: 'sku' }), 'Bad SKU', 'sku', true],
  [json(409, { message: 'Taken' }), 'Taken', undefined, false],
])('refusal %# becomes a readable error', async (response, message, reason, reported) => {
  const { logError } = await signedIn(() => response);
  expect(await failureOf(apiClient.get('/a'))).toMatchObject({ statusCode: response.status, message, reason });
  expect(logError).toHaveBeenCalledTimes(reported ? 1 : 0);
});

// What the user is told: technical texts are replaced by a plain sentence, while a message written
// for people is kept.
test.each([
  [json(503, { error: 'upstream connect error' }), 'Our servers are temporarily unavailable.'],
  [text(404, 'Not found'), 'This is not available here yet.'],
  [json(409, {}), 'That did not work. Please try again.'],
  [json(409, { error: 'Somebody has this number.' }), 'Somebody has this number.'],
])('refusal %# reads "%s"', async (response, told) => {
  await signedIn(() => response);
  expect(errorMessage(await failureOf(apiClient.get('/a')))).toBe(told);
});

test('without an answer, the reason tells an offline device from a silent server', async () => {
  // The network fails the same way both times; only the online state differs.
  const { setOnline } = await signedIn(() => Promise.reject(new TypeError('fetch failed')));
  expect((await failureOf(apiClient.get('/a'))).reason).toBe('server_unreachable');
  setOnline(false);
  expect((await failureOf(apiClient.get('/a'))).reason).toBe('device_offline');
});

test("a body that stalls ends in a time-out, and so does the caller's cancellation", async () => {
  await signedIn((_, signal) => {
    // Sends headers but no body. The stream has to fail by itself on abort, since a hand-made
    // Response is not tied to the request's signal and reading it would hang.
    const start = (body: ReadableStreamDefaultController) =>
      signal.addEventListener('abort', () => body.error(signal.reason));
    return new Response(new ReadableStream({ start }));
  });
  // The first round ends by the client's own limit. The caller's signal starts counting when the
  // list is built, so it is still open when its round begins, about 10 ms later.
  for (const options of [{ timeoutMs: 10 }, { signal: AbortSignal.timeout(100) }]) {
    expect((await failureOf(apiClient.get('/a', undefined, options))).reason).toBe('network_timeout');
  }
});

describe('cool-down', () => {
  // Waits are held between 5 seconds and 15 minutes, so 2 becomes 5 and 3600 becomes 900. A
  // Retry-After that cannot be read gives way to RateLimit-Reset, which may be seconds or a Unix
  // time. With no headers the wait is a minute.
  test.each([
    [{ 'Retry-After': '2' }, 5000],
    [{ 'Retry-After': '3600' }, 900_000],
    [{ 'Retry-After': '0', 'RateLimit-Reset': '30' }, 60_000],
    [{ 'Retry-After': new Date(NOW + 45_000).toUTCString() }, 45_000],
    [{ 'Retry-After': 'soon', 'RateLimit-Reset': '20' }, 20_000],
    [{ 'RateLimit-Reset': String(NOW / 1000 + 30) }, 30_000],
    [{}, 60_000],
  ])('%j waits %i ms', async (headers, retryAfterMs) => {
    setClock(() => NOW);
    await signedIn(() => json(429, {}, headers));
    expect(await failureOf(apiClient.get('/a'))).toMatchObject({ reason: 'rate_limited', retryAfterMs });
  });

  test('is never shortened, keeps requests off the network, and lets sign-in through', async () => {
    setClock(() => NOW);
    // The path carries the wait: '/300' is answered with a Retry-After of 300.
    const { requests } = await signedIn(({ path }) => json(429, {}, { 'Retry-After': path.slice(1) }));
    // Both go out before an answer can start the cool-down. The later wait of 10 seconds must not
    // cut the 300 short.
    await Promise.allSettled([apiClient.get('/300'), apiClient.get('/10')]);
    expect(getApiRateLimitWaitMs()).toBe(300_000);
    const skipped = await failureOf(apiClient.get('/a'));
    expect(skipped).toMatchObject({ message: 'API rate limit cooldown active (~300s). Skipping request.' });
    expect(errorMessage(skipped)).toBe('Too many requests. Please wait about 300s and try again.');
    await expect(apiClient.post('/auth/login?x=1')).rejects.toThrow('Too many failed attempts.');
    // '/a' is missing, as it was refused on the device.
    expect(requests.map(({ path }) => path)).toEqual(['/300', '/10', '/auth/login?x=1']);

    // With the clock set back a day, the time left must not grow by that day: it stays at 300
    // seconds and runs out by the new clock.
    setClock(() => NOW - DAY_MS);
    expect(getApiRateLimitWaitMs()).toBe(300_000);
    setClock(() => NOW - DAY_MS + 300_000);
    expect(getApiRateLimitWaitMs()).toBe(0);
  });

  // A 429 here is about wrong passcodes or codes, so it must not hold up other requests.
  test.each(['/auth/change-passcode', '/stores/join', '/stores/osu/staff/me', '/auth/store/233/members'])(
    'is not started by wrong tries at %s',
    async (path) => {
      await signedIn(() => json(429, { error: 'Too many wrong tries.' }, { 'Retry-After': '900' }));
      await expect(apiClient.post(path)).rejects.toThrow('Too many wrong tries.');
      expect(getApiRateLimitWaitMs()).toBe(0);
    },
  );
});

describe('a 401', () => {
  const acceptsNew = (request: SentRequest) => (tokenOf(request) === 'new' ? request.body : json(401));

  test('refreshes once for all who met it, early or late, and each repeats', async () => {
    // The body is also the delay in milliseconds. The second call gets its 401 while the refresh
    // runs, the third long after it, when it must use the new token instead of refreshing again.
    const device = await signedIn(async (request) => sleep(request.body).then(() => acceptsNew(request)));
    expect(await Promise.all([1, 2, 50].map((delay) => apiClient.post('/a', delay)))).toEqual([1, 2, 50]);
    expect(device.refreshSession).toHaveBeenCalledOnce();
    expect(device.invalidateSessionAndPrompt).not.toHaveBeenCalled();
  });

  // The number is how many requests are sent: no repeat after a refused refresh, and a single one
  // otherwise. The replaced refresh stores no token, so the repeat is refused as well.
  test.each([
    ['the refresh is refused', async () => false, 1],
    ['the repeat is refused too', async () => true, 2],
  ])('ends the session when %s', async (_, refresh, sent) => {
    const device = await signedIn(acceptsNew);
    device.refreshSession.mockImplementation(refresh);
    expect((await failureOf(apiClient.get('/a?b'))).statusCode).toBe(401);
    expect(device.requests).toHaveLength(sent);
    expect(device.invalidateSessionAndPrompt).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ source: '/a' }),
    );
  });

  test('keeps the session when the refresh cannot reach the cloud', async () => {
    const device = await signedIn(acceptsNew);
    // A rejection means that the cloud gave no answer, whereas false means that it refused. Only a
    // refusal ends the session.
    device.refreshSession.mockRejectedValue(new ApiError('This device is offline.'));
    await expect(apiClient.get('/a')).rejects.toThrow('offline');
    expect(device.invalidateSessionAndPrompt).not.toHaveBeenCalled();
  });

  test.each([
    ['on sign-in', () => apiClient.post('/auth/login-passcode')],
    ['on the refresh itself', () => apiClient.post('/auth/refresh', {}, {}, { skipSessionInvalidation: true })],
    ["for the caller's own token", () => apiClient.get('/a', { Authorization: 'Bearer author' })],
    ['that comes after the next user has signed in', () => apiClient.get('/switch')],
  ])('%s leaves the session alone', async (_, call) => {
    const device = await signedIn(async ({ path }) => {
      // The user changes while the request is under way. Its 401 belongs to the earlier user and
      // must not sign out the new one.
      if (path === '/switch') await Promise.all([secureStorage.setUserId('kofi'), secureStorage.setAuthToken('his')]);
      return json(401);
    });
    expect((await failureOf(call())).statusCode).toBe(401);
    expect(device.requests).toHaveLength(1);
    expect(device.refreshSession).not.toHaveBeenCalled();
    expect(device.invalidateSessionAndPrompt).not.toHaveBeenCalled();
  });
});

test("a 403 is passed on unless the caller keeps it quiet; the reps' flag is raised either way", async () => {
  const body = { code: 'SALES_REPS_OUTLET_UNAVAILABLE' };
  const device = await signedIn(() => json(403, body));
  await failureOf(apiClient.get('/quiet', undefined, { suppressPermissionDenied: true }));
  await failureOf(apiClient.get('/reports?x=1'));
  // Once, as the quiet call is left out; the path comes without its query.
  expect(device.forbidden).toHaveBeenCalledExactlyOnceWith('/reports', body);
  expect(device.flagSalesRepsOutletUnavailableFromApi).toHaveBeenCalledTimes(2);
});
