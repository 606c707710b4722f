/*
 * Shows the stored notification history and lets the user clear it or copy it as text. One local
 * read feeds it all: isOfSync splits the entries, so those about people become cards while those
 * of the sync shrink to a single line, and the unsplit list becomes the copy buffer. Being shown
 * marks the notification store as read. The unread message count comes from another store and only
 * brings up a banner that leads to the messages page.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { copyText } from '#platform/share.ts';
import {
  isOfSync,
  type NotificationHistoryItem,
  notificationHistoryService,
} from '#services/messaging/notification-history.ts';
import { useMessageStore, useNotificationStore } from '#state/unread-stores.ts';
import {
  Banner,
  Button,
  Card,
  CollapsibleSection,
  confirm,
  EmptyState,
  FORM_SCREEN_SETTINGS_MAX_WIDTH,
  Icon,
  type IconName,
  LoadState,
  Page,
  Row,
  Stack,
  showErrorToast,
  showInfo,
  Text,
  type Tone,
  toneInk,
  useAction,
  useOnShown,
} from '#ui/index.ts';
import { ageLabel, copyBufferOf, entryWords } from './history-text.ts';
import styles from './messaging.module.css';

/**
 * Icon and tone by entry type. A type that is not listed still renders, as Entry falls back to a
 * neutral notifications icon.
 */
const LOOKS: Record<string, [IconName, Tone]> = {
  role_changed: ['swap-horizontal-outline', 'primary'],
  suspended: ['pause-circle-outline', 'warning'],
  unsuspended: ['play-circle-outline', 'success'],
  removed: ['person-remove-outline', 'danger'],
  sync: ['sync-outline', 'primary'],
};

/**
 * The word shown for each stored action. An action without one is shown by its raw key: 'tapped'
 * reads "Opened", but an unlisted 'expired' would read "expired".
 */
const ACTIONS: Record<string, string> = {
  received: 'Received',
  synced: 'Synced',
  dismissed: 'Dismissed',
  tapped: 'Opened',
};

/**
 * The name in the middle is also the React key of its row, so two entries must not share one.
 */
const PLANNED: [icon: IconName, name: string, description: string][] = [
  ['alert-circle-outline', 'Low stock alerts', 'Get notified when products run low'],
  ['trophy-outline', 'Sales milestones', 'Celebrate achievements and goals'],
  ['people-outline', 'Staff activity', 'Team logins, sales, and actions'],
  ['megaphone-outline', 'System announcements', 'Updates and new features'],
  ['star-outline', 'Customer feedback', 'Reviews and ratings'],
  ['card-outline', 'Payment alerts', 'Transaction confirmations'],
  ['options-outline', 'Custom preferences', "Control what you're notified about"],
];

/**
 * The colour is set on the span around the icon, since Icon is given nothing but its name here.
 */
const Mark = ({ icon, tone }: { icon: IconName; tone: Tone }) => (
  <span className={styles.mark} style={{ color: toneInk(tone) }}>
    <Icon name={icon} />
  </span>
);

function Entry({ entry }: { entry: NotificationHistoryItem }) {
  const { type, action, receivedAt, storeName } = entry;
  const { title, body } = entryWords(entry);
  // Destructuring undefined would throw, so a type without a look needs this pair.
  const [icon, tone] = LOOKS[type] ?? ['notifications-outline', 'neutral'];
  return (
    <Card>
      <Row align="flex-start">
        <Mark icon={icon} tone={tone} />
        <Stack gap={2} grow className={styles.words}>
          <Text weight="semiBold">{title}</Text>
          {body && (
            <Text variant="sm" lines={2}>
              {body}
            </Text>
          )}
          <Text variant="sm" tone="muted" lines={1}>
            {ageLabel(receivedAt)} ·{' '}
            <Text variant="sm" tone={action === 'synced' ? 'success' : 'muted'}>
              {ACTIONS[action] ?? action}
            </Text>
            {storeName && ` · ${storeName}`}
          </Text>
        </Stack>
      </Row>
    </Card>
  );
}

/** What the sync does all day is one line: its newest event. */
function SyncLine({ events }: { events: NotificationHistoryItem[] }) {
  // Counts on the list coming newest first, as just the first event is read; the filter in the
  // screen keeps the order it is given. Without sync events this is undefined and nothing is
  // drawn.
  const [newest] = events;
  return newest ? (
    <Text variant="sm" tone="muted">
      Sync · {entryWords(newest).title} · {ageLabel(newest.receivedAt)}
    </Text>
  ) : null;
}

/**
 * Both outcomes end in a message to the user. The error is logged and not thrown again, which is
 * why the Copy button can drop the promise with void.
 */
async function copyLog(text: string): Promise<void> {
  try {
    await copyText(text);
    showInfo('Copied', 'Debug log copied to clipboard');
  } catch (error) {
    console.error('[NotificationsScreen] Failed to copy debug log', error);
    showInfo('Copy failed', 'Could not copy to clipboard. Native module may be missing.');
  }
}

/**
 * Depends on no props or state, so one element made at load serves every render. LoadState gets it
 * as the view for an empty history.
 */
const NO_ACTIVITY = (
  <EmptyState
    icon="notifications-off-outline"
    title="No recent activity"
    description="Push notifications and sync events will appear here"
  />
);

export function NotificationsScreen() {
  const unreadMessages = useMessageStore((state) => state.unreadCount);
  // history.reload reads the entries anew. Both the page's refresh and a successful clear call it.
  const history = useLocalQuery((db) => notificationHistoryService.getAll(db), [], { once: true });
  // getState reaches the store without subscribing to it, so marking everything as read doesn't
  // render this screen again through that store.
  useOnShown(() => useNotificationStore.getState().markAllAsRead());
  const clear = useAction(async () => {
    const question = 'Are you sure you want to clear all notification history?';
    // Declining ends the action here, before anything is deleted.
    if (!(await confirm('Clear History', question, { confirmText: 'Clear', destructive: true }))) return;
    // The two handlers exclude each other: a clear that worked reloads the list, and one that
    // failed shows its error without reloading. The second handler covers clearAll alone, so an
    // error of the reload would not reach this toast.
    await notificationHistoryService.clearAll().then(history.reload, (error) => showErrorToast(errorMessage(error)));
  });
  // Takes the whole list, sync events included, though the cards leave those out. With no data an
  // empty list goes in, because the debug section is also drawn after a failed read.
  const buffer = copyBufferOf(history.data ?? []);
  // Counted for the badge alone. Of 5 entries with 2 of the sync it shows 3. With sync entries
  // only, the count of 0 is turned into undefined, so that no badge with a zero appears.
  const forPeople = history.data?.filter((entry) => !isOfSync(entry));

  return (
    <Page maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH} onRefresh={history.reload}>
      {unreadMessages > 0 && (
        // The status glyph leads here for them too.
        <Banner
          action={
            <Button size="sm" variant="secondary" title="Open messages" onPress={() => router.push('/messages')} />
          }
        >
          {counted(unreadMessages, 'unread message')}
        </Banner>
      )}
      <CollapsibleSection
        title="Recent Activity"
        icon="pulse-outline"
        iconTone="primary"
        badge={forPeople?.length || undefined}
        defaultExpanded
      >
        <LoadState of={history} empty={NO_ACTIVITY}>
          {(entries) => (
            <Stack gap="sm">
              {entries
                .filter((entry) => !isOfSync(entry))
                .map((entry) => (
                  <Entry key={entry.id} entry={entry} />
                ))}
              <SyncLine events={entries.filter(isOfSync)} />
              <Button variant="dangerSoft" icon="trash-outline" title="Clear History" onPress={clear.run} />
              <Text variant="sm" tone="muted" align="center">
                History auto-clears after 7 days or 50 items
              </Text>
            </Stack>
          )}
        </LoadState>
      </CollapsibleSection>
      {/* Below a list that is still coming they would be pushed about. */}
      {(history.data || history.error) && (
        <>
          <CollapsibleSection
            title="Debug Copy Buffer"
            subtitle="Raw notification log to share with support"
            icon="code-slash-outline"
            iconTone="neutral"
            defaultExpanded={false}
          >
            <Stack>
              <Row justify="space-between">
                <Text tone="muted">Select and copy the text below</Text>
                <Button variant="secondary" icon="copy-outline" title="Copy" onPress={() => void copyLog(buffer)} />
              </Row>
              <Text as="p" variant="sm" mono className={styles.words}>
                {buffer}
              </Text>
            </Stack>
          </CollapsibleSection>
          <CollapsibleSection
            title="Coming Soon"
            subtitle="Planned notification features"
            icon="rocket-outline"
            iconTone="warning"
            defaultExpanded={false}
          >
            <Stack>
              <Text tone="muted">
                We're working on powerful notification features to keep you informed about your store.
              </Text>
              {PLANNED.map(([icon, name, description]) => (
                <Row key={name}>
                  <Mark icon={icon} tone="neutral" />
                  <Stack gap={2}>
                    <Text weight="semiBold">{name}</Text>
                    <Text variant="sm" tone="muted">
                      {description}
                    </Text>
                  </Stack>
                </Row>
              ))}
            </Stack>
          </CollapsibleSection>
        </>
      )}
    </Page>
  );
}
