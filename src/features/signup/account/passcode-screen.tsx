/*
 * Asks for a new passcode twice and puts it in the onboarding store. Both fields live in one state
 * object and share one visibility switch, and a single error, shown under the second field, covers
 * both. Saving checks the length, then the match, and only then writes the answer and moves on.
 */
import { useState } from 'react';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { IconButton } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupPrimaryButton, SignupSection, SignupStepContainer } from '../kit/index.ts';
import { CodeField } from './code-field.tsx';

export function PasscodeScreen() {
  const { data, updateData } = useOnboardingStore();
  // The passcode starts from the stored answer, but the confirmation is always empty, so whoever
  // comes back to this step types it once more.
  const [typed, setTyped] = useState({ passcode: data.passcode ?? '', confirmation: '' });
  const [shown, setShown] = useState(false);
  const [error, setError] = useState<string>();
  const { passcode, confirmation } = typed;

  function save() {
    // Length comes first: 12345 typed twice matches, yet stops here.
    if (passcode.length !== 6) return setError('Passcode must be exactly 6 digits.');
    if (passcode !== confirmation) return setError('Passcodes do not match.');
    updateData({ passcode });
    advance('passcode');
  }

  const field = (name: keyof typeof typed) => ({
    type: shown ? 'text' : 'password',
    autoComplete: 'new-password',
    value: typed[name],
    onChange(digits: string) {
      // The spread keeps what the other field holds. Any edit also clears the error, which may no
      // longer be true.
      setTyped({ ...typed, [name]: digits });
      setError(undefined);
    },
    suffix: (
      <IconButton
        tabIndex={-1}
        icon={shown ? 'eye-off-outline' : 'eye-outline'}
        label={shown ? 'Hide passcode' : 'Show passcode'}
        onPress={() => setShown(!shown)}
      />
    ),
  });

  return (
    <SignupStepContainer
      stepId="passcode"
      onSubmit={save}
      footer={
        <SignupPrimaryButton
          type="submit"
          label="Save passcode"
          unfinished={passcode.length < 6 || confirmation.length < 6}
        />
      }
    >
      <SignupSection title="Enter passcode" helper="Use six digits you can remember but others cannot guess.">
        <CodeField autoFocus label="Enter passcode" {...field('passcode')} />
      </SignupSection>
      <SignupSection title="Confirm passcode">
        <CodeField label="Confirm passcode" error={error} {...field('confirmation')} />
      </SignupSection>
    </SignupStepContainer>
  );
}
