// A device that has fallen too far behind downloads its outlet again, once its sales and stock changes are sent.
import { getAppState, setAppState } from '#db/app-state.ts';
import { reportOf } from '#lib/attempt.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, msSince, nowIso, nowMs, parseTimeMs } from '#lib/time.ts';
import { triggerThrottledSync } from '#services/outbox/triggers.ts';
import { fetchBootstrapStatus } from '../download/receiving/snapshot-request.ts';
import { downloadAndBootstrapStore, isBootstrapInProgress } from '../download/store/download-store.ts';
import { flushOutboundBeforeBootstrap } from '../push/flush.ts';
import {
  clearSyncRecoveryState,
  createDeferredRecoveryState,
  getSyncRecoveryState,
  isFeedNoHelp,
  isOutletMissing,
  isSyncRecoveryPending,
  type SyncRecoveryState,
  setSyncRecoveryState,
  shouldAttemptSyncRecovery,
  wasCloudSetBack,
} from './recovery-state.ts';

const COOL_DOWN_MS = HOUR_MS;
const FIRST_PAUSE_MS = 15 * MINUTE_MS;

const lastRecoveryKey = (storeId: string) => `sync:last_long_offline_bootstrap_at:${storeId}`;
const repeatsKey = (storeId: string) => `sync:long_offline_bootstraps:${storeId}`;

const msUntil = (time: string): number => (parseTimeMs(time) ?? 0) - nowMs();

/** How often the outlet was downloaded again within a day of the last time. */
const readRepeats = async (storeId: string): Promise<number> => Number(await getAppState(repeatsKey(storeId))) || 0;

async function sinceLastRecoveryMs(storeId: string): Promise<number> {
  const lastAt = parseTimeMs(await getAppState(lastRecoveryKey(storeId)));
  return msSince(lastAt);
}

async function noteRecovery(storeId: string): Promise<void> {
  const repeats = (await sinceLastRecoveryMs(storeId)) < DAY_MS ? (await readRepeats(storeId)) + 1 : 0;
  await setAppState(repeatsKey(storeId), String(repeats));
  await setAppState(lastRecoveryKey(storeId), nowIso());
}

/** "incremental": the feed can serve the device after all, and the recovery is over. */
type RecoveryOutcome = 'downloaded' | 'incremental' | 'waiting';

async function isDue(storeId: string, state: SyncRecoveryState | null, userRequested: boolean): Promise<boolean> {
  const sinceLast = await sinceLastRecoveryMs(storeId);
  if (!state) return sinceLast >= COOL_DOWN_MS;
  // A cloud that asks again right after a download would get one at every poll, on the owner's data bundle.
  const pauseMs = Math.min(DAY_MS, FIRST_PAUSE_MS * 2 ** (await readRepeats(storeId)));
  // After failed downloads the next try may be an hour away, and the till view-only: whoever presses Sync gets one now.
  return (userRequested || shouldAttemptSyncRecovery(state)) && (isFeedNoHelp(state) || sinceLast >= pauseMs);
}

const feedSuffices = (storeId: string, signal?: AbortSignal): Promise<boolean> =>
  fetchBootstrapStatus(storeId, { signal }).then(
    (status) => status.incremental_ok === true,
    (error) => {
      console.warn('[backgroundSync] Bootstrap status check failed; falling back to snapshot', error);
      return false;
    },
  );

export async function attemptLongOfflineBootstrap(
  storeId: string,
  state: SyncRecoveryState | null,
  {
    signal,
    mustDownload = false,
    userRequested = false,
  }: { signal?: AbortSignal; mustDownload?: boolean; userRequested?: boolean } = {},
): Promise<RecoveryOutcome> {
  async function canFollowFeed(): Promise<boolean> {
    if (mustDownload || isFeedNoHelp(state) || wasCloudSetBack(state) || !(await feedSuffices(storeId, signal)))
      return false;
    if (state) await clearSyncRecoveryState(storeId);
    return true;
  }

  // The cloud may take the cursor again long before the next download is due.
  if (!(await isDue(storeId, state, userRequested)))
    return state && (await canFollowFeed()) ? 'incremental' : 'waiting';

  const putOff = async (error: string, criticalPending?: number): Promise<RecoveryOutcome> => {
    console.warn('[backgroundSync] Long-offline bootstrap deferred:', error, { storeId, criticalPending });
    const previous = state && ((await getSyncRecoveryState(storeId)) ?? state);
    if (previous) {
      const deferred = createDeferredRecoveryState({ previous, criticalPending, error });
      await setSyncRecoveryState(storeId, deferred);
      if (isOutletMissing(deferred)) setTimeout(triggerThrottledSync, msUntil(deferred.nextAttemptAt), 0);
    }
    return 'waiting';
  };

  try {
    const { remainingCritical: criticalPending } = await flushOutboundBeforeBootstrap();
    if (criticalPending > 0)
      return await putOff('Critical outbound changes are still waiting to upload', criticalPending);
    if (isBootstrapInProgress(storeId)) return await putOff('A store bootstrap is already in progress');

    if (await canFollowFeed()) return 'incremental';
    // Without the cycle's signal: on a slow line the download may outlast the cycle that started it.
    await downloadAndBootstrapStore(storeId, {
      force: true,
      skipPreSync: true,
      skipCatchUp: true,
      reason: 'long-offline-bootstrap',
    });
    if (isSyncRecoveryPending(await getSyncRecoveryState(storeId))) {
      return await putOff('Bootstrap completed without a usable oplog watermark');
    }
    await noteRecovery(storeId);
    return 'downloaded';
  } catch (error) {
    return putOff(reportOf(error));
  }
}
