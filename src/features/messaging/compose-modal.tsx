import { useState } from 'react';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { counted } from '#lib/quantity.ts';
import { toggled } from '#lib/values.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { isDeviceOffline, isServerUnreachableError } from '#services/cloud/api-failures.ts';
import { type MessagePriority, messageService } from '#services/messaging/message-service.ts';
import { mailboxQuery } from '#services/messaging/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Avatar,
  Button,
  confirmLeave,
  FilterChip,
  HorizontalCarouselScrollView,
  Icon,
  LinkButton,
  Pressable,
  Row,
  Sheet,
  Spinner,
  Stack,
  showInfo,
  Text,
  TextArea,
  TextField,
  useAction,
} from '#ui/index.ts';
import styles from './messaging.module.css';

const PRIORITIES = [
  ['normal', 'Normal'],
  ['high', 'High'],
  ['urgent', 'Urgent'],
] as const;

const MAYBE_SENT = 'Your message may have been sent. Send it again, also with changes: nobody gets it twice.';

/** Mounted for one message: closing it forgets what was typed. */
export function ComposeModal({ storeId, onClose, onSent }: { storeId: string; onClose(): void; onSent(): void }) {
  const [formId] = useState(newSyncUuid);
  const userId = useAuthStore((state) => state.user?.id);
  const members = useLocalQuery((db) => staffService.listMembers(storeId, db), [storeId]);
  const [leftOut, setLeftOut] = useState<string[]>([]);
  const [priority, setPriority] = useState<MessagePriority>('normal');
  const [subject, setSubject] = useState('');
  const [body, setBody] = useState('');
  const [tried, setTried] = useState(false);

  const candidates = (members.data ?? []).filter((member) => member.userId !== userId && member.status === 'active');
  const chosen = candidates.map(({ memberId }) => memberId).filter((id) => !leftOut.includes(id));
  const toAll = chosen.length > 0 && chosen.length === candidates.length;
  const isComplete = chosen.length > 0 && subject.trim() !== '' && body.trim() !== '';

  const close = () => confirmLeave(Boolean(subject.trim() || body.trim()), onClose);

  const send = useAction(async () => {
    setTried(true);
    if (!isComplete) return;
    try {
      const text = { subject: subject.trim(), body: body.trim() };
      const recipientMemberIds = toAll ? [] : chosen;
      const message = { storeId, type: 'announcement', ...text, priority, recipientMemberIds } as const;
      await messageService.createMessage(message, formId);
    } catch (error) {
      console.error('[ComposeModal] Failed to send:', error);
      if (isServerUnreachableError(error) && !isDeviceOffline(error)) {
        void refreshQueries(mailboxQuery);
        return showInfo('No answer', MAYBE_SENT);
      }
      return showInfo('Error', 'Failed to send message');
    }
    onSent();
    const audience = toAll ? 'all staff members' : counted(chosen.length, 'recipient');
    showInfo('Sent!', `Your message has been sent to ${audience}`);
  });

  const footer = (
    <>
      <Button variant="secondary" title="Cancel" disabled={send.busy} onPress={close} />
      <Button title="Send" needsNetwork unfinished={!isComplete} loading={send.busy} onPress={send.run} />
    </>
  );
  return (
    <Sheet visible title="New Message" width={560} busy={send.busy} footer={footer} onClose={close}>
      <Stack gap="sm">
        <Row justify="space-between">
          <Text weight="semiBold">
            Recipients <Text tone="muted" numeric>{`${chosen.length}/${candidates.length}`}</Text>
          </Text>
          <LinkButton onPress={() => setLeftOut(toAll ? chosen : [])}>
            {toAll ? 'Deselect All' : 'Select All'}
          </LinkButton>
        </Row>
        {members.loading && <Spinner />}
        {!members.loading && candidates.length === 0 && <Text tone="muted">No staff members</Text>}
        <HorizontalCarouselScrollView>
          {candidates.map(({ memberId, displayName, username, role }) => {
            const isChosen = chosen.includes(memberId);
            return (
              <Pressable
                key={memberId}
                className={styles.recipient}
                aria-pressed={isChosen}
                onPress={() => setLeftOut(toggled(leftOut, memberId))}
              >
                <Avatar name={displayName || username} seed={memberId} size={40} />
                {isChosen && <Icon name="checkmark-circle" size={18} className={styles.check} />}
                <Text variant="sm" weight="semiBold" lines={1}>
                  {displayName || username}
                </Text>
                <Text variant="xs" tone="muted" lines={1}>
                  {jobLabel(role)}
                </Text>
              </Pressable>
            );
          })}
        </HorizontalCarouselScrollView>
        {tried && chosen.length === 0 && (
          <Text role="alert" variant="sm" tone="danger">
            Choose who gets it
          </Text>
        )}
      </Stack>
      <Row wrap gap="sm" role="group" aria-label="Priority">
        <Text weight="semiBold">Priority</Text>
        {PRIORITIES.map(([key, label]) => (
          <FilterChip
            key={key}
            label={label}
            className={styles.priority}
            data-priority={key}
            selected={key === priority}
            onPress={() => setPriority(key)}
          />
        ))}
      </Row>
      <TextField
        label="Subject"
        labelAt="hidden"
        placeholder="Subject"
        maxLength={200}
        error={tried && !subject.trim() ? 'Write a subject' : null}
        value={subject}
        onChange={setSubject}
      />
      <TextArea
        label="Message"
        labelAt="hidden"
        placeholder="Write your message…"
        rows={5}
        error={tried && !body.trim() ? 'Write a message' : null}
        value={body}
        onChange={setBody}
      />
    </Sheet>
  );
}
