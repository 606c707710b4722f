import { attempt } from '#lib/attempt.ts';
import { router } from '#platform/navigation.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { getAnomalyBannerMessage } from '#services/sync/health/anomaly-rules.ts';
import { useSyncAnomalyStore } from '#services/sync/health/anomaly-store.ts';
import { cx, Icon, Pressable, Text } from '#ui/index.ts';
import styles from './status.module.css';

const PROGRESS: Partial<Record<string, string>> = { checking: ' Checking now…', in_progress: ' Repair in progress…' };

export function SyncAnomalyBanner() {
  const anomaly = useSyncAnomalyStore();
  if (!anomaly.isResolutionSheetVisible) return null;
  const hasUploadErrors = Boolean(anomaly.anomalyDetails?.pendingErrorsCount);
  const message = getAnomalyBannerMessage(anomaly.anomalyDetails);
  const progress = PROGRESS[anomaly.resolutionState] ?? '';

  function tryAgain() {
    anomaly.clearDismissSnooze();
    anomaly.hideResolutionSheet({ snooze: false });
    void attempt('[SyncAnomalyBanner] Sync failed', () => triggerForegroundSync('manual'));
  }

  function openStatus() {
    anomaly.hideResolutionSheet({ snooze: false });
    router.push('/settings/sync-status');
  }

  return (
    <div
      role="status"
      aria-label={message + progress}
      className={cx(styles.anomaly, (hasUploadErrors || anomaly.anomalySeverity === 'error') && styles.severe)}
    >
      <Icon name="sync-outline" size={18} />
      <Text lines={2}>{`${message} Sales still work.${progress}`}</Text>
      <Pressable aria-label="Try sync again" onPress={tryAgain}>
        Try again
      </Pressable>
      <Pressable aria-label="Open Sync status" onPress={openStatus}>
        Status
      </Pressable>
      {!hasUploadErrors && (
        <Pressable aria-label="Dismiss" onPress={() => anomaly.hideResolutionSheet()}>
          <Icon name="close" size={18} />
        </Pressable>
      )}
    </div>
  );
}
