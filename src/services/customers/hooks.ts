import type { LocalDb } from '#db/types.ts';
import { createHooks } from '#lib/hooks.ts';

interface CustomerHooks {
  /** Runs inside the cheque's transaction. Until it is hung, these sales read as paid once the cloud says so. */
  refreshSalePaidStateForAllocations(storeId: string, saleIds: string[], db: LocalDb): Promise<void>;
}

export const customerHooks = createHooks<CustomerHooks>({ refreshSalePaidStateForAllocations: async () => {} });
