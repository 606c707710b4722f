import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { hydrateOwnerSetupFromServer } from './hydrate.ts';
import { getHeldMigrationStatus, missingSetupItems } from './migration-status.ts';

/** What the owner still has to set up, after a refresh from the cloud. */
export async function recheckStoreSetup(storeId: string): Promise<string[]> {
  await triggerForegroundSync();
  await hydrateOwnerSetupFromServer(storeId);
  return missingSetupItems(await getHeldMigrationStatus(storeId));
}
