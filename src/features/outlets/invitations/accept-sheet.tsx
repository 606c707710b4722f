/*
 * Asks how the user will sign in at the inviting store and then joins it. On submit a new passcode
 * is checked first, then the join is sent, and only after that is the caller told. A failure along
 * the way is shown in the sheet, which stays open for another try.
 */
import { useState } from 'react';
import { checkPasscode } from '#features/auth/form-checks.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import { joinByInvitation } from '#services/outlets/join-store.ts';
import { Banner, Button, Checkbox, FormError, Sheet, Stack, Text, TextField, useForm } from '#ui/index.ts';
import styles from './invitations.module.css';

interface AcceptProps {
  invitation: Invitation;
  /**
   * Awaited as part of the submit, so the form remains busy until the caller has finished its own
   * follow-up.
   */
  onAccepted(): Promise<void>;
  onClose(): void;
}

export function AcceptSheet({ invitation, onAccepted, onClose }: AcceptProps) {
  const [error, setError] = useState<string>();
  const form = useForm({
    initial: { keepsPasscode: true, passcode: '' },
    failure: 'Failed to accept the invitation',
    onError: setError,
    async onSubmit({ keepsPasscode, passcode }) {
      // Clears the message of an earlier attempt, which would otherwise stay on view during the
      // new one.
      setError(undefined);
      const problem = !keepsPasscode && checkPasscode(passcode);
      // Thrown before the join, so a bad passcode sends nothing. The key ties the message to the
      // passcode field.
      if (problem) throw new FormError({ passcode: problem });
      // Undefined stands for keeping the current passcode. It is sent even if something was typed
      // before the box was ticked again, because the typed value stays in the form.
      await joinByInvitation(invitation, keepsPasscode ? undefined : passcode);
      await onAccepted();
    },
  });
  const { keepsPasscode } = form.values;
  return (
    <Sheet
      visible
      width={400}
      title="Accept invitation"
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={form.busy} onPress={onClose} />
          <Button type="submit" title="Join store" loading={form.busy} />
        </>
      }
    >
      <Stack gap="lg">
        <Text as="p">You will sign in at {invitation.store_name} with a 6-digit passcode.</Text>
        <Checkbox
          label="Use my current passcode"
          checked={keepsPasscode}
          onChange={(keeps) => form.set({ keepsPasscode: keeps })}
        />
        {!keepsPasscode && (
          <TextField
            label="New passcode"
            hint="For an account that has none yet. You change yours in My Profile."
            type="password"
            inputMode="numeric"
            autoComplete="new-password"
            autoFocus
            className={styles.passcode}
            {...form.field('passcode')}
            onChange={(typed) => form.set({ passcode: typed.replace(/\D/g, '').slice(0, 6) })}
          />
        )}
        {error && <Banner tone="danger">{error}</Banner>}
      </Stack>
    </Sheet>
  );
}
