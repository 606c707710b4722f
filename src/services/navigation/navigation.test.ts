/*
 * Checks where navigation leads: after sign-in, with nobody signed in, from a kept deep link, on
 * Back, and which workspace mode an outlet opens in. Each test starts on a reset device at the
 * login address, and those that navigate read the result from the address store. Time is either
 * passed in as a number or moved by fake timers.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { router, uncheckedPath, useAddress } from '#platform/navigation.ts';
import { keyValueStorage } from '#platform/storage.ts';
import {
  navigateAfterMemberships,
  OFFLINE_OUTLET_DOWNLOAD_MESSAGE,
} from '#services/outlets/entry/after-memberships.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { readWorkspaceMode, useWorkspaceModeStore, WORKSPACE_MODE_STORAGE_KEY } from '#state/workspace-mode-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import {
  captureInitialDeepLink,
  clearDeepLinkIntent,
  DEEP_LINK_INTENT_TTL_MS,
  isRestorableDeepLink,
  peekDeepLinkIntent,
  recordDeepLinkRestore,
  resolveDeepLinkRestore,
} from './deep-link.ts';
import { safeGoBack } from './safe-back.ts';
import { resetUnauthenticatedLandingCache, resolveUnauthenticatedLanding } from './unauthenticated-landing.ts';
import { resolveOutletWorkspaceMode } from './workspace-mode.ts';

const db = useTestDatabase();
/**
 * Joins path and query, so that an expected landing can also name its merchantId.
 */
const address = () => useAddress.getState().pathname + useAddress.getState().search;
let device: ReturnType<typeof resetDevice>;

beforeEach(() => {
  device = resetDevice('http://cloud.invalid/api');
  // The cases of Back without history build on this depth of 0.
  useAddress.setState({ pathname: '/auth/login', search: '', depth: 0 });
});
// Runs after a failed test as well, so fake timers do not leak into the next one.
afterEach(() => vi.useRealTimers());

describe('after sign-in', () => {
  // Turns 'cashier@m' into outlet s0 with the role cashier at merchant m. Without an '@', as in
  // 'owner', merchantId is undefined.
  const outlets = (...jobs: string[]) =>
    jobs.map((job, n) => ({ id: `s${n}`, name: 'Shop', role: job.split('@')[0]!, merchantId: job.split('@')[1] }));

  // Each row holds the jobs, the businesses and the landing. Among the rows with outlets, an owner
  // or admin job leads to '/merchant', which names the business only when all outlets share a
  // known one; without such a job the outlet picker opens.
  test.each([
    [
      [],
      [
        { id: 'own', isOwner: true },
        { id: 'm', memberRoleKey: 'cashier' },
      ],
      '/waiting-room?merchantId=m',
    ],
    [[], [{ id: 'm', memberRoleKey: 'admin' }], '/merchant'],
    [['owner@m'], [], '/merchant?merchantId=m'],
    [['cashier@m', 'cashier@m'], [], '/store-selection'],
    [['cashier@m', 'admin@m'], [], '/merchant?merchantId=m'],
    [['cashier@m', 'owner@n'], [], '/merchant'],
    [['cashier@m', 'manager@n'], [], '/store-selection'],
    [['owner', 'cashier'], [], '/merchant'],
  ])('%j with businesses %j lands on %s', async (jobs, merchants, landing) => {
    await navigateAfterMemberships({ stores: outlets(...jobs), merchants, userId: 'u' });
    expect(address()).toBe(landing);
  });

  test('stays put when the only outlet is neither saved nor reachable', async () => {
    // The outlet was not saved in the database, so being offline leaves no way to open it. The
    // call has to reject before it navigates.
    device.setOnline(false);
    await expect(navigateAfterMemberships({ stores: outlets('cashier@m'), userId: 'u' })).rejects.toThrow(
      OFFLINE_OUTLET_DOWNLOAD_MESSAGE,
    );
    expect(address()).toBe('/auth/login');
  });
});

test('welcomes a new device, and asks one that knows a user to sign in', async () => {
  resetUnauthenticatedLandingCache();
  expect(await resolveUnauthenticatedLanding()).toBe('/auth/welcome');
  // The landing cache is not reset between the two calls, so this also shows that the welcome
  // answer does not outlast the first saved user.
  await insertRow('users', { id: 'u', username: 'akosua' }, db);
  expect(await resolveUnauthenticatedLanding()).toBe('/auth/login');
});

describe('a deep link', () => {
  beforeEach(clearDeepLinkIntent);

  test('is no landing and no other site', () => {
    const paths = [
      '/orders?id=1',
      '/merchant/team',
      '/(tabs)/store',
      '/merchant/',
      '/auth/login',
      '/',
      '/index.html',
      '//evil.example',
      'orders',
    ];
    // '/(tabs)/store' and '/merchant/' are landings in another spelling, '//evil.example' points
    // to another host, and 'orders' lacks the leading slash.
    expect(paths.filter(isRestorableDeepLink)).toEqual(['/orders?id=1', '/merchant/team']);
  });

  test('is given up after a quarter of an hour, or at the third try', () => {
    captureInitialDeepLink('/orders', 0);
    expect([peekDeepLinkIntent(DEEP_LINK_INTENT_TTL_MS), peekDeepLinkIntent(DEEP_LINK_INTENT_TTL_MS + 1)]).toEqual([
      '/orders',
      null,
    ]);
    // Captured at the current time, because the calls below use their default clock and would find
    // a link from time 0 expired.
    captureInitialDeepLink('/orders');
    // The entries run from left to right: the third try clears the intent, so the peek after it
    // finds null.
    expect([recordDeepLinkRestore(), recordDeepLinkRestore(), recordDeepLinkRestore(), peekDeepLinkIntent()]).toEqual([
      true,
      true,
      false,
      null,
    ]);
  });

  // Now is 10000 in every row, so an arrival at 9000 is one second old and one at 1000 is past the
  // settling time of 8000 ms.
  test.each([
    ['/merchant', null, 'go'],
    ['/orders/', null, 'arrived'],
    ['/orders', 9000, undefined],
    ['/home', 9000, 'go'],
    ['/home', 1000, 'clear'],
    ['/customers', null, 'clear'],
  ])('on %s, reached at %s, says %s', (pathname, arrivedAt, action) => {
    expect(
      resolveDeepLinkRestore({ intent: '/orders?id=1', pathname, arrivedAt, inAuthFlow: false, nowMs: 10_000 })?.action,
    ).toBe(action);
  });
});

describe('Back', () => {
  beforeEach(() => useAuthStore.setState({ isAuthenticated: true, selectedStore: { id: 's', name: 'Shop' } }));

  // In the third row the fallback is the current page in another spelling, so Back goes home
  // instead of staying there. Pages of the Control Centre fall back to '/merchant'.
  test.each([
    ['/product/7', '/(tabs)/inventory', '/inventory'],
    ['/product/7', undefined, '/home'],
    ['/reports', '/(tabs)/reports/', '/home'],
    ['/merchant/team', undefined, '/merchant'],
    ['/merchant', undefined, '/merchant'],
  ])('without history, from %s with the fallback %s, leads to %s', (from, fallback, to) => {
    router.replace(uncheckedPath(from));
    safeGoBack({ fallback: fallback === undefined ? undefined : uncheckedPath(fallback) });
    expect(address()).toBe(to);
  });

  test('takes the fallback when the step back leads nowhere', () => {
    vi.useFakeTimers();
    router.push({ pathname: '/product/[id]', params: { id: 7 } });
    safeGoBack({ fallback: '/products' });
    // Right after the call the address is still the old one; the fallback is taken only once the
    // timer has run.
    expect(address()).toBe('/product/7');
    vi.advanceTimersByTime(280);
    expect(address()).toBe('/products');
  });

  test('leaves who went back and at once opened the same page again where they are', () => {
    vi.useFakeTimers();
    router.push('/messages');
    safeGoBack({ fallback: '/products' });
    router.replace('/home');
    // The address is again the one that Back started from, so comparing addresses alone would take
    // this for a failed step back and open the fallback.
    router.replace('/messages');
    vi.advanceTimersByTime(280);
    expect(address()).toBe('/messages');
  });
});

describe('the workspace mode', () => {
  // An agent works in the field unless canEnterFieldWorkspace is false. A manager gets the till
  // even with the mode 'field', which decides only in the row without a role.
  test.each([
    [{ memberRole: 'agent' }, 'field'],
    [{ memberRole: 'agent', canEnterFieldWorkspace: false }, 'till'],
    [{ memberRole: 'manager', workspaceMode: 'field' }, 'till'],
    [{ workspaceMode: 'field' }, 'field'],
  ] as const)('for %j is %s', (input, mode) => expect(resolveOutletWorkspaceMode(input)).toBe(mode));

  test('is remembered for each user and outlet, and leaves nothing behind', () => {
    // An unknown stored value has to read as 'till'. The keys join user and outlet, as in 'u:b'.
    keyValueStorage.setJson(WORKSPACE_MODE_STORAGE_KEY, { 'u:b': 'garbage' });
    useWorkspaceModeStore.getState().enterField('u', 'a');
    expect([readWorkspaceMode('u', 'a'), readWorkspaceMode('u', 'b'), readWorkspaceMode('v', 'a')]).toEqual([
      'field',
      'till',
      'till',
    ]);
    useWorkspaceModeStore.getState().leaveField();
    // Leaving the field removes the whole key, the garbage entry included.
    expect(keyValueStorage.getItem(WORKSPACE_MODE_STORAGE_KEY)).toBeNull();
  });
});
