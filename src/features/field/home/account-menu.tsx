/*
 * Offers the account entries of the field home behind one button: the profile, the invitations,
 * signing out, and the theme toggle as an extra row. The profile entry flips local state that
 * shows a modal, the invitations entry leaves for another screen, and signing out goes through an
 * alert first.
 */
import { useState } from 'react';
import { ProfileModal } from '#features/shell/profile-modal.tsx';
import { signOut } from '#features/shell/sign-out.ts';
import { showAlert } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { FIELD_HOME_ACCOUNT_MENU, fieldHomeProfileMenuCopy } from '#services/field/rep-profile.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { AnchoredMenu, IconButton, type MenuItem, Row, ThemeToggle } from '#ui/index.ts';

const FIELD_HOME_SIGN_OUT_COPY = {
  title: 'Sign Out',
  message: 'Are you sure you want to sign out?',
  cancel: 'Cancel',
  confirm: 'Sign Out',
} as const;

/**
 * Cancel carries no handler, so it leaves the session as it was; signing out starts from the
 * confirm button, and its promise is not waited for.
 */
function promptFieldHomeSignOut(): void {
  const copy = FIELD_HOME_SIGN_OUT_COPY;
  showAlert(copy.title, copy.message, [
    { text: copy.cancel, style: 'cancel' },
    { text: copy.confirm, style: 'destructive', onPress: () => void signOut() },
  ]);
}

export function FieldAccountMenu() {
  const user = useAuthStore((state) => state.user);
  const [showsProfile, setShowsProfile] = useState(false);
  const { invitations, theme, signOut: signOutLabel } = FIELD_HOME_ACCOUNT_MENU;
  const { label } = fieldHomeProfileMenuCopy(user);
  const items: MenuItem[] = [
    { key: 'profile', label, icon: 'person-outline', onPress: () => setShowsProfile(true) },
    { key: 'invitations', label: invitations, icon: 'mail-outline', onPress: () => router.push('/invitations') },
    { key: 'out', label: signOutLabel, icon: 'log-out-outline', destructive: true, onPress: promptFieldHomeSignOut },
  ];
  // The modal stands beside the menu, not inside it, so whether it shows rests on this component's
  // state and not on the menu being open.
  return (
    <>
      <AnchoredMenu
        items={items}
        extra={
          <Row justify="space-between">
            {theme}
            <ThemeToggle />
          </Row>
        }
      >
        <IconButton icon="ellipsis-horizontal" label="Account" />
      </AnchoredMenu>
      <ProfileModal visible={showsProfile} onClose={() => setShowsProfile(false)} />
    </>
  );
}
