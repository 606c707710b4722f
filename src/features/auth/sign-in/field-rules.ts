/*
 * Turns the typed sign-in fields into a message to show, or null when the field passes; an empty
 * value gets a different message from a malformed one.
 */
import { normalizePhoneDigits, type PhoneValue } from '#lib/phone.ts';
import { isSixDigits } from '#services/auth/passcodes/stored-passcode.ts';

export function phoneError({ nationalNumber }: PhoneValue): string | null {
  const digits = normalizePhoneDigits(nationalNumber);
  if (!digits) return 'Mobile number is required';
  // The length is that of the normalised digits, not of the typed text: six digits fail, seven
  // pass.
  return digits.length < 7 ? 'Enter a valid mobile number' : null;
}

export function passcodeError(passcode: string): string | null {
  if (!passcode) return 'Passcode is required';
  return isSixDigits(passcode) ? null : 'Passcode must be 6 digits';
}
