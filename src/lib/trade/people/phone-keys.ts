// Customers are told apart by phone, however it was typed, and by kind: a shopkeeper may share a phone with the shop. The key
// has the form of the cloud's `phone_key`.

import { findCountryByCode, GHANA, normalizePhoneDigits } from '../../dial-codes.ts';

type Text = string | null | undefined;

export const normalizeDefaultCountry = (code?: Text): string => code?.trim().toUpperCase() || GHANA.countryCode;

/** E.164 text, or empty when the phone holds no digit. */
export function formatPhoneForStorage(phone: Text, defaultCountry?: Text): string {
  const digits = normalizePhoneDigits(phone);
  if (!digits) return '';
  if (/^00\d/.test(digits)) return `+${digits.slice(2)}`;
  if (phone?.trim().startsWith('+')) return `+${digits}`;

  const country = normalizeDefaultCountry(defaultCountry);
  const { dialCode } = findCountryByCode(country) ?? GHANA;
  if (digits.startsWith('0')) return dialCode + (digits.replace(/^0+/, '') || digits);
  if (country === GHANA.countryCode && digits.length === 9) return dialCode + digits;

  const asTyped = `+${digits}`;
  const international = digits.length >= 11 || (asTyped.startsWith(dialCode) && asTyped !== dialCode);
  return international ? asTyped : dialCode + digits;
}

/** Of a number in Ghana with a stray zero after +233. With more digits a text names several numbers. */
const LONGEST = '+2330205550199'.length;

/** "GH:" and the last nine digits for Ghana, so that a stray zero after +233 doesn't count; else the E.164 text. */
export function customerPhoneKey(phone: Text, defaultCountry?: Text): string | null {
  const stored = formatPhoneForStorage(phone, defaultCountry);
  if (!stored) return null;
  return stored.startsWith(GHANA.dialCode) && stored.length <= LONGEST ? `GH:${stored.slice(1).slice(-9)}` : stored;
}

/** SQL pattern for a phone of that key: however it was typed, its last digits stand in it in order. Few rows are left to compare. */
export const likeLastDigits = (key: string): string => `%${[...normalizePhoneDigits(key).slice(-4)].join('%')}%`;

export const customerKindOf = (partyType: unknown) => (partyType === 'business' ? 'business' : 'person');

export const looksLikePhone = (text: string): boolean => /^[\d\s+()-]+$/.test(text) && /\d/.test(text);

/** The digits by which a stored phone (+233244…) is found from one said as 024 4…; null for a text that is no number. */
export const storedPhonePart = (text: string): string | null =>
  looksLikePhone(text) ? normalizePhoneDigits(text).replace(/^0+/, '') : null;

export function customerPhonesMatch(a: Text, b: Text, defaultCountry?: Text): boolean {
  const key = customerPhoneKey(a, defaultCountry);
  return key !== null && key === customerPhoneKey(b, defaultCountry);
}
