/*
 * Merges the network state, the sync attention store and the polled queue counts into one kind.
 * The headline, the badge, the spinner and the spoken label all follow from that kind or from the
 * same counts.
 */
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  resolveSyncQueueKind,
  type SyncQueueKind,
  syncQueueBadgeCount,
  syncQueueDetail,
  syncQueueHeadline,
  syncQueueShowBadge,
} from '#services/sync/health/queue-kind.ts';
import {
  getPendingPullUserMessage,
  isDeviceUpdateAttention,
  useSyncAttentionStore,
} from '#state/sync-attention-store.ts';
import { useQueueSummary } from './use-queue-summary.ts';

/**
 * A kind that is absent here is spoken as "Sync: " and its headline.
 */
const SPOKEN: Partial<Record<SyncQueueKind, string>> = {
  healthy: 'Sync is up to date',
  syncing: 'Sync in progress',
  offline: 'Offline',
};

export function useSyncQueueIndicator() {
  const { isOnline } = useNetworkStatus();
  const { isSyncing, hasPendingPull, reason, upgradeMessage } = useSyncAttentionStore();
  const summary = useQueueSummary(isOnline);
  // A pending pull counts only if its reason concerns the device; its message then replaces the
  // usual detail.
  const deviceUpdate = hasPendingPull && isDeviceUpdateAttention(reason);
  const deviceUpdateMessage = deviceUpdate ? getPendingPullUserMessage(reason, upgradeMessage) : null;
  const kind = resolveSyncQueueKind({ isOnline, isSyncing, deviceUpdate, summary });
  const headline = syncQueueHeadline(kind, summary);
  return {
    kind,
    summary,
    badgeCount: syncQueueBadgeCount(summary),
    showBadge: syncQueueShowBadge(kind),
    isSpinning: kind === 'syncing',
    headline,
    detail: deviceUpdateMessage ?? syncQueueDetail(kind),
    accessibilityLabel: SPOKEN[kind] ?? `Sync: ${headline}`,
    deviceUpdateMessage,
  };
}
