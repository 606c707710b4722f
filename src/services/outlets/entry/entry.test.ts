/*
 * Takes a member into an outlet against a test cloud and a test database, and checks what is left
 * behind on the device. A test signs a demo person in, which yields the seat to enter with, and
 * then calls either enterOutlet alone or enterOutletAndNavigate, which adds the overlay and the
 * route. The outcome is read from the state stores, the address, the local tables and the requests
 * that the device recorded. Cloud rules and the device's online switch bring about the failures,
 * and have to be set before the entry that should meet them.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getAppState } from '#db/app-state.ts';
import { getRow } from '#db/rows.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { authHooks, outletEntered } from '#services/auth/hooks.ts';
import { loadCachedPermissions, saveCachedPermissions } from '#services/auth/permissions/grants.ts';
import * as downloadMark from '#services/cloud/bootstrap-metadata.ts';
import { resolveWorkspaceLanding } from '#services/navigation/workspace-landing.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import { converge } from '#services/sync/download/convergence.ts';
import { isBootstrapInProgress } from '#services/sync/download/store/download-store.ts';
import { setAuthMode, useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { dismissOutletLaunch, useOutletLaunchStore } from '#state/outlet-launch-store.ts';
import { useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoPersonKey, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { ownerWizardService } from '../setup/owner-wizard.ts';
import { recheckStoreSetup } from '../setup/recheck.ts';
import { enterOutlet, REAUTH_AFTER_CACHED_OPEN } from './enter-outlet.ts';
import { enterOutletAndNavigate } from './launch.ts';
import { resolvePostStoreEntryRoute } from './post-entry.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const [adum, tafo] = [DEMO_OUTLETS.adum.id, DEMO_OUTLETS.tafo.id];
const DEVICE_CHECK = '/stores/*/devices/*/status';
/**
 * Replaced before each test, so its recorded requests and online switch belong to the running test
 * alone.
 */
let device: TestDevice;

beforeEach(() => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  // A launch that fails stays on the overlay with its error, so the next test would otherwise
  // start under it.
  dismissOutletLaunch();
});
afterEach(() => vi.restoreAllMocks());

async function launchAs(person: DemoPersonKey = 'akosua') {
  const seat = await signInAs(person);
  await enterOutletAndNavigate(seat);
  return seat;
}

/** Saved here, and old enough to be downloaded again. */
async function withOldCopy() {
  const seat = await signInAs();
  await enterOutlet(seat);
  // Back-dates the download mark of every outlet at once, which makes the copy stale without any
  // wait.
  await db.run(`UPDATE app_state SET value = '2020-01-01T00:00:00.000Z' WHERE key LIKE 'bootstrap:last_time:%'`);
  // With no outlet selected, a later check for adum can only be met by the second entry.
  useAuthStore.setState({ selectedStore: null });
  // Empties the recorded list in place, so that the first download isn't counted against the entry
  // under test.
  device.requests.length = 0;
  return seat;
}

/**
 * The extra body is spread last, so a case can add a reason such as device_blocked. The text
 * 'Refused' is what the overlay and the thrown error are later expected to show.
 */
const refuse = (path: string, status: number, body = {}) =>
  cloud.addRule({ when: { path }, times: 0, do: { status, body: { error: 'Refused', ...body } } });

/**
 * Goes through a cloud session of Abena's own, whoever is signed in on the device.
 */
const changeProfile = async (changes: object) =>
  (await cloud.signIn('abena')).succeed('PUT', `/stores/${adum}/profile`, changes);

test('a saved outlet that is opened without a download becomes the active one', async () => {
  wireSyncEngine();
  await signInAs('abena');
  // The third entry finds adum downloaded moments ago. If only a download recorded the active
  // outlet, tafo would still stand here.
  for (const storeId of [adum, tafo, adum]) await enterOutlet({ storeId });
  expect(await getAppState('active_store_id')).toBe(adum);
});

test.each([
  ['akosua', '/store', 'till'],
  ['kwabena', '/store', 'till'],
  ['abena', '/store', 'till'],
  ['yaw', '/home', 'field'],
] as const)('%s lands on %s, and the overlay is gone', async (person, path, mode) => {
  await launchAs(person);
  // The router is given '/(tabs)/store', but the group in brackets is no part of the address.
  expect(useAddress.getState().pathname).toBe(path);
  expect(useWorkspaceModeStore.getState().mode).toBe(mode);
  expect(useOutletLaunchStore.getState().active).toBe(false);
  // Being let in is not the same as having the mark: only the owner's launch leaves it set.
  expect(await ownerWizardService.isComplete(adum)).toBe(person === 'abena');
});

test('a sales rep without a field right lands in the till, a bare team member at home', async () => {
  const { userId } = await signInAs('yaw');
  // Both calls below read these same rights, so the member role alone decides between till and
  // home.
  saveCachedPermissions(adum, userId, { role: 'agent', fullAccess: false, permissions: ['sales:read'], fetchedAt: '' });
  expect(await resolveWorkspaceLanding(adum, { memberRole: 'agent' })).toBe('/(tabs)/store');
  expect(await resolveWorkspaceLanding(adum, { memberRole: 'team_member' })).toBe('/(tabs)/home');
});

test('somebody without a job is not told that the owner must finish the set-up, nor once they have one', async () => {
  wireSyncEngine();
  // Writes to the cloud's own database, so the device's rows stay as they were downloaded.
  const setJob = (role: string) =>
    cloud.cloud.db.run('UPDATE store_members SET role = ? WHERE id = ?', role, demoMemberId('akosua'));
  setJob('team_member');
  await launchAs();
  expect(useAddress.getState().pathname).toBe('/home');
  // Skips the first refresh. resolveSetupRoute would still ask the cloud once if the local records
  // said that set-up was lacking.
  expect(await resolvePostStoreEntryRoute(adum, { hydrate: false })).toBe('/(tabs)/home');
  setJob('cashier');
  // Gives the device's rows the job that the cloud has just been given, as a sync would.
  await db.run(`UPDATE store_members SET role = 'cashier'`);
  expect(await resolvePostStoreEntryRoute(adum)).toBe('/(tabs)/store');
});

test("a Sales Rep's new till has the day's route when it opens, and waits for no whole sync", async () => {
  authHooks.hang({ converge });
  // With a loader that rejects, the route stops found below can't have come by way of the outbox
  // engine.
  outboxHooks.hang({ loadEngine: () => Promise.reject(new Error('Not needed yet')) });
  await enterOutlet(await signInAs('yaw'));
  expect(await db.all('SELECT 1 FROM agent_route_stops')).not.toEqual([]);
  expect(useAuthStore.getState().criticalConvergenceWarning).toBeNull();
});

describe('a saved outlet', () => {
  test.each(['online', 'offline'] as const)('opens with no network, however old, after an %s sign-in', async (mode) => {
    const seat = await withOldCopy();
    setAuthMode(mode);
    device.setOnline(false);
    // A download result would be a further defined property and fail this comparison. The launch
    // takes its absence to mean that set-up needn't be asked for first.
    expect(await enterOutlet(seat)).toEqual({ storeId: adum, deviceRequiresAuth: false });
    expect(useAuthStore.getState()).toMatchObject({ selectedStore: { id: adum }, authMode: mode });
  });

  // The last column tells whether a new sign-in is asked for. A missing session or a 401 says that
  // the session is no longer good; a 503 or silence says nothing about it, so the mode stays
  // online.
  test.each([
    ['the session is gone', () => secureStorage.clearAuthToken().then(secureStorage.clearRefreshToken), true],
    ['the device check answers 401', () => refuse(DEVICE_CHECK, 401), true],
    ['the cloud is down', () => refuse('*', 503), false],
    ['the cloud does not answer', () => cloud.addRule({ when: { path: DEVICE_CHECK }, do: { delay_ms: 5000 } }), false],
  ])('opens when %s', async (_, breakCloud, asksForPasscode) => {
    const seat = await withOldCopy();
    await breakCloud();
    await enterOutlet(seat);
    expect(useAuthStore.getState()).toMatchObject({
      selectedStore: { id: adum },
      error: null,
      authMode: asksForPasscode ? 'reauth_required' : 'online',
      offlineRecoveryMessage: asksForPasscode ? REAUTH_AFTER_CACHED_OPEN : null,
    });
    // The copy is old enough to be refreshed, so the lack of any such request shows that it was
    // opened as it stood.
    expect(device.requests.filter(({ path }) => path.includes('/bootstrap'))).toEqual([]);
  });

  // The silent line holds its answer for 25 seconds, while refreshUnlessSlow stops waiting after
  // 10 and answers null, which leaves the old copy to sell from.
  test.each([
    ['silent', { delay_ms: 25_000 }],
    ['slow', { trickle_ms: 1500 }],
  ])('opens when the line is %s during its refresh, before the overlay would give up', async (_, line) => {
    const seat = await withOldCopy();
    await cloud.addRule({ when: { path: '/stores/*/bootstrap' }, do: line });
    await enterOutletAndNavigate(seat);
    expect([useAddress.getState().pathname, useAuthStore.getState().selectedStore?.id]).toEqual(['/store', adum]);
    // Giving up must also end the download: one left running would keep the outlet marked as in
    // progress and its sync paused.
    expect([isBootstrapInProgress(adum), isSyncPaused()]).toEqual([false, false]);
  });

  // A 403 is a verdict on the member, which a saved copy must not overrule. A 503 does open the
  // copy in the cases above; here forceDownload alone turns it into a failure.
  test.each([
    ['a refusal of the member', 403, {}],
    ['a download that was asked for', 503, { forceDownload: true }],
  ])('does not stand in for %s', async (_, status, options) => {
    const seat = await withOldCopy();
    await refuse(DEVICE_CHECK, status);
    await expect(enterOutlet({ ...seat, ...options })).rejects.toMatchObject({ statusCode: status });
    expect(useAuthStore.getState().selectedStore).toBeNull();
  });

  test('opens after one reset of a storage connection that hangs', async () => {
    const seat = await withOldCopy();
    device.setOnline(false);
    // Only the first read never settles. readLocalStatus stops waiting after 2.5 seconds, resets
    // the connection and reads again, this time through the real function.
    vi.spyOn(downloadMark, 'getBootstrapMetadata').mockReturnValueOnce(new Promise(() => {}));
    await enterOutlet(seat);
    expect(useAuthStore.getState().selectedStore?.id).toBe(adum);
  });
});

// The first case alters one field of an otherwise normal answer; the second is a refusal that
// carries its reason.
test.each([
  ['the device check', () => cloud.addRule({ when: { path: DEVICE_CHECK }, do: { merge: { status: 'blocked' } } })],
  ['the download', () => refuse('/stores/*/bootstrap', 403, { reason: 'device_blocked' })],
])('a block heard in %s leads to the wall, and holds offline', async (_, block) => {
  const seat = await withOldCopy();
  await block();
  // The ampersand tests the encoding in deviceWallHref: unencoded, it would end the parameter, and
  // storeName would be read back as 'Ama '.
  await enterOutletAndNavigate({ ...seat, storeName: 'Ama & Sons' });
  const { pathname, search } = useAddress.getState();
  expect([pathname, new URLSearchParams(search).get('storeName')]).toEqual(['/device-auth', 'Ama & Sons']);
  expect(useOutletLaunchStore.getState().active).toBe(false);

  device.setOnline(false);
  // Clears the block from memory, so the one found below must come from what the device has kept.
  useAuthStore.setState({ authMode: 'offline', deviceAuthStatus: null });
  expect(await enterOutlet(seat)).toMatchObject({ deviceRequiresAuth: true });
  expect(useAuthStore.getState()).toMatchObject({
    selectedStore: null,
    deviceAuthStatus: { status: 'blocked', deviceId: await getOrCreateDeviceId() },
  });
});

describe('a switch', () => {
  test('rebinds requests, session, rights and the till', async () => {
    const { userId } = await launchAs('kwabena');
    // As in the app, where the till follows the selected store by itself.
    onTestFinished(useAuthStore.subscribe(({ currentStoreId }) => useCartStore.setState({ storeId: currentStoreId })));
    const switched = vi.fn();
    // Subscribed after the first launch, so the entry into adum isn't among the calls.
    outletEntered.subscribe(switched);
    await enterOutlet({ storeId: tafo, userId });

    expect(switched.mock.calls).toEqual([[tafo]]);
    expect(await secureStorage.getCurrentStoreId()).toBe(tafo);
    expect(await secureStorage.getStoreIdsForUser(userId)).toEqual([adum, tafo]);
    // The launch into adum may have asked for a context too, so the latest request is the one that
    // counts.
    expect(device.requests.findLast(({ path }) => path === '/auth/context')?.body.store_id).toBe(tafo);
    expect(loadCachedPermissions(tafo, userId)?.role).toBe('manager');
  });

  test('that fails leaves the last outlet as it was, and says why', async () => {
    const { userId } = await launchAs('kwabena');
    // Refuses tafo's download alone, so the switch breaks off midway, with adum still open.
    await refuse(`/stores/${tafo}/bootstrap`, 403);
    await expect(enterOutletAndNavigate({ storeId: tafo, userId })).rejects.toThrow('Refused');
    expect(useOutletLaunchStore.getState()).toMatchObject({ active: true, error: 'Refused' });
    // Compares the selection in memory with the stored id, since a switch that failed halfway
    // could leave them naming different outlets.
    expect([useAuthStore.getState().selectedStore?.id, await secureStorage.getCurrentStoreId()]).toEqual([adum, adum]);
    expect(isSyncPaused()).toBe(false);
  });

  test('that was given up neither opens the outlet nor brings the overlay back', async () => {
    const { userId } = await launchAs('kwabena');
    // Dismissing the overlay aborts the launch's signal while the download is under way, as when
    // the user gives up.
    const onProgress = ({ stage }: { stage: string }) => stage === 'fetching' && dismissOutletLaunch();
    await expect(enterOutletAndNavigate({ storeId: tafo, userId, onProgress })).rejects.toThrow();
    // The launch sees its signal aborted and doesn't report a failure, which would put the overlay
    // up again.
    expect(useOutletLaunchStore.getState().active).toBe(false);
    expect(useAuthStore.getState().selectedStore?.id).toBe(adum);
  });
});

describe('an outlet that lacks set-up', () => {
  // Who enters decides the place: the owner can mend the gap in the wizard, anybody else has to
  // wait. Two audiences count as lacking, as does an empty list further down, while ['b2b'] alone
  // is enough.
  test.each([
    ['abena', { phone: '' }, '/owner-setup-wizard'],
    ['akosua', { phone: '' }, '/store-migration-waiting'],
    ['akosua', { platform_channel_id: null }, '/store-migration-waiting'],
    ['akosua', { target: ['b2b', 'b2c'] }, '/store-migration-waiting'],
  ] as const)('sends %s with %j to %s, but never offline', async (person, changes, path) => {
    await changeProfile(changes);
    await launchAs(person);
    expect(useAddress.getState().pathname).toBe(path);
    expect(await ownerWizardService.isComplete(adum)).toBe(false);
    // The outlet still lacks the same thing, but offline resolveSetupRoute answers null before it
    // reads any record, and the ordinary landing follows.
    setAuthMode('offline');
    expect(await resolvePostStoreEntryRoute(adum)).toBe('/(tabs)/store');
  });

  // A missing last name holds up the owner only, since it belongs to the person and not to the
  // outlet.
  test.each([
    ['abena', '/owner-setup-wizard'],
    ['akosua', '/store'],
  ] as const)('%s without a last name goes to %s', async (person, path) => {
    await (await cloud.signIn(person)).succeed('PATCH', '/auth/profile', { last_name: '' });
    // Makes sure that the name is really gone, be it empty or null; otherwise the staff case would
    // pass without testing anything.
    expect((await cloud.row('users', DEMO_PEOPLE[person].id)).last_name).toBeFalsy();
    await launchAs(person);
    expect(useAddress.getState().pathname).toBe(path);
  });

  test('lets its staff in once the owner has finished', async () => {
    wireSyncEngine();
    await changeProfile({ phone: '', target: [] });
    await launchAs();
    // The list names each thing that is lacking, in a fixed order; an empty list means that staff
    // can go in.
    expect(await recheckStoreSetup(adum)).toEqual(['store contact phone', 'store audience (shoppers or companies)']);
    await changeProfile({ phone: DEMO_OUTLETS.adum.phone, target: ['b2b'] });
    expect(await recheckStoreSetup(adum)).toEqual([]);
  });
});

test("the wizard's mark changes no other setting and is not sent", async () => {
  await launchAs();
  const before = await getRow('store_settings', adum);
  await ownerWizardService.markComplete(adum);
  // This outlet has no settings row to update, yet its mark has to be found again below.
  await ownerWizardService.markComplete('without-settings');
  // Only these two times may differ from the row as it was read before.
  const times = { owner_wizard_completed_at: expect.any(String), updated_at: expect.any(String) };
  expect(await getRow('store_settings', adum)).toEqual({ ...before, ...times });
  expect(await ownerWizardService.isComplete('without-settings')).toBe(true);
  expect(await db.all('SELECT * FROM sync_queue')).toEqual([]);
});
