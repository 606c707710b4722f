/*
 * Plays taps on an outlet and the start of a new store from end to end, against a test cloud, a
 * test database and a test device. A test first brings about a situation, such as a waiting
 * sign-in or an open outlet, then taps and looks at where the member ends up, which outlet is open
 * and which alerts came. Alerts are answered at once by a handler that presses the buttons named
 * in `answers`, so a test sets those before it taps. Device, session, till and address are reset
 * before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { type ActionSheetRequest, registerActionSheet } from '#platform/alerts.ts';
import { router, useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { readPendingStoreLogin, rememberPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { addToCart } from '#services/till/cart/quantities.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { milk, resetTill, TIN } from '#tests/sample-cart.ts';
import { resetSession, sessionToken, signInAs } from '#tests/session.ts';
import { enterOutlet } from '../entry/enter-outlet.ts';
import { storeCreation } from '../signup/new-store.ts';
import { selectStore } from './select-store.ts';
import { createAsMember, startStoreCreation } from './start-store-creation.ts';
import { loadStoreChoices, type SelectionVariant } from './store-choices.ts';

useTestDatabase();
const cloud = useTestCloud();
/**
 * Most tests start with Adum open and tap Tafo, so the open outlet at the end shows whether the
 * switch went through.
 */
const { adum, tafo } = DEMO_OUTLETS;
let device: TestDevice;
let alerts: ActionSheetRequest[];
/** The buttons that are pressed where an alert has them; else its first. */
let answers: string[];

beforeEach(() => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  resetTill();
  useOnboardingStore.getState().reset();
  // Tests compare the address afterwards, so it has to start from a known page.
  router.replace('/store-selection');
  alerts = [];
  answers = ['Download'];
  registerActionSheet((request) => {
    // The handler can also be called without a request; that is no alert and is not recorded.
    if (!request) return;
    alerts.push(request);
    // Where no button has a wanted text, the first one is pressed, so a plain notice is closed
    // without the test naming its button.
    (request.buttons.find(({ text }) => answers.includes(text)) ?? request.buttons[0])?.onPress?.();
  });
});

const titles = () => alerts.map(({ title }) => title);

/**
 * Loads the list as the screen would and taps Tafo on it, so the choice carries what the list
 * really gives.
 */
async function tapTafo(variant: SelectionVariant) {
  const { stores } = await loadStoreChoices(variant);
  return selectStore(stores.find(({ id }) => id === tafo.id)!, variant);
}

/**
 * Signs in and leaves Adum as the open outlet. Tafo, where wanted, is entered first: the last one
 * entered is the current one.
 */
async function atAdum({ tafoSaved = false } = {}) {
  const { userId } = await signInAs('kwabena');
  if (tafoSaved) await enterOutlet({ storeId: tafo.id, userId });
  await enterOutlet({ storeId: adum.id, userId });
}

function waitingSignIn(offline: boolean) {
  const { phone, passcode } = DEMO_PEOPLE.kwabena;
  // No member id is given here, which is what makes the offline sign-in refuse.
  const choices = JSON.stringify([{ storeId: tafo.id, name: tafo.name, role: 'manager' }]);
  rememberPendingStoreLogin({ phone, passcode, offline, choices });
}

test('the choice finishes the sign-in, downloads the outlet and makes it the current one', async () => {
  waitingSignIn(false);
  expect(await tapTafo('login')).toEqual({
    href: '/(tabs)/store',
    notice: {
      title: 'Offline snapshot ready',
      message: expect.stringMatching(
        /Old Tafo" is now cached for offline use\.\nProducts: [1-9]\d* • Customers: \d+ •/,
      ),
    },
  });
  // The choice must reach both the state in memory and the device's storage, or a restart would
  // open another outlet.
  expect([activeStoreId(), await secureStorage.getCurrentStoreId()]).toEqual([tafo.id, tafo.id]);
  expect(readPendingStoreLogin()).toBeNull();
});

test('an outlet whose download has ended since the list was shown opens without another', async () => {
  const { userId } = await signInAs('kwabena');
  // The list is taken before Tafo is entered, so the choice is out of date by the time it is
  // tapped.
  const { stores } = await loadStoreChoices('picker');
  await enterOutlet({ storeId: tafo.id, userId });
  const downloads = async () => (await cloud.requests('/stores/*/bootstrap')).length;
  const before = await downloads();
  await selectStore(stores.find(({ id }) => id === tafo.id)!, 'picker');
  // No question was asked and the number of bootstrap requests is the same as before the tap.
  expect([titles(), await downloads()]).toEqual([[], before]);
});

test('an offline choice without a membership signs nobody in, and keeps the list', async () => {
  waitingSignIn(true);
  expect(await tapTafo('login')).toBeNull();
  expect(alerts[0]?.message).toContain('missing its offline membership data');
  // The sign-in still waits, so the member can try again from the same list.
  expect(readPendingStoreLogin()).not.toBeNull();
});

test('offline, an outlet that a sign-in has only named is not taken for a saved one', async () => {
  // Tafo is not saved here, though the sign-in has made its name known to the device.
  await atAdum();
  device.setOnline(false);
  expect(await tapTafo('switch')).toBeNull();
  // The single alert comes from the check before the download question, which is not reached.
  expect(titles()).toEqual(['Offline']);
});

test('offline, an expired token ends no session: the saved outlet opens at once', async () => {
  await atAdum({ tafoSaved: true });
  // An expiry of one second after the start of 1970 is long past, so the token has surely run out.
  await secureStorage.setAuthToken(sessionToken({ exp: 1 }));
  device.setOnline(false);
  // There is no notice, since nothing was downloaded; `toEqual` passes over a key that is
  // undefined.
  expect(await tapTafo('switch')).toEqual({ href: '/(tabs)/store' });
  expect([activeStoreId(), alerts]).toEqual([tafo.id, []]);
});

// The columns are the store the changes belong to, whether the device is online, the button
// pressed, the text expected and the outlet open at the end. Changes of the open outlet block the
// switch, online or not; those of another store only ask, and "Continue Anyway" goes through.
test.each([
  [adum.id, false, 'OK', '2 change(s) from the current store have not synced yet.', adum.id],
  [adum.id, true, 'OK', '2 change(s) from the current store still need to sync.', adum.id],
  ['elsewhere', false, 'Wait', 'There are 2 changes waiting to sync for other stores.', adum.id],
  ['elsewhere', false, 'Continue Anyway', 'There are 2 changes waiting to sync for other stores.', tafo.id],
])('unsent changes before a switch (%#)', async (store_id, online, answer, message, endsIn) => {
  await atAdum({ tafoSaved: true });
  // Two changes, which is the 2 in the expected messages.
  for (const id of ['a', 'b']) {
    await enqueue({ entityType: 'customers', entityId: id, operation: 'create', payload: { id, store_id } });
  }
  device.setOnline(online);
  answers = [answer];
  await tapTafo('switch');
  // One alert and no more: nothing else may be asked on the way.
  expect(alerts.map((alert) => alert.message)).toEqual([expect.stringContaining(message)]);
  expect(activeStoreId()).toBe(endsIn);
});

test.each([
  ['Cancel', adum.id],
  ['Clear and switch', tafo.id],
])('an open sale is asked about, on the picker too: %s', async (answer, endsIn) => {
  // Tafo is saved beforehand so that no download question mixes with the one about the sale.
  await atAdum({ tafoSaved: true });
  addToCart({ product: milk(), sellOption: TIN });
  answers = [answer];
  await tapTafo('picker');
  expect([titles(), activeStoreId()]).toEqual([['Sale in progress'], endsIn]);
});

test('an open sale and unsent changes hold up the creation of a store too, which becomes the open one', async () => {
  await atAdum();
  addToCart({ product: milk(), sellOption: TIN });
  answers = ['Cancel'];
  // Nothing is unsent yet, so this try gets past that check and stops at the sale, where Cancel is
  // pressed.
  await startStoreCreation('switch');
  await enqueue({
    entityType: 'customers',
    entityId: 'a',
    operation: 'create',
    payload: { id: 'a', store_id: adum.id },
  });
  // The sale is still open, but unsent changes are checked first, so this try stops there and the
  // sale is not asked about again.
  await startStoreCreation('switch');
  expect([titles(), useAddress.getState().pathname]).toEqual([
    ['Sale in progress', 'Sync Required'],
    '/store-selection',
  ]);
});

test("without the cloud's list, the outlets on the device are shown", async () => {
  await atAdum();
  // Without this the list fetched at sign-in could answer, and the failing request would not be
  // made.
  invalidateUserStoresCache();
  await cloud.addRule({ when: { path: '/settings/stores' }, times: 0, do: { status: 500, body: { error: 'Broken' } } });
  const { stores, error } = await loadStoreChoices('picker');
  expect(stores.map(({ id }) => id)).toContain(adum.id);
  // The error comes back for the screen to show; it does not raise an alert of its own.
  expect([error, titles()]).toEqual([expect.stringContaining('Could not reach the server.'), []]);
});

// The last column lists answers that must already be filled in for the sign-up. A stranger has
// none, and an empty object matches anything.
test.each([
  ['an owner', () => signInAs('abena'), '/store-confirmation', {}],
  ['a cashier', () => signInAs('akosua'), '/profile-completion', { firstName: 'Akosua', phoneDialCode: '+233' }],
  ['a waiting sign-in', () => waitingSignIn(false), '/profile-completion', { tempAuthStoreId: tafo.id }],
  ['a stranger', () => {}, '/country', {}],
])('creating a store as %s', async (_, arrive, path, data) => {
  await arrive();
  // The login variant is the one that reads a waiting sign-in; with another, that case would end
  // up at the country page.
  await startStoreCreation('login');
  // The address leaves out the "(auth)" group that the routes are written with.
  expect(useAddress.getState().pathname).toBe(path);
  expect(useOnboardingStore.getState().data).toMatchObject(data);
});

test('a Business Admin adds an outlet to the business, and its owner is the business’s', async () => {
  // Raises Kwabena to Business Admin in both outlets, in the cloud and before the sign-in, so that
  // the list of stores fetched afterwards carries the new role.
  for (const outlet of ['adum', 'tafo'] as const) {
    const member = { id: demoMemberId('kwabena', outlet), role: 'merchant_admin' };
    await cloud.change('store_members', 'update', member, DEMO_OUTLETS[outlet].id);
  }
  await signInAs('kwabena');
  // The business is passed on only because one of his stores belongs to it and his role there
  // counts as owner.
  await createAsMember(useAuthStore.getState().user!, { profileKnown: true, merchantId: DEMO_BUSINESS.id });
  const details = { name: 'Suame', phone: '+233205550199', code: '', address: '1 Road', town: 'Suame' };
  const { id } = await storeCreation()({ ...details, latitude: 6.7, longitude: -1.6 }, true);
  expect(cloud.cloud.db.get('stores', id)).toMatchObject({
    merchant_id: DEMO_BUSINESS.id,
    catalog_id: DEMO_BUSINESS.catalogId,
  });
  // The details name the outlet Suame, and that name must not land on the business.
  expect(cloud.cloud.db.get('merchants', DEMO_BUSINESS.id)?.name).not.toBe('Suame');
  const roles = cloud.cloud.db.where('store_members', { store_id: id }).map(({ user_id, role }) => [user_id, role]);
  // He creates the outlet but does not own it: the owner of the business gets that role, and he
  // stays an admin.
  expect(Object.fromEntries(roles)).toEqual({
    [DEMO_PEOPLE.abena.id]: 'owner',
    [DEMO_PEOPLE.kwabena.id]: 'merchant_admin',
  });
});

test('a cashier who begins an outlet opens a business of their own', async () => {
  await signInAs('akosua');
  // The same business is asked for as in the test above, but a cashier's role does not count as
  // owner, so the request for it is dropped.
  await createAsMember(useAuthStore.getState().user!, { profileKnown: true, merchantId: DEMO_BUSINESS.id });
  expect(useOnboardingStore.getState().data.merchantId).toBeUndefined();
});
