/*
 * Draws the main sync screen from one combined local read. SyncScreen runs readSync and hands the
 * result to useHeading for the title, to WaitingPanel for the queue, and to the body. The body
 * shows review cards when there are some, and otherwise the recent cycles. Download trouble takes
 * another path: DownloadNotice and useHeading read it from the attention store, so it can show
 * before the local read has finished.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatRecentTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { countKeptHere } from '#services/outbox/kept-here.ts';
import { countChangesWaiting, countUnderWay, type Decider } from '#services/outbox/whole-changes.ts';
import {
  entityTypeLabel,
  resolveSyncQueueKind,
  syncQueueDetail,
  syncQueueHeadline,
} from '#services/sync/health/queue-kind.ts';
import {
  getOwnerSyncStatusSnapshot,
  type OutboundStatusItem,
  sumUnsentSales,
  uploadsUnderWay,
} from '#services/sync/health/status.ts';
import { describeTrouble } from '#services/sync/health/trouble.ts';
import { listReviewCards, reviewIntro } from '#services/sync/review/review-cards.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  getPendingPullUserMessage,
  isDeviceUpdateAttention,
  openDeviceSyncRecoveryWizard,
  useSyncAttentionStore,
} from '#state/sync-attention-store.ts';
import {
  Banner,
  Button,
  CountBadge,
  EmptyState,
  IconButton,
  ListRow,
  LoadState,
  Panel,
  Text,
  Total,
  WORDS_TO_COME,
  WorkPage,
} from '#ui/index.ts';
import { actionsFor } from './decide.ts';
import { RecentCycles } from './recent-cycles.tsx';
import { ReviewCards } from './review-card.tsx';
import { OutboundUploadRow, WaitsForOthers } from './status-rows.tsx';
import { SyncNowButton } from './sync-now-button.tsx';
import { useDecider, useSyncAccess } from './use-sync-access.ts';

const LEFT_HERE = 'What was left on this device alone stays here.';

/**
 * Gathers all that the screen shows in one result, so heading, panel and body speak of the same
 * read. If one of the five reads fails, the whole promise rejects and no partial result is
 * returned.
 */
async function readSync(storeId: string | null, decider: Decider, db?: LocalDb) {
  const [status, changes, cards, sales, keptHere] = await Promise.all([
    getOwnerSyncStatusSnapshot(undefined, decider, db),
    countChangesWaiting(decider, db),
    listReviewCards(decider, db),
    sumUnsentSales(storeId, decider, db),
    countKeptHere(db),
  ]);
  // The count comes from the change totals and the rows from the status snapshot. The snapshot may
  // be cut short, so the number of rows can't stand in for the count.
  const waitingCount = countUnderWay(changes);
  return { ...status, changes, cards, sales, keptHere, waiting: uploadsUnderWay(status.outbound), waitingCount };
}

/**
 * Derived from readSync, so a field added there is known here without a second declaration.
 */
type Sync = Awaited<ReturnType<typeof readSync>>;

/** Cycles that come and go don't change it: a title that flickers can't be read. */
function useHeading(sync: Sync | undefined) {
  // Both hooks must stay above the early return below, since React needs the same hooks in the
  // same order on each render.
  const { isOnline } = useNetworkStatus();
  const { hasPendingPull, reason, trouble } = useSyncAttentionStore();
  if (!sync) return { title: 'Sync', subtitle: WORDS_TO_COME };
  const { changes: summary, cards, pull, keptHere } = sync;
  // From here on the order of the checks is the order of urgency, and the first match wins. With 1
  // change to review and 4 still uploading, the title speaks of the review.
  if (summary.needsReview > 0) return { title: syncQueueHeadline('review', summary), subtitle: reviewIntro(cards) };
  const deviceUpdate = hasPendingPull && isDeviceUpdateAttention(reason);
  const kind = resolveSyncQueueKind({ isOnline, isSyncing: false, deviceUpdate, summary });
  // Past this line the user's own queue is healthy, so the titles below may say that things are
  // saved.
  if (kind !== 'healthy') return { title: syncQueueHeadline(kind, summary), subtitle: syncQueueDetail(kind) };
  // Changes of others still wait on this device, so the title vouches only for the user's own.
  if (summary.needsManager + summary.ofOthers > 0) return { title: 'Your own changes are saved online' };
  // Uploads are fine but downloads are in trouble. The title therefore speaks of sales alone and
  // gives no last sync time.
  if (trouble?.downloadsSince) return { title: 'Your sales are saved online' };
  // Ends with a space so that the next sentence can follow directly; without a recorded sync it is
  // empty and that sentence stands alone.
  const lastSync = pull.lastSuccessfulSyncAt ? `Last sync ${formatRecentTime(pull.lastSuccessfulSyncAt)}. ` : '';
  if (keptHere > 0) return { title: 'All else is saved online', subtitle: `${lastSync}${LEFT_HERE}` };
  return { title: 'Everything is saved online', subtitle: `${lastSync}Nothing needs your choice.` };
}

/**
 * Warns about downloads that are pending or failing. The button for repairing the device appears
 * only when the reason is one that asks for a device update.
 */
function DownloadNotice() {
  const { hasPendingPull, reason, upgradeMessage, trouble } = useSyncAttentionStore();
  const { isOnline } = useNetworkStatus();
  // Being offline gets no notice of its own here, as the heading takes the connection into account
  // already. The value is false when nothing is pending, which ends in no banner.
  const pending = hasPendingPull && reason !== 'offline' && getPendingPullUserMessage(reason, upgradeMessage);
  // The trouble names its cause; "Check your connection" would be no help.
  const message = isOnline && trouble && !isDeviceUpdateAttention(reason) ? describeTrouble(trouble) : pending;
  if (!message) return null;
  const fix = <Button size="sm" variant="secondary" title="Fix device" onPress={openDeviceSyncRecoveryWizard} />;
  return (
    <Banner tone="warning" action={isDeviceUpdateAttention(reason) && fix}>
      {message}
    </Banner>
  );
}

/**
 * Splits the queue by whether an upload will still go up. One that will is a plain row without
 * buttons; one that won't gets the full row with the handlers from actionsFor.
 */
function WaitingUpload({ item, canManageQueue }: { item: OutboundStatusItem; canManageQueue: boolean }) {
  if (!item.willUpload) return <OutboundUploadRow item={item} canManageQueue={canManageQueue} {...actionsFor(item)} />;
  return (
    <ListRow
      title={item.entityLabel}
      subtitle={item.updatedHint ?? entityTypeLabel(item.entityType)}
      detail={`Queued ${formatRecentTime(item.createdAt)}`}
      note={item.syncStatus === 'failed' && 'Retrying'}
      noteTone="warning"
    />
  );
}

/**
 * Stays mounted while the read is under way. Until then it shows neither rows nor the empty state,
 * since "Nothing waits" may be claimed only once the data is there.
 */
function WaitingPanel({ sync }: { sync: Sync | undefined }) {
  const { canManageQueue } = useSyncAccess();
  const currency = useTillCurrency();
  // Used for the badge, for the button's weight and for the remainder. With a count of 120 and 100
  // rows in a truncated list, the last line says "and 20 more".
  const count = sync?.waitingCount ?? 0;
  const sales = sync?.sales.count ?? 0;
  return (
    <Panel
      title={<>Waiting to upload {count > 0 && <CountBadge count={count} max={9999} />}</>}
      footer={
        <>
          {sales > 0 && (
            <Total label="Safe here" note={counted(sales, 'sale')} cents={sync?.sales.cents} currency={currency} />
          )}
          <SyncNowButton size="next" fullWidth variant={count > 0 ? 'primary' : 'secondary'} />
        </>
      }
    >
      {sync?.waiting.map((item) => (
        <WaitingUpload key={item.id} item={item} canManageQueue={canManageQueue} />
      ))}
      {sync?.outboundTruncated && <Text tone="muted">and {count - sync.waiting.length} more</Text>}
      {sync && count <= 0 && (
        <EmptyState
          icon="checkmark"
          title={sync.cards.length + sync.changes.ofOthers > 0 ? 'Nothing else waits' : 'Nothing waits'}
          description="New sales go up by themselves."
        />
      )}
    </Panel>
  );
}

export function SyncScreen() {
  // Null when no store is selected; readSync accepts that and passes it on to the sum of unsent
  // sales.
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? null);
  const decider = useDecider();
  // The store and the decider are dependencies because both shape the result: another user may see
  // other cards and counts.
  const sync = useLocalQuery((db) => readSync(storeId, decider, db), [storeId, decider], {
    also: ['sync_queue', 'audit_logs'],
  });
  // useHeading is a hook although it is called within the markup. It must run on every render, so
  // it can't be moved behind a condition.
  return (
    <WorkPage
      {...useHeading(sync.data)}
      keepSubtitle
      follow="after"
      onBack={useSafeBackHandler()}
      actions={
        <IconButton
          icon="information-circle-outline"
          label="Sync status"
          onPress={() => router.push('/settings/sync-status')}
        />
      }
      panel={<WaitingPanel sync={sync.data} />}
    >
      <DownloadNotice />
      <WaitsForOthers changes={sync.data?.changes} />
      <LoadState of={sync}>
        {({ cards, activity }) =>
          cards.length > 0 ? <ReviewCards cards={cards} /> : <RecentCycles activity={activity} />
        }
      </LoadState>
    </WorkPage>
  );
}
