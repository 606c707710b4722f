/*
 * The writes behind the team's buttons, and the upkeep of the cached answers after them. The
 * handlers pass their write to one `run`, which refreshes the team on success and logs and alerts
 * on failure. Suspending and removing ask for confirmation first. Screens that add people call
 * `refreshTeam` and `showHired` themselves.
 */
import { editAnswer, refreshQueries } from '#features/shared/use-cloud-query.ts';
import { attempt } from '#lib/attempt.ts';
import { counted } from '#lib/quantity.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { fetchCustomerRecruiting } from '#services/field/home/recruiting.ts';
import { listFieldStock } from '#services/inventory/field-stock-api.ts';
import { restoreTeamMember } from '#services/merchant/hiring.ts';
import {
  jobChoicesQuery,
  merchantTeamQuery,
  outletInvitationsQuery,
  outletMembersQuery,
} from '#services/merchant/queries.ts';
import { confirm, showAlert, useAction } from '#ui/index.ts';

/**
 * The three queries show overlapping people, so they are refreshed together; otherwise the
 * outlet's screen and the merchant's could disagree after a change.
 */
export const refreshTeam = () => refreshQueries(outletMembersQuery, outletInvitationsQuery, merchantTeamQuery);

/** What the editor of jobs has read before does not know the new colleague, whose job it is to change next. */
export async function showHired(merchantId: string | null, member: StaffMember): Promise<void> {
  // An entry with the same `memberId` is taken out before the member is appended, so calling this
  // twice still leaves them in the list once, in the latest form.
  await editAnswer(jobChoicesQuery, { merchantId, storeId: member.storeId }, ({ members, ...choices }) => ({
    ...choices,
    members: [...members.filter(({ memberId }) => memberId !== member.memberId), member],
  }));
}

export function useMemberActions() {
  // As the second argument of `then`, the handler sees a failed write but not a failed refresh,
  // which would otherwise be reported as if the change itself had failed.
  const { run } = useAction((failure: string, write: () => Promise<unknown>) =>
    write().then(refreshTeam, (error) => {
      console.error(`[UsersScreen] ${failure}`, error);
      showAlert(failure, apiErrorMessage(error, 'Something went wrong. Please try again.'));
    }),
  );
  const sure = (title: string, message: string, confirmText: string) =>
    confirm(title, message, { confirmText, destructive: true });

  return {
    async onSuspend({ storeId, memberId, displayName }: StaffMember) {
      if (
        await sure('Suspend access', `${displayName} is signed out of this outlet until you unsuspend them.`, 'Suspend')
      ) {
        await run('Could not suspend member', () => staffService.suspendMember(storeId, memberId));
      }
    },
    onUnsuspend: ({ storeId, memberId }: StaffMember) =>
      run('Could not unsuspend member', () => staffService.unsuspendMember(storeId, memberId)),
    onRestore: ({ storeId, memberId }: StaffMember) =>
      run('Could not restore member', () => restoreTeamMember(storeId, memberId)),
    async onRemove({ storeId, memberId, userId, role, displayName }: StaffMember) {
      // Van and customers are looked up for a sales rep only, side by side. For other jobs the
      // empty array leaves both undefined, and the counts below become 0. An undefined answer for
      // a rep does the same, so it costs a sentence in the warning and doesn't block the removal.
      const [vans, books] = isSalesRepJob(role)
        ? await Promise.all([
            attempt('[UsersScreen] No word on their van:', () => listFieldStock(storeId)),
            attempt('[UsersScreen] No word on their customers:', () => fetchCustomerRecruiting(storeId)),
          ])
        : [];
      const units = vans?.find((van) => van.assigned_user_id === userId)?.unit_count ?? 0;
      const customers = books?.rows.find((book) => book.user_id === userId)?.owned ?? 0;
      // Sentences that don't apply are `false` and are filtered out before joining. With 3 units
      // and 0 customers, the message is the first sentence and the one about the van.
      const message = [
        `${displayName} loses access to this outlet. Their sales stay on record.`,
        units > 0 && `Their Van Inventory holds ${counted(units, 'unit')} and waits for another Sales Rep.`,
        customers > 0 && `Hand over their ${counted(customers, 'customer')} under Assignment.`,
      ];
      if (await sure('Remove member', message.filter(Boolean).join(' '), 'Remove')) {
        await run('Could not remove member', () => staffService.removeMember(storeId, memberId));
      }
    },
    // Runs without a confirmation, and takes the outlet from the invitation itself.
    onCancelInvitation: ({ store_id, id }: Invitation) =>
      run('Could not cancel invitation', () => staffService.cancelInvitation(store_id, id)),
  };
}
