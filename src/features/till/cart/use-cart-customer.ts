import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { showErrorToast } from '#platform/toast.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { Customer } from '#services/customers/types.ts';
import { customerChangeBlockReason, setCheckout } from '#services/till/cart/prices.ts';
import { effectiveCartCustomerId, useCartStore } from '#stores/cart-store.ts';

/** The last customer chosen, so that the name shows at once while the row is read again. */
let chosen: Customer | null = null;

/** Choosing the walk-in customer leaves the cart without a customer. */
function choose(customer: Customer | null): void {
  const { paymentProcessing, checkout } = useCartStore.getState();
  const customerId = customer && !customer.is_default ? customer.id : null;
  const refusal = customerChangeBlockReason(paymentProcessing, checkout.customerId, customerId);
  chosen = customer;
  if (refusal) showErrorToast(refusal);
  else setCheckout({ customerId });
}

/** Who the sale on the till is for; null for a walk-in. `loading`: the cart names somebody who isn't read yet. */
export function useCartCustomer() {
  const id = useCartStore(effectiveCartCustomerId);
  const read = useLocalQuery(['customers', 'credit_transactions'], async () => (id ? getCustomerById(id) : null), [id]);
  const customer = [read.data, chosen].find((known) => known?.id === id) ?? null;
  return { customer, loading: id !== null && !customer && read.loading, choose };
}
