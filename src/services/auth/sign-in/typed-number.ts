import { attemptSync } from '#lib/attempt.ts';
import { getDefaultPhoneValue, type PhoneValue, parseE164 } from '#lib/phone.ts';
import { tabStorage } from '#platform/storage.ts';

const KEY = 'sign-in:number';

/** For the sign-in page that opens next, so that nobody types their number twice. */
export const passNumberOn = (e164: string): void =>
  attemptSync('[SignIn] Could not pass the number on', () => tabStorage.setItem(KEY, e164));

export function numberPassedOn(): PhoneValue {
  const phone = tabStorage.getItem(KEY);
  return phone ? parseE164(phone) : getDefaultPhoneValue();
}

export const forgetNumber = (): void => tabStorage.removeItem(KEY);
