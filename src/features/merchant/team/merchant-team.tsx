/*
 * Lists a merchant's staff outlet by outlet, and lets people be added or given another job. `Team`
 * reads all groups with one query and holds two pieces of state, the person being edited and the
 * outlet being added to; each opens its overlay while it is set. The sections keep no state of
 * their own and pass presses up through callbacks. Somebody newly added goes straight on to the
 * job editor.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { MERCHANT_JOB_WORDS } from '#services/merchant/job-change.ts';
import { merchantTeamQuery } from '#services/merchant/queries.ts';
import type { TeamGroup } from '#services/merchant/team.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  Card,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  LoadState,
  Row,
  Section,
  showAlert,
  Text,
} from '#ui/index.ts';
import { MerchantPage, WithMerchant } from '../kit/index.ts';
import { JobEditor } from './change-role-sheet.tsx';
import { InvitationRow, MemberRow } from './member-rows.tsx';
import { AddOutletMemberSheet } from './member-sheets.tsx';
import { TEAM_ROUTE } from './team-view.ts';
import { refreshTeam, showHired } from './use-member-actions.ts';

export const MerchantTeam = () => <WithMerchant>{(id) => <Team merchantId={id} />}</WithMerchant>;

function Team({ merchantId }: { merchantId: string }) {
  const groups = useCloudQuery(merchantTeamQuery, { merchantId });
  const { isOnline } = useNetworkStatus();
  const [editing, setEditing] = useState<StaffMember>();
  const [addingAt, setAddingAt] = useState<TeamGroup['outlet']>();
  // The connection is checked on the press, so offline the rows still respond and the alert says
  // why no editor opens.
  const edit = (member: StaffMember) =>
    isOnline ? setEditing(member) : showAlert('Offline', 'Connect to change a job.');
  // Outlet groups stay in the list even with nobody in them, so that their Add button and their
  // error can be reached. A group of another kind appears only if `unassigned` holds somebody:
  // `[]` has length 0 and is filtered out.
  return (
    <MerchantPage
      subtitle="Who works at each outlet. Choose a person to change their job."
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onRefresh={groups.reload}
    >
      <LoadState
        of={{ ...groups, needsNetwork: !isOnline }}
        empty={isOnline ? 'No outlets yet' : 'No outlet is saved on this device'}
      >
        {(all) =>
          all
            .filter(({ kind, unassigned }) => kind === 'outlet' || unassigned?.length)
            .map((group) => (
              <TeamSection
                key={group.outlet.id}
                group={group}
                onEdit={edit}
                onAdd={() => setAddingAt(group.outlet)}
                onRetry={groups.reload}
              />
            ))
        }
      </LoadState>
      {addingAt && (
        <AddOutletMemberSheet
          outlet={addingAt}
          onClose={() => setAddingAt(undefined)}
          onDone={(hired) => {
            // The sheet goes first, and the refresh runs on without being waited for.
            setAddingAt(undefined);
            void refreshTeam();
            // The editor has to wait for `showHired`, which puts the new member into the choices
            // it reads; opened sooner, it could work from an answer without them. After an
            // invitation `hired` is undefined and nothing more opens.
            if (hired) void showHired(merchantId, hired).then(() => setEditing(hired));
          }}
        />
      )}
      {editing && (
        <JobEditor
          member={editing}
          merchantId={merchantId}
          words={MERCHANT_JOB_WORDS}
          onClose={() => setEditing(undefined)}
        />
      )}
    </MerchantPage>
  );
}

function TeamSection({
  group,
  onEdit,
  onAdd,
  onRetry,
}: {
  group: TeamGroup;
  onEdit(member: StaffMember): void;
  onAdd(): void;
  onRetry(): void;
}) {
  // The default lets the count and the list below work for a group that brings no invitations.
  const { kind, outlet, error, pendingInvitations = [] } = group;
  // Asks about this section's outlet, which need not be the selected one. A group that is no
  // outlet passes null, and the `kind` checks below keep adding and editing off there whatever
  // `can` answers.
  const { can } = usePermission(kind === 'outlet' ? outlet.id : null);
  const userId = useAuthStore((state) => state.user?.id);
  // `TEAM_ROUTE` carries no outlet id, so "Manage" is offered only on the section whose outlet is
  // the selected one.
  const isOpen = useAuthStore((state) => state.selectedStore?.id === outlet.id);
  // Even an empty `unassigned` takes the place of `members`; only null or undefined falls through.
  const people = group.unassigned ?? group.members;
  // Decides whether a row can be pressed at all. A suspended cashier fails the status test, so
  // their row gets no `onPress` and no chevron.
  const mayEdit = ({ role, status }: StaffMember) =>
    kind === 'outlet' && role !== 'owner' && status === 'active' && can('staff', 'update');

  // An error doesn't hide the people who are known: the banner stands above them. With an error
  // and nobody listed, "No staff to show." is left out, since the empty list may only mean that
  // reading failed.
  return (
    <Section
      title={outlet.name}
      hint={outlet.storeCode ?? undefined}
      action={
        <Row gap="xs">
          {isOpen && <Button size="sm" variant="ghost" title="Manage" onPress={() => router.push(TEAM_ROUTE)} />}
          {kind === 'outlet' && can('staff', 'create') && (
            <Button
              size="sm"
              variant="secondary"
              icon="person-add-outline"
              title="Add"
              needsNetwork
              aria-label={`Add a member at ${outlet.name}`}
              onPress={onAdd}
            />
          )}
        </Row>
      }
    >
      {error && (
        <Banner tone="danger" action={<Button size="sm" variant="secondary" title="Try again" onPress={onRetry} />}>
          {error}
        </Banner>
      )}
      {people.length + pendingInvitations.length > 0 ? (
        <Card padded={false}>
          {people.map((member) => (
            <MemberRow
              key={member.userId}
              member={member}
              isCurrentUser={member.userId === userId}
              onPress={mayEdit(member) ? () => onEdit(member) : undefined}
            />
          ))}
          {pendingInvitations.map((invitation) => (
            <InvitationRow key={invitation.id} invitation={invitation} />
          ))}
        </Card>
      ) : (
        !error && (
          <Text variant="sm" tone="muted">
            No staff to show.
          </Text>
        )
      )}
    </Section>
  );
}
