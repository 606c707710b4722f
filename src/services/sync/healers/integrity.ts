// One pass of all reconcilers. It holds no transaction, so a sale gets its turn between any two statements.
import { setAppState } from '#db/app-state.ts';
import { getLocalDb } from '#db/connection.ts';
import { localDataEvents } from '#db/events.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { getApiRateLimitWaitMs } from '#services/cloud/rate-limit.ts';
import { useSyncAnomalyStore } from '../health/anomaly-store.ts';
import {
  type IntegrityTrigger,
  RECONCILERS,
  type Reconciler,
  type ReconcilerResult,
  type RunContext,
} from './reconcilers.ts';
import { fetchServerCounts, getLastPullServerCounts, type ServerCounts } from './server-counts.ts';
import { noteWholeCheck, reachAtStart } from './whole-check.ts';

const TAG = '[localDataIntegrity]';

/** A cycle ends every half minute, with a queue at the till. */
const REACHES: Record<IntegrityTrigger, typeof reachAtStart> = {
  startup: reachAtStart,
  post_sync: async () => 'sample',
  manual: async () => 'all',
};

/**
 * Each pass overwrites the last report, also one that healed nothing.
 */
export const INTEGRITY_REPORT_KEY = 'local_integrity:last_report';

/**
 * `tablesTouched` joins the tables declared by the reconcilers that healed, so it may name a table
 * in which no row changed.
 */
export interface IntegrityReport {
  trigger: IntegrityTrigger;
  storeId: string | null;
  runtime: 'desktop-host' | 'pwa';
  startedAt: string;
  durationMs: number;
  results: ReconcilerResult[];
  tablesTouched: string[];
  totalHealed: number;
  serverCounts: ServerCounts | null;
}

/**
 * A failing `run` becomes a result with `error` and nothing healed, so the reconcilers after it
 * still get their turn.
 */
async function runOne(reconciler: Reconciler, context: RunContext): Promise<ReconcilerResult> {
  // `shouldRun` is taken off its object here, so an implementation must not rely on `this`.
  const { id, label, triggers, shouldRun } = reconciler;
  const nothing = { id, label, healed: 0, skipped: false };
  if (triggers && !triggers.includes(context.trigger)) {
    return { ...nothing, skipped: true, skipReason: `not_scheduled_for_${context.trigger}` };
  }
  // Compared with false, because a reconciler without `shouldRun` gives undefined and has to run.
  if (shouldRun?.() === false) return { ...nothing, skipped: true, skipReason: 'capability_gated' };
  try {
    return { ...nothing, healed: await reconciler.run(context) };
  } catch (error) {
    console.warn(`${TAG} ${id} failed`, error);
    return { ...nothing, error: reportOf(error) };
  }
}

/** Without a `storeId` it is the open outlet's pass; with null, nobody's. */
export async function runLocalDataIntegrity(pass: {
  trigger: IntegrityTrigger;
  storeId?: string | null;
  serverCounts?: ServerCounts | null;
}): Promise<IntegrityReport> {
  const startedMs = nowMs();
  // The default applies only to undefined, so an explicit null stays null. If the storage cannot
  // be read, the pass goes on without an outlet.
  const { trigger, storeId = await secureStorage.getCurrentStoreId().catch(() => null) } = pass;
  // Only a pass after a sync falls back on the counts of the last pull. At a start or by hand they
  // are null unless the caller gives them.
  const { serverCounts = trigger === 'post_sync' ? getLastPullServerCounts(undefined, storeId) : null } = pass;
  const db = await getLocalDb();
  const reach = await REACHES[trigger](storeId, db);
  const results: ReconcilerResult[] = [];
  // One after another, in the order of the list, because a later reconciler may decide by
  // `priorResults`. Each gets its own copy of the results so far.
  for (const reconciler of RECONCILERS) {
    results.push(await runOne(reconciler, { db, storeId, trigger, reach, serverCounts, priorResults: [...results] }));
  }
  // Only a pass for an outlet that looked at everything and met no error is noted as whole.
  // Skipped reconcilers do not prevent it.
  if (storeId && reach === 'all' && !results.some(({ error }) => error)) await noteWholeCheck(storeId, db);

  // Results and reconcilers are matched by index for `tablesTouched`, which holds because the loop
  // above pushes exactly one result for each.
  const report: IntegrityReport = {
    trigger,
    storeId,
    runtime: isDesktopHost() ? 'desktop-host' : 'pwa',
    startedAt: toIso(startedMs),
    durationMs: nowMs() - startedMs,
    results,
    tablesTouched: [...new Set(RECONCILERS.flatMap(({ tables }, index) => (results[index]?.healed ? tables : [])))],
    totalHealed: sumBy(results, ({ healed }) => healed),
    serverCounts,
  };
  // A pass that healed nothing stays silent, so listeners do not reload after each cycle for no
  // change.
  if (report.totalHealed > 0) {
    console.info(`${TAG} Healed local drift`, { ...report, results: results.filter(({ healed }) => healed > 0) });
    localDataEvents.emit({
      tables: report.tablesTouched,
      source: 'background-sync',
      reason: `local-integrity:${trigger}`,
    });
  }
  await attempt(`${TAG} Failed to persist integrity report`, () =>
    setAppState(INTEGRITY_REPORT_KEY, JSON.stringify(report)),
  );
  return report;
}

/**
 * Returns null when no pass was made: without an outlet, when the cloud cannot be asked, or when
 * it gave no counts.
 */
export async function runIntegrityAfterSyncCycle(cycle: {
  pullSuccess: boolean;
  storeId: string | null;
}): Promise<IntegrityReport | null> {
  const { pullSuccess, storeId } = cycle;
  if (!storeId) return null;
  const { isAnomalyActive, setResolutionState } = useSyncAnomalyStore.getState();
  if (isAnomalyActive) setResolutionState('in_progress');
  // After a good pull no request is needed, since the pass takes the counts that came with it.
  if (pullSuccess) return runLocalDataIntegrity({ trigger: 'post_sync', storeId });
  // The pull failed, so the counts must be asked for separately. That is not tried offline, during
  // a rate limit or without a token.
  const canAsk = (await isOnline()) && getApiRateLimitWaitMs() === 0 && (await secureStorage.getAuthToken());
  if (!canAsk) return null;
  const failure = `${TAG} GET /sync/counts failed; skipping post_sync heal`;
  const serverCounts = await attempt(failure, () => fetchServerCounts(storeId));
  // Without fresh counts there is no pass at all, because older ones would show drift where there
  // is none.
  return serverCounts ? runLocalDataIntegrity({ trigger: 'post_sync', storeId, serverCounts }) : null;
}
