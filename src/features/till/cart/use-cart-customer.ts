import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { showErrorToast } from '#platform/toast.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { Customer } from '#services/customers/types.ts';
import { customerChangeBlockReason, setCheckout } from '#services/till/cart/prices.ts';
import { isPaymentUnderWay } from '#services/till/cart/standing.ts';
import { effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';

/** The last one chosen or read, so that the next screen knows them at once while the row is read again. */
let lastKnown: Customer | null = null;

async function read(id: string | null, db?: LocalDb): Promise<Customer | null> {
  if (!id) return null;
  lastKnown = await getCustomerById(id, db);
  return lastKnown;
}

/** Choosing the walk-in customer leaves the cart without a customer. */
function choose(customer: Customer | null): void {
  const { checkout } = useCartStore.getState();
  const customerId = customer && !customer.is_default ? customer.id : null;
  const refusal = customerChangeBlockReason(isPaymentUnderWay(), checkout.customerId, customerId);
  if (refusal) {
    showErrorToast(refusal);
    return;
  }
  lastKnown = customer;
  setCheckout({ customerId });
}

/** Who the sale on the till is for; null for a walk-in. `loading`: the cart names somebody who isn't read yet. */
export function useCartCustomer() {
  const id = useCartStore(effectiveCartCustomerId);
  const { data, loading } = useLocalQuery((db) => read(id, db), [id]);
  const customer = [data, lastKnown].find((known) => known?.id === id) ?? null;
  return { customer, loading: id !== null && !customer && loading, choose };
}
