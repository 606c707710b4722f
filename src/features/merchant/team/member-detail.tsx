/*
 * Shows one team member's identity, badges and contact details, followed by the actions that the
 * viewer may take. Which actions appear is decided in two steps: the team rules name the keys
 * allowed for this member and viewer, then keys without a handler from the parent are dropped.
 * Pressing a row hands the member to that handler, so nothing is changed here. While offline the
 * rows stay visible but cannot be pressed.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { phoneText } from '#lib/phone.ts';
import { jobWithPacksLabel } from '#services/auth/permissions/jobs.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import {
  Card,
  DetailPane,
  Icon,
  type IconName,
  KeyValueList,
  ListRow,
  OfflineNotice,
  Row,
  Section,
  StatusBadge,
  Text,
  toneInk,
} from '#ui/index.ts';
import { DetailHeading, RecordIdentity } from '../kit/record-browser.tsx';
import {
  type MemberActionKey,
  type MemberViewer,
  memberActionKeys,
  staffStatusBadgeLabel,
  staffStatusBadgeTone,
} from './team-view.ts';

type Handler = (member: StaffMember) => void;

interface DetailProps extends MemberViewer {
  member: StaffMember;
  /**
   * Only when this is set does `onDismiss` reach the heading.
   */
  embedded?: boolean;
  onDismiss?(): void;
  /**
   * Each handler is optional, and leaving one out hides its action even where the team rules would
   * allow it.
   */
  onOpenRoleChange?: Handler;
  onOpenRotation?: Handler;
  onSuspend?: Handler;
  onUnsuspend?: Handler;
  onRestore?: Handler;
  onRemove?: Handler;
}

export function StaffMemberDetailBody(props: DetailProps) {
  const { member, embedded = false, isCurrentUser, isOnline } = props;
  const { role, packs, status, hasPasscode, lastRotatedAt } = member;
  // The "(You)" is for display; the avatar is given the plain name instead.
  const name = isCurrentUser ? `${member.displayName} (You)` : member.displayName;
  // Typed by action key, so a key added to the team rules will not compile until it has a label
  // and an icon here.
  const all: Record<MemberActionKey, [label: string, icon: IconName, run?: Handler]> = {
    role: ['Change role', 'swap-horizontal-outline', props.onOpenRoleChange],
    passcode: [hasPasscode ? 'Reset passcode' : 'Create passcode', 'keypad-outline', props.onOpenRotation],
    suspend: ['Suspend access', 'pause-circle-outline', props.onSuspend],
    unsuspend: ['Unsuspend', 'play-circle-outline', props.onUnsuspend],
    restore: ['Restore member', 'refresh-outline', props.onRestore],
    remove: ['Remove member', 'trash-outline', props.onRemove],
  };
  // Keeps the order in which the team rules return the keys. The whole props object is passed
  // because it also carries the viewer's fields.
  const keys = memberActionKeys(member, props).filter((key) => all[key][2]);

  // The badge reads a missing passcode version as 1. The row for the last passcode update is left
  // out when its date is null, while a missing email or phone keeps its row with a text saying so.
  return (
    <DetailPane header={<DetailHeading title={name} onDismiss={embedded ? props.onDismiss : undefined} />}>
      <RecordIdentity id={member.userId} name={name} avatarName={member.displayName} line={`@${member.username}`} />
      <Row wrap>
        <StatusBadge label={jobWithPacksLabel(role, packs)} tone={role === 'owner' ? 'primary' : 'neutral'} />
        {packs.map((pack) => (
          <StatusBadge key={pack.id} label={pack.name} />
        ))}
        <StatusBadge label={staffStatusBadgeLabel(status)} tone={staffStatusBadgeTone(status)} />
        {hasPasscode && <StatusBadge label={`Passcode v${member.passcodeVersion ?? 1}`} />}
      </Row>
      <Card>
        <KeyValueList
          items={[
            { label: 'Email', value: member.email || 'No email' },
            { label: 'Phone', value: phoneText(member.phone) || 'No phone' },
            lastRotatedAt !== null && { label: 'Passcode updated', value: formatStoreDate(lastRotatedAt) },
          ]}
        />
      </Card>
      <OfflineNotice when={!isOnline} />
      <Section title="Actions">
        {keys.length === 0 ? (
          <Text tone="muted">No management actions available for this member.</Text>
        ) : (
          <Card padded={false}>
            {keys.map((key) => {
              const [label, icon, run] = all[key];
              // Removal is shown in the danger colour just while it can be pressed; offline it is
              // muted like the other rows.
              const tone = key === 'remove' && isOnline ? 'danger' : undefined;
              return (
                <ListRow
                  key={key}
                  variant="inset"
                  dense
                  leading={<Icon name={icon} color={tone && toneInk(tone)} />}
                  title={<Text tone={tone}>{label}</Text>}
                  muted={!isOnline}
                  showChevron
                  onPress={isOnline ? () => run?.(member) : undefined}
                />
              );
            })}
          </Card>
        )}
      </Section>
    </DetailPane>
  );
}
