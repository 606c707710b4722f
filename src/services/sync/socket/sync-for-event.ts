import { SECOND_MS } from '#lib/time.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { requestSync, triggerThrottledSync } from '#services/outbox/triggers.ts';

const THROTTLE_MS = 5 * SECOND_MS;

let late: ReturnType<typeof setTimeout> | undefined;

/**
 * Syncs for what the cloud has told of. A cycle that began before the event may have read the feed already, and without
 * another one the change would wait for the next poll.
 */
export async function syncForEvent(): Promise<void> {
  if (syncEvents.getState().isSyncing) return requestSync();
  const result = await triggerThrottledSync(THROTTLE_MS, 'manual');
  if (result?.errorMessage !== 'Throttled') return;
  clearTimeout(late);
  // By then it is throttled only if a cycle has begun since the event.
  late = setTimeout(() => void triggerThrottledSync(THROTTLE_MS, 'manual'), THROTTLE_MS);
}
