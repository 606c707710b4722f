/*
 * Registers the page's sync triggers and sends what waits in the outbox, once at the start and
 * again whenever the auth store turns from signed out to signed in. The returned function removes
 * both the triggers and the store subscription.
 */
import { attempt } from '#lib/attempt.ts';
import { thawFrozenRows } from '#services/outbox/frozen-work.ts';
import { getSummary, openRowCount } from '#services/outbox/summary.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { registerBackgroundSync, unregisterBackgroundSync } from './page-triggers.ts';

const sendWhatWaits = () =>
  attempt('[SyncProvider] Initial sync failed', async () => {
    if (!useAuthStore.getState().isAuthenticated) return;
    // Thawing comes before the count, so that a row it frees can still lead to a sync.
    await thawFrozenRows();
    if (openRowCount(await getSummary()) > 0) await triggerForegroundSync();
  });

/** Keeps the page in sync until the function that it returns is called. */
export function startSync(): () => void {
  registerBackgroundSync();
  const uninstalls = [
    unregisterBackgroundSync,
    useAuthStore.subscribe((now, before) => now.isAuthenticated && !before.isAuthenticated && sendWhatWaits()),
  ];
  void sendWhatWaits();
  return () => {
    for (const uninstall of uninstalls) uninstall();
  };
}
