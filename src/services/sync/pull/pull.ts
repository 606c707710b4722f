// The pull step of a sync cycle: by the feed where the cloud offers it, else by time.
import { reportOf } from '#lib/attempt.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { deviceDenialReason } from '#services/auth/devices/device-denial.ts';
import { getLocalStoreStatus } from '../download/store/local-status.ts';
import { handleDeviceSyncDenial } from '../engine/device-denial.ts';
import { decideManualPull } from '../engine/manual-pull.ts';
import { clearLastPullServerCounts } from '../healers/server-counts.ts';
import { causeOf, MUST_DOWNLOAD } from '../health/trouble.ts';
import { getSyncRecoveryState } from '../recovery/recovery-state.ts';
import { isOplogChangefeedCapable } from './oplog-cursor.ts';
import { pullOplogChanges } from './oplog-pull.ts';
import { repairSalesProjectionAfterPull } from './projection-repair.ts';
import { isPullRewound, readPullCursor, safetyWindowCursorIso } from './pull-cursor.ts';
import type { PullOutcome, PullTarget } from './pull-run.ts';
import { pullSinceTimestamp, resolvePullCursor } from './time-pull.ts';

export interface PullStepResult {
  /** How many changes were applied. */
  processed: number;
  pullSuccess: boolean;
  /** False when the pull was skipped, or its answer dropped. */
  pullRan: boolean;
  /** Why it failed or is incomplete; for a device that the cloud refuses, the reason's code. */
  pullError: string | null;
  /** The same for the person at the till. */
  pullCause: string | null;
  /** Why there was no need to pull. */
  skipReason: string | null;
  terminalDeviceDenial: string | null;
  recoveryPending: boolean;
  /** The next pull goes on from here. */
  pullHasMore: boolean;
}

const skipped = (reason: string | null): PullOutcome => ({
  processed: 0,
  ok: true,
  skipped: true,
  error: reason ?? undefined,
});

async function pullByTime(target: PullTarget): Promise<PullOutcome> {
  const { cursor, refreshed } = await resolvePullCursor(target);
  const decision = decideManualPull({
    userRequested: target.userRequested === true,
    hasActiveStore: true,
    bootstrapRefreshed: refreshed,
  });
  return decision.runPull ? pullSinceTimestamp(target, cursor) : skipped(decision.reason);
}

async function pullOperations(target: PullTarget): Promise<PullOutcome> {
  if (!isOplogChangefeedCapable() || (await isPullRewound(target.storeId))) return pullByTime(target);

  const byFeed = await pullOplogChanges(target);
  if (byFeed.ok || byFeed.terminalDeviceDenial || target.signal?.aborted) return byFeed;
  console.warn('[backgroundSync] Oplog pull failed; falling back to legacy timestamp pull');
  if (!byFeed.recoveryPending) {
    const byTime = await pullByTime(target);
    return { ...byTime, processed: byFeed.processed + byTime.processed };
  }
  // The stored time is taken as it is: repairing it would also forget the recovery. One press is one try to download.
  const byTime = await pullSinceTimestamp(
    { ...target, userRequested: false },
    (await readPullCursor(target.storeId)) ?? safetyWindowCursorIso(),
  );
  return { error: byFeed.error, ...byTime, recoveryPending: true };
}

/**
 * The sign-in has left the outlet's name here, and its download is about to begin. The feed would bring the same from the
 * outlet's first day on.
 */
async function isBeforeFirstDownload(storeId: string): Promise<boolean> {
  const { available, metadata } = await getLocalStoreStatus(storeId);
  return available && !metadata && !(await readPullCursor(storeId)) && !(await getSyncRecoveryState(storeId));
}

async function pullCurrentStore(userRequested: boolean, signal?: AbortSignal): Promise<PullOutcome> {
  const storeId = await secureStorage.getCurrentStoreId();
  if (!storeId)
    return skipped(decideManualPull({ userRequested, hasActiveStore: false, bootstrapRefreshed: false }).reason);
  if (await isBeforeFirstDownload(storeId)) return skipped('This outlet has not been downloaded yet');
  // The last pull's counts are older than what this one brings. Taken for drift, they would cost a download.
  clearLastPullServerCounts();
  const outcome = await pullOperations({ storeId, deviceId: await getOrCreateDeviceId(), signal, userRequested });
  if (outcome.ok && outcome.processed > 0) await repairSalesProjectionAfterPull(storeId);
  return outcome;
}

/** Never throws. */
export async function pullDuringCycle(userRequested = false, signal?: AbortSignal): Promise<PullStepResult> {
  const outcome = await pullCurrentStore(userRequested, signal).catch((error): PullOutcome => {
    console.error('[backgroundSync] Pull failed during cycle', error);
    return {
      processed: 0,
      ok: false,
      skipped: true,
      error: reportOf(error),
      cause: causeOf(error),
      terminalDeviceDenial: deviceDenialReason(error),
    };
  });
  const { terminalDeviceDenial = null, recoveryPending = false, error = null } = outcome;
  if (terminalDeviceDenial) handleDeviceSyncDenial(terminalDeviceDenial);

  const pullSuccess = outcome.ok && !outcome.pageFailed;
  const isComplete = pullSuccess && !recoveryPending;
  return {
    processed: outcome.processed,
    pullSuccess,
    pullRan: !outcome.skipped,
    pullError: terminalDeviceDenial ?? (isComplete ? null : (error ?? 'Store recovery is still pending')),
    pullCause: isComplete || terminalDeviceDenial ? null : (outcome.cause ?? MUST_DOWNLOAD),
    skipReason: isComplete ? error : null,
    terminalDeviceDenial,
    recoveryPending,
    pullHasMore: outcome.hasMore === true,
  };
}
