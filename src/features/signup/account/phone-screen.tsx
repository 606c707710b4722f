/*
 * Asks for the mobile number and decides where it leads. On submit, the number is checked, then
 * the screen either goes straight to store set-up for the signed-in account's own number, starts
 * verification and opens the next step, or offers sign-in when the number is taken. An effect
 * leaves the screen without a submit when the stored answers or the route call for it.
 */
import { useEffect } from 'react';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { findCountryByCode } from '#lib/dial-codes.ts';
import { formatPhoneForDisplay, normalizePhoneDigits, type PhoneValue, parseE164, toE164 } from '#lib/phone.ts';
import { isDevEnvironment } from '#platform/version.ts';
import { passNumberOn } from '#services/auth/sign-in/typed-number.ts';
import { beginPhoneVerification, looksLikeDemoNumber, phoneAnswers } from '#services/outlets/signup/account.ts';
import { accountPhone, existingAccountAnswers } from '#services/outlets/signup/answers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { DEMO_CODE, type OnboardingData, useOnboardingStore } from '#state/onboarding-store.ts';
import { confirm, FormError, PhoneField, showAlert, showInfo, useForm } from '#ui/index.ts';
import { advance, FIRST_STORE_SETUP } from '../advance.ts';
import { SignupLinkButton, SignupPrimaryButton, SignupSection, SignupStepContainer } from '../kit/index.ts';
import { OwnerDetour } from '../store/owner-detour.tsx';

/**
 * A plus, a first digit from 1 to 9 and 6 to 14 more, so 7 to 15 digits in all. Six digits, or a
 * zero after the plus, fail.
 */
const isE164 = (phone: PhoneValue) => /^\+[1-9]\d{6,14}$/.test(toE164(phone));

const toSignIn = () => replaceOnboardingRoute('/auth/login');

/**
 * Each part falls back separately: the phone answer first, the parsed number last. The dial code
 * is looked up from the country just chosen before the parsed one is tried, so that the two agree.
 */
function savedPhone(data: OnboardingData): PhoneValue {
  const parsed = parseE164(data.phoneNumber);
  const countryCode = data.phoneCountryCode ?? data.countryCode ?? parsed.countryCode;
  return {
    countryCode,
    dialCode: data.phoneDialCode ?? findCountryByCode(countryCode)?.dialCode ?? parsed.dialCode,
    nationalNumber: data.phoneNationalNumber ?? parsed.nationalNumber,
  };
}

const wantsDemoAccount = () =>
  confirm(
    'Demo Account Detected',
    `Would you like to register this as a demo account? (Choosing Yes enables mock verification code ${DEMO_CODE}).`,
    { confirmText: 'Yes', cancelText: 'No' },
  );

/**
 * Problems with the number are thrown under the key phone, the name of the form's field. The
 * stores are read with getState because this runs outside a component, where hooks cannot be used.
 */
async function send({ phone }: { phone: PhoneValue }): Promise<void> {
  if (!normalizePhoneDigits(phone.nationalNumber))
    throw new FormError({ phone: 'Enter your mobile number to continue' });
  if (!isE164(phone)) throw new FormError({ phone: 'That phone number looks invalid. Double-check the digits.' });
  const { isDemoMode, updateData } = useOnboardingStore.getState();
  const { user } = useAuthStore.getState();
  if (!isDemoMode && accountPhone(user) === toE164(phone)) {
    // No code is sent for the account's own number. The phone answers are spread after the
    // account's, so the number as typed wins where both set the same key.
    updateData({ ...existingAccountAnswers(user), ...phoneAnswers(phone), isAddingStoreForSelf: true });
    return replaceOnboardingRoute('/(auth)/store-setup');
  }
  const mayBeDemo = isDevEnvironment() && !isDemoMode && looksLikeDemoNumber(phone.nationalNumber);
  // The question is asked only if every test above holds; otherwise isDemo is false without a
  // dialog.
  const isDemo = mayBeDemo && (await wantsDemoAccount());
  // A falsy result is taken to mean that the number already has an account, so the flow stays here
  // and offers sign-in.
  if (await beginPhoneVerification(phone, isDemo)) return advance('phone');
  showAlert('Account Exists', 'This phone number is already registered. Would you like to log in to add a new store?', [
    { text: 'Cancel', style: 'cancel' },
    {
      text: 'Log In',
      onPress: () => {
        // Handed over before the route changes, so that the number is there by the time sign-in
        // opens.
        passNumberOn(toE164(phone));
        toSignIn();
      },
    },
  ]);
}

function Phone() {
  const { firstStore } = useRouteParams();
  const data = useOnboardingStore((state) => state.data);
  const hasUser = useAuthStore((state) => state.user !== null);
  const form = useForm({
    initial: { phone: savedPhone(data) },
    onSubmit: send,
    failure: 'We could not send your verification code right now. Please try again.',
    onError: (message) => showInfo('Unable to send code', message),
  });

  // The own number, just typed, has set these too, and is on its way already.
  const skips =
    !form.busy && Boolean((data.skipPhoneVerification && data.existingUserId) || (firstStore === '1' && hasUser));
  // Skipping takes either the skip flag together with an existing user's id, or firstStore=1 in
  // the route together with a signed-in user. The effect depends on the resulting boolean alone,
  // so other edits to the answers do not navigate again.
  useEffect(() => {
    if (!skips) return;
    console.info('[Phone] Skipping phone screen, going to store-setup');
    replaceOnboardingRoute(FIRST_STORE_SETUP);
  }, [skips]);

  const { phone } = form.values;
  return (
    <SignupStepContainer
      stepId="phone"
      onSubmit={form.submit}
      footer={<SignupPrimaryButton type="submit" label="Send code" loading={form.busy} />}
      afterCard={<SignupLinkButton label="Already have an account? Sign in" onPress={toSignIn} />}
    >
      <SignupSection title="Mobile number" helper="We'll text you a verification code.">
        <PhoneField
          autoFocus
          label="Mobile number"
          labelAt="hidden"
          placeholder="e.g. 24 123 4567"
          hint={isE164(phone) ? formatPhoneForDisplay(parseE164(toE164(phone))) : '\u00a0'}
          {...form.field('phone')}
        />
      </SignupSection>
    </SignupStepContainer>
  );
}

export const PhoneScreen = () => (
  <OwnerDetour>
    <Phone />
  </OwnerDetour>
);
