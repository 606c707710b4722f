// What the owner's set-up asks to be typed.
import * as v from 'valibot';
import { isEmail } from '#lib/email.ts';
import { normalizePhoneDigits, type PhoneValue, toE164 } from '#lib/phone.ts';
import { updateProfile } from '#services/auth/account/profile.ts';
import { setUser, useAuthStore } from '#state/auth-store.ts';
import { LastName } from '../signup/answers.ts';
import { saveStoreProfile } from '../store-profile.ts';

/**
 * Trimming comes first in the pipe, so later checks and the saved value both see the text without
 * outer spaces.
 */
const trimmed = v.pipe(v.string(), v.trim());

export const OwnerProfile = v.object({
  first_name: trimmed,
  last_name: LastName,
  email: v.pipe(
    trimmed,
    v.check((email) => !email || isEmail(email), 'Please enter a valid email address.'),
  ),
});

/**
 * An empty first name becomes undefined, while an empty email is sent as it is. The held user is
 * read after the reply, so changes made meanwhile survive unless the reply has the same field.
 */
export async function saveOwnerProfile({ first_name, last_name, email }: v.InferOutput<typeof OwnerProfile>) {
  const changes = { first_name: first_name || undefined, last_name, email };
  const { user } = await updateProfile(changes);
  setUser({ ...useAuthStore.getState().user, ...user });
}

export const StoreContact = v.object({
  phone: v.custom<PhoneValue>((input) => {
    // Separators are not counted: '24 41-23' has 6 digits and fails, '2441234' has 7 and passes.
    const phone = input as PhoneValue;
    return toE164(phone) !== '' && normalizePhoneDigits(phone.nationalNumber).length >= 7;
  }, 'Enter a valid store contact number with at least 7 digits.'),
});

export const saveStoreContact = (storeId: string, phone: PhoneValue): Promise<void> =>
  saveStoreProfile(storeId, { phone: toE164(phone) }, 'Authentication required to save store contact.');
