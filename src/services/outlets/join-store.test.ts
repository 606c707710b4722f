/*
 * Checks how joinStoreByCode tidies and refuses what was typed, with a faked cloud behind it.
 */
import { expect, test } from 'vitest';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { joinStoreByCode } from './offered.ts';

test.each([
  [' 233 101gh ', '246802', '233-101-GH'],
  ['  ', '246802', 'Store code is required'],
  ['233101G', '246802', 'Store code must look like 123-456-GH'],
  ['23310199', '246802', 'Store code must look like 123-456-GH'],
  ['233-101-GH', ' 246802', 'Passcode must be a 6-digit code'],
])('joining with "%s" and "%s" gives %s', async (storeCode, passcode, expected) => {
  // Echoes the code it was sent, so '233-101-GH' shows that ' 233 101gh ' was tidied before the
  // request.
  resetDevice(({ body }) => ({ store: { id: 's', name: 'Adum', store_code: body.storeCode }, membership: {} }));
  await pretendSignedIn();
  // Success and failure both become a string, so one comparison serves every row.
  const outcome = joinStoreByCode({ storeCode, passcode }).then(
    (joined) => joined.store.storeCode,
    (error) => error.message,
  );
  expect(await outcome).toBe(expected);
});
