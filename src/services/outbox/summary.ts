/*
 * Counts the outbox rows by state and passes the result on to the health record. `getSummary` does
 * the counting, on the caller's connection if one is given, and `publishQueueSummaryToEvents`
 * folds its counts into the fields that `syncEvents` keeps.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { countOutboxRows } from './queries.ts';
import { SQL_NEEDS_REVIEW } from './rules.ts';
import { syncEvents } from './sync-events.ts';
import type { OutboxStatus, SyncQueueSummary } from './types.ts';

export function getSummary(db?: LocalDb): Promise<SyncQueueSummary> {
  return withLocalDb(async (db) => {
    const counts = { pending: 0, processing: 0, failed: 0, synced: 0 };
    const groups = await db.all<{ status: OutboxStatus; count: number }>(
      'SELECT sync_status AS status, COUNT(*) AS count FROM sync_queue GROUP BY sync_status',
    );
    // A state without rows yields no group and keeps its 0. A state not listed in `counts` is
    // logged and stays out of the total.
    for (const group of groups) {
      if (Object.hasOwn(counts, group.status)) counts[group.status] = group.count;
      else console.warn('[syncService] Unknown sync status encountered in summary', group);
    }
    // The condition matches failed rows only, so without any the second query is spared.
    const needsReview = counts.failed > 0 ? await countOutboxRows(SQL_NEEDS_REVIEW, [], db) : 0;
    // `needsReview` is a part of `failed` and is not added again: 2 pending, 1 processing, 3
    // failed and 4 synced make 10, however many need review.
    return { ...counts, total: openRowCount(counts) + counts.synced, needsReview };
  }, db);
}

type OpenCounts = Pick<SyncQueueSummary, 'pending' | 'processing' | 'failed'>;

export const openRowCount = ({ pending, processing, failed }: OpenCounts): number => pending + processing + failed;

/** Sets the health record's counts from the outbox, which is also how its failure count comes down again. */
export async function publishQueueSummaryToEvents(): Promise<void> {
  const { pending, processing, failed, needsReview } = await getSummary();
  // Rows being sent count as pending here: 2 pending and 1 processing give 3.
  syncEvents.updateHealth({ pendingCount: pending + processing, failedCount: failed, needsReviewCount: needsReview });
}
