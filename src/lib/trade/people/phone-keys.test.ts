/*
 * Checks how typed phones are stored, and by which key two spellings of one number meet.
 */
import { expect, test } from 'vitest';
import { customerPhoneKey, customerPhonesMatch, formatPhoneForStorage } from './phone-keys.ts';

// 233550199 has nine digits, so in Ghana it is a local number, although it starts like the dial
// code. The two numbers typed in one field make a text longer than the key's limit, so the key
// keeps it whole instead of matching the second number's owner.
test.each([
  ['020 555-0199', 'GH', '+233205550199', 'GH:205550199'],
  ['233550199', null, '+233233550199', 'GH:233550199'],
  ['233205550199', 'GH', '+233205550199', 'GH:205550199'],
  ['00233205550199', 'GH', '+233205550199', 'GH:205550199'],
  ['+233 0205550199', 'NG', '+2330205550199', 'GH:205550199'],
  ['08031234567', ' ng ', '+2348031234567', '+2348031234567'],
  ['5205550199', 'GH', '+2335205550199', 'GH:205550199'],
  ['0205550199', 'XX', '+233205550199', 'GH:205550199'],
  ['0065 8123 4567', 'GH', '+6581234567', '+6581234567'],
  ['00', 'GH', '+23300', 'GH:23300'],
  ['0209990001 / 0205550199', 'GH', '+2332099900010205550199', '+2332099900010205550199'],
  ['none', 'GH', '', null],
])('%s at an outlet in %s is stored as %s with the key %s', (typed, country, stored, key) => {
  expect([formatPhoneForStorage(typed, country), customerPhoneKey(typed, country)]).toEqual([stored, key]);
});

// Both keys are null here, and comparing them alone would call them equal.
test('customers without a phone are not the same customer', () => {
  expect(customerPhonesMatch('', '')).toBe(false);
  expect(customerPhonesMatch('0205550199', '+233205550199')).toBe(true);
});
