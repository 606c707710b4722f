import {
  type Country,
  findCountryByCode,
  findCountryByDialCode,
  GHANA,
  normalizePhoneDigits,
  normalizeToE164,
  stripCountryCode,
} from './dial-codes.ts';

export { normalizePhoneDigits };

/** A phone as a field holds it; records hold its E.164 text. */
export interface PhoneValue extends Country {
  nationalNumber: string;
}

const WEST_AFRICA = new Set('GH NG CI TG BF SN ML BJ NE SL LR GN GM GW MR CV'.split(' '));

/** Many devices here are set to en-US or en-GB, so only a West African locale is believed. */
function defaultCountry(): Country {
  const regions = (globalThis.navigator?.languages ?? []).map((tag) => /[-_]([a-z]{2})\b/i.exec(tag)?.[1]);
  return findCountryByCode(regions.find((region) => region && WEST_AFRICA.has(region.toUpperCase()))) ?? GHANA;
}

export const getDefaultPhoneValue = (): PhoneValue => ({ ...defaultCountry(), nationalNumber: '' });

export const toE164 = (value: PhoneValue): string =>
  normalizeToE164(value.dialCode, value.nationalNumber, value.countryCode);

export function parseE164(stored: string | null | undefined): PhoneValue {
  const text = stored ?? '';
  const country = findCountryByDialCode(text) ?? defaultCountry();
  return { ...country, nationalNumber: stripCountryCode(text, country.dialCode) };
}

export function updatePhoneValue(value: PhoneValue, changes: Partial<PhoneValue>): PhoneValue {
  const next = { ...value, ...changes };
  return next.countryCode && next.dialCode ? next : { ...next, ...defaultCountry() };
}

/** +233 205 550 199, and +234 803 333 3333: no digit stands alone. */
export const formatPhoneForDisplay = (value: PhoneValue): string =>
  [value.dialCode, ...(normalizePhoneDigits(value.nationalNumber).match(/\d{3}(?=\d{2})|\d+/g) ?? [])].join(' ');

/** A stored phone as people read it. What is no international number stays as it was written. */
export const phoneText = (stored: string | null | undefined): string =>
  stored && findCountryByDialCode(stored) ? formatPhoneForDisplay(parseE164(stored)) : (stored ?? '');

/** Compares the last nine digits, so that a trunk zero or a country code makes no difference. */
export function phonesMatch(a: string | null | undefined, b: string | null | undefined): boolean {
  const tail = normalizePhoneDigits(a).slice(-9);
  return tail !== '' && tail === normalizePhoneDigits(b).slice(-9);
}

/** What a phone field holds after typing or pasting: an international number brings its own country. */
export function phoneValueFromTypedText(current: PhoneValue, typed: string): PhoneValue {
  const text = typed.trim().replace(/^00/, '+');
  const found = findCountryByDialCode(text);
  const sameCode = normalizePhoneDigits(found?.dialCode) === normalizePhoneDigits(current.dialCode);
  const country = found && !sameCode ? found : current;
  return updatePhoneValue(current, { ...country, nationalNumber: stripCountryCode(text, country.dialCode) });
}
