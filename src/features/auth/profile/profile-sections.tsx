import { type ReactNode, type SubmitEvent, useState } from 'react';
import { errorMessage, firstText } from '#lib/values.ts';
import { showError, showInfo } from '#platform/alerts.ts';
import { updatePasscode } from '#services/auth/account/passcode-change.ts';
import { updatePassword, updateProfile } from '#services/auth/account/profile.ts';
import { type AuthUser, setUser } from '#stores/auth-store.ts';
import { Button, Grid, Section, Stack, TextField } from '#ui/index.ts';
import { checkPasscodeChange, checkPasswordChange, checkProfile, type SecretChange } from '../form-checks.ts';
import { SecretField } from '../passcode/secret-field.tsx';

interface AccountFormProps {
  /** What is changed: "Profile", "Passcode". */
  name: string;
  hint: string;
  problem: string | undefined;
  save(): Promise<void>;
  children: ReactNode;
}

function AccountForm({ name, hint, problem, save, children }: AccountFormProps) {
  const [busy, setBusy] = useState(false);

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (busy) return;
    if (problem) return showError('Error', problem);
    setBusy(true);
    await save().then(
      () => showInfo('Success', `${name} updated successfully`),
      (error) => showError('Error', errorMessage(error, `Failed to update ${name.toLowerCase()}`)),
    );
    setBusy(false);
  }

  return (
    <form noValidate onSubmit={submit}>
      <Section title={name} hint={hint}>
        <Stack gap="lg">
          {children}
          <Button type="submit" size="lg" title={`Update ${name}`} loading={busy} />
        </Stack>
      </Section>
    </form>
  );
}

export function DetailsForm({ user }: { user: AuthUser }) {
  const [details, setDetails] = useState({
    username: user.username,
    email: user.email ?? '',
    first_name: user.first_name ?? '',
    last_name: user.last_name ?? '',
  });
  const field = (name: keyof typeof details) => ({
    value: details[name],
    onChange: (text: string) => setDetails({ ...details, [name]: text }),
  });

  async function save(): Promise<void> {
    const filled = Object.entries(details).map(([name, text]) => [name, firstText(text) ?? undefined]);
    setUser((await updateProfile(Object.fromEntries(filled))).user);
  }

  return (
    <AccountForm name="Profile" hint="How your team knows you." problem={checkProfile(details)} save={save}>
      <Grid align="start">
        <TextField label="First Name" icon="person-outline" {...field('first_name')} />
        <TextField label="Last Name" icon="person-outline" {...field('last_name')} />
        <TextField label="Username" icon="at-outline" autoCapitalize="none" {...field('username')} />
        <TextField label="Email" icon="mail-outline" type="email" {...field('email')} />
      </Grid>
    </AccountForm>
  );
}

interface Secret {
  name: string;
  hint: string;
  check(change: SecretChange): string | undefined;
  send(change: SecretChange): Promise<void>;
}

export const PASSCODE: Secret = {
  name: 'Passcode',
  hint: 'The six digits that sign you in and unlock the till, also offline.',
  check: checkPasscodeChange,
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
  const [change, setChange] = useState(NO_CHANGE);
  const field = (name: keyof SecretChange, label: string) => (
    <SecretField
      label={`${label} ${secret.name}`}
      icon="lock-closed-outline"
      passcode={secret === PASSCODE}
      value={change[name]}
      onChange={(text) => setChange({ ...change, [name]: text })}
    />
  );

  async function save(): Promise<void> {
    await secret.send(change);
    setChange(NO_CHANGE);
  }

  return (
    <AccountForm name={secret.name} hint={secret.hint} problem={secret.check(change)} save={save}>
      {field('current', 'Current')}
      {field('next', 'New')}
      {field('confirmation', 'Confirm New')}
    </AccountForm>
  );
}
