// Checks after a sign-in or the opening of an outlet that this device is up to date with the cloud.
import { getAppState, setAppState } from '#db/app-state.ts';
import { isLocalSchemaFaultError } from '#db/schema-faults.ts';
import { sleep } from '#lib/async.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import {
  type ConvergenceContext,
  getTransientCriticalConvergenceWarning,
} from '#services/auth/session/convergence-warning.ts';
import { getSummary } from '#services/outbox/summary.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { pullAfterDownload } from '../pull/first-pull.ts';

const PAUSE_BETWEEN_ATTEMPTS_MS = 750;

export interface CriticalConvergenceResult {
  status: 'converged' | 'skipped' | 'offline' | 'error' | 'timed_out';
  attempts: number;
  /**
   * Absent when the status is `converged`.
   */
  reason?:
    | 'missing_store_id'
    | 'offline'
    | 'local_schema_unavailable'
    | 'sync_failed'
    | 'deadline_or_attempts_exhausted';
  lastCriticalConvergenceAt: string | null;
}

const convergedAtKey = (storeId: string) => `sync:last_critical_convergence_at:${storeId}`;

/**
 * A failed read counts as no known time, so reporting an unsuccessful outcome doesn't itself fail
 * here.
 */
export const getLastCriticalConvergenceAt = (storeId: string): Promise<string | null> =>
  getAppState(convergedAtKey(storeId)).catch((error) => {
    console.warn('[StoreService] Failed to read the last convergence time', error);
    return null;
  });

async function syncLeavesNothing(): Promise<boolean> {
  const cycle = await triggerForegroundSync('manual');
  // Counted after the cycle, so that what it sent no longer counts, and what is still unsent keeps
  // the device from being level even if the pull succeeded.
  const { pending, processing } = await getSummary();
  return pending === 0 && processing === 0 && cycle.pullSuccess !== false && cycle.status !== 'failed';
}

/** A new till waits for no more than it lacks. Its whole first sync follows once somebody can sell. */
async function isLevelAfterDownload(storeId: string): Promise<boolean> {
  const { pending, processing } = await getSummary();
  // The pull starts only when nothing is unsent. Otherwise this is false, and the caller goes on
  // to a full sync.
  return pending === 0 && processing === 0 && pullAfterDownload(storeId);
}

/** Never throws. The deadline is looked at between attempts only. */
export async function ensureCriticalConvergence(
  storeId: string | null | undefined,
  { timeoutMs = 8000, maxAttempts = 2, isNewCopy = false } = {},
): Promise<CriticalConvergenceResult> {
  if (!storeId) return { status: 'skipped', attempts: 0, reason: 'missing_store_id', lastCriticalConvergenceAt: null };
  let attempts = 0;
  const endedAs = async (status: CriticalConvergenceResult['status'], reason: CriticalConvergenceResult['reason']) => ({
    status,
    attempts,
    reason,
    lastCriticalConvergenceAt: await getLastCriticalConvergenceAt(storeId),
  });
  if (!(await isOnline())) return endedAs('offline', 'offline');

  const deadline = nowMs() + Math.max(1000, timeoutMs);
  // Asked again after the pause: with the defaults, a first attempt that fails at 7.5 s still
  // leads to the 750 ms pause, but at 8.25 s the loop ends with one attempt made.
  const mayTry = () => attempts < Math.max(1, maxAttempts) && nowMs() < deadline;
  const errors: unknown[] = [];
  while (mayTry()) {
    attempts += 1;
    try {
      // The shorter check is for the first attempt on a new copy. If it returns false, the full
      // sync follows within the same attempt; if it throws, the attempt is used up.
      if ((isNewCopy && attempts === 1 && (await isLevelAfterDownload(storeId))) || (await syncLeavesNothing())) {
        const lastCriticalConvergenceAt = nowIso();
        // Inside the `try`, so a time that can't be saved makes this a failed attempt.
        await setAppState(convergedAtKey(storeId), lastCriticalConvergenceAt);
        return { status: 'converged', attempts, lastCriticalConvergenceAt };
      }
    } catch (error) {
      errors.push(error);
      console.warn('[StoreService] Critical convergence attempt failed:', { storeId, attempts }, error);
    }
    if (mayTry()) await sleep(PAUSE_BETWEEN_ATTEMPTS_MS);
  }
  // The last error decides, and is looked at first, since a schema fault needs a different warning
  // from other failures.
  if (errors.length > 0 && isLocalSchemaFaultError(errors.at(-1))) return endedAs('error', 'local_schema_unavailable');
  // True when every attempt threw. If one of two threw and the other merely left something undone,
  // 1 is not 2, and the outcome is `timed_out`.
  if (errors.length === attempts) return endedAs('error', 'sync_failed');
  return endedAs('timed_out', 'deadline_or_attempts_exhausted');
}

/**
 * Offline has its own banner. A problem that the next successful sync fixes gets the warning which that sync clears.
 */
export function getCriticalConvergenceWarning(
  { status, reason }: CriticalConvergenceResult,
  context: ConvergenceContext,
): string | null {
  // Comes before the status, which is `error` here too and would otherwise give the transient
  // warning.
  if (reason === 'local_schema_unavailable') return 'This till needs an update or repair before it can sync.';
  return status === 'error' || status === 'timed_out' ? getTransientCriticalConvergenceWarning(context) : null;
}

/** What the session keeps of a convergence. */
export async function converge(storeId: string, context: ConvergenceContext) {
  const result = await ensureCriticalConvergence(storeId, { isNewCopy: context === 'new-copy' });
  const { lastCriticalConvergenceAt } = result;
  return { lastCriticalConvergenceAt, warning: getCriticalConvergenceWarning(result, context) };
}
