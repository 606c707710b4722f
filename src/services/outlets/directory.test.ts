/*
 * Runs creating, joining, downloading and listing outlets against a test cloud and a test
 * database. Each test starts from a reset device and session, then signs in demo people one after
 * another on that same device. What one person downloads therefore stays there for the next, and
 * the order of sign-ins within a test matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { endOfflineMembership } from '#services/auth/passcodes/seed.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { getStoreOwner } from '#services/auth/staff/store-owner.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { createStore } from './create-store.ts';
import { getLocalStore, getStore, listCachedStores } from './directory.ts';
import { joinByInvitation } from './join-store.ts';
import { getAuthorizedDevices, joinStoreByCode } from './offered.ts';

useTestDatabase();
const cloud = useTestCloud();

beforeEach(() => {
  resetDevice(cloud.apiUrl);
  resetSession();
});

/**
 * The fields that createStore's input requires; tests spread their own values over them.
 */
const KEJETIA = { name: 'Kejetia', store_code: '233-909-GH', currency_code: 'GHS', country_code: 'GH' };

test('a new outlet becomes the current one, and can be read and downloaded', async () => {
  await signInAs('abena');
  const typed = { address_line2: 'Shop 4', postal_code: 'AK-039', timezone: 'Africa/Lagos', store_category: 'chemist' };
  const { id } = await createStore({ ...KEJETIA, ...typed, target: ['b2b'], latitude: 6.69 });
  expect(await secureStorage.getCurrentStoreId()).toBe(id);
  expect(await getStore(id)).toMatchObject({ ...KEJETIA, ...typed, target: ['b2b'] });

  // createStore keeps just the id on the device. The row that getLocalStore reads next comes from
  // this download.
  await downloadAndBootstrapStore(id);
  expect(await getLocalStore(id)).toMatchObject({ ...KEJETIA, is_active: true, target: ['b2b'], latitude: 6.69 });
  expect((await getStoreOwner(id))?.id).toBe(DEMO_PEOPLE.abena.id);
  expect(await getAuthorizedDevices(id)).toHaveLength(1);
});

// The first two faults are caught in createStore before any request. The third has a code that is
// filled in but taken, so the refusal comes from the cloud.
test.each([
  [{ store_code: '' }, 'Store code is required'],
  [{ country_code: '' }, 'Country code is required'],
  [{ store_code: DEMO_OUTLETS.tafo.code }, 'Store code already exists'],
])('an outlet with %o is refused, and the current one stays', async (fault, message) => {
  const { storeId } = await signInAs('abena');
  await expect(createStore({ ...KEJETIA, ...fault })).rejects.toThrow(message);
  expect(await secureStorage.getCurrentStoreId()).toBe(storeId);
});

test('lists a saved outlet for its members only, and after joining it by its code', async () => {
  const { storeId } = await signInAs('abena', 'tafo');
  await downloadAndBootstrapStore(storeId);
  await signInAs('akosua');
  // Reads the list afresh at each call, because the steps below change who is a member.
  const listed = async () => (await listCachedStores()).find((store) => store.id === storeId);
  expect(await listed()).toBeUndefined();

  await joinStoreByCode({ storeCode: DEMO_OUTLETS.tafo.code, passcode: DEMO_PEOPLE.akosua.passcode });
  // Forced, because the copy that abena downloaded is from before akosua joined, and the list
  // depends on a membership row for her.
  await downloadAndBootstrapStore(storeId, { force: true });
  expect(await listed()).toMatchObject({ role: 'team_member', storeCode: DEMO_OUTLETS.tafo.code });
  // No download follows, so the list has to drop the outlet by what the device itself holds.
  await endOfflineMembership(DEMO_PEOPLE.akosua.id, storeId);
  expect(await listed()).toBeUndefined();
});

test('an invitation whose acceptance got no answer has been accepted; one that was withdrawn has not', async () => {
  const [{ tafo }, { akosua }] = [DEMO_OUTLETS, DEMO_PEOPLE];
  // Leaves abena signed in, so akosua has to sign in after the last invitation.
  const invite = async () => {
    await signInAs('abena');
    const { invitation } = await staffService.sendInvitation(
      tafo.id,
      { userId: akosua.id, role: 'cashier' },
      newSyncUuid(),
    );
    return invitation;
  };
  const withdrawn = await invite();
  await staffService.cancelInvitation(tafo.id, withdrawn.id);
  const invitation = await invite();
  await signInAs('akosua');
  await expect(joinByInvitation(withdrawn)).rejects.toThrow();
  // Added after the withdrawn invitation was tried, so that one fails by the cloud's answer and
  // not by a lost reply.
  await cloud.addRule({ when: { path: '*/accept' }, do: { drop: 'after' } });
  await joinByInvitation(invitation);
  // An empty list shows that the cloud took the acceptance, and that the lost reply was not just
  // ignored.
  expect(await staffService.listMyInvitations('pending')).toEqual([]);
});
