/*
 * Checks how network findings turn into a support code, a support line and a title for the user.
 * The first table runs the real probes against a stubbed fetch, the second hands findings straight
 * to the classifier.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { resetDevice } from '#tests/device.ts';
import { runLoginConnectivityProbes } from './connectivity-probes.ts';
import { classifyLoginConnectivityProbes } from './connectivity-verdict.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  {
    api: 200,
    internet: 204,
    code: 'SIGN_IN_GLITCH',
    line: /^SIGN_IN_GLITCH · side=unclear · internet ok \d+ms · tavo ok/,
  },
  { api: 503, internet: null, code: 'VUNO_SERVICE_DOWN', line: /side=vuno · internet fail · tavo http 503/ },
  { api: 404, internet: 204, code: 'API_ROUTE_MISMATCH', line: / · cloud\.test$/ },
  { api: 401, internet: 204, code: 'CANT_REACH_VUNO', line: /side=their_network/ },
  { api: null, internet: 204, code: 'CANT_REACH_VUNO', line: /tavo fail · other-api ok/ },
  { api: null, internet: null, code: 'PHONE_OFFLINE', line: /side=this_device/ },
])('API $api and internet $internet read as $code', async ({ api, internet, code, line }) => {
  resetDevice();
  // Only the device's own health address gets the `api` status. Every other address gets
  // `internet`, the alternate cloud included, which is why the row with `api: null` and `internet:
  // 204` expects "other-api ok".
  vi.stubGlobal('fetch', async (url: string) => {
    const status = url === 'https://cloud.test/api/healthz' ? api : internet;
    // Fetch rejects with a TypeError when no response arrives, so null stands for a dead
    // connection and not for an HTTP error.
    if (status === null) throw new TypeError('Failed to fetch');
    // The body has to be null, because a Response with status 204 may not carry one.
    return new Response(null, { status });
  });
  const report = await runLoginConnectivityProbes();
  expect(report.supportCode).toBe(code);
  expect(report.supportDetailsLine).toMatch(line);
});

test.each([
  [{ phoneLooksOnline: false, apiHealth: 'ok' }, "You're Offline"],
  [{ generalInternet: 'timeout' }, 'Connection Too Slow'],
  [{ webCrossOriginApi: true, alternateApiHealth: 'ok' }, 'Sign-In Did Not Open'],
] as const)('%o is told as "%s"', (found, title) => {
  // The starting point is a device that is online with working internet and a failing API. Each
  // row overrides only what it is about: `generalInternet: 'timeout'` alone turns the title into
  // "Connection Too Slow".
  const base = { phoneLooksOnline: true, generalInternet: 'ok', apiHealth: 'fail', apiHealthStatus: null } as const;
  expect(classifyLoginConnectivityProbes({ ...base, ...found }).userTitle).toBe(title);
});
