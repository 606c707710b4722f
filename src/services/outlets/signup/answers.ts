// What the wizard takes over from a country, a place and an account that exists already.
import * as v from 'valibot';
import { findCountryByCode } from '#lib/dial-codes.ts';
import { normalizePhoneDigits, parseE164 } from '#lib/phone.ts';
import type { GeocodedPlace } from '#platform/capabilities/geocoding.ts';
import type { AuthUser } from '#state/auth-store.ts';
import { type OnboardingData, useOnboardingStore } from '#state/onboarding-store.ts';

interface SupportedCountry {
  code: string;
  name: string;
  currency_code: string | null;
  /** In percent. */
  tax_rate: number | null;
}

export const findSupportedCountry = <Country extends SupportedCountry>(
  countries: Country[] | undefined,
  code?: string | null,
) => countries?.find((country) => country.code.toUpperCase() === code?.toUpperCase());

export function adoptCountry(country: SupportedCountry, fallbackCurrency: string): void {
  const { data, updateData } = useOnboardingStore.getState();
  const dial = findCountryByCode(country.code);
  updateData({
    countryCode: country.code,
    countryName: country.name,
    currency: country.currency_code ?? fallbackCurrency,
    taxPercentage: country.tax_rate === null ? data.taxPercentage : country.tax_rate / 100,
    phoneCountryCode: dial?.countryCode ?? data.phoneCountryCode,
    phoneDialCode: dial?.dialCode ?? data.phoneDialCode,
  });
}

export const addressOfPlace = ({ street, name, district, subregion, city, region }: GeocodedPlace) => ({
  address: [street, name !== street && name, district, subregion !== city && subregion].filter(Boolean).join(', '),
  town: city ?? region ?? subregion ?? '',
});

/** The device keeps an account's number without its plus, by which the country is read. */
export const accountPhone = (user: AuthUser | null): string | undefined =>
  user?.phone?.replace(/^(?=[1-9]\d{9,}$)/, '+') || undefined;

const NO_STORE_DETAILS = {
  createdStoreId: undefined,
  storeName: undefined,
  storePhone: undefined,
  storeCode: undefined,
  storeAddress: undefined,
  storeTownArea: undefined,
  storeLatitude: undefined,
  storeLongitude: undefined,
  storeTypeScope: undefined,
  openMarketId: undefined,
  products: undefined,
} satisfies OnboardingData;

/** Somebody with an account is asked for neither a code nor a passcode again. */
export const existingAccountAnswers = (user: AuthUser | null, phone = accountPhone(user)): OnboardingData => ({
  // What was typed for a store that exists by now is not the next one's.
  ...(useOnboardingStore.getState().data.createdStoreId && NO_STORE_DETAILS),
  existingUserId: user?.id,
  skipPhoneVerification: true,
  skipPasscodeCreation: true,
  phoneNumber: phone,
  phoneDialCode: parseE164(phone).dialCode,
  firstName: user?.first_name ?? undefined,
  username: user?.username,
});

export const profileUsername = (displayName: string, phone: string | undefined): string =>
  `${displayName.trim().toLowerCase().replace(/\s+/g, '_')}_${normalizePhoneDigits(phone).slice(-4)}`;

/** Aimé and Sena Ɔkyere have names too. */
export const NAME_LETTERS = /^[\p{L}\p{M}\s'-]+$/u;

/** A phone's keyboard types the apostrophe curled. */
export const typedName = v.pipe(
  v.string(),
  v.trim(),
  v.transform((name) => name.replaceAll('’', "'")),
);

export const LastName = v.pipe(
  typedName,
  v.minLength(2, 'Last name must be at least 2 characters.'),
  v.regex(NAME_LETTERS, 'Last name can only contain letters, spaces, hyphens, and apostrophes.'),
);
