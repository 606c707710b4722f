/*
 * Checks the code sent to the user's phone, by itself once six digits are in or when the form is
 * submitted. A failed check leaves the digits in place and shows an error. A countdown holds back
 * the request for a new code, and a failed check ends it early.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { phoneText } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { secondsToResend, sendCode, verifyCode } from '#services/outlets/signup/account.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { DEMO_CODE, useOnboardingStore } from '#state/onboarding-store.ts';
import { Text, useAction } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupLinkButton, SignupPrimaryButton, SignupSection, SignupStepContainer } from '../kit/index.ts';
import { CodeField } from './code-field.tsx';

export function OtpScreen() {
  const data = useOnboardingStore((state) => state.data);
  const { otp, phoneNumber, isDemo } = data;
  const [code, setCode] = useState(otp ?? '');
  const [error, setError] = useState<string>();
  // Given as a function, so it is worked out once when the screen opens. The effect below counts
  // it down from there.
  const [wait, setWait] = useState(() => secondsToResend(data));

  // Each timeout lowers the wait by one, and the new value starts the next: 3, 2, 1, 0, then it
  // stops. The cleanup drops a running timeout when the wait is set from elsewhere.
  useEffect(() => {
    if (wait <= 0) return;
    const timer = setTimeout(() => setWait(wait - 1), 1000);
    return () => clearTimeout(timer);
  }, [wait]);

  // The failure handler is the second argument of `then`, so an error thrown by `advance` is not
  // reported as a wrong code.
  const verify = useAction(() =>
    verifyCode(code).then(
      () => advance('otp'),
      (cause) => {
        setError(errorMessage(cause, "That code doesn't match. Try again."));
        // The answer to an earlier try may be lost, and the code used up. The cloud says when it is too soon for another.
        setWait(0);
      },
    ),
  );
  // An effect event sees the latest `verify` without being a dependency, so the effect runs when
  // the code changes and not on every render.
  const verifyNow = useEffectEvent(() => void verify.run());
  // A stored six-digit code is checked as soon as the screen opens. After a failure the code is
  // unchanged, so this does not repeat the try.
  useEffect(() => {
    if (code.length === 6) verifyNow();
  }, [code]);

  const resend = useAction(async () => {
    setError(undefined);
    try {
      await sendCode();
      // Read afresh from the store, because `data` in this closure dates from before the code was
      // sent.
      setWait(secondsToResend(useOnboardingStore.getState().data));
      setCode('');
    } catch (cause) {
      setError(errorMessage(cause, 'We could not resend the code right now.'));
    }
  });
  const resendLabel = wait > 0 ? `Resend code in ${wait}s` : "Didn't receive it? Resend code";

  return (
    <SignupStepContainer
      stepId="otp"
      onSubmit={verify.run}
      footer={<SignupPrimaryButton type="submit" label="Verify code" loading={verify.busy} />}
      afterCard={
        <SignupLinkButton
          label={phoneNumber ? 'Change number' : 'Enter your number'}
          onPress={() => replaceOnboardingRoute('/(auth)/phone')}
        />
      }
    >
      <SignupSection
        title="6-digit code"
        helper={phoneNumber ? `Sent to ${phoneText(phoneNumber)}` : 'Enter the code we texted you.'}
      >
        <CodeField
          autoFocus
          label="6-digit code"
          autoComplete="one-time-code"
          value={code}
          error={error}
          readOnly={verify.busy}
          onChange={(digits) => {
            setCode(digits);
            setError(undefined);
          }}
        />
        {isDemo && (
          <Text as="p" variant="sm" tone="warning" align="center">
            Demo Mode: Use code <b>{DEMO_CODE}</b> to verify.
          </Text>
        )}
        <SignupLinkButton
          label={resend.busy ? 'Sending a new code...' : resendLabel}
          disabled={resend.busy || wait > 0 || !phoneNumber}
          onPress={resend.run}
        />
      </SignupSection>
    </SignupStepContainer>
  );
}
