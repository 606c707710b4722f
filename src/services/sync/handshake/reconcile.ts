import { findMissingLocalRequiredColumns } from '#db/capability.ts';
import { isExclusiveDbAccessActive } from '#db/exclusive.ts';
import type { LocalSchemaIntrospection } from '#db/introspection.ts';
import { runLocalMigrations } from '#db/migrations.ts';
import { withDbTurn } from '#db/turns.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import {
  reclaimLocalSchemaFaultDeadLettersIfHealApplied,
  reclaimLocalSchemaFaultRows,
} from '#services/outbox/schema-faults.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import type { SchemaDrift } from './types.ts';

const TAG = '[schemaHandshake]';
const COOLDOWN_MS = 5 * MINUTE_MS;
const MAX_RUNS_FOR_ONE_DRIFT = 3;

let lastRunAt = 0;
let driftRuns = { missing: '', count: 0 };

/** Changes that failed for want of a column get another chance. */
async function reclaimFailedChanges(): Promise<void> {
  const logFailure = (error: unknown) => console.warn(`${TAG} Failed to reclaim after the repair:`, error);
  await reclaimLocalSchemaFaultRows().catch(logFailure);
  const count = await reclaimLocalSchemaFaultDeadLettersIfHealApplied().catch(logFailure);
  if (count) console.info(`${TAG} Reclaimed schema-fault pull dead letters`, count);
}

/**
 * Repairs the local schema without asking anybody; true when the repair ran. `force` is for the device repair, which
 * may come minutes after the last run and has itself paused sync.
 */
export async function reconcileLocalSchema(reason: string, force = false): Promise<boolean> {
  if (isExclusiveDbAccessActive() || (isSyncPaused() && !force)) {
    const why = isExclusiveDbAccessActive() ? 'exclusive DB access' : 'sync paused';
    console.info(`${TAG} Skipping local schema reconciliation (${why})`);
    return false;
  }
  if (!force && msSince(lastRunAt) < COOLDOWN_MS) return false;
  lastRunAt = nowMs();
  try {
    await withDbTurn('maintenance', 'schema-reconcile', () => runLocalMigrations());
  } catch (error) {
    console.warn(`${TAG} Local schema reconciliation failed:`, error);
    return false;
  }
  await reclaimFailedChanges();
  console.info(`${TAG} Ran local schema reconciliation`, reason);
  return true;
}

/** Gives up on columns that three repairs did not bring back, until others are missing. */
export async function reconcileLocalSchemaIfDrifted(
  drift: SchemaDrift | null | undefined,
  introspection?: LocalSchemaIntrospection | null,
): Promise<boolean> {
  if (drift?.kind !== 'remote_vs_local') return false;
  const columns = introspection ? findMissingLocalRequiredColumns(introspection) : [];
  const missing = columns.map(({ table, column }) => `${table}.${column}`).join(',');
  if (missing !== driftRuns.missing) driftRuns = { missing, count: 0 };
  if (!missing || driftRuns.count >= MAX_RUNS_FOR_ONE_DRIFT) return false;
  const ran = await reconcileLocalSchema('fingerprint drift');
  if (ran) driftRuns.count += 1;
  return ran;
}
