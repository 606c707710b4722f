/*
 * Hangs the inventory reconciliation, loaded when it is first called, then sets up the durable
 * copies and the relay of data events between tabs.
 */
import { databaseCopies } from '#db/durable-copies.ts';
import { dbHooks } from '#db/hooks.ts';
import { relayDataEventsBetweenTabs } from '#db/tab-relay.ts';
import { keepDurableCopiesIn } from '#platform/durable-storage.ts';

export function wireDatabase(): void {
  dbHooks.hang({
    reconcileAllFloorInventoryFromLedger: async (db) =>
      (await import('#services/inventory/ledger-reconcile.ts')).reconcileAllFloorInventoryFromLedger(db),
  });
  keepDurableCopiesIn(databaseCopies);
  relayDataEventsBetweenTabs();
}
