import { router } from '#platform/navigation.ts';
import { getVersionLabel } from '#platform/version.ts';
import { Button, Stack, Text } from '#ui/index.ts';
import { AuthPage, StepHeading } from '../frame/auth-page.tsx';

/** The first screen of a device that nobody has signed in on. */
export function WelcomeScreen() {
  return (
    <AuthPage>
      <Stack gap={20}>
        <StepHeading title="Welcome">
          The offline-first POS for your business. Manage sales, inventory, and more.
        </StepHeading>
        <Button autoFocus size="next" title="Log In" keyHint="Enter" onPress={() => router.push('/auth/login')} />
        <Text variant="xs" tone="muted" align="center">
          {getVersionLabel()}
        </Text>
      </Stack>
    </AuthPage>
  );
}
