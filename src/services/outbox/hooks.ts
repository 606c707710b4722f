import type { LocalDb } from '#db/types.ts';
import { createHooks } from '#lib/hooks.ts';
import type { SyncCycleResult } from './cycle-result.ts';

/** With nothing hung on its hook, a repair that touches money fails, and its row stays where a person sees it. */
const notWired = (name: string) => () => Promise.reject(new Error(`${name} is not available`));

interface OutboxHooks {
  /** The engine calls rooms that ask for syncs themselves; through this hook the circle stays out of the imports. */
  loadEngine(): Promise<{
    runSyncCycle(trigger: string, options: { userRequested: boolean }): Promise<SyncCycleResult>;
  }>;
  /** Throws while the device may make no changes. Runs inside the writer's transaction, so it must read on `db`. */
  assertCanMutateOffline(db?: LocalDb): Promise<void>;
  /** Undoes a return that the cloud has refused for good. */
  compensateRejectedReturn(returnId: string, code: string): Promise<void>;
  /** Opens an order again whose cancellation the cloud has refused. */
  undoRefusedCancellation(saleId: string, code: string): Promise<void>;
  reconcilePaymentAllocationAfterPushReject(allocationId: string, refused: { operation: string }): Promise<void>;
  reconcilePaymentBalanceAllocationAfterPushReject(allocationId: string, refused: { operation: string }): Promise<void>;
  reconcileUseCreditAfterPushReject(allocationId: string): Promise<void>;
  keepLocalAllocationAsCustomerCredit(allocationId: string): Promise<void>;
  discardLocalPaymentAllocationForServerWins(allocationId: string): Promise<void>;
  /** A sale that is being rung up for a merged-away customer goes on for the winner. */
  repointLiveCartAndParked(loserId: string, winnerId: string): void | Promise<void>;
}

export const outboxHooks = createHooks<OutboxHooks>({
  loadEngine: notWired('The sync engine'),
  assertCanMutateOffline: async () => {},
  compensateRejectedReturn: notWired('Undoing a return'),
  undoRefusedCancellation: notWired('Undoing a cancellation'),
  reconcilePaymentAllocationAfterPushReject: notWired('Reversing an allocation'),
  reconcilePaymentBalanceAllocationAfterPushReject: notWired('Reversing a balance allocation'),
  reconcileUseCreditAfterPushReject: notWired('Reversing used store credit'),
  keepLocalAllocationAsCustomerCredit: notWired('Keeping a payment as credit'),
  discardLocalPaymentAllocationForServerWins: notWired('Discarding an allocation'),
  repointLiveCartAndParked: () => {},
});
