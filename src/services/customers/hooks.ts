/*
 * Declares a hook that refreshes the paid state of sales, with a default that resolves without
 * doing anything.
 */
import type { LocalDb } from '#db/types.ts';
import { createHooks } from '#lib/hooks.ts';

interface CustomerHooks {
  /** Runs inside the cheque's transaction. */
  refreshSalePaidStateForAllocations(storeId: string, saleIds: string[], db: LocalDb): Promise<void>;
}

export const customerHooks = createHooks<CustomerHooks>({
  refreshSalePaidStateForAllocations: async () => {},
});
