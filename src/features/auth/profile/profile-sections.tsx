/*
 * Holds the forms that change a user's details, passcode and password, all inside AccountForm,
 * which supplies the section, the offline notice and the submit button. SecretForm serves both
 * passcode and password; what differs between them sits in a Secret record with its texts, check
 * and request. In either form the check comes first and a problem is thrown as a UserError, so
 * nothing is sent.
 */
import type { ReactNode } from 'react';
import { UserError } from '#lib/user-error.ts';
import { showInfo } from '#platform/alerts.ts';
import { updatePasscode } from '#services/auth/account/passcode-change.ts';
import { updatePassword, updateProfile } from '#services/auth/account/profile.ts';
import { type AuthUser, setUser } from '#state/auth-store.ts';
import { Button, type Form, Grid, OfflineNotice, Section, Stack, TextField, useForm } from '#ui/index.ts';
import { checkPasscodeChange, checkPasswordChange, checkProfile, type SecretChange } from '../form-checks.ts';
import { SecretField } from '../passcode/secret-field.tsx';

interface AccountFormProps {
  /** What is changed: "Profile", "Passcode". */
  name: string;
  hint: string;
  /**
   * Only these two members are needed, so forms with different fields all fit.
   */
  form: Pick<Form<object>, 'submit' | 'busy'>;
  children: ReactNode;
}

function AccountForm({ name, hint, form, children }: AccountFormProps) {
  return (
    <form noValidate onSubmit={form.submit}>
      <Section title={name} hint={hint}>
        <Stack gap="lg">
          <OfflineNotice />
          {children}
          <Button type="submit" size="lg" needsNetwork title={`Update ${name}`} loading={form.busy} />
        </Stack>
      </Section>
    </form>
  );
}

export function DetailsForm({ user }: { user: AuthUser }) {
  // Missing values start as empty strings, which keeps every field a string.
  const form = useForm({
    initial: {
      username: user.username,
      email: user.email ?? '',
      first_name: user.first_name ?? '',
      last_name: user.last_name ?? '',
    },
    failure: 'Failed to update profile',
    // The store gets the user from the server's answer, and only after the request succeeds; a
    // rejected update leaves the old details in place.
    async onSubmit(details) {
      const problem = checkProfile(details);
      if (problem) throw new UserError(problem);
      // What is sent empty is cleared.
      setUser((await updateProfile(details)).user);
      showInfo('Success', 'Profile updated successfully');
    },
  });

  return (
    <AccountForm name="Profile" hint="How your team knows you." form={form}>
      <Grid align="start">
        <TextField label="First Name" icon="person-outline" {...form.field('first_name')} />
        <TextField label="Last Name" icon="person-outline" {...form.field('last_name')} />
        <TextField label="Username" icon="at-outline" autoCapitalize="none" {...form.field('username')} />
        <TextField label="Email" icon="mail-outline" type="email" {...form.field('email')} />
      </Grid>
    </AccountForm>
  );
}

/**
 * `check` returns the message to show, or undefined when the change may be sent.
 */
interface Secret {
  name: string;
  hint: string;
  check(change: SecretChange): string | undefined;
  send(change: SecretChange): Promise<void>;
}

/**
 * SecretForm compares against this very object to limit its fields to six digits; a copy with
 * equal contents would not get that limit.
 */
export const PASSCODE: Secret = {
  name: 'Passcode',
  hint: 'The six digits that sign you in and unlock the till, also offline.',
  check: checkPasscodeChange,
  // The confirmation is left out: it serves the check and is not sent on.
  send: ({ current, next }) => updatePasscode({ currentPasscode: current, newPasscode: next }),
};

export const PASSWORD: Secret = {
  name: 'Password',
  hint: 'At least 6 characters.',
  check: checkPasswordChange,
  send: ({ current, next }) => updatePassword({ currentPassword: current, newPassword: next }),
};

const NO_CHANGE: SecretChange = { current: '', next: '', confirmation: '' };

export function SecretForm({ secret }: { secret: Secret }) {
  const form = useForm({
    initial: NO_CHANGE,
    failure: `Failed to update ${secret.name.toLowerCase()}`,
    async onSubmit(change) {
      const problem = secret.check(change);
      if (problem) throw new UserError(problem);
      await secret.send(change);
      // Comes after the request, so a refused change keeps what was typed.
      form.reset();
      showInfo('Success', `${secret.name} updated successfully`);
    },
  });
  // Label and secret name are joined: "Confirm New" with PASSWORD reads "Confirm New Password".
  const field = (name: keyof SecretChange, label: string) => (
    <SecretField
      label={`${label} ${secret.name}`}
      icon="lock-closed-outline"
      passcode={secret === PASSCODE}
      {...form.field(name)}
    />
  );

  return (
    <AccountForm name={secret.name} hint={secret.hint} form={form}>
      {field('current', 'Current')}
      {field('next', 'New')}
      {field('confirmation', 'Confirm New')}
    </AccountForm>
  );
}
