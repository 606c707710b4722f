/*
 * Checks which country list is returned after good, odd and failed answers, with and without a
 * token, and when a store code is refused.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { secureStorage } from '#platform/secure-storage.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { settingsService } from './settings-service.ts';

useTestDatabase();
let answer: unknown;
let device: TestDevice;
const signedIn = (token: string | null) => vi.spyOn(secureStorage, 'getAuthToken').mockResolvedValue(token);

beforeEach(() => {
  device = resetDevice(() => answer);
  signedIn('token');
});

test('the last list stands in for an odd answer and for no answer', async () => {
  // The bank without a name is dropped, and the missing tax rate and currency become null.
  answer = [{ code: 'GH', name: 'Ghana', banks: [{ code: 'gcb', name: 'GCB' }, { code: 'nameless' }] }];
  const saved = [
    { code: 'GH', name: 'Ghana', tax_rate: null, currency_code: null, banks: [{ code: 'gcb', name: 'GCB' }] },
  ];
  expect(await settingsService.listCountries()).toEqual(saved);
  answer = {};
  expect(await settingsService.listCountries()).toEqual(saved);
  device.setOnline(false);
  expect(await settingsService.listCountries()).toEqual(saved);
});

test('with nothing saved, only somebody who is not signed in gets the built-in list', async () => {
  // An empty list is a valid answer and is saved, but it does not stand in after a failure.
  // Offline, the signed-in user therefore gets the error.
  answer = [];
  expect(await settingsService.listCountries()).toEqual([]);
  device.setOnline(false);
  await expect(settingsService.listCountries()).rejects.toThrow('offline');
  signedIn(null);
  // Seven built-in countries come back, and only the first, Ghana, has banks.
  expect((await settingsService.listCountries()).map(({ banks }) => banks.length)).toEqual([23, 0, 0, 0, 0, 0, 0]);
});

test('a store code needs a session and an answer that holds one', async () => {
  answer = { store_code: 'GH1234' };
  expect(await settingsService.generateStoreCode('GH')).toBe('GH1234');
  answer = { store_code: '' };
  await expect(settingsService.generateStoreCode()).rejects.toThrow('Failed to generate store code');
  signedIn(null);
  await expect(settingsService.generateStoreCode()).rejects.toThrow('Not authenticated');
  // Three calls made two requests, as the one without a token stopped before sending. Without a
  // country code there is no body.
  expect(device.requests.map(({ body }) => body)).toEqual([{ country_code: 'GH' }, undefined]);
});
