/*
 * Shows a strip about a sync anomaly for as long as the anomaly store keeps it visible. Upload
 * errors lead to the review page, while other trouble can be retried, looked up or dismissed. The
 * buttons hold no state of their own: they ask the store to hide the strip.
 */
import { useQueueSummary } from '#features/sync/use-queue-summary.ts';
import { attempt } from '#lib/attempt.ts';
import { type Path, router } from '#platform/navigation.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { getAnomalyBannerMessage } from '#services/sync/health/anomaly-rules.ts';
import { useSyncAnomalyStore } from '#services/sync/health/anomaly-store.ts';
import { isForManagerAlone } from '#services/sync/health/queue-kind.ts';
import { cx, Icon, Pressable, Text } from '#ui/index.ts';
import styles from './status.module.css';

/**
 * Each text starts with a space because it is joined straight onto a sentence. A state not listed
 * adds nothing.
 */
const PROGRESS: Partial<Record<string, string>> = { checking: ' Checking now…', in_progress: ' Repair in progress…' };

/**
 * Kept apart from Strip so that the queue and network hooks run only while there is something to
 * show.
 */
export function SyncAnomalyBanner() {
  const isVisible = useSyncAnomalyStore((anomaly) => anomaly.isResolutionSheetVisible);
  return isVisible && <Strip />;
}

function Strip() {
  const anomaly = useSyncAnomalyStore();
  const counts = useQueueSummary(useNetworkStatus().isOnline);
  const hasUploadErrors = Boolean(anomaly.anomalyDetails?.pendingErrorsCount);
  const message = getAnomalyBannerMessage(anomaly.anomalyDetails);
  const progress = PROGRESS[anomaly.resolutionState] ?? '';

  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (hasUploadErrors && isForManagerAlone(counts)) return null;

  // Trying again is no dismissal, so the earlier snooze is cleared and no new one is asked for.
  // The sync is started without waiting for it.
  function tryAgain() {
    anomaly.clearDismissSnooze();
    anomaly.hideResolutionSheet({ snooze: false });
    void attempt('[SyncAnomalyBanner] Sync failed', () => triggerForegroundSync('manual'));
  }

  // Hides without a snooze too; the Dismiss button alone leaves that option at its default.
  function open(page: Path) {
    anomaly.hideResolutionSheet({ snooze: false });
    router.push(page);
  }

  return (
    <div
      role="status"
      aria-label={message + progress}
      className={cx(styles.anomaly, (hasUploadErrors || anomaly.anomalySeverity === 'error') && styles.severe)}
    >
      <Icon name="sync-outline" size={18} />
      <Text lines={2}>{`${message} Sales still work.${progress}`}</Text>
      {hasUploadErrors ? (
        // A sync sends nothing that waits for an answer, so the way out is the question itself.
        <Pressable onPress={() => open('/settings/sync-review')}>Review</Pressable>
      ) : (
        <>
          <Pressable aria-label="Try sync again" onPress={tryAgain}>
            Try again
          </Pressable>
          <Pressable aria-label="Open Sync status" onPress={() => open('/settings/sync-status')}>
            Status
          </Pressable>
          <Pressable aria-label="Dismiss" onPress={() => anomaly.hideResolutionSheet()}>
            <Icon name="close" size={18} />
          </Pressable>
        </>
      )}
    </div>
  );
}
