/*
 * Checks what outlives a sign-out and how an outlet stored before anyone signed in finds its
 * owner. Entries are written through `secureStorage` and then looked up by their stored names in
 * `keyValueStorage`, which is emptied before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { secureStorage } from './secure-storage.ts';
import { keyValueStorage } from './storage.ts';

beforeEach(() => keyValueStorage.clear());

test("signing out forgets the session, but not the device or the user's outlet", async () => {
  await secureStorage.setUserId('ama');
  await secureStorage.setAuthToken('token');
  await secureStorage.setRefreshToken('refresh');
  await secureStorage.setDeviceLabel('TILL1');
  // Because `ama` is already signed in, this lands under her own key and not under the shared one.
  await secureStorage.setCurrentStoreId('osu');
  await secureStorage.setItem('device_auth:osu:d1', 'yes');
  await secureStorage.clear();
  expect(
    keyValueStorage
      .keys()
      .filter((key) => key.startsWith('vuno_secure_'))
      .sort(),
  ).toEqual(['vuno_secure_current_store_id__ama', 'vuno_secure_device_auth__osu__d1', 'vuno_secure_device_label']);
  expect(await secureStorage.getCurrentStoreId()).toBeNull();
});

test.each([
  ['["osu","tema"]', 'osu'],
  ['["tema"]', null],
  ['{}', null],
  ['["osu"', null],
])('an outlet stored without a user, who is known at %s, becomes %s', async (known, outlet) => {
  await secureStorage.setCurrentStoreId('osu');
  await secureStorage.setItem('current_store_ids_ama', known);
  // This first read settles the matter: the shared entry is adopted or dropped. The two reads
  // after it show that it is gone and that the answer stays the same.
  expect(await secureStorage.getCurrentStoreIdForUser('ama')).toBe(outlet);
  expect(await secureStorage.getCurrentStoreId()).toBeNull();
  expect(await secureStorage.getCurrentStoreIdForUser('ama')).toBe(outlet);
});
