// From a mobile number to an account with a passcode. Each step saves its answers in the wizard.
import * as v from 'valibot';
import { attempt, reportOf } from '#lib/attempt.ts';
import { randomFraction } from '#lib/ids.ts';
import { normalizePhoneDigits, type PhoneValue, parseE164, toE164 } from '#lib/phone.ts';
import { nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { clamp, errorMessage } from '#lib/values.ts';
import { showInfoToast } from '#platform/toast.ts';
import { completeOnboarding } from '#services/auth/account/passcode-change.ts';
import { updateProfile } from '#services/auth/account/profile.ts';
import { register } from '#services/auth/sign-in/login.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { checked, flag, textOrNull } from '#services/cloud/reply.ts';
import { setUser, useAuthStore } from '#state/auth-store.ts';
import type { AccountKind, StoreIntent } from '#state/onboarding-steps.ts';
import { DEMO_CODE, MOCK_DEMO_DATA, type OnboardingData, useOnboardingStore } from '#state/onboarding-store.ts';
import { DEMO_USER_ID, signInDemoOwner } from './demo-account.ts';

const DEFAULT_RESEND_SECONDS = 60;
const PASSWORD_LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';

const Availability = v.looseObject({ available: flag });
const CodeSent = v.nullish(v.looseObject({ retryAfterSeconds: v.fallback(v.number(), DEFAULT_RESEND_SECONDS) }), {
  retryAfterSeconds: DEFAULT_RESEND_SECONDS,
});
const Verification = v.looseObject({
  verificationToken: v.string(),
  verifiedAt: textOrNull,
  verificationExpiresAt: textOrNull,
});

const UNVERIFIED = {
  phoneVerificationToken: undefined,
  phoneVerificationExpiresAt: undefined,
  phoneVerifiedAt: undefined,
};

/** The texted code is used up and goes too, or the code step would send it again. Another can be asked for at once. */
const NEEDS_NEW_CODE = { ...UNVERIFIED, otp: undefined, otpResendAtMs: 0 };

const wizard = () => useOnboardingStore.getState();

export const generateUsername = (firstName: string, phone: string): string =>
  firstName
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^a-z]/g, '')
    .slice(0, 12) + normalizePhoneDigits(phone).slice(-3);

/** Nobody is shown it: people sign in with their passcode. */
export const generatePassword = (): string =>
  Array.from({ length: 16 }, () => PASSWORD_LETTERS[Math.floor(randomFraction() * PASSWORD_LETTERS.length)]).join('');

export function looksLikeDemoNumber(nationalNumber: string): boolean {
  const tail = [...normalizePhoneDigits(nationalNumber).slice(-6)];
  return tail.length === 6 && tail.some((digit) => tail.filter((other) => other === digit).length >= 5);
}

export const phoneAnswers = (phone: PhoneValue): OnboardingData => ({
  phoneNumber: toE164(phone),
  phoneCountryCode: phone.countryCode,
  phoneDialCode: phone.dialCode,
  phoneNationalNumber: normalizePhoneDigits(phone.nationalNumber),
});

const demoVerification = (otp: string): OnboardingData => ({
  otp: otp || DEMO_CODE,
  phoneVerificationToken: MOCK_DEMO_DATA.phoneVerificationToken,
  phoneVerificationExpiresAt: MOCK_DEMO_DATA.phoneVerificationExpiresAt,
  phoneVerifiedAt: nowIso(),
});

const noteResend = (waitMs: number) => wizard().updateData({ otpResendAtMs: nowMs() + waitMs });

/** Until another code may be asked for. */
export const secondsToResend = ({ otpResendAtMs }: OnboardingData): number =>
  otpResendAtMs === undefined
    ? DEFAULT_RESEND_SECONDS
    : clamp(Math.ceil((otpResendAtMs - nowMs()) / SECOND_MS), 0, DEFAULT_RESEND_SECONDS);

/** Texts a code to the saved number. */
export async function sendCode(): Promise<void> {
  const { phoneNumber: phone, isDemo = false } = wizard().data;
  const { retryAfterSeconds } = wizard().isDemoMode
    ? { retryAfterSeconds: DEFAULT_RESEND_SECONDS }
    : await checked(CodeSent, apiClient.post('/auth/send-otp', { phone, isDemo }));
  wizard().updateData({ ...UNVERIFIED, otp: undefined });
  noteResend(retryAfterSeconds * SECOND_MS);
}

/** False when the number has an account. */
export async function beginPhoneVerification(phone: PhoneValue, isDemo: boolean): Promise<boolean> {
  const answers = phoneAnswers(phone);
  if (wizard().isDemoMode) {
    wizard().updateData({ ...answers, isDemo: true, ...demoVerification('') });
    return true;
  }
  const { available } = await checked(
    Availability,
    apiClient.post('/auth/check-phone', { phone: answers.phoneNumber }),
  );
  if (!available) return false;
  wizard().updateData({ ...answers, isDemo, otp: undefined, ...UNVERIFIED });
  try {
    await sendCode();
  } catch (error) {
    // Whoever went back, or lost the page, asks again too soon: the code they were sent still holds.
    if (!hasApiStatus(error, 429)) throw error;
    noteResend((error instanceof ApiError && error.retryAfterMs) || 0);
    showInfoToast(errorMessage(error));
  }
  return true;
}

export async function verifyCode(code: string): Promise<void> {
  const { isDemoMode, data, updateData } = wizard();
  if (isDemoMode) return updateData(demoVerification(code));
  if (!data.phoneNumber) throw new UserError('Return to the previous step and request a code first.');
  if (!/^\d{6}$/.test(code)) throw new UserError('Enter the 6-digit code we sent');
  const proof = await checked(Verification, apiClient.post('/auth/verify-otp', { phone: data.phoneNumber, code }));
  updateData({
    otp: code,
    phoneVerificationToken: proof.verificationToken,
    phoneVerifiedAt: proof.verifiedAt ?? undefined,
    phoneVerificationExpiresAt: proof.verificationExpiresAt ?? undefined,
  });
}

/** The account can't be made until the number is proven again. */
export class PhoneUnverifiedError extends UserError {}

/** An owner's set-up asks for it where it is missing, so a failure holds nobody up. */
async function saveLastName(last_name: string): Promise<void> {
  const saved = await attempt('[SignUp] Could not save the last name', () => updateProfile({ last_name }));
  if (saved) setUser({ ...useAuthStore.getState().user, ...saved.user });
}

/** Creates the account and signs it in. */
export async function createAccount(firstName: string, lastName = ''): Promise<void> {
  const { isDemoMode, data, updateData } = wizard();
  const phone = data.phoneNumber ?? (isDemoMode ? MOCK_DEMO_DATA.phoneNumber : '');
  const [username, password] = [generateUsername(firstName, phone), generatePassword()];
  if (isDemoMode) {
    // A developer who is signed in stays so: their session must not pass to a made-up owner.
    if (!useAuthStore.getState().user) signInDemoOwner({ username, first_name: firstName, phone });
    return updateData({ firstName, lastName, username, password, existingUserId: DEMO_USER_ID });
  }
  updateData({ firstName, lastName });
  if (!data.phoneVerificationToken) {
    updateData(NEEDS_NEW_CODE);
    throw new PhoneUnverifiedError('Verify your phone number before creating your account.');
  }
  try {
    const { user } = await register({
      phone,
      username,
      password,
      country_code: data.countryCode ?? parseE164(phone).countryCode,
      first_name: firstName,
      otp_verification_token: data.phoneVerificationToken,
      defer_profile_completion: true,
    });
    // All answers again: the wizard is emptied when this account takes over from another.
    updateData({ ...data, firstName, lastName, username: user.username, password });
    if (lastName) await saveLastName(lastName);
  } catch (cause) {
    console.error('Registration error:', cause);
    updateData({ ...data, firstName, lastName });
    if (hasApiStatus(cause, 409)) {
      throw new UserError(errorMessage(cause, 'This phone number is already registered. Please sign in instead.'), {
        cause,
      });
    }
    if (!hasApiStatus(cause, 403) && !reportOf(cause).includes('verified')) throw cause;
    updateData(NEEDS_NEW_CODE);
    throw new PhoneUnverifiedError(
      errorMessage(cause, 'Your phone verification expired. Please verify your number again.'),
    );
  }
}

/** Gives the account its passcode and its kind. Nothing is noted before the cloud has them. */
export async function finishAccount(storeIntent: StoreIntent, accountKind: AccountKind): Promise<void> {
  const { isDemoMode, data, updateData } = wizard();
  if (!isDemoMode) {
    // After a reload the name is known from the account alone.
    const firstName = data.firstName ?? useAuthStore.getState().user?.first_name ?? '';
    await completeOnboarding({ firstName, passcode: data.passcode ?? '', countryCode: data.countryCode, accountKind });
  }
  updateData({ storeIntent, accountKind });
  const { user } = useAuthStore.getState();
  if (user) setUser({ ...user, account_kind: accountKind, must_complete_profile: false });
}
