/*
 * Hangs the follow-ups of payment allocations on the customer and outbox registries. Start loads
 * neither implementation: a hook first awaits its loader, then passes its arguments on and returns
 * the result.
 */
import { customerHooks } from '#services/customers/hooks.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';

/**
 * The five outbox hooks share this loader. Whichever runs first fetches the module, and the others
 * get the same instance.
 */
const repairs = () => import('#services/sales/allocations/repairs.ts');
const paidState = () => import('#services/sales/allocations/paid-state.ts');

/** What follows when a share of a payment starts or stops counting. */
export function wireAllocations(): void {
  customerHooks.hang({
    refreshSalePaidStateForAllocations: async (...args) =>
      (await paidState()).refreshSalePaidStateForAllocations(...args),
  });
  outboxHooks.hang({
    reconcilePaymentAllocationAfterPushReject: async (...args) =>
      (await repairs()).reconcilePaymentAllocationAfterPushReject(...args),
    reconcilePaymentBalanceAllocationAfterPushReject: async (...args) =>
      (await repairs()).reconcilePaymentBalanceAllocationAfterPushReject(...args),
    reconcileUseCreditAfterPushReject: async (id) => (await repairs()).reconcileUseCreditAfterPushReject(id),
    keepLocalAllocationAsCustomerCredit: async (id) => (await repairs()).keepLocalAllocationAsCustomerCredit(id),
    discardLocalPaymentAllocationForServerWins: async (id) =>
      (await repairs()).discardLocalPaymentAllocationForServerWins(id),
  });
}
