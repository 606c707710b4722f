/*
 * Takes somebody from a mobile number to a passcode and on to a store, on one screen whose steps
 * are component state instead of routes. LoginScreen owns the phone value, so it survives moving
 * between the steps, while each step keeps its own error. The sign-in itself runs in useSignIn,
 * and what that returns can override the step: listed stores replace it, progress disables most of
 * the passcode step, and a refusal opens a dialog over it.
 */
import { lazy, type SubmitEvent, Suspense, useEffect, useRef, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { formatPhoneForDisplay, type PhoneValue, parseE164, toE164 } from '#lib/phone.ts';
import { router } from '#platform/navigation.ts';
import { forgetNumber, numberPassedOn } from '#services/auth/sign-in/typed-number.ts';
import { Button, hasOpenLayer, LinkButton, PasscodeField, PhoneField, pageUncovered, Stack } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import { checkPasscode, checkPhone } from '../form-checks.ts';
import { AuthPage, OtherWay, StepHeading } from '../frame/auth-page.tsx';
import { StatusLine } from '../frame/status-line.tsx';
import { loadAhead, loadStoreCards, useSignIn } from './use-sign-in.ts';

/**
 * React's lazy expects a module with a default export, and this panel is a named one, so the
 * loader reshapes it.
 */
const ForgotPasscodePanel = lazy(async () => ({
  default: (await import('../passcode/forgot-passcode-panel.tsx')).ForgotPasscodePanel,
}));
const ConfirmModal = later(async () => (await import('#ui/overlays/confirm-modal.tsx')).ConfirmModal, {
  needed: 'anywhere',
});
/**
 * Uses the same loader as loadAhead, so the import started while the passcode was being typed
 * serves here too.
 */
const StoreCards = lazy(async () => ({ default: (await loadStoreCards()).StoreCards }));

export function LoginScreen() {
  // Both 'passcode' and 'new-passcode' end in PasscodeStep; the second only adds the hint after a
  // reset. Cancelling the reset goes back to 'passcode', without the hint.
  const [step, setStep] = useState<'phone' | 'passcode' | 'forgot' | 'new-passcode'>('phone');
  // Passed uncalled, so React reads it for the initial value only. The effect below runs after
  // that render is committed, so forgetting cannot get ahead of reading.
  const [phone, setPhone] = useState(numberPassedOn);
  useEffect(forgetNumber, []);
  const { progress, refusal, stores, goOffline, signIn, enterStore } = useSignIn();

  function currentStep() {
    // Checked before the step, which still says 'passcode' after a sign-in. Once the session is
    // gone useSignIn returns an empty list, and the screen falls back to the step.
    if (stores.length > 0) return <StoreCards stores={stores} progress={progress} onEnter={enterStore} />;
    if (step === 'phone') return <PhoneStep phone={phone} onChange={setPhone} onContinue={() => setStep('passcode')} />;
    if (step === 'forgot') {
      return (
        <ForgotPasscodePanel
          phone={toE164(phone)}
          onCancel={() => setStep('passcode')}
          onComplete={() => setStep('new-passcode')}
        />
      );
    }
    return (
      <PasscodeStep
        phone={phone}
        hint={step === 'new-passcode' ? 'Passcode changed. Sign in with the new one.' : undefined}
        progress={progress}
        onGoOffline={goOffline}
        onSubmit={(passcode) => signIn({ phone: toE164(phone), passcode })}
        onChangePhone={() => setStep('phone')}
        onForgot={() => setStep('forgot')}
      />
    );
  }

  // The dialog stands outside Suspense, so a step that is still loading cannot hide it. Its OK
  // button resolves the promise that refuse in useSignIn waits for, and only then is the refusal
  // cleared.
  return (
    <AuthPage>
      <Suspense>{currentStep()}</Suspense>
      {refusal && (
        <ConfirmModal
          visible
          title={refusal.title}
          message={refusal.message}
          confirmText="OK"
          confirmStyle={refusal.destructive ? 'destructive' : 'default'}
          onConfirm={refusal.close}
        />
      )}
    </AuthPage>
  );
}

interface PhoneStepProps {
  phone: PhoneValue;
  onChange(phone: PhoneValue): void;
  onContinue(): void;
}

function PhoneStep({ phone, onChange, onContinue }: PhoneStepProps) {
  const [error, setError] = useState<string>();
  // The field takes the focus on mount only when no layer is open; otherwise it gets it through
  // the subscription below, once the page is uncovered.
  const input = useRef<HTMLInputElement>(null);
  // The notice that says why the session ended keeps the keyboard until it is closed.
  useEffect(() => pageUncovered.subscribe(() => input.current?.focus()), []);

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    const problem = checkPhone(phone.nationalNumber);
    // Set on success as well, so an earlier message goes away.
    setError(problem);
    if (!problem) onContinue();
  }

  return (
    <>
      <StepHeading title="Sign in">Your mobile number, then your passcode.</StepHeading>
      <form noValidate onSubmit={submit}>
        <Stack gap={20}>
          <PhoneField
            ref={input}
            autoFocus={!hasOpenLayer()}
            label="Mobile number"
            labelAt="hidden"
            placeholder="Mobile number"
            size="big"
            enterKeyHint="next"
            value={phone}
            error={error}
            onChange={(typed) => {
              setError(undefined);
              onChange(typed);
            }}
          />
          <Button type="submit" size="next" title="Continue" keyHint="Enter" />
        </Stack>
      </form>
      <OtherWay onPress={() => router.push('/(auth)/store-login')}>Use a store code</OtherWay>
      <OtherWay onPress={() => router.push('/(auth)/country')}>Create an account</OtherWay>
    </>
  );
}

interface PasscodeStepProps {
  phone: PhoneValue;
  hint?: string;
  progress: string | null;
  /** While the server keeps somebody waiting whom this device knows. */
  onGoOffline?(): void;
  onSubmit(passcode: string): Promise<void>;
  onChangePhone(): void;
  onForgot(): void;
}

/**
 * Completing the digits and pressing Enter both lead to submit. The digits live here and not in
 * LoginScreen, so leaving the step discards them.
 */
function PasscodeStep(props: PasscodeStepProps) {
  const { phone, hint, progress, onGoOffline, onSubmit, onChangePhone, onForgot } = props;
  const [passcode, setPasscode] = useState('');
  const [error, setError] = useState<string>();
  // Null alone means idle; an empty message would still count as busy.
  const busy = progress !== null;

  // The void drops the promise, as an effect may return nothing but a cleanup function.
  useEffect(() => void attempt('[LoginScreen] Could not load ahead', loadAhead), []);

  async function submit(digits: string) {
    const problem = checkPasscode(digits);
    setError(problem);
    // Stops before the request and leaves the typed digits in place to be corrected.
    if (problem) return;
    await onSubmit(digits);
    // Reached after a failed sign-in too, because run in useSignIn reports errors instead of
    // rejecting. The next try therefore starts with an empty field.
    setPasscode('');
  }

  // Try Offline takes the place of the forgotten-passcode link and, unlike it, stays enabled while
  // busy, since it is offered during a sign-in that is still waiting.
  return (
    <>
      <StepHeading title="Enter passcode" centred>
        <span className="num">{formatPhoneForDisplay(parseE164(toE164(phone)))}</span> ·{' '}
        <LinkButton disabled={busy} onPress={onChangePhone}>
          Change
        </LinkButton>
      </StepHeading>
      <PasscodeField
        value={passcode}
        error={error !== undefined}
        disabled={busy}
        status={<StatusLine error={error} working={progress} hint={hint} />}
        onChange={(digits) => {
          setError(undefined);
          setPasscode(digits);
        }}
        onComplete={submit}
        onEnter={submit}
      />
      {onGoOffline ? (
        <OtherWay onPress={onGoOffline}>Try Offline</OtherWay>
      ) : (
        <OtherWay disabled={busy} onPress={onForgot}>
          Forgot passcode?
        </OtherWay>
      )}
    </>
  );
}
