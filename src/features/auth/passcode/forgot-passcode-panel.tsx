/*
 * Leads through a passcode reset in three steps that share one six-digit field: the code that was
 * sent, the new passcode, and the same passcode again. The code is requested on mount, and again
 * if the phone number changes. Each completed entry goes through `advance`, which moves to the
 * next step or throws, and a thrown message ends up in the status line. The verification token
 * travels inside the step until the final request needs it.
 */
import { useEffect, useState } from 'react';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { requestPasscodeReset, resetPasscode, verifyPasscodeReset } from '#services/auth/account/passcode-change.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { PasscodeField, useAction } from '#ui/index.ts';
import { OtherWay, StepHeading } from '../frame/auth-page.tsx';
import { StatusLine } from '../frame/status-line.tsx';

/**
 * Each step carries what the earlier ones obtained, so a new passcode can't be handled without a
 * token, nor a confirmation without the passcode to compare it with.
 */
type Step =
  | { name: 'verify' }
  | { name: 'new-pin'; verificationToken: string }
  | { name: 'confirm-pin'; verificationToken: string; newPasscode: string };

const WORDS: Record<Step['name'], [title: string, line: string]> = {
  verify: ['Enter reset code', 'Enter the 6-digit code we sent to your phone or email. It expires in 5 minutes.'],
  'new-pin': ['Choose a new passcode', 'Enter a new 6-digit passcode. You will sign in with it next.'],
  'confirm-pin': ['Confirm new passcode', 'Enter the same 6-digit passcode again.'],
};

/** Returns why the code could not be sent, or null when it was. */
async function sendCode(phone: string): Promise<string | null> {
  // Asked first, so that being offline gets advice of its own, including the way round through a
  // manager, and no request is attempted.
  if (!(await isOnline())) {
    return 'Connect to the internet to reset your passcode, or ask a manager to reset it in Staff.';
  }
  try {
    await requestPasscodeReset(phone);
    return null;
  } catch (error) {
    return apiErrorMessage(error, 'Could not send a reset code. Try again in a moment.');
  }
}

interface ForgotPasscodePanelProps {
  phone: string;
  onCancel(): void;
  onComplete(): void;
}

export function ForgotPasscodePanel({ phone, onCancel, onComplete }: ForgotPasscodePanelProps) {
  const [step, setStep] = useState<Step>({ name: 'verify' });
  const [digits, setDigits] = useState('');
  const [error, setError] = useState<string | null>(null);
  // True from the first render, because the effect below sends the code at once. The field stays
  // disabled until that has ended, well or badly.
  const [requesting, setRequesting] = useState(true);

  useEffect(() => {
    // Cleared on unmount or when the number changes, so a late answer for the old number can't
    // overwrite the state of the new request.
    let open = true;
    void sendCode(phone).then((problem) => {
      if (!open) return;
      setError(problem);
      setRequesting(false);
    });
    return () => {
      open = false;
    };
  }, [phone]);

  // Takes one full entry and acts on it according to the step. Where it throws, the panel stays
  // usable: a rejected code leaves the step at `verify`, so another can be typed.
  async function advance(entry: string): Promise<void> {
    if (step.name === 'verify') {
      const { verification_token: verificationToken } = await verifyPasscodeReset(phone, entry);
      if (!verificationToken) throw new UserError('Verification failed. Request a new code.');
      return setStep({ name: 'new-pin', verificationToken });
    }
    const { verificationToken } = step;
    if (step.name === 'new-pin') return setStep({ name: 'confirm-pin', verificationToken, newPasscode: entry });
    if (entry !== step.newPasscode) {
      // Goes back one step but keeps the token, so no second code is needed. After 123456 and then
      // 123457, the user chooses a new passcode afresh with the mismatch message on screen.
      setStep({ name: 'new-pin', verificationToken });
      throw new UserError('Passcodes do not match. Try again.');
    }
    await resetPasscode({ phone, verificationToken, newPasscode: entry });
    onComplete();
  }

  const { run: submit, busy } = useAction(async (entry: string) => {
    await advance(entry).catch((failure) => setError(errorMessage(failure, 'Something went wrong. Try again.')));
    // Runs after success and failure alike, as the next entry uses the same field and must start
    // empty.
    setDigits('');
  });

  const [title, line] = WORDS[step.name];
  // Sending comes before checking, and null means idle. The same value disables the field and
  // fills the status line.
  const working = (requesting && 'Sending the code…') || (busy && 'Checking…') || null;
  return (
    <>
      <StepHeading title={title} centred>
        {line}
      </StepHeading>
      <PasscodeField
        value={digits}
        error={error !== null}
        disabled={working !== null}
        status={<StatusLine error={error} working={working} />}
        onChange={(typed) => {
          // The old message goes as soon as somebody types again.
          setError(null);
          setDigits(typed);
        }}
        onComplete={submit}
      />
      <OtherWay disabled={busy} onPress={onCancel}>
        Back to passcode
      </OtherWay>
    </>
  );
}
