// What is wrong with a form, in the user's words; undefined when it may be sent.

import { isEmail } from '#lib/email.ts';
import { normalizePhoneDigits } from '#lib/phone.ts';
import { isSixDigits } from '#services/auth/passcodes/stored-passcode.ts';

/**
 * All three as typed; the checks compare them without trimming.
 */
export interface SecretChange {
  current: string;
  next: string;
  confirmation: string;
}

/**
 * Gives the message of the first pair whose condition is falsy, so an empty string counts as
 * failed. Conditions are all evaluated before the search: a later one must also cope with input
 * that an earlier one rejects. The order of the pairs decides what the user reads.
 */
const firstFailure = (...checks: [holds: unknown, otherwise: string][]) => checks.find(([holds]) => !holds)?.[1];

export const checkPhone = (nationalNumber: string) =>
  firstFailure(
    [/\d/.test(nationalNumber), 'Mobile number is required'],
    [normalizePhoneDigits(nationalNumber).length >= 7, 'Enter a valid mobile number'],
  );

export const checkPasscode = (passcode: string) =>
  firstFailure([passcode, 'Passcode is required'], [isSixDigits(passcode), 'Passcode must be 6 digits']);

/**
 * Looks at lengths, not at digits. The mismatch comes before the comparison with the current
 * passcode, so 468024 repeated as new but confirmed as 111111 reports the mismatch.
 */
export const checkForcedChange = ({ current, next, confirmation }: SecretChange) =>
  firstFailure(
    [current.length === 6, 'Please enter your current 6-digit passcode'],
    [next.length === 6, 'Please enter a new 6-digit passcode'],
    [confirmation === next, 'New passcodes do not match'],
    [next !== current, 'New passcode must be different from current passcode'],
  );

/**
 * Both parts of the current passcode's check come first: 46802 with nothing else filled in reports
 * the current one.
 */
export const checkPasscodeChange = ({ current, next, confirmation }: SecretChange) =>
  firstFailure(
    [current, 'Current passcode is required'],
    [isSixDigits(current), 'Current passcode must be 6 digits'],
    [next, 'New passcode is required'],
    [isSixDigits(next), 'New passcode must be 6 digits'],
    [confirmation === next, 'New passcodes do not match'],
  );

export const checkPasswordChange = ({ current, next, confirmation }: SecretChange) =>
  firstFailure(
    [current, 'Current password is required'],
    [next, 'New password is required'],
    [next.length >= 6, 'New password must be at least 6 characters'],
    [confirmation === next, 'New passwords do not match'],
  );

/**
 * The email is optional, blanks counting as empty. The name is measured without outer spaces, so '
 * ab ' counts as 2 and fails. Nothing trimmed is handed back.
 */
export const checkProfile = ({ username, email }: { username: string; email: string }) =>
  firstFailure(
    [username.trim(), 'Username is required'],
    [username.trim().length >= 3, 'Username must be at least 3 characters'],
    [!email.trim() || isEmail(email), 'Please enter a valid email address'],
  );
