/*
 * Draws the sync page of the till: what is not uploaded yet, what needs a choice, how the last
 * sync went, and the means to share or repair it. The screen checks access first and mounts the
 * reading part for those who may view. That part builds a signal from the attention store, gives
 * it to one query on the local database, and passes the combined result down. The notices, the
 * summary and the upload list draw from that one result, so their figures belong to the same
 * reading.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { countChangesWaiting, countUnderWay, type Decider } from '#services/outbox/whole-changes.ts';
import { collectSupportEnvironment, formatSupportEnvironmentLines } from '#services/support/environment.ts';
import { getSyncLeaderStatusSnapshot, SECONDARY_TAB_SYNC_MESSAGE } from '#services/sync/engine/leader.ts';
import { describeParityRepairState, getAnomalyBannerMessage } from '#services/sync/health/anomaly-rules.ts';
import { useSyncAnomalyStore } from '#services/sync/health/anomaly-store.ts';
import { syncQueueHeadline } from '#services/sync/health/queue-kind.ts';
import { buildOwnerSyncShareText } from '#services/sync/health/share-text.ts';
import {
  getOwnerSyncStatusSnapshot,
  type OwnerSyncStatus,
  type PullSignal,
  sumUnsentSales,
  uploadsUnderWay,
} from '#services/sync/health/status.ts';
import { listReviewCards, reviewIntro } from '#services/sync/review/review-cards.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import { getPendingPullUserMessage, useSyncAttentionStore } from '#state/sync-attention-store.ts';
import {
  Banner,
  Button,
  Card,
  EmptyState,
  Grid,
  KeyValueList,
  LoadState,
  Page,
  Row,
  Section,
  Stack,
  showErrorToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { actionsFor } from './decide.ts';
import { DeviceStorageSection, RescueSection, StorageProtection } from './device-sections.tsx';
import { RecentCycles } from './recent-cycles.tsx';
import { OutboundUploadRow, WaitsForOthers } from './status-rows.tsx';
import { SyncNowButton } from './sync-now-button.tsx';
import { SyncStatusIcon } from './sync-status-icon.tsx';
import { timeText } from './time-text.ts';
import { useDecider, useSyncAccess } from './use-sync-access.ts';

/**
 * The four reads run side by side, and if one rejects the whole status fails, so no half-filled
 * status is returned. Each gets the same `decider`, so that all of them count for the same person.
 */
async function readStatus(signal: PullSignal, storeId: string | null, decider: Decider, db?: LocalDb) {
  const [status, changes, cards, sales] = await Promise.all([
    getOwnerSyncStatusSnapshot(signal, decider, db),
    countChangesWaiting(decider, db),
    listReviewCards(decider, db),
    sumUnsentSales(storeId, decider, db),
  ]);
  // The added fields come after the spread, so they win over fields of the same name in the
  // snapshot. `waiting` is derived from the snapshot's own outbound list and not read a second
  // time.
  return { ...status, changes, cards, sales, waiting: uploadsUnderWay(status.outbound) };
}

/**
 * Follows what readStatus returns, so a field added there reaches the components without a second
 * declaration.
 */
type Status = Awaited<ReturnType<typeof readStatus>>;

async function textOf(status: OwnerSyncStatus): Promise<string> {
  // Taken from the store at the moment of sharing, as this runs outside a render. With no store
  // selected, both the id and the name are passed on as undefined.
  const { selectedStore: store } = useAuthStore.getState();
  const environmentLines = formatSupportEnvironmentLines(await collectSupportEnvironment());
  return buildOwnerSyncShareText(status, { storeId: store?.id, storeName: store?.name, environmentLines });
}

async function shareStatus(status: OwnerSyncStatus): Promise<void> {
  try {
    // The promise is handed over without an await, so shareText is called before the support
    // environment has been collected, not after it.
    await shareText('Tavo POS Sync Status', textOf(status));
  } catch (error) {
    showErrorToast(errorMessage(error, 'Could not share the status'));
  }
}

function Notices({ changes, cards }: Pick<Status, 'changes' | 'cards'>) {
  // The anomaly banner needs an active anomaly without pending errors in its details: a count of
  // 0, or no details at all, lets it show, while a count of 2 hides it.
  const { isAnomalyActive, anomalyDetails, resolutionState } = useSyncAnomalyStore();
  const review = (
    <Button size="sm" variant="secondary" title="Review" onPress={() => router.push('/settings/sync-review')} />
  );
  return (
    <>
      {changes.needsReview > 0 && (
        <Banner tone="warning" title={syncQueueHeadline('review', changes)} action={review}>
          {reviewIntro(cards)}
        </Banner>
      )}
      <WaitsForOthers changes={changes} />
      <StorageProtection />
      {isAnomalyActive && !anomalyDetails?.pendingErrorsCount && (
        <Banner icon="sync-outline" title={getAnomalyBannerMessage(anomalyDetails)}>
          {describeParityRepairState(resolutionState)}
        </Banner>
      )}
      {getSyncLeaderStatusSnapshot() === 'secondary' && <Banner>{SECONDARY_TAB_SYNC_MESSAGE}</Banner>}
    </>
  );
}

function Overview({ status }: { status: Status }) {
  const { changes, sales, pull } = status;
  const currency = useTillCurrency();
  // With no unsent sales this is false, and the list below then leaves the row out. With 3 of them
  // the row shows the figure 3, a dot and their formatted sum. `as const` keeps the tone a
  // literal, as it would otherwise widen to string.
  const unsent = sales.count > 0 && {
    label: 'Sales not online yet',
    value: `${sales.count} · ${formatCurrency(sales.cents, currency)}`,
    tone: 'danger' as const,
  };
  const share = useAction(() => shareStatus(status));
  return (
    <Section title="How it stands">
      <Card>
        <Stack>
          <KeyValueList
            items={[
              ...(unsent ? [unsent] : []),
              { label: 'Waiting', value: countUnderWay(changes) },
              { label: 'Need a choice', value: changes.needsReview + changes.needsManager },
              { label: 'Last successful sync', value: timeText(pull.lastSuccessfulSyncAt) },
            ]}
          />
          {pull.lastFailureMessage && (
            <Text variant="sm" tone="danger">
              {pull.lastFailureMessage}
            </Text>
          )}
          {pull.hasPendingPullSignal && (
            <Text variant="sm" tone="muted">
              {pull.note}
            </Text>
          )}
          <Row wrap>
            <SyncNowButton />
            <Button variant="secondary" title="Quick Fix" onPress={openQuickFixAssistant} />
            <Button variant="ghost" icon="share-outline" title="Share" loading={share.busy} onPress={share.run} />
          </Row>
        </Stack>
      </Card>
    </Section>
  );
}

function Details({ status }: { status: Status }) {
  const { canManageQueue, canManageStorage } = useSyncAccess();
  const { waiting, activity, changes } = status;
  // Decides the wording when the upload list is empty. With 2 changes of others and nothing else,
  // 0 + 0 + 2 > 0 holds, and the text says that nothing else waits instead of claiming that
  // nothing waits at all.
  const isAnyLeft = changes.needsReview + changes.needsManager + changes.ofOthers > 0;
  return (
    <Grid min={400} gap="group" align="start">
      <Stack gap="group">
        <Overview status={status} />
        <Section title="Waiting to upload" hint={status.outboundTruncated ? `The first ${waiting.length}` : undefined}>
          <Card>
            {waiting.length === 0 && (
              <Text tone="muted">{isAnyLeft ? 'Nothing else waits' : 'Nothing waits'} on this device.</Text>
            )}
            {waiting.map((item) => (
              <OutboundUploadRow key={item.id} item={item} canManageQueue={canManageQueue} {...actionsFor(item)} />
            ))}
          </Card>
        </Section>
      </Stack>
      <Stack gap="group">
        <RescueSection canRestore={canManageQueue} />
        <DeviceStorageSection canManage={canManageStorage} />
        <Section title="Recent activity">
          <RecentCycles activity={activity} />
        </Section>
      </Stack>
    </Grid>
  );
}

function OutletStatus() {
  const { hasPendingPull, reason, upgradeMessage } = useSyncAttentionStore();
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? null);
  const decider = useDecider();
  // A new object on each render, so the query depends on its three values instead: listing the
  // object itself would make the dependencies differ every time. `decider` can be listed whole
  // because useDecider memoizes it.
  const signal = {
    hasPendingPullSignal: hasPendingPull,
    pendingPullReason: reason,
    pendingPullMessage: getPendingPullUserMessage(reason, upgradeMessage),
  };
  const status = useLocalQuery(
    (db) => readStatus(signal, storeId, decider, db),
    [...Object.values(signal), storeId, decider],
    { also: ['sync_queue', 'audit_logs'] },
  );
  return (
    <LoadState of={status}>
      {(status) => (
        <>
          <Notices changes={status.changes} cards={status.cards} />
          <Details status={status} />
        </>
      )}
    </LoadState>
  );
}

export function SyncStatusScreen() {
  // Without the right to view, OutletStatus is not mounted, so its query does not run at all.
  const { canView } = useSyncAccess();
  return (
    <Page onBack={useSafeBackHandler()} actions={<SyncStatusIcon />}>
      {canView ? (
        <OutletStatus />
      ) : (
        <EmptyState
          icon="storefront-outline"
          title="Open an outlet to see its sync"
          actionLabel="Fix my device"
          onAction={openQuickFixAssistant}
        />
      )}
    </Page>
  );
}
