import { useEffect, useEffectEvent, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { attempt } from '#lib/attempt.ts';
import { canComposeMessages, messageService, type StaffMessage } from '#services/messaging/message-service.ts';
import { mailboxQuery } from '#services/messaging/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useMessageStore } from '#state/unread-stores.ts';
import {
  Button,
  EmptyState,
  FilterChip,
  FilterToolbarRow,
  ListPane,
  ListRow,
  type ListRowProps,
  LoadState,
  MasterDetailShell,
  PATTERN_B_MASTER_WIDTH,
  PATTERN_B_SPLIT_MIN,
  Page,
  useMasterDetailSplit,
  VirtualList,
} from '#ui/index.ts';
import { ComposeModal } from './compose-modal.tsx';
import { ageLabel } from './history-text.ts';
import { MessageDetail, MessageMark, SentMessageDetail, senderOf } from './message-detail.tsx';

const MESSAGES_FILTER_CHIPS = [
  { key: 'all', label: 'All', empty: 'No messages yet' },
  { key: 'unread', label: 'Unread', empty: 'Nothing unread' },
  { key: 'activity', label: 'Activity', empty: 'Nothing sent or dismissed yet' },
] as const;

type Filter = (typeof MESSAGES_FILTER_CHIPS)[number];

function standingOf(message: StaffMessage, isSent: boolean): Pick<ListRowProps, 'note' | 'noteTone'> {
  if (isSent || message.dismissed_at) return { note: isSent ? 'Sent' : 'Dismissed' };
  if (message.acknowledged_at) return {};
  if (message.priority === 'urgent') return { note: 'Urgent', noteTone: 'danger' };
  if (message.priority === 'high') return { note: 'High', noteTone: 'warning' };
  return message.read_at ? {} : { note: 'New', noteTone: 'primary' };
}

/** Keeps the list and the menu's badge in step, whichever of them learns of a message first. */
function useMailbox(storeId: string, withSent: boolean) {
  const mailbox = useCloudQuery(mailboxQuery, storeId ? { storeId, withSent } : null);
  const badge = useMessageStore((state) => state.unreadCount);
  const unread = mailbox.data?.received.filter(({ read_at, dismissed_at }) => !read_at && !dismissed_at).length;
  const catchUp = useEffectEvent((count: number) => unread !== undefined && count > unread && mailbox.reload());
  useEffect(() => void catchUp(badge), [badge]);
  useEffect(() => {
    if (unread !== undefined) useMessageStore.getState().setUnreadCount(unread);
  }, [unread]);
  return mailbox;
}

export function MessagesScreen() {
  const storeId = useAuthStore((state) => state.selectedStore?.id) ?? '';
  const mayCompose = canComposeMessages(usePermission().role);
  const isSplit = useMasterDetailSplit(PATTERN_B_SPLIT_MIN);
  const mailbox = useMailbox(storeId, mayCompose);
  const [filter, setFilter] = useState<Filter>(MESSAGES_FILTER_CHIPS[0]);
  const [selectedId, setSelectedId] = useState<string>();
  const [composing, setComposing] = useState(false);

  const { received = [], sent = [] } = mailbox.data ?? {};
  const inbox = received.filter(({ dismissed_at }) => !dismissed_at);
  const lists = {
    all: inbox,
    unread: inbox.filter(({ read_at }) => !read_at),
    activity: [...sent, ...received.filter(({ dismissed_at }) => dismissed_at)].sort((a, b) =>
      b.created_at.localeCompare(a.created_at),
    ),
  };
  const selected = [...received, ...sent].find(({ id }) => id === selectedId);

  async function open(message: StaffMessage): Promise<void> {
    setSelectedId(message.id);
    if (message.read_at || sent.includes(message)) return;
    await attempt('[Messages] Could not mark as read', async () => {
      await messageService.markAsRead(message, storeId);
      await mailbox.reload();
    });
  }

  function choose(next: Filter): void {
    setFilter(next);
    if (next.key === 'activity') setSelectedId(undefined);
  }

  const chips = (
    <FilterToolbarRow accessibilityLabel="Filter messages">
      {MESSAGES_FILTER_CHIPS.map((chip) => (
        <FilterChip
          key={chip.key}
          label={chip.label}
          count={mailbox.data ? lists[chip.key].length : mailbox.loading ? null : undefined}
          selected={chip === filter}
          onPress={() => choose(chip)}
        />
      ))}
    </FilterToolbarRow>
  );
  const list = (
    <ListPane header={chips} onRefresh={mailbox.reload}>
      <LoadState of={mailbox} isEmpty={() => lists[filter.key].length === 0} empty={filter.empty}>
        {() => (
          <VirtualList
            label="Messages"
            rows={lists[filter.key]}
            renderRow={(message) => (
              <ListRow
                variant="inset"
                leading={<MessageMark message={message} />}
                title={message.subject}
                subtitle={`${senderOf(message)} · ${ageLabel(message.created_at)}`}
                {...standingOf(message, sent.includes(message))}
                selected={message === selected}
                onPress={() => void open(message)}
              />
            )}
          />
        )}
      </LoadState>
    </ListPane>
  );
  const Detail = selected && sent.includes(selected) ? SentMessageDetail : MessageDetail;
  const detail = selected && (
    <Detail
      key={selected.id}
      storeId={storeId}
      message={selected}
      embedded={isSplit}
      onClose={() => setSelectedId(undefined)}
    />
  );

  return (
    <Page
      subtitle="Announcements & notifications"
      scrollable={false}
      actions={
        mayCompose && (
          <Button
            size="chrome"
            icon="create-outline"
            aria-label="New Message"
            needsNetwork
            title={isSplit ? 'New Message' : 'New'}
            onPress={() => setComposing(true)}
          />
        )
      }
    >
      <MasterDetailShell
        splitMinWidth={PATTERN_B_SPLIT_MIN}
        masterFixedWidth={PATTERN_B_MASTER_WIDTH}
        resizable={false}
        hasSelection={isSplit && Boolean(selected)}
        first={inbox[0]}
        // Unlike one that somebody chose, it does not count as read.
        openFirst={(message) => setSelectedId(message?.id)}
        master={list}
        detail={isSplit && detail}
        emptyDetail={
          <EmptyState
            icon="chatbubble-ellipses-outline"
            title="Select a message"
            description="Choose a row to read the full announcement and acknowledge it."
          />
        }
      />
      {!isSplit && detail}
      {composing && (
        <ComposeModal
          storeId={storeId}
          onClose={() => setComposing(false)}
          onSent={() => {
            setComposing(false);
            choose(MESSAGES_FILTER_CHIPS[2]);
            void mailbox.reload();
          }}
        />
      )}
    </Page>
  );
}
