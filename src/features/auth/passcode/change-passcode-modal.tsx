import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { acknowledge, showError } from '#platform/alerts.ts';
import { updatePasscode } from '#services/auth/account/passcode-change.ts';
import { Button, ModalDescription, ModalTitle, Sheet, Stack, Text } from '#ui/index.ts';
import { checkForcedChange, type SecretChange } from '../form-checks.ts';
import { useForcedChange } from './forced-change.ts';
import { SecretField } from './secret-field.tsx';

const FIELDS: [keyof SecretChange, label: string, placeholder: string][] = [
  ['current', 'Current Passcode', 'Enter current passcode'],
  ['next', 'New Passcode', 'Enter new 6-digit passcode'],
  ['confirmation', 'Confirm New Passcode', 'Confirm new passcode'],
];

/** Only a successful change leads out of it. */
function ChangePasscodeModal({ currentPasscode, onSuccess }: { currentPasscode: string; onSuccess(): void }) {
  const [change, setChange] = useState<SecretChange>({ current: currentPasscode, next: '', confirmation: '' });
  const [revealed, setRevealed] = useState(false);
  const [submitting, setSubmitting] = useState(false);

  async function submit(): Promise<void> {
    const problem = checkForcedChange(change);
    if (problem) return showError('Error', problem);
    setSubmitting(true);
    try {
      await updatePasscode({ currentPasscode: change.current, newPasscode: change.next });
    } catch (error) {
      return showError('Error', errorMessage(error, 'Failed to update passcode'));
    } finally {
      setSubmitting(false);
    }
    await acknowledge('Success', 'Passcode updated successfully');
    onSuccess();
  }

  return (
    <Sheet
      visible
      width={420}
      busy={submitting}
      onClose={() => {}}
      onSubmit={submit}
      footer={<Button type="submit" size="lg" fullWidth title="Update Passcode" loading={submitting} />}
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
            value={change[name]}
            onChange={(digits) => setChange({ ...change, [name]: digits })}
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
