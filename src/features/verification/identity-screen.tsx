/*
 * Gives the photo ID form a page of its own, with a way back and a note on when the ID is needed.
 * Reading, uploading and errors stay in the form, which shows its full headings here.
 */
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { Card, Page, Stack, Text } from '#ui/index.ts';
import { PersonalIdentityForm } from './personal-identity-form.tsx';

export function IdentityScreen() {
  return (
    <Page onBack={useSafeBackHandler()} maxWidth={640}>
      <Stack gap="xs">
        <Text as="h2" variant="lg" weight="bold">
          Identity verification
        </Text>
        <Text as="p" tone="muted">
          Upload your photo ID when you are ready. Personal accounts can list a limited number of products first;
          business accounts need this plus business documents before selling online.
        </Text>
      </Stack>
      <Card>
        <PersonalIdentityForm />
      </Card>
    </Page>
  );
}
