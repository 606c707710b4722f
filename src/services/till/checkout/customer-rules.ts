/*
 * Decides from the cart's customer and the open visit which limits apply at checkout: whether the
 * buyer has a name, whether the card belongs to another outlet, and whether delivering later is
 * barred. The checks read only their arguments and keep no state.
 */
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { firstText } from '#lib/values.ts';
import type { Customer } from '#services/customers/types.ts';
import type { CartActiveVisit } from '#state/cart-types.ts';

export const DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE =
  'Select a named customer for Deliver later — walk-in has no contact details.';

export const CUSTOMER_OTHER_OUTLET_MESSAGE =
  'This customer card belongs to another outlet. Pick the customer again from this outlet.';

export const isNamedCustomer = (customer: Customer | null | undefined): customer is Customer & { is_default: 0 } =>
  Boolean(customer) && !isWalkInCustomer(customer);

export function customerFromOtherOutlet(customer: Customer | null | undefined, storeId: string | null): boolean {
  if (!customer || customer.is_default) return false;
  // Both ids must be known before they can clash: 'a' against 'b' gives true, but a null on either
  // side gives false.
  const [own, here] = [firstText(customer.store_id), firstText(storeId)];
  return own !== null && here !== null && own !== here;
}

/** A rep who came to take an order has nothing to hand over. */
export const deliverLaterLockedByHub = (sale: { isFieldWorkspace: boolean; activeVisit: CartActiveVisit | null }) =>
  (sale.isFieldWorkspace || Boolean(sale.activeVisit?.visitId)) && sale.activeVisit?.hubAction === 'take_order';
