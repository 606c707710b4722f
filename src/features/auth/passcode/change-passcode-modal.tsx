/*
 * Shows the dialog that makes a user replace the passcode before going on. `ForcedPasscodeChange`
 * renders it for as long as the `useForcedChange` store holds a request, and passes that request
 * on as props. Submitting checks the three entries, updates the passcode and shows a confirmation;
 * `onSuccess` then settles the promise that `askForNewPasscode` waits on, which empties the store
 * and removes the dialog.
 */
import { useState } from 'react';
import { UserError } from '#lib/user-error.ts';
import { acknowledge } from '#platform/alerts.ts';
import { updatePasscode } from '#services/auth/account/passcode-change.ts';
import { Button, ModalDescription, ModalTitle, Sheet, Stack, Text, useForm } from '#ui/index.ts';
import { checkForcedChange, type SecretChange } from '../form-checks.ts';
import { useForcedChange } from './forced-change.ts';
import { SecretField } from './secret-field.tsx';

/**
 * The first item of each row is a key of the form's values, which ties the field to its entry. The
 * fields appear in this order.
 */
const FIELDS: [keyof SecretChange, label: string, placeholder: string][] = [
  ['current', 'Current Passcode', 'Enter current passcode'],
  ['next', 'New Passcode', 'Enter new 6-digit passcode'],
  ['confirmation', 'Confirm New Passcode', 'Confirm new passcode'],
];

/** Can't be dismissed: it closes only after a successful change. */
function ChangePasscodeModal({ currentPasscode, onSuccess }: { currentPasscode: string; onSuccess(): void }) {
  // One switch for all three fields, so they are shown or hidden together.
  const [revealed, setRevealed] = useState(false);
  // The passcode just used to sign in is filled in already, and the focus then starts on the new
  // one. With an empty string the focus starts on the current one.
  const form = useForm({
    initial: { current: currentPasscode, next: '', confirmation: '' },
    failure: 'Failed to update passcode',
    async onSubmit(change) {
      const problem = checkForcedChange(change);
      // Thrown before the update is called, so entries that fail the check are never sent.
      if (problem) throw new UserError(problem);
      await updatePasscode({ currentPasscode: change.current, newPasscode: change.next });
      // Not awaited, so the submission ends while the confirmation is still open. `onSuccess`
      // waits until that has been acknowledged.
      void acknowledge('Success', 'Passcode updated successfully').then(onSuccess);
    },
  });

  return (
    <Sheet
      visible
      width={420}
      busy={form.busy}
      onClose={() => {}}
      onSubmit={form.submit}
      footer={<Button type="submit" size="lg" fullWidth title="Update Passcode" loading={form.busy} />}
    >
      <Stack gap="lg">
        <div>
          <ModalTitle render={<Text as="h2" variant="lg" weight="bold" />}>Change Passcode</ModalTitle>
          <ModalDescription className="muted">You must change your passcode to continue.</ModalDescription>
        </div>
        {FIELDS.map(([name, label, placeholder]) => (
          <SecretField
            key={name}
            passcode
            autoFocus={name === (currentPasscode ? 'next' : 'current')}
            revealed={revealed}
            label={label}
            placeholder={placeholder}
            {...form.field(name)}
          />
        ))}
        <Button
          variant="ghost"
          icon={revealed ? 'eye-off-outline' : 'eye-outline'}
          title={revealed ? 'Hide Passcodes' : 'Show Passcodes'}
          onPress={() => setRevealed(!revealed)}
        />
      </Stack>
    </Sheet>
  );
}

export function ForcedPasscodeChange() {
  const request = useForcedChange();
  return request && <ChangePasscodeModal {...request} />;
}
