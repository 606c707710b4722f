/*
 * Runs one convergence check against a stubbed sync engine and compares both the result and the
 * kind of warning made from it. Each case supplies a cycle that returns or throws, and may leave
 * an unsent row behind. The last column says whether the warning counts as transient, which it
 * must not for a missing local table.
 */
import { expect, test } from 'vitest';
import { isTransientCriticalConvergenceWarning } from '#services/auth/session/convergence-warning.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueUnsent, STORE } from '#tests/pulled-rows.ts';
import { ensureCriticalConvergence, getCriticalConvergenceWarning } from './convergence.ts';

useTestDatabase();

const skipped = async () => skippedResult('manual', 'Sync paused');
const pulled = async () => ({ ...(await skipped()), status: 'success' as const, pullSuccess: true });
const throwing = (message: string) => () => Promise.reject(new Error(message));

test.each([
  ['a good cycle', pulled, false, { status: 'converged' }, false],
  ['a good cycle that leaves a row', pulled, true, { status: 'timed_out', lastCriticalConvergenceAt: null }, true],
  ['a skipped cycle', skipped, false, { status: 'timed_out' }, true],
  ['a failure', throwing('Failed to fetch'), false, { status: 'error', reason: 'sync_failed' }, true],
  ['a missing table', throwing('no such table: sales'), false, { reason: 'local_schema_unavailable' }, false],
])('after %s', async (_, runSyncCycle, leavesRow, expected, isClearedByNextSync) => {
  resetDevice();
  // The stub stands in for the engine, so the cycle's outcome is exactly what the case supplies.
  outboxHooks.hang({ loadEngine: async () => ({ runSyncCycle }) });
  if (leavesRow) await queueUnsent('customers', 'ama');
  // Zero is raised to one attempt, so every case reports `attempts: 1` and none waits for a retry.
  const result = await ensureCriticalConvergence(STORE, { maxAttempts: 0 });
  expect(result).toMatchObject({ attempts: 1, ...expected });
  expect(isTransientCriticalConvergenceWarning(getCriticalConvergenceWarning(result, 'login'))).toBe(
    isClearedByNextSync,
  );
});
