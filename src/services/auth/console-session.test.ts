/*
 * Posts hand-over messages to the real listener through a stubbed `window` and checks which of
 * them become a session. The session lives in module state that nothing here resets, so the
 * refused messages must run before the test that has one accepted.
 */
import { expect, test, vi } from 'vitest';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { getOdStaffSession, installOdStaffSessionListener, subscribeOdStaffSession } from './console-session.ts';
import { currentUserCan } from './permissions/access.ts';

const CONSOLE = 'https://console.tavo.example';
const parent = {};
/**
 * Twenty characters is the shortest token accepted; the case with 19 below falls just short.
 */
const handOver = { type: 'tavo-od-merchant-desk', token: 't'.repeat(20), merchantId: 'm1', owner: { id: 'u1' } };
BUILD_SETTINGS.consoleOrigins.push(CONSOLE);

function post({ search = `?odStaff=1&odOrigin=${CONSOLE}/desk`, origin = CONSOLE, source = parent, data = {} }) {
  const listeners: ((event: object) => void)[] = [];
  vi.stubGlobal('window', {
    parent,
    location: { search },
    addEventListener: (_: string, fn: any) => listeners.push(fn),
  });
  // The listener is installed while the stub is in place. Without `odStaff=1` it is not added, so
  // the loop below has nothing to call.
  installOdStaffSessionListener();
  for (const listener of listeners) listener({ origin, source, data: { ...handOver, ...data } });
  vi.unstubAllGlobals();
}

test.each([
  { search: `?odOrigin=${CONSOLE}` },
  { search: '?odStaff=1&odOrigin=https://evil.example', origin: 'https://evil.example' },
  { origin: 'https://evil.example' },
  { source: {} },
  { data: { token: 't'.repeat(19) } },
  { data: { owner: null } },
])('a hand-over with %o is ignored', (message) => {
  post(message);
  expect(getOdStaffSession()).toBeNull();
});

test('a session is taken once, and may write only when it says exactly true', async () => {
  const listener = vi.fn();
  subscribeOdStaffSession(listener);
  post({ data: { canWrite: 'true' } });
  // The same token and merchant again emit no second change.
  post({ data: { canWrite: 'true' } });
  expect(listener).toHaveBeenCalledOnce();
  expect([await currentUserCan('reports', 'export'), await currentUserCan('sales', 'void')]).toEqual([true, false]);
});
