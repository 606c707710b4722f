import { findCountryByCode, GHANA } from '#lib/dial-codes.ts';
import { type PhoneValue, phoneValueFromTypedText } from '#lib/phone.ts';
import { looksLikePhone } from '#lib/trade/people/phone-keys.ts';
import { useAuthStore } from '#state/auth-store.ts';

/** A new customer starts from the text that found nobody, so that it need not be typed again. */
export function draftFromSearch(text: string): { name: string; phone: PhoneValue } {
  const country = findCountryByCode(useAuthStore.getState().selectedStore?.country_code) ?? GHANA;
  const phone = { ...country, nationalNumber: '' };
  return looksLikePhone(text)
    ? { name: '', phone: phoneValueFromTypedText(phone, text) }
    : { name: text.trim(), phone };
}
