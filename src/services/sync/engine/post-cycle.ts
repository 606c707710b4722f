// What follows a cycle. No step can fail the cycle or stop the steps after it.

import { getAppState, setAppState } from '#db/app-state.ts';
import { attempt } from '#lib/attempt.ts';
import { DAY_MS, MINUTE_MS, msSince, nowIso, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { refreshEffectivePermissions } from '#services/auth/permissions/grants.ts';
import { flushSecurityAuditQueue } from '#services/auth/security-audit-queue.ts';
import { isTransientCriticalConvergenceWarning } from '#services/auth/session/convergence-warning.ts';
import { noteAcceptedUpload } from '#services/auth/session/offline-read-only.ts';
import { isTokenRejected } from '#services/auth/session/server-session.ts';
import { deleteOldStockNotes } from '#services/inventory/old-movements.ts';
import type { SyncCycleResult } from '#services/outbox/cycle-result.ts';
import { forgetAuthorTokens } from '#services/outbox/forget-tokens.ts';
import { purgeSynced } from '#services/outbox/purge.ts';
import { SYNC_STATE_KEYS } from '#services/outbox/state-keys.ts';
import { getSummary, publishQueueSummaryToEvents } from '#services/outbox/summary.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { tellOfOvertakenOrders } from '#services/sales/fulfillment/orders/overtaken-orders.ts';
import { refreshPosPaymentPolicyFromApi } from '#services/sales/payments/policy/policy.ts';
import { restoreNulledCashierIds } from '#services/sales/transactions/restore-cashiers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import {
  isAutoClearableSyncAttention,
  shouldClearResolvedSyncAttention,
  useSyncAttentionStore,
} from '#state/sync-attention-store.ts';
import { logSyncAudit } from '../health/audit.ts';
import { noteCycleFault } from '../health/trouble.ts';
import { writeLastSuccessfulSyncAt } from '../pull/pull-cursor.ts';
import { addBreadcrumb, syncCycleEnded } from '../signals.ts';
import { engineHooks } from './hooks.ts';
import { packFileIfAsked } from './packing.ts';

const KEEP_SYNCED_FOR_MS = 7 * DAY_MS;
const KEEP_SYNCED_ROWS = 2000;
const QUIET_CALLS_EVERY_MS = 5 * MINUTE_MS;

const step = (failure: string, work: () => unknown) => attempt(`[backgroundSync] ${failure}`, work);

/**
 * Judges by the cycle's result and by a summary of the queue read afresh, and leaves every warning
 * in place unless both allow clearing.
 */
export async function clearResolvedSyncWarnings(result: SyncCycleResult): Promise<void> {
  if (!shouldClearResolvedSyncAttention(result, await getSummary())) return;
  const attention = useSyncAttentionStore.getState();
  // A pending pull raised for a reason that cannot clear itself stays, even after a good cycle.
  if (attention.hasPendingPull && isAutoClearableSyncAttention(attention.reason)) attention.clearPendingPull();
  for (const field of ['offlineRecoveryMessage', 'criticalConvergenceWarning'] as const) {
    // Each field is checked by its own text, so a lasting message in one survives while a passing
    // one in the other goes.
    if (isTransientCriticalConvergenceWarning(useAuthStore.getState()[field])) useAuthStore.setState({ [field]: null });
  }
}

/** Never in the middle of a sale. */
export async function purgeSyncedQueueDaily(): Promise<void> {
  // Leaves without stamping the time, so a later cycle tries again as soon as the cart is empty,
  // not a day later.
  if (useCartStore.getState().items.length > 0) return;
  const lastPurge = parseTimeMs(await getAppState(SYNC_STATE_KEYS.LAST_PURGE_AT));
  if (msSince(lastPurge) < DAY_MS) return;
  // The cutoff is now minus seven days: on the 15th, the 8th at the same hour. The row limit is
  // handed over besides, for a shop that queues a lot within a week.
  const purged = await purgeSynced(toIso(nowMs() - KEEP_SYNCED_FOR_MS), { maxSyncedRows: KEEP_SYNCED_ROWS });
  // Stamped after the purge, so one that throws is tried again at the next chance. The stock notes
  // come after the stamp, so a failure there waits for the next day's round.
  await setAppState(SYNC_STATE_KEYS.LAST_PURGE_AT, nowIso());
  if (purged > 0) addBreadcrumb({ category: 'sync', message: 'purge-synced-queue', data: { purged } });
  await deleteOldStockNotes();
}

/**
 * Kept in memory, so after a reload the first cycle that is not skipped makes its calls again.
 */
let lastCalls: { at: number; storeId: string | null } | null = null;

/** The calls that follow a cycle are left out of most quiet ones: an idle till pays for one request, not five. */
function claimFollowUpCalls(result: SyncCycleResult, storeId: string | null, userRequested: boolean): boolean {
  // A skipped cycle leaves `lastCalls` as it was and so does not push the next calls back.
  if (result.status === 'skipped') return false;
  const isQuiet = result.status === 'success' && result.succeeded === 0 && !userRequested;
  // After calls at 10:00, a quiet cycle at 10:04:30 is turned down and one at 10:05 goes through.
  // A change of store counts as due at once.
  if (isQuiet && lastCalls?.storeId === storeId && msSince(lastCalls.at) < QUIET_CALLS_EVERY_MS) return false;
  // Busy cycles move this stamp too, so a sent sale restarts the five minutes.
  lastCalls = { at: nowMs(), storeId };
  return true;
}

async function stampSuccess(result: SyncCycleResult, storeId: string | null): Promise<void> {
  useSyncAttentionStore.getState().setLastSyncAt(nowMs());
  await step('Failed to persist last successful sync timestamp', () => writeLastSuccessfulSyncAt(storeId));
  await step('Failed to clear resolved sync warnings', () => clearResolvedSyncWarnings(result));
  // Runs only when this cycle pulled, and after the time of success is stored.
  if (result.pullRan) await step('Failed to restore nulled cashier ids', restoreNulledCashierIds);
}

async function refreshRules(storeId: string | null): Promise<void> {
  const userId = useAuthStore.getState().user?.id;
  // The two refreshes run side by side, each in its own step, so one failing does not stop the
  // other. Without a store or a user the second entry is a plain falsy value, which `Promise.all`
  // passes through.
  await Promise.all([
    step('Failed to refresh POS payment policy after sync', () => refreshPosPaymentPolicyFromApi(storeId)),
    storeId &&
      userId &&
      step('Failed to refresh effective permissions after sync', () => refreshEffectivePermissions(storeId, userId)),
  ]);
}

export async function runPostCycleTasks(
  result: SyncCycleResult,
  { storeId, userRequested }: { storeId: string | null; userRequested: boolean },
): Promise<void> {
  const { status, processed, succeeded, failed, trigger, pullSuccess } = result;
  // One more call with a refused token would sign the cashier out, who need only be asked for the passcode.
  const mayCall = claimFollowUpCalls(result, storeId, userRequested) && !(await isTokenRejected());
  // Written for skipped cycles too, unlike the fault note below.
  await step('Failed to write the sync audit', () => logSyncAudit(result));
  if (status !== 'skipped') await step('Failed to note what fails', () => noteCycleFault(storeId, result.fault));
  if (succeeded > 0) await step('Failed to note the uploads', noteAcceptedUpload);
  if (result.didSync) await step('Failed to forget author tokens', () => forgetAuthorTokens(true));
  if (status === 'success') {
    await stampSuccess(result, storeId);
    // Not awaited, so a slow upload of security events does not hold up the steps that follow.
    void step('Failed to send security events', flushSecurityAuditQueue);
    if (mayCall) await refreshRules(storeId);
  }
  if (result.pullRan) await step('Failed to tell of overtaken orders', tellOfOvertakenOrders);
  // Both hooks share one step: if the integrity run throws, the verification is left out for this
  // cycle, but the later steps still run.
  await step('Local data integrity / anomaly verify failed', async () => {
    await engineHooks.runIntegrityAfterSyncCycle({ pullSuccess, storeId });
    await engineHooks.verifyAfterSyncCycle({ pullSuccess, storeId });
  });
  // With more to fetch, another cycle is asked for, and the housekeeping below is left to the one
  // that finishes the pull.
  if (result.pullHasMore) requestSync();
  // What was sent tells how old the states are that the cloud still sends down.
  else if (pullSuccess) {
    // Purging goes before packing, so that the rows it deletes are already gone when the file is
    // written anew.
    await step('Daily sync_queue purge failed', purgeSyncedQueueDaily);
    await step('The file keeps its size', packFileIfAsked);
  }
  addBreadcrumb({
    category: 'sync',
    message: 'sync-cycle-end',
    data: { status, processed, succeeded, failed, trigger },
  });
  // Listeners get `mayCall` along with the result, so that they can hold back their own requests
  // in quiet cycles or with a refused token.
  syncCycleEnded.emit({ result, storeId, mayCall });
  // Comes last, so the published numbers include what the purge took away.
  await step('Failed to publish the outbox summary', publishQueueSummaryToEvents);
}
