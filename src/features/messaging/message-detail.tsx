import type { ReactNode } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { SaleNumber } from '#features/shell/sale-number.tsx';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import { APP_CONFIG } from '#platform/app-config.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import { messageService, type StaffMessage } from '#services/messaging/message-service.ts';
import { mailboxQuery, messageStatsQuery } from '#services/messaging/queries.ts';
import {
  Banner,
  Button,
  confirm,
  DetailPane,
  IconDisc,
  KeyValueList,
  LoadState,
  ModalCloseButton,
  Row,
  Section,
  Sheet,
  Stack,
  showErrorToast,
  Text,
} from '#ui/index.ts';
import styles from './messaging.module.css';
import { WhereToLook } from './where-to-look.tsx';

interface DetailProps {
  storeId: string;
  message: StaffMessage;
  /** In a pane, not over the list. */
  embedded?: boolean;
  onClose(): void;
}

const WRITE = { refreshes: [mailboxQuery], onError: (error: unknown) => showErrorToast(errorMessage(error)) };

const isAnnouncement = ({ type }: StaffMessage): boolean => type === 'announcement';

/** What the cloud tells of somebody bears their name, but nobody has written it. */
export const senderOf = (message: StaffMessage): string =>
  isAnnouncement(message)
    ? [message.sender_first_name, message.sender_last_name].filter(Boolean).join(' ')
    : APP_CONFIG.name;

/** Payments have numbers too, but no list finds them by those. */
const NUMBERS = /((?:payment |cheque |adjustment )?#[\w-]+)/;

/** What the cloud tells of a sale leads to it, whatever day it was. */
function MessageBody({ message }: { message: StaffMessage }) {
  if (isAnnouncement(message)) return message.body;
  return message.body.split(NUMBERS).map((part, place) =>
    part.startsWith('#') ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a text's parts have nothing else
      <SaleNumber key={place} of={part.slice(1)}>
        {part}
      </SaleNumber>
    ) : (
      part
    ),
  );
}

export const MessageMark = ({ message }: { message: StaffMessage }) => (
  <IconDisc size={40} icon={isAnnouncement(message) ? 'megaphone-outline' : 'chatbubble-outline'} />
);

function Frame({
  message,
  embedded,
  onClose,
  footer,
  children,
}: DetailProps & Record<'footer' | 'children', ReactNode>) {
  const role = isAnnouncement(message) && message.sender_role;
  const content = (
    <Stack gap="lg">
      <Row align="flex-start">
        <MessageMark message={message} />
        <Stack gap={2} grow className={styles.words}>
          <Text as="h3" variant="lg" weight="bold">
            {message.subject}
          </Text>
          <Text variant="sm" tone="muted">
            {`From: ${senderOf(message)}${role ? ` (${jobLabel(role)})` : ''}`}
          </Text>
          <Text variant="sm" tone="muted">
            {formatStoreDateTime(message.created_at)}
          </Text>
        </Stack>
      </Row>
      {message.priority === 'urgent' && <Banner tone="danger">This is an urgent message</Banner>}
      <Text as="p" className={styles.words}>
        <MessageBody message={message} />
      </Text>
      {children}
    </Stack>
  );
  if (!embedded) {
    return (
      <Sheet visible title="Message" footer={footer} onClose={onClose}>
        {content}
      </Sheet>
    );
  }
  const header = (
    <Row justify="space-between">
      <Text as="h2" weight="semiBold">
        Message
      </Text>
      <ModalCloseButton label="Close" onPress={onClose} />
    </Row>
  );
  return (
    <DetailPane header={header}>
      {content}
      <Row justify="flex-end" wrap className={styles.actions}>
        {footer}
      </Row>
    </DetailPane>
  );
}

export function MessageDetail(props: DetailProps) {
  const { storeId, message, embedded, onClose } = props;
  const acknowledge = useCloudWrite(() => messageService.acknowledgeMessage(message, storeId), WRITE);
  const dismiss = useCloudWrite(() => messageService.dismissMessage(message, storeId).then(onClose), WRITE);
  const footer = (
    <>
      <WhereToLook message={message} fullWidth={!embedded} />
      <Button
        variant="dangerSoft"
        icon="trash-outline"
        title="Dismiss"
        needsNetwork
        loading={dismiss.busy}
        onPress={dismiss.run}
      />
      {!message.acknowledged_at && (
        <Button title="Acknowledge" needsNetwork loading={acknowledge.busy} onPress={acknowledge.run} />
      )}
    </>
  );
  return (
    <Frame {...props} footer={footer}>
      {message.acknowledged_at && (
        <Banner tone="success">{`You acknowledged this on ${formatStoreDateTime(message.acknowledged_at)}`}</Banner>
      )}
    </Frame>
  );
}

/** The sender's side: who has read it, and who has acknowledged it. */
export function SentMessageDetail(props: DetailProps) {
  const { storeId, message, onClose } = props;
  const stats = useCloudQuery(messageStatsQuery, { messageId: message.id });
  const remove = useCloudWrite(async () => {
    const options = { confirmText: 'Delete', destructive: true };
    if (!(await confirm('Delete this message?', "It is taken out of everybody's inbox.", options))) return;
    await messageService.deleteMessage(message.id, storeId);
    onClose();
  }, WRITE);
  const footer = (
    <Button
      variant="dangerSoft"
      size="lg"
      icon="trash-outline"
      title="Delete"
      needsNetwork
      loading={remove.busy}
      onPress={remove.run}
    />
  );
  return (
    <Frame {...props} footer={footer}>
      <LoadState of={stats}>
        {({ recipients, recipient_count, acknowledged_count }) => (
          <Section title="Recipients" hint={`${acknowledged_count} of ${recipient_count} acknowledged`}>
            <KeyValueList
              items={recipients.map(({ name, read_at, acknowledged_at }) => ({
                label: name ?? 'Staff member',
                value: (acknowledged_at && 'Acknowledged') || (read_at ? 'Read' : 'Not read yet'),
                tone: acknowledged_at ? 'success' : undefined,
              }))}
            />
          </Section>
        )}
      </LoadState>
    </Frame>
  );
}
