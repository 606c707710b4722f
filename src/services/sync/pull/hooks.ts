import { createHooks } from '#lib/hooks.ts';

export const pullHooks = createHooks({
  /** The outlet has moved to another catalog. */
  refreshCatalogFromServer: async (_storeId: string, _options: { force: boolean }): Promise<void> => {},
});
