import { dbHooks } from '#db/hooks.ts';
import { relayDataEventsBetweenTabs } from '#db/tab-relay.ts';

export function wireDatabase(): void {
  dbHooks.hang({
    reconcileAllFloorInventoryFromLedger: async (db) =>
      (await import('#services/inventory/ledger-reconcile.ts')).reconcileAllFloorInventoryFromLedger(db),
  });
  relayDataEventsBetweenTabs();
}
