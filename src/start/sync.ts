import { sharedDb } from '#db/connection.ts';
import { dbHooks } from '#db/hooks.ts';
import { sleep } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiHooks } from '#services/cloud/hooks.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';

/** What sync needs to run. Tests of a syncing device wire this. */
export function wireSyncEngine(): void {
  outboxHooks.hang({ assertCanMutateOffline, loadEngine: () => import('#services/sync/engine/run-cycle.ts') });
  apiHooks.hang({ measureClock: async () => (await import('#services/sync/engine/preflight.ts')).measureClock() });
}

/** On a slow line a new till's first sale would otherwise wait for last month's. */
export function wireOlderSales(): void {
  const workspaceIsUp = new Promise<void>((resolve) =>
    addEventListener('workspace-up', () => resolve(), { once: true }),
  );
  engineHooks.hang({ untilLineIsFree: () => workspaceIsUp });
}

const loadIndexes = () => import('#db/repairs/indexes.ts');
const loadHealers = () => import('#services/sync/healers/integrity.ts');

/** The first screen gets the line and the database before the healers do. */
const HEAL_AFTER_FIRST_SCREEN_MS = 5 * SECOND_MS;

export function wireHealers(): void {
  dbHooks.hang({
    async runLocalDataIntegrity(trigger) {
      await firstScreenStands;
      await sleep(HEAL_AFTER_FIRST_SCREEN_MS);
      // Paused, the device is being downloaded or repaired, or its hidden tab has let go of the file.
      if (isSyncPaused()) return;
      await (await loadIndexes()).createLateIndexes(sharedDb);
      await (await loadHealers()).runLocalDataIntegrity({ trigger });
    },
  });
  engineHooks.hang({
    runIntegrityAfterSyncCycle: async (cycle) => (await loadHealers()).runIntegrityAfterSyncCycle(cycle),
  });
}
