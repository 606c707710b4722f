import type { ReactNode } from 'react';
import { jobLabel, jobWithPacksLabel } from '#services/auth/permissions/jobs.ts';
import type { Invitation } from '#services/auth/staff/invitations.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { AvatarListRow } from '#ui/index.ts';
import { staffStatusBadgeLabel, staffStatusBadgeTone } from './team-view.ts';

interface MemberRowProps {
  member: StaffMember;
  isCurrentUser: boolean;
  selected?: boolean;
  onPress?(): void;
}

export function MemberRow({ member, isCurrentUser, ...row }: MemberRowProps) {
  const { memberId, displayName, role, packs, status } = member;
  return (
    <AvatarListRow
      {...row}
      variant="inset"
      avatarSeed={memberId}
      title={isCurrentUser ? `${displayName} (You)` : displayName}
      subtitle={jobWithPacksLabel(role, packs)}
      trailingBadge={status === 'active' ? undefined : staffStatusBadgeLabel(status)}
      badgeTone={staffStatusBadgeTone(status)}
      showChevron={Boolean(row.onPress)}
    />
  );
}

export function InvitationRow({ invitation, trailing }: { invitation: Invitation; trailing?: ReactNode }) {
  return (
    <AvatarListRow
      variant="inset"
      avatarSeed={invitation.invitee_user_id}
      title={invitation.invitee_name ?? invitation.invitee_phone ?? 'Invited person'}
      subtitle={`Invited as ${jobLabel(invitation.role)}`}
      trailingBadge={trailing ? undefined : 'Pending'}
      badgeTone="warning"
      trailing={trailing}
    />
  );
}
