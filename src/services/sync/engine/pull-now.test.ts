/*
 * Raises a `push_received` warning, lets a stub engine answer a fixed result, and checks what
 * `pullNow` leaves of it. An empty outcome keeps the warning, an error turns it into
 * `sync_failed`, and a completed pull clears it.
 */
import { expect, test } from 'vitest';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { pullNow } from './pull-now.ts';

test.each([
  ['was refused', {}, 'push_received'],
  ['failed', { pullError: 'HTTP 503' }, 'sync_failed'],
  ['fetched', { pullSuccess: true, pullRan: true }, null],
])('after a manual pull that %s (%j) the warning is %s', async (_, outcome, reason) => {
  outboxHooks.hang({
    loadEngine: async () => ({ runSyncCycle: async () => skippedResult('manual', undefined, outcome) }),
  });
  useSyncAttentionStore.getState().markPendingPull('push_received');
  await pullNow();
  expect(useSyncAttentionStore.getState().reason).toBe(reason);
});
