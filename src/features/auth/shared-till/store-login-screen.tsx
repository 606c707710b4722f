import { type SubmitEvent, useState } from 'react';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { getStoreMembers } from '#services/auth/sign-in/credentials.ts';
import { Button, Stack, TextField } from '#ui/index.ts';
import { AuthPage, StepHeading } from '../frame/auth-page.tsx';

export function StoreLoginScreen() {
  const goBack = useSafeBackHandler(SIGN_IN_ROUTE);
  const [typed, setTyped] = useState('');
  const [error, setError] = useState<string>();
  const [busy, setBusy] = useState(false);
  const code = typed.trim();

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (busy || !code) return;
    setError(undefined);
    setBusy(true);
    try {
      const { store, members } = await getStoreMembers(code);
      const params = { code, storeName: store.name, members: JSON.stringify(members) };
      router.push({ pathname: '/(auth)/store-members', params });
    } catch {
      setError('Invalid store code or network error');
    }
    setBusy(false);
  }

  return (
    <AuthPage onBack={goBack}>
      <StepHeading title="Store Login">Enter your store code to access the POS</StepHeading>
      <form noValidate onSubmit={submit}>
        <Stack gap={20}>
          <TextField
            autoFocus
            size="big"
            label="STORE CODE"
            placeholder="e.g. PIZZ-123"
            autoCapitalize="characters"
            autoCorrect="off"
            spellCheck={false}
            value={typed}
            error={error}
            onChange={(text) => {
              setError(undefined);
              setTyped(text.toUpperCase());
            }}
          />
          <Button type="submit" size="next" title="Continue" keyHint="Enter" disabled={!code} loading={busy} />
        </Stack>
      </form>
    </AuthPage>
  );
}
