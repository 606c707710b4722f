/*
 * Two list rows for the people of an outlet, one for a staff member and one for somebody invited.
 * Both only turn their props into an `AvatarListRow`; loading, permissions and what a press does
 * stay with the caller.
 */
import { jobLabel, jobWithPacksLabel } from '#services/auth/permissions/jobs.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { AvatarListRow, IconButton } from '#ui/index.ts';
import { staffStatusBadgeLabel, staffStatusBadgeTone } from './team-view.ts';

interface MemberRowProps {
  member: StaffMember;
  isCurrentUser: boolean;
  selected?: boolean;
  onPress?(): void;
}

/**
 * `selected` and `onPress` travel on in `row`. Without `onPress` there is no chevron, so a row
 * that does nothing doesn't look tappable.
 */
export function MemberRow({ member, isCurrentUser, ...row }: MemberRowProps) {
  const { userId, displayName, role, packs, status } = member;
  return (
    <AvatarListRow
      {...row}
      variant="inset"
      avatarSeed={userId}
      title={isCurrentUser ? `${displayName} (You)` : displayName}
      subtitle={jobWithPacksLabel(role, packs)}
      trailingBadge={status === 'active' ? undefined : staffStatusBadgeLabel(status)}
      badgeTone={staffStatusBadgeTone(status)}
      showChevron={Boolean(row.onPress)}
    />
  );
}

interface InvitationRowProps {
  invitation: Invitation;
  onCancel?(): unknown;
}

/**
 * `onCancel` decides the right-hand side: with it the close button appears, without it the Pending
 * badge. The name falls back on null or undefined only.
 */
export function InvitationRow({ invitation, onCancel }: InvitationRowProps) {
  const name = invitation.invitee_name ?? invitation.invitee_phone ?? 'Invited person';
  return (
    <AvatarListRow
      variant="inset"
      avatarSeed={invitation.invitee_user_id}
      title={name}
      subtitle={`Invited as ${jobLabel(invitation.role)}`}
      trailingBadge={onCancel ? undefined : 'Pending'}
      badgeTone="warning"
      trailing={
        onCancel && (
          <IconButton needsNetwork icon="close" label={`Cancel invitation: ${name}`} onPress={() => void onCancel()} />
        )
      }
    />
  );
}
