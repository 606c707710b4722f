import { createHooks } from '#lib/hooks.ts';
import type { JsonRecord } from '#lib/values.ts';

export const pullHooks = createHooks({
  /** The cloud's own figures for the outlet, once its feed has been read, to compare the device's with. */
  reconcilePostSync: async (_storeId: string, _serverCounts: JsonRecord): Promise<void> => {},
  /** The outlet has moved to another catalog. */
  refreshCatalogFromServer: async (_storeId: string, _options: { force: boolean }): Promise<void> => {},
});
