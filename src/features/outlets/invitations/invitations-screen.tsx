/*
 * Lists the stores that have invited the user and lets each invitation be declined or accepted.
 * Declining is confirmed and sent from the card itself, while accepting opens a sheet owned by the
 * screen. After a join the sheet closes, and a user without an open store is taken into one. The
 * cards and the refreshes share one query, so an answer shows up in the list once it has been read
 * again.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import { navigateAfterMemberships } from '#services/outlets/entry/after-memberships.ts';
import { myInvitationsQuery } from '#services/outlets/setup/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  Card,
  confirm,
  EmptyState,
  LoadState,
  Page,
  Row,
  Stack,
  StatusBadge,
  showInfo,
  showSuccessToast,
  Text,
} from '#ui/index.ts';
import { INVITATION_CHECK_EVERY_MS, useWaitingCheck } from '../use-waiting-check.ts';
import { AcceptSheet } from './accept-sheet.tsx';
import styles from './invitations.module.css';
import { EXPIRED, timeLeftLabel } from './time-left.ts';

function InvitationCard({
  invitation,
  offline,
  onAccept,
}: {
  invitation: Invitation;
  offline: boolean;
  onAccept(): void;
}) {
  const { id, store_name, inviter_name, role, expires_at } = invitation;
  // Worked out on render, so the label and the expiry check below move on only when the card is
  // drawn again.
  const timeLeft = timeLeftLabel(expires_at);
  const decline = useCloudWrite(
    async () => {
      const answers = { confirmText: 'Decline', cancelText: 'Keep', destructive: true };
      // Choosing to keep the invitation sends nothing, and the write then ends normally without an
      // error.
      if (await confirm('Decline invitation?', `${store_name} would have to invite you again.`, answers))
        await staffService.declineInvitation(id);
    },
    {
      refreshes: [myInvitationsQuery],
      onError(error) {
        showInfo('Error', errorMessage(error, 'Failed to decline the invitation'));
        // The failure may mean that the list is out of date, so it is read again here as well as
        // after a success.
        void refreshQueries(myInvitationsQuery);
      },
    },
  );
  // Neither answer can be given offline or after expiry. Accept is also blocked while a decline is
  // under way, so the two cannot be sent together from one card.
  const closed = offline || timeLeft === EXPIRED;
  return (
    <Card>
      <Stack>
        <Stack gap={2}>
          <Text as="h2" variant="lg" weight="bold">
            {store_name}
          </Text>
          <Text tone="muted">Invited by {inviter_name || 'the store'}</Text>
        </Stack>
        <Row wrap justify="space-between">
          <Row>
            <Text variant="sm" tone="muted">
              Role
            </Text>
            <StatusBadge tone="primary" label={jobLabel(role)} />
          </Row>
          <Text variant="sm" tone="danger">
            {timeLeft}
          </Text>
        </Row>
        <Row className={styles.answers}>
          <Button variant="secondary" title="Decline" disabled={closed} loading={decline.busy} onPress={decline.run} />
          <Button title="Accept" disabled={closed || decline.busy} onPress={onAccept} />
        </Row>
      </Stack>
    </Card>
  );
}

/** Somebody who is at work in an outlet stays there; a newcomer goes on to theirs. */
async function goOnAfterJoining({ store_name }: Invitation): Promise<void> {
  // Shown before the stores are loaded, since the join has already succeeded whatever happens
  // next.
  showSuccessToast(`You joined ${store_name}`);
  const { user, selectedStore } = useAuthStore.getState();
  try {
    // The stores are fetched after the join so that the new one can be among them. With a store
    // already open this is skipped and the user stays where they are.
    if (user && !selectedStore) await navigateAfterMemberships({ stores: await getUserStores(), userId: user.id });
  } catch (error) {
    // A failure here is not a failed join, so it is handled on the spot and not passed on to the
    // sheet's form. The user chooses the store by hand instead.
    showInfo('Could not open the store', errorMessage(error, 'Choose it from your stores.'));
    router.replace(OUTLET_PICKER_HREF);
  }
  // Runs whether or not the store opened, because the invitation has been used in both cases.
  await refreshQueries(myInvitationsQuery);
}

export function InvitationsScreen() {
  const invitations = useCloudQuery(myInvitationsQuery, {});
  // Keeps the invitation itself and not its id, so the open sheet still has its data if a refresh
  // drops that invitation from the list.
  const [accepting, setAccepting] = useState<Invitation>();
  // Polls only once the list is known to be empty. While it is still loading, data is undefined
  // and the comparison fails; with invitations on show, the list is not reloaded by this check.
  useWaitingCheck(() => invitations.data?.length === 0 && invitations.reload(), INVITATION_CHECK_EVERY_MS);
  const hasOutlet = useAuthStore((state) => state.selectedStore !== null);
  return (
    <Page
      subtitle="Stores that want you on their team."
      maxWidth={640}
      onBack={useSafeBackHandler()}
      onRefresh={invitations.reload}
    >
      <LoadState
        shape="cards"
        of={invitations}
        empty={
          <EmptyState
            icon="mail-outline"
            title="No invitations"
            description="When a store invites you, it shows here."
          />
        }
      >
        {(list) => (
          <>
            {!hasOutlet && (
              <Banner tone="warning" title="No store is open">
                Accept an invitation to start working there.
              </Banner>
            )}
            {list.map((invitation) => (
              <InvitationCard
                key={invitation.id}
                invitation={invitation}
                offline={invitations.needsNetwork}
                onAccept={() => setAccepting(invitation)}
              />
            ))}
          </>
        )}
      </LoadState>
      {accepting && (
        <AcceptSheet
          invitation={accepting}
          onClose={() => {
            setAccepting(undefined);
            // It may have been refused because the store has withdrawn it.
            void refreshQueries(myInvitationsQuery);
          }}
          onAccepted={() => {
            setAccepting(undefined);
            // Still the invitation of this render, although the state was cleared just above. The
            // promise is returned because the sheet's submit waits for it.
            return goOnAfterJoining(accepting);
          }}
        />
      )}
    </Page>
  );
}
