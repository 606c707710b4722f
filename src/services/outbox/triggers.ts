// How the rest of the app asks for a sync. Light on purpose: the engine is loaded when it is first needed.

import { afterCommit } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { MINUTE_MS, msSince, nowMs, SECOND_MS, toIso } from '#lib/time.ts';
import { type SyncCycleResult, skippedResult } from './cycle-result.ts';
import { outboxHooks } from './hooks.ts';
import { isScheduleRunning } from './schedule.ts';
import { syncEvents } from './sync-events.ts';
import { isSyncPaused } from './sync-pause.ts';

let lastForegroundSyncAt: number | null = null;

export const isSyncInProgress = (): boolean => syncEvents.getState().isSyncing;

/** Runs a cycle, or joins the one that runs. A refusal is a "skipped" result; a fault of this device is thrown. */
export async function triggerForegroundSync(
  trigger = 'manual',
  { userRequested = trigger === 'manual' } = {},
): Promise<SyncCycleResult> {
  const name = trigger === 'visibility' ? 'manual' : trigger;
  if (isSyncPaused()) return skippedResult(name, 'Sync paused');
  lastForegroundSyncAt = nowMs();
  const { runSyncCycle } = await outboxHooks.loadEngine();
  return runSyncCycle(name, { userRequested });
}

/** Does nothing when a sync was started within `minIntervalMs`. Null when the sync threw. */
export async function triggerThrottledSync(
  minIntervalMs = 5 * MINUTE_MS,
  trigger = 'manual',
): Promise<SyncCycleResult | null> {
  if (msSince(lastForegroundSyncAt) < minIntervalMs) {
    return skippedResult(trigger, 'Throttled');
  }
  return triggerForegroundSync(trigger, { userRequested: false }).catch((error) => {
    console.error('[BackgroundSync Web] Throttled sync failed', error);
    return null;
  });
}

let requests: 'none' | 'served' | 'more' = 'none';

async function serveRequests(): Promise<void> {
  do {
    // A cycle that is already running may have read the outbox before the change was in it.
    requests = isSyncInProgress() ? 'more' : 'served';
    const result = await triggerThrottledSync(0);
    if (!result?.didSync) break;
  } while (requests === 'more');
  requests = 'none';
}

/**
 * For writers: sends the change soon after the transaction of `db` has committed, without making anybody wait.
 * A burst of changes shares one cycle. Before sync has started it does nothing: the start sends what waits.
 */
export function requestSync(db?: LocalDb): void {
  afterCommit(db, () => {
    if (requests !== 'none') requests = 'more';
    else if (isScheduleRunning()) void serveRequests();
  });
}

export function getWindowSyncDiagnostics() {
  const at = lastForegroundSyncAt;
  return {
    lastForegroundSyncAt: at === null ? null : toIso(at),
    secondsSinceLastForegroundSync: at === null ? null : Math.max(0, Math.floor((nowMs() - at) / SECOND_MS)),
  };
}
