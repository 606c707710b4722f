import { StorageError } from '#db/storage-trouble.ts';
import { type ChangeCounts, countChangesWaiting, type Decider, NO_CHANGES } from '#services/outbox/whole-changes.ts';
import type { QueueCounts } from './queue-kind.ts';

type QueueReading = ChangeCounts & QueueCounts;

export const NOT_READ_YET: QueueReading = { ...NO_CHANGES, unknown: 'reading' };

/** When the database is only busy, the counts that were read `last` still hold. Never throws. */
export async function readQueueCounts(decider: Decider, last: QueueReading): Promise<QueueReading> {
  try {
    return await countChangesWaiting(decider);
  } catch (error) {
    console.warn('[SyncQueue] Could not count the outbox', error);
    const saysNothing = last.unknown || error instanceof StorageError;
    return saysNothing ? { ...NO_CHANGES, unknown: 'unreadable' } : last;
  }
}
