import type { SyncQueueSummary } from '#services/outbox/types.ts';

export const ATTENTION_REVIEW_ROUTE = '/settings/attention';

export type QueueCounts = Pick<SyncQueueSummary, 'pending' | 'processing' | 'failed' | 'needsReview'>;

type WaitingKind = 'review' | 'retry' | 'pending';
type SyncQueueKind = WaitingKind | 'offline' | 'device_update' | 'syncing' | 'healthy';

export function resolveSyncQueueKind(state: {
  isOnline: boolean;
  isSyncing: boolean;
  deviceUpdate: boolean;
  summary: QueueCounts;
}): SyncQueueKind {
  const { pending, processing, failed, needsReview } = state.summary;
  if (!state.isOnline) return 'offline';
  if (state.deviceUpdate) return 'device_update';
  if (state.isSyncing) return 'syncing';
  if (needsReview > 0) return 'review';
  if (failed > 0) return 'retry';
  return pending + processing > 0 ? 'pending' : 'healthy';
}

const changes = (count: number, one: string, many: string) =>
  count === 1 ? `1 change ${one}` : `${count} changes ${many}`;

/** Null for the kinds in which nothing waits in the outbox for a look. */
export function syncQueueHeadline(kind: SyncQueueKind, summary: QueueCounts): string | null {
  if (kind === 'review') return changes(summary.needsReview, 'needs your choice', 'need your choice');
  if (kind === 'retry') return changes(summary.failed, 'is still uploading', 'are still uploading');
  if (kind === 'pending')
    return changes(summary.pending + summary.processing, 'waiting to upload', 'waiting to upload');
  return null;
}
