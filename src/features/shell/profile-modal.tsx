/*
 * Shows the signed-in user in a sheet, with ways to the profile, to the invitations and out of the
 * session. User and loading state come from the auth store, and the number of invitations from a
 * cloud query.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import type { Path } from '#platform/navigation.ts';
import { myInvitationsQuery } from '#services/outlets/setup/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Avatar, Button, Divider, Row, Sheet, Stack, Text } from '#ui/index.ts';
import { router } from './navigation.tsx';
import styles from './profile-modal.module.css';
import { signOut } from './sign-out.ts';

export function ProfileModal({ visible, onClose }: { visible: boolean; onClose(): void }) {
  const user = useAuthStore((state) => state.user);
  // The auth store's general loading flag, so the sign-out button shows any loading that sets it.
  const busy = useAuthStore((state) => state.isLoading);

  const name = personName(user) ?? 'User';
  // The query gets its arguments only while the sheet is visible. Until there is data the count is
  // 0, so the button looks the same as with no invitations; with 2 it turns primary and reads
  // "Invitations (2)".
  const invitations = useCloudQuery(myInvitationsQuery, visible ? {} : null).data?.length ?? 0;

  // Returns the handler instead of acting, so calling it while drawing goes nowhere yet. At the
  // press the sheet closes first, so that it does not stay open over the new page.
  const open = (href: Path) => () => {
    onClose();
    router.push(href);
  };

  return (
    <Sheet visible={visible} onClose={onClose} title="Profile" placement="center" width={340}>
      <Stack gap="md">
        <Row gap="lg">
          <Avatar name={name} seed={user?.id} size={48} />
          <div className={styles.details}>
            <Text as="p" weight="semiBold" lines={1}>
              {name}
            </Text>
            <Text as="p" tone="muted" lines={1}>
              {user?.email || 'No email'}
            </Text>
          </div>
        </Row>
        <Divider />
        <Button
          variant="secondary"
          icon="person-outline"
          title="My Profile"
          fullWidth
          onPress={open('/(auth)/profile')}
        />
        <Button
          variant={invitations > 0 ? 'primary' : 'secondary'}
          icon="mail-outline"
          title={invitations > 0 ? `Invitations (${invitations})` : 'Invitations'}
          fullWidth
          onPress={open('/invitations')}
        />
        <Button
          variant="ghost"
          icon="log-out-outline"
          title="Sign Out"
          fullWidth
          loading={busy}
          className={styles.signOut}
          onPress={signOut}
        />
      </Stack>
    </Sheet>
  );
}
