/*
 * Asks for a store code, looks up that store's members and passes them on to the member list
 * through the route. The field starts with the last store code, and a failed lookup is reported at
 * the field.
 */
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { getStoreMembers, lastStoreCode } from '#services/auth/sign-in/credentials.ts';
import { Button, FormError, Stack, TextField, useForm } from '#ui/index.ts';
import { AuthPage, OtherWay, StepHeading } from '../frame/auth-page.tsx';

export function StoreLoginScreen() {
  const goBack = useSafeBackHandler(SIGN_IN_ROUTE);
  const form = useForm({
    initial: { code: lastStoreCode() },
    async onSubmit(typed) {
      // Spaces around the code are dropped here, so a code of spaces only counts as empty.
      const code = typed.code.trim();
      if (!code) throw new FormError({ code: 'Enter the store code' });
      // Every lookup failure gets the same wording, whether the code or the connection is at
      // fault.
      const { store, members } = await getStoreMembers(code).catch(() => {
        throw new FormError({ code: 'Invalid store code or network error' });
      });
      // The members travel as JSON text, which the next screen parses again.
      const params = { code, storeName: store.name, members: JSON.stringify(members) };
      router.push({ pathname: '/(auth)/store-members', params });
    },
  });

  // `onChange` must follow the spread of `form.field`, since the later prop wins: typing
  // "pizz-123" then stores "PIZZ-123".
  return (
    <AuthPage onBack={goBack}>
      <StepHeading title="Store Login">Enter your store code to access the POS</StepHeading>
      <form noValidate onSubmit={form.submit}>
        <Stack gap={20}>
          <TextField
            autoFocus
            size="big"
            label="STORE CODE"
            placeholder="e.g. PIZZ-123"
            autoCapitalize="characters"
            autoCorrect="off"
            spellCheck={false}
            {...form.field('code')}
            onChange={(text) => form.set({ code: text.toUpperCase() })}
          />
          <Button
            type="submit"
            size="next"
            title="Continue"
            keyHint="Enter"
            unfinished={!form.values.code.trim()}
            loading={form.busy}
          />
        </Stack>
      </form>
      <OtherWay onPress={() => router.replace(SIGN_IN_ROUTE)}>Use your phone number, also offline</OtherWay>
    </AuthPage>
  );
}
