/*
 * Follows a phone from typed or stored text to the value a field holds, and on to what is stored
 * or shown. Where the text names no country, the result depends on the device's languages, which
 * one test replaces.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  formatPhoneForDisplay,
  getDefaultPhoneValue,
  parseE164,
  phonesMatch,
  phoneText,
  phoneValueFromTypedText,
  toE164,
} from './phone.ts';

// Without this, the replaced languages would reach later tests through the default country.
afterEach(() => vi.unstubAllGlobals());

// A leading trunk zero stays in the field and goes missing in the stored form.
test.each([
  ['+233 20 555 0199', 'GH', '205550199', '+233205550199'],
  ['00233205550199', 'GH', '205550199', '+233205550199'],
  ['0205550199', 'GH', '0205550199', '+233205550199'],
  ['233205550199', 'GH', '205550199', '+233205550199'],
  ['2332055', 'GH', '2332055', '+2332332055'],
  ['+1 876 555 0199', 'JM', '5550199', '+18765550199'],
  ['+225 07 01 02 03 04', 'CI', '0701020304', '+2250701020304'],
  ['+', 'GH', '', ''],
])('typing %s in Ghana gives %s %s', (typed, countryCode, nationalNumber, stored) => {
  const value = phoneValueFromTypedText(parseE164('+233'), typed);
  expect(value).toMatchObject({ countryCode, nationalNumber });
  expect(toE164(value)).toBe(stored);
});

// Equal dial codes leave the current country in place.
test('a country that shares its code is kept', () => {
  const canada = { countryCode: 'CA', dialCode: '+1', nationalNumber: '' };
  expect(phoneValueFromTypedText(canada, '+1 416 555 0199').countryCode).toBe('CA');
});

// A group of three needs two more digits behind it, so 4567 stays whole.
test.each([
  ['+2348031234567', '+234 803 123 4567'],
  ['205550199', '+233 205 550 199'],
  [null, '+233'],
])('stored %s shows as %s', (stored, shown) => expect(formatPhoneForDisplay(parseE164(stored))).toBe(shown));

test('a phone that is no international number shows as it was written', () => {
  expect(['+233244812715', '0244 812 715', 'ask Yaw', null].map(phoneText)).toEqual([
    '+233 244 812 715',
    '0244 812 715',
    'ask Yaw',
    '',
  ]);
});

// The first West African region wins: US is passed over, and NG comes before CI. Kenya is not in
// that set, so Ghana remains.
test.each([
  [['en-US', 'fr', 'yo-Latn-NG', 'fr-CI'], 'NG'],
  [['en-KE'], 'GH'],
])('a device set to %j starts in %s', (languages, countryCode) => {
  vi.stubGlobal('navigator', { languages });
  expect(getDefaultPhoneValue().countryCode).toBe(countryCode);
});

// With fewer than nine digits the whole number is compared, so a leading zero counts.
test.each([
  ['+233 20 555 0199', '020 555 0199', true],
  ['12345', '012345', false],
  ['', '', false],
])('%s and %s match: %s', (a, b, same) => expect(phonesMatch(a, b)).toBe(same));
