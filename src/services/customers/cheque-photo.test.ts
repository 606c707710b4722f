/*
 * Tries uploadChequePhoto against a test cloud, first with the upload route failing and then with
 * it working.
 */
import { expect, test } from 'vitest';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { uploadChequePhoto } from './cheque-photo.ts';

const { cloud } = useSyncedDevice('akosua');

test("a cashier's cheque photo gets an address, and a failed upload stops nothing", async () => {
  const photo = 'data:image/jpeg;base64,/9j/4AAQ';
  // Has to hit the first upload only, since the second expects an address.
  await cloud.addRule({ when: { path: '/media/upload' }, do: { status: 503 } });
  expect(await uploadChequePhoto(photo)).toBeNull();
  expect(await uploadChequePhoto(photo)).toMatch(/\/cheques\/\w+_cheque-\d+\.jpg$/);
});
