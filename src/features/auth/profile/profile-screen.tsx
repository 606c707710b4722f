/*
 * Shows the signed-in user's identity card above a set of tabs and mounts the form or section of
 * the chosen one. The user comes from the auth store, so a profile change written there by the
 * details form reaches the card as well. The screen saves nothing itself.
 */
import { useState } from 'react';
import { CustomerDisplaySwitch } from '#features/settings/customer-display-switch.tsx';
import { Redirect, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { PersonalIdentityForm } from '#features/verification/personal-identity-form.tsx';
import { formatPhoneForDisplay, parseE164 } from '#lib/phone.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { dotted } from '#lib/values.ts';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { isCustomerDisplaySupported } from '#services/till/customer-display.ts';
import { type AuthUser, useAuthStore } from '#state/auth-store.ts';
import { Avatar, FormScreenLayout, Row, Stack, StatusBadge, Tabs, Text } from '#ui/index.ts';
import { DeviceSection } from './device-section.tsx';
import { DetailsForm, PASSCODE, PASSWORD, SecretForm } from './profile-sections.tsx';

/**
 * `as const` keeps the ids as literal types, from which the type of the tab state is taken. A new
 * id also needs its own branch in ProfileScreen, or its tab stays empty.
 */
const TABS = [
  { id: 'details', label: 'Details' },
  { id: 'passcode', label: 'Passcode' },
  { id: 'password', label: 'Password' },
  { id: 'identity', label: 'Identity' },
  { id: 'device', label: 'Device' },
] as const;

function IdentityCard({ user }: { user: AuthUser }) {
  const name = personName(user) ?? '';
  return (
    <Row gap="lg">
      <Avatar name={name} seed={user.id} size={64} />
      <Stack gap="xs" align="start" grow>
        <Text variant="lg" weight="bold" lines={2}>
          {name}
        </Text>
        <Text variant="sm" tone="muted" lines={1}>
          {dotted(`@${user.username}`, user.email)}
        </Text>
        {user.phone && <StatusBadge icon="call-outline" label={formatPhoneForDisplay(parseE164(user.phone))} />}
      </Stack>
    </Row>
  );
}

export function ProfileScreen() {
  // Gives null once the session is no longer authenticated, even if a user object is still in the
  // store, so the redirect below follows.
  const user = useAuthStore((state) => (state.isAuthenticated ? state.user : null));
  const goBack = useSafeBackHandler();
  const [tab, setTab] = useState<(typeof TABS)[number]['id']>('details');
  if (!user) return <Redirect href={SIGN_IN_ROUTE} />;
  // Only the chosen tab's content is mounted, so switching tabs unmounts the form that was open.
  return (
    <FormScreenLayout title="My Profile" subtitle="Account" onBack={goBack}>
      <IdentityCard user={user} />
      <Tabs label="Profile sections" options={TABS} value={tab} onChange={(id) => setTab(id)} />
      {tab === 'details' && <DetailsForm user={user} />}
      {tab === 'passcode' && <SecretForm secret={PASSCODE} />}
      {tab === 'password' && <SecretForm secret={PASSWORD} />}
      {tab === 'identity' && <PersonalIdentityForm />}
      {tab === 'device' && isCustomerDisplaySupported() && <CustomerDisplaySwitch />}
      {tab === 'device' && <DeviceSection />}
    </FormScreenLayout>
  );
}
