/*
 * Exercises the outlet set-up against a test cloud and a test database: typed answers, the order
 * of the wizard, branding, the owner's tasks and what survives a second download. Most tests sign
 * a demo person in and enter an outlet, change something in the cloud or on the device, and then
 * compare what the session, the local rows and the cloud hold. Device and session are reset before
 * each test. Cloud changes that the outlet should start with must therefore be made before it is
 * entered.
 */
import * as v from 'valibot';
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { parseE164 } from '#lib/phone.ts';
import { categoryOnboardingService as onboarding } from '#services/catalog/category-onboarding.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_OUTLETS, type DemoPersonKey, demoMemberId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { saveStoreBranding } from '../branding.ts';
import { enterOutlet } from '../entry/enter-outlet.ts';
import { saveShopperAudience, saveStoreProfile } from '../store-profile.ts';
import { OwnerProfile, StoreContact, saveStoreContact } from './owner-details.ts';
import { ownerWizardService } from './owner-wizard.ts';
import { listSetupTasks } from './setup-tasks.ts';
import { openingStep, readWizardProgress, stepAfter } from './wizard-steps.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const adum = DEMO_OUTLETS.adum.id;

beforeEach(() => {
  resetDevice(cloud.apiUrl);
  resetSession();
});

const open = async (person: DemoPersonKey = 'abena') => enterOutlet(await signInAs(person));

/**
 * Reads the store afresh on each call, since a save may replace the selected outlet. Throwing here
 * gives a clearer failure than a null further on.
 */
function held() {
  const { selectedStore } = useAuthStore.getState();
  if (!selectedStore) throw new Error('No outlet is open');
  return selectedStore;
}

const tasks = () => listSetupTasks(held(), useAuthStore.getState().user?.id);

// Each row overrides one field of a profile that is otherwise valid. The second value is part of
// the expected message, or undefined when the profile must pass.
test.each([
  [{ last_name: ' A ' }, 'at least 2'],
  [{ last_name: 'Osei2' }, 'can only contain'],
  [{ last_name: "O'Neil-Osei Tutu" }, undefined],
  [{ last_name: 'O’Neil' }, undefined],
  [{ email: 'kofi@shop' }, 'valid email'],
  [{ email: 'kofi@a@shop.gh' }, 'valid email'],
  [{ email: ' kofi@shop.gh ' }, undefined],
])('the profile %o', (typed, problem) => {
  const { issues } = v.safeParse(OwnerProfile, { first_name: '', last_name: 'Osei', email: '', ...typed });
  // For a valid row both sides are undefined: there are no issues, and the && stops at the
  // undefined problem.
  expect(issues?.[0].message).toEqual(problem && expect.stringContaining(problem));
});

test('separators and the dial code do not count as digits of the contact number', () => {
  // The bare dial code supplies the country, and the national number is then replaced by the text
  // under test.
  const phone = (nationalNumber: string) => ({ phone: { ...parseE164('+233'), nationalNumber } });
  expect([v.is(StoreContact, phone('24 41-23')), v.is(StoreContact, phone('2441234'))]).toEqual([false, true]);
});

test('the wizard opens on each thing that is missing, until all are saved in the cloud and on the device', async () => {
  // Two audiences at once count as missing, because an outlet must sell to one or the other.
  const lacking = { target: ['b2b', 'b2c'], phone: '', platform_channel_id: null, logo_url: null };
  // Read before the next line wipes it in the cloud, so that the test can later save a channel
  // that exists.
  const { platform_channel_id } = await cloud.row('stores', adum);
  // Done before the outlet is opened, so that entering it brings the gaps to the device.
  await (await cloud.signIn('abena')).succeed('PUT', `/stores/${adum}/profile`, lacking);
  await open();
  const opening = async () => openingStep(await readWizardProgress(held()));

  // The owner's last name is present, so the profile step is passed over and the channel is the
  // first gap.
  expect([await opening(), await stepAfter('profile', adum)]).toEqual(['store-details', 'store-details']);
  await saveStoreProfile(adum, { platform_channel_id: String(platform_channel_id) });
  expect([await opening(), await stepAfter('profile', adum)]).toEqual(['audience', 'audience']);
  await saveShopperAudience(adum);
  expect(await opening()).toBe('branding');
  await saveStoreBranding(adum, 'https://cdn.example/icon.jpg', 'https://cdn.example/banner.jpg');
  // The phone is still missing. Both routes lead to it: the opening order reaches it after
  // branding, and so does the step that follows verification.
  expect([await opening(), await stepAfter('verification', adum)]).toEqual(['store', 'store']);
  await saveStoreContact(adum, parseE164('+233205550100'));
  expect([await opening(), await stepAfter('verification', adum)]).toEqual(['finish', 'finish']);

  // The device keeps the audience as JSON text, while the cloud answers a real array.
  expect(await getRow('stores', adum)).toMatchObject({ target: '["b2c"]', phone: '+233205550100' });
  expect(await cloud.row('stores', adum)).toMatchObject({ target: ['b2c'], phone: '+233205550100' });
});

test('a refused save changes nothing here, and saving another outlet leaves the open one alone', async () => {
  await open();
  const before = held();
  // The refused save must reject with the cloud's message, and the comparison at the end shows
  // that neither the session nor the local row took the new icon.
  await cloud.addRule({ when: { method: 'PUT' }, do: { status: 400, body: { message: 'No' } } });
  await expect(saveStoreBranding(adum, 'https://cdn.example/icon.jpg', null)).rejects.toThrow('No');
  await saveStoreBranding(DEMO_OUTLETS.tafo.id, 'https://cdn.example/icon.jpg', null);
  expect([held(), (await getRow('stores', adum))?.logo_url]).toEqual([before, before.logo_url]);
});

test("a new icon leaves a colleague's newer banner alone, and they hear that theirs was replaced", async () => {
  const colleague = await cloud.signIn('abena');
  // The role is raised before this person signs in, so their session starts with it.
  await colleague.succeed('PATCH', `/stores/${adum}/staff/${demoMemberId('kwabena')}/role`, { role: 'merchant_admin' });
  await open('kwabena');
  // Written after the outlet was opened, so the device still holds the older banner.
  await colleague.succeed('PUT', `/stores/${adum}/profile`, {
    logo_url: 'https://a.gh/1',
    banner_image_url: 'https://a.gh/2',
  });
  await saveStoreBranding(adum, 'https://b.gh/1', held().banner_image_url ?? null);
  expect(await cloud.row('stores', adum)).toMatchObject({
    logo_url: 'https://b.gh/1',
    banner_image_url: 'https://a.gh/2',
  });
  const { messages } = await colleague.succeed('GET', `/messages/inbox?storeId=${adum}`);
  // Exactly one message is expected, about the logo, since the banner was not replaced.
  expect(messages.map(({ body }: any) => body)).toEqual([expect.stringContaining('You set the logo')]);
});

test("an owner's tasks go as they are done, and a failed status leaves only the verification out", async () => {
  await open();
  // The demo outlet starts with nothing left to do, so the tasks below come from the changes that
  // follow.
  expect(await tasks()).toEqual([]);
  await saveStoreBranding(adum, null, null);
  // Changed directly in the cloud's database, as the status is asked for again with each listing.
  cloud.cloud.db.run(`UPDATE merchants SET kyc_status = 'rejected'`);
  expect(await tasks()).toMatchObject([
    { id: 'business-kyc' },
    { count: 2, description: 'Upload your store icon and banner with crop preview' },
  ]);
  await saveStoreBranding(adum, 'https://cdn.example/icon.jpg', null);
  // The business is still rejected, but a failed request makes that unknown, so the verification
  // task goes and the banner task stays.
  await cloud.addRule({ when: { path: '/merchants/*/kyc' }, do: { status: 500 } });
  expect(await tasks()).toMatchObject([{ count: 1, description: 'Upload your store banner with crop preview' }]);
});

test('a new download of the outlet keeps what only this device knows of its set-up', async () => {
  const session = await signInAs('abena');
  await enterOutlet(session);
  await onboarding.markSetupSkipped(adum);
  await ownerWizardService.markComplete(adum);
  // Forces the download, so that the local row really is put to the test.
  await enterOutlet({ ...session, forceDownload: true });
  expect(await getRow('store_settings', adum)).toMatchObject({
    category_setup_skipped: 1,
    owner_wizard_completed_at: expect.any(String),
  });
});

test('a manager gets no tasks and causes no request', async () => {
  await open('kwabena');
  // The empty request list matters as much as the empty tasks: the job is checked before the cloud
  // is asked.
  expect([await tasks(), await cloud.requests('/merchants/*/kyc')]).toEqual([[], []]);
});

test('only what the outlet can sell is counted, and a classified product completes the set-up once', async () => {
  await open();
  const { total } = await onboarding.getProductCounts(adum);
  // Picks a single active row by its lowest rowid, so the total must fall by exactly one.
  await db.run(
    'UPDATE store_products SET is_active = 0 WHERE rowid = (SELECT MIN(rowid) FROM store_products WHERE is_active = 1)',
  );
  expect((await onboarding.getProductCounts(adum)).total).toBe(total - 1);
  await onboarding.markSetupSkipped(adum);
  await db.run(`UPDATE products SET taxonomy_leaf_id = 'rice'`);
  const completed = await onboarding.autoDetectAndUpdateStatus(adum);
  expect(completed).toMatchObject({ categorySetupCompleted: true, categorySetupSkipped: false });
  // The second run must give an equal status, so completing is not recorded anew.
  expect(await onboarding.autoDetectAndUpdateStatus(adum)).toEqual(completed);
});

test('an outlet without products sells only once its set-up is skipped', async () => {
  await onboarding.resetSkippedStatus('new');
  // Resetting an outlet that has no settings must not create a row for it.
  expect(await getRow('store_settings', 'new')).toBeNull();
  expect(await onboarding.getSetupRequiredMessage('new')).toBe('Add at least one product before your first sale.');
  await onboarding.markSetupSkipped('new');
  expect(await onboarding.getSetupRequiredMessage('new')).toBeNull();
});

test('a second download keeps what only this device knows of the set-up', async () => {
  await open();
  await onboarding.recordInventoryVisit(adum);
  await onboarding.markSetupSkipped(adum);
  const before = await onboarding.getStatus(adum);
  // Ages the noted download time, so that the next entry downloads again without being forced.
  await db.run(`UPDATE app_state SET value = '2020-01-01T00:00:00.000Z' WHERE key LIKE 'bootstrap:last_time:%'`);
  useAuthStore.setState({ selectedStore: null });
  await enterOutlet({ storeId: adum });
  // A repeated visit must leave the status as the first one set it.
  await onboarding.recordInventoryVisit(adum);
  // Proves that the second download took place; without it the comparison below would show
  // nothing.
  expect(await cloud.requests('/stores/*/bootstrap')).toHaveLength(2);
  expect(await onboarding.getStatus(adum)).toEqual(before);
});
