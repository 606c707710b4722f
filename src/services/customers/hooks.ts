import type { LocalDb } from '#db/types.ts';
import { createHooks } from '#lib/hooks.ts';

interface CustomerHooks {
  /** Runs inside the cheque's transaction. */
  refreshSalePaidStateForAllocations(storeId: string, saleIds: string[], db: LocalDb): Promise<void>;
  /** Ends a Sales Rep's open field visit. */
  endVisit(visit: {
    visitId: string;
    storeId: string;
    agentUserId: string;
    captureGps: boolean;
    notes: string;
    unproductiveReason: string;
  }): Promise<unknown>;
}

export const customerHooks = createHooks<CustomerHooks>({
  refreshSalePaidStateForAllocations: async () => {},
  endVisit: () => Promise.reject(new Error('Could not end visit')),
});
