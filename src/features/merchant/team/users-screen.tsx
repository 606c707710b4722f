/*
 * The team screen of the selected outlet: a filtered list beside the details of one person, with
 * counts, pending invitations and the sheets for adding, passcodes and jobs. Two queries feed it,
 * one for members and one for invitations. The selection is kept as an id and looked up again in
 * each new answer, so the details follow a refresh. Actions in the details either write through
 * `useMemberActions` or open a sheet, and somebody newly added is taken on to the job sheet.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { isB2BStoreTargetEnabled } from '#lib/trade/people/store-targets.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { resolveTeamAdminSalesRepNotice, staffListHasActiveSalesRep } from '#services/field/outlet-notices.ts';
import { OUTLET_JOB_WORDS } from '#services/merchant/job-change.ts';
import { outletInvitationsQuery, outletMembersQuery } from '#services/merchant/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  EmptyState,
  FilterChip,
  HorizontalCarouselScrollView,
  ListPane,
  type Loadable,
  LoadState,
  MasterDetailShell,
  MetaTitle,
  OfflineNotice,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  PhoneAction,
  SlimMetricsRibbon,
  Stack,
} from '#ui/index.ts';
import { JobEditor } from './change-role-sheet.tsx';
import { StaffMemberDetailBody } from './member-detail.tsx';
import { InvitationRow, MemberRow } from './member-rows.tsx';
import { AddMemberSheet, PasscodeSheet } from './member-sheets.tsx';
import * as team from './team-view.ts';
import { refreshTeam, showHired, useMemberActions } from './use-member-actions.ts';

/**
 * One value for all sheets, so no two can be open together, and the kinds that need a `member`
 * can't be set without one.
 */
type OpenSheet = { kind: 'add' } | { kind: 'job' | 'passcode'; member: StaffMember };

interface PendingInvitationsProps {
  of: Loadable<Invitation[]>;
  onCancel?(invitation: Invitation): unknown;
}

function PendingInvitations({ of, onCancel }: PendingInvitationsProps) {
  // Leaves out the heading too while there is nothing to list, which covers the first load and an
  // empty answer. An error still gets through, so that `LoadState` can show it.
  if (!of.data?.length && !of.error) return null;
  return (
    <>
      <Stack padding={16}>
        <MetaTitle>Pending invitations</MetaTitle>
      </Stack>
      <LoadState of={of}>
        {(pending) =>
          pending.map((invitation) => (
            <InvitationRow
              key={invitation.id}
              invitation={invitation}
              onCancel={onCancel && (() => onCancel(invitation))}
            />
          ))
        }
      </LoadState>
    </>
  );
}

export function UsersScreen() {
  const store = useAuthStore((state) => state.selectedStore);
  const userId = useAuthStore((state) => state.user?.id);
  const { can } = usePermission();
  const { isOnline } = useNetworkStatus();
  const members = useCloudQuery(outletMembersQuery, store && { storeId: store.id });
  const invitations = useCloudQuery(outletInvitationsQuery, store && { storeId: store.id });
  // Cancelling belongs to the list of invitations; the other handlers are spread onto the details
  // as they are.
  const { onCancelInvitation, ...handlers } = useMemberActions();
  const [status, setStatus] = useState('all');
  const [selectedId, setSelectedId] = useState<string | null>(null);
  /** Opened by itself. The first tap on that row means to open it, not to close it. */
  const [isUnasked, setUnasked] = useState(false);
  const [sheet, setSheet] = useState<OpenSheet>();

  const all = members.data ?? [];
  // Searched among all members and not the filtered ones, so choosing another chip doesn't by
  // itself close the open person. Somebody who is gone after a refresh is no longer found, and the
  // details close.
  const selected = all.find(({ memberId }) => memberId === selectedId);
  // Has to stay below the hooks, which React needs in the same order at each render; that is why
  // the queries above allow for a missing store.
  if (!store) return null;

  // While the members load this is worked out from an empty list, so the header shows it only when
  // `members.data` is there.
  const repNotice = resolveTeamAdminSalesRepNotice({
    isB2bOutlet: isB2BStoreTargetEnabled(store.target),
    hasActiveSalesRep: staffListHasActiveSalesRep(all),
  });
  const having = (wanted: string) => all.filter((member) => wanted === 'all' || member.status === wanted);
  // Revoked members don't count as team: of 5 people with 1 suspended and 1 revoked, `total` is 4,
  // `active` 3 and `suspended` 1. `pending` is undefined until the invitations have loaded, and
  // the ribbon then shows a dash, while a real 0 shows as 0.
  const counts = {
    total: all.length - having('revoked').length,
    active: having('active').length,
    suspended: having('suspended').length,
    pending: invitations.data?.length,
  };
  const [canInvite, canManage] = [can('staff', 'create'), can('staff', 'update')];
  const close = () => setSheet(undefined);
  const done = () => {
    close();
    void refreshTeam();
  };
  // `showHired` comes first so that the job sheet finds the new member among its choices. The
  // filter goes back to `all`, as another chip could hide their row. The sheet holds the member
  // itself and doesn't wait for the refreshed list. This selection is deliberate, so `isUnasked`
  // is cleared and a tap on the row closes it.
  async function openHired(member: StaffMember): Promise<void> {
    await showHired(store?.merchant_id ?? null, member);
    setStatus('all');
    setSelectedId(member.memberId);
    setUnasked(false);
    setSheet({ kind: 'job', member });
  }

  const actions: PageHeaderAction[] = [];
  // Needs a sales rep in the team, whatever their status, and the right to open the route.
  if (all.some(({ role }) => isSalesRepJob(role)) && mayOpen(team.FIELD_ACTIVITIES_ROUTE, can)) {
    actions.push({
      key: 'field',
      label: 'Field Activities',
      icon: 'map-outline',
      onPress: () => router.push(team.FIELD_ACTIVITIES_ROUTE),
    });
  }
  // The header of the list finds this action again by its key `add` for the phone layout, so the
  // key must match there.
  if (canInvite) {
    actions.push({
      key: 'add',
      label: 'Add member',
      icon: 'person-add-outline',
      primary: true,
      needsNetwork: true,
      inPageOnPhone: true,
      onPress: () => setSheet({ kind: 'add' }),
    });
  }

  // Rotating passcodes has no permission of its own here: it follows `canManage`, the right to
  // update staff.
  const detail = selected && (
    <StaffMemberDetailBody
      {...handlers}
      embedded
      member={selected}
      isCurrentUser={selected.userId === userId}
      isOnline={isOnline}
      canInviteMembers={canInvite}
      canManageMembers={canManage}
      canRotatePasscodes={canManage}
      onDismiss={() => setSelectedId(null)}
      onOpenRoleChange={(member) => setSheet({ kind: 'job', member })}
      onOpenRotation={(member) => setSheet({ kind: 'passcode', member })}
    />
  );

  // Invitations have no member status to filter by, so they appear only under `all`, and only
  // online once the members are there. Without the right to invite, `onCancel` is undefined and
  // the rows show their Pending badge instead of a button.
  const list = (
    <ListPane
      onRefresh={refreshTeam}
      header={
        <>
          {members.data && repNotice && <Banner tone="warning">{repNotice.copy}</Banner>}
          <OfflineNotice />
          <SlimMetricsRibbon
            items={team.TEAM_KPI_CHIPS.map((chip) => ({
              ...chip,
              value: String((members.data && counts[chip.key]) ?? '—'),
            }))}
          />
          <HorizontalCarouselScrollView>
            {team.TEAM_STATUS_CHIPS.map(({ key, label }) => (
              <FilterChip key={key} label={label} selected={key === status} onPress={() => setStatus(key)} />
            ))}
          </HorizontalCarouselScrollView>
          <PhoneAction action={actions.find(({ key }) => key === 'add')} />
        </>
      }
    >
      <LoadState of={members} empty="Nobody here" isEmpty={() => having(status).length === 0}>
        {() =>
          having(status).map((member) => (
            <MemberRow
              key={member.memberId}
              member={member}
              isCurrentUser={member.userId === userId}
              selected={member === selected}
              onPress={() => {
                // A person who was opened by `openFirst` counts as not selected for this tap. If
                // `m1` opened by itself, tapping it compares `m1` with null and keeps it open; the
                // next tap compares `m1` with `m1` and closes it.
                setSelectedId(team.nextStaffMemberSelection(isUnasked ? null : selectedId, member.memberId));
                setUnasked(false);
              }}
            />
          ))
        }
      </LoadState>
      {status === 'all' && isOnline && members.data && (
        <PendingInvitations of={invitations} onCancel={canInvite ? onCancelInvitation : undefined} />
      )}
    </ListPane>
  );

  return (
    <Page
      eyebrow={store.name}
      title={team.TEAM_TITLE}
      subtitle={team.TEAM_SUBTITLE}
      scrollable={false}
      actions={<PageHeaderActions actions={actions} />}
    >
      <MasterDetailShell
        resizable={false}
        splitMinWidth={team.TEAM_PATTERN_B_SPLIT_MIN}
        masterFixedWidth={team.TEAM_PATTERN_B_MASTER_WIDTH}
        master={list}
        detail={detail}
        onClose={() => setSelectedId(null)}
        hasSelection={Boolean(selected)}
        first={having(status)[0]}
        openFirst={(member) => {
          // `first` is taken from the filtered list, so there may be no member at all, which
          // selects nobody.
          setSelectedId(member?.memberId ?? null);
          setUnasked(true);
        }}
        emptyDetail={
          <EmptyState
            icon="people-outline"
            title={team.TEAM_EMPTY_DETAIL_TITLE}
            description={team.TEAM_EMPTY_DETAIL_COPY}
          />
        }
      />
      {sheet?.kind === 'add' && (
        <AddMemberSheet
          store={store}
          onClose={close}
          onDone={(hired) => {
            // Closes the add sheet at once. `openHired` sets the job sheet only after its own
            // wait, so this closing can't take it away again.
            done();
            if (hired) void openHired(hired);
          }}
        />
      )}
      {sheet?.kind === 'passcode' && (
        <PasscodeSheet member={sheet.member} isOwn={sheet.member.userId === userId} onClose={close} onDone={done} />
      )}
      {sheet?.kind === 'job' && (
        <JobEditor
          member={sheet.member}
          merchantId={store.merchant_id ?? null}
          words={OUTLET_JOB_WORDS}
          onClose={close}
        />
      )}
    </Page>
  );
}
