// The engine's door: which requests get a cycle, one at a time, and what each outcome means for the next request.

import { withTimeoutOr } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { deviceDenialReason } from '#services/auth/devices/device-denial.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { getApiRateLimitWaitMs } from '#services/cloud/rate-limit.ts';
import { devicePausedOutcome, type SyncCycleResult, skippedResult } from '#services/outbox/cycle-result.ts';
import {
  clearDeviceSyncPause,
  deviceSyncPauseReason,
  isBypassTrigger,
  shouldSkipAutomaticSync,
} from '#services/outbox/device-pause.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { isEnginePaused } from '#services/outbox/sync-pause.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { fetchOlderSales } from '../pull/older-sales.ts';
import { scheduleCustomerProfileHydrate } from '../pull/profile-hydrate.ts';
import { addDebugEvent } from '../signals.ts';
import { computeSyncCadence } from './cadence.ts';
import {
  breakerWaitMs,
  openBreakerForRateLimit,
  recordBreakerFailure,
  resetBreaker,
  wholeSeconds,
} from './circuit-breaker.ts';
import { type CycleRequest, executeSyncCycle, OFFLINE_MESSAGE } from './cycle.ts';
import { handleDeviceSyncDenial } from './device-denial.ts';
import { engineHooks } from './hooks.ts';
import { getSyncLeaderState } from './leader.ts';
import { shouldFollowUpUserPull } from './manual-pull.ts';

const TAG = '[backgroundSync]';
export const WATCHDOG_MS = 2 * MINUTE_MS;

let inFlight: Promise<SyncCycleResult> | null = null;

/** Why no new cycle may start now; null when one may. */
function reasonToWait(trigger: string): string | null {
  // A bypass trigger skips both waits of this block, the rate limit and the breaker. The pause for
  // a critical database operation below holds for it all the same.
  if (!isBypassTrigger(trigger)) {
    const cooldownMs = getApiRateLimitWaitMs();
    if (cooldownMs > 0) {
      // The breaker takes over the cooldown here, so that later automatic requests find it open
      // too.
      openBreakerForRateLimit(cooldownMs);
      return `API rate limited (wait ${wholeSeconds(cooldownMs)}s)`;
    }
    if (breakerWaitMs() > 0) return `Circuit breaker OPEN (wait ${wholeSeconds(breakerWaitMs())}s)`;
  }
  return isEnginePaused() ? 'Sync paused for critical database operation' : null;
}

/**
 * Counts a failure towards the breaker according to its kind. A rate limit opens the breaker for
 * the cooldown, and is also known by its text: "HTTP 429" matches, "14290" does not. A failure
 * that only needs a passcode leaves the breaker alone, since waiting would not cure it. Health and
 * console hear of all three.
 */
function noteFailure(message: string, needsPasscode = false): void {
  const cooldownMs = getApiRateLimitWaitMs();
  if (cooldownMs > 0 || /rate limit|\b429\b/i.test(message)) openBreakerForRateLimit(cooldownMs);
  else if (!needsPasscode) recordBreakerFailure();
  syncEvents.recordSyncFailure(message);
  console.warn(`${TAG} Sync failed:`, message);
}

/**
 * Only a success closes the breaker and lifts the device's pause. A partial cycle is recorded as a
 * failure for health, but neither counts against the breaker nor resets it. Any other status, such
 * as a skipped cycle, changes nothing here.
 */
function noteOutcome({ status, errorMessage, needsPasscode, serverTimestamp }: SyncCycleResult): void {
  if (status === 'failed') noteFailure(errorMessage ?? 'Sync failed', needsPasscode);
  if (status === 'partial') syncEvents.recordSyncFailure(errorMessage ?? 'Partial sync');
  if (status === 'success') {
    clearDeviceSyncPause();
    resetBreaker();
    syncEvents.recordSyncSuccess(serverTimestamp);
  }
}

/** A cycle that hangs must not hold the lock for ever. It is told to stop, and left to end by itself. */
async function executeUnderWatchdog(request: Omit<CycleRequest, 'signal'>): Promise<SyncCycleResult> {
  const stop = new AbortController();
  const result = await withTimeoutOr(executeSyncCycle({ ...request, signal: stop.signal }), WATCHDOG_MS, null);
  if (result) return result;
  // The signal asks the cycle to stop, but nobody awaits it any more. The failed result below is
  // returned and not thrown, so noteOutcome counts it like another failure and runAdmitted frees
  // the lock.
  stop.abort();
  const { trigger } = request;
  const message = `Sync cycle watchdog timed out after ${WATCHDOG_MS}ms`;
  addDebugEvent('sync:watchdog', message, { trigger, timeout: WATCHDOG_MS });
  return skippedResult(trigger, message, { status: 'failed', durationMs: WATCHDOG_MS });
}

function announce(isSyncing: boolean): void {
  syncEvents.emit(isSyncing);
  useSyncAttentionStore.getState().setSyncing(isSyncing);
}

/**
 * Runs one cycle that runSyncCycle has let in, and settles what follows from it. A denial of the
 * device becomes a result, while other errors are noted and thrown on to the caller.
 */
async function runAdmitted(trigger: string, userRequested: boolean): Promise<SyncCycleResult> {
  let result: SyncCycleResult | undefined;
  try {
    result = await executeUnderWatchdog({ trigger, userRequested });
    noteOutcome(result);
    return result;
  } catch (error) {
    const denial = deviceDenialReason(error);
    if (denial) {
      handleDeviceSyncDenial(denial);
      return skippedResult(trigger, undefined, devicePausedOutcome(denial));
    }
    // A 401 is passed as needing a passcode, so it does not bring the breaker nearer to opening.
    noteFailure(reportOf(error) || 'Unknown sync error', hasApiStatus(error, 401));
    throw error;
  } finally {
    // The lock goes before the announcement, so a listener that asks for a cycle at once does not
    // join the one that has just ended.
    inFlight = null;
    announce(false);
    // The status was last derived while the cycle ran.
    syncEvents.updateHealth({});
    if (result?.didSync) {
      scheduleCustomerProfileHydrate();
      // Not awaited: the caller has its result before the older sales are fetched, and they wait
      // until the line is free.
      void attempt(`${TAG} Older sales come with the next cycle`, async () => {
        await engineHooks.untilLineIsFree();
        await fetchOlderSales();
      });
    }
  }
}

export async function runSyncCycle(trigger: string, { userRequested = false } = {}): Promise<SyncCycleResult> {
  const refused = (details: Partial<SyncCycleResult>) =>
    skippedResult(trigger, undefined, { ...details, cadence: computeSyncCadence() });

  const { reason: notLeader } = await getSyncLeaderState();
  if (notLeader) return refused({ errorMessage: notLeader });

  const pauseReason = deviceSyncPauseReason();
  if (pauseReason && shouldSkipAutomaticSync(trigger)) return refused(devicePausedOutcome(pauseReason));
  clearDeviceSyncPause();

  if (inFlight) {
    // Its error is its own caller's.
    const joined = await inFlight.catch(() => null);
    const isAnswer =
      joined &&
      // The network may have come back since that cycle looked.
      joined.errorMessage !== OFFLINE_MESSAGE &&
      !shouldFollowUpUserPull({ userRequested, inflightStatus: joined.status, inflightPullRan: joined.pullRan });
    if (isAnswer) return joined;
    // Several callers may have waited for the same cycle. The first to go on starts a new one, and
    // the others find it here and share it, whatever its outcome.
    if (inFlight) return inFlight;
  }

  const wait = reasonToWait(trigger);
  if (wait) return refused({ errorMessage: wait });
  // Nothing is awaited between the last look at inFlight and this line, so two callers cannot both
  // start a cycle.
  inFlight = runAdmitted(trigger, userRequested);
  announce(true);
  return inFlight;
}
