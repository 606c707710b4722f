import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';

/** What sync needs to run. Tests of a syncing device wire this. */
export function wireSyncEngine(): void {
  outboxHooks.hang({ assertCanMutateOffline, loadEngine: () => import('#services/sync/engine/run-cycle.ts') });
}
