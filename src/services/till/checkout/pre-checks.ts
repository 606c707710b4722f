// The final checks on a sale before money is taken.
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import { isFlagOn } from '#lib/values.ts';
import { evaluatePartnerMinimumOrder } from '#services/partners/pos-terms.ts';
import { effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';
import type { PartnerPricing } from '#state/cart-types.ts';
import { partnerPricingSettled } from '../cart/partner-sync.ts';
import { cartTotalCents } from '../cart/totals.ts';
import { CUSTOMER_OTHER_OUTLET_MESSAGE, customerFromOtherOutlet, isNamedCustomer } from './customer-rules.ts';
import type { Payment } from './payment.ts';

export const SALE_CHANGED_MESSAGE = 'The sale has just changed. Check the total and try again.';

/** What an order lacks of its partner's minimum, as a sentence. The outlet chooses whether that warns or blocks. */
export function minimumOrderShortfall(partner: PartnerPricing | null, cents: number, currency: string): string | null {
  const order = evaluatePartnerMinimumOrder({
    minimumOrderCents: partner?.effectiveMinimumOrderCents,
    orderTotalCents: cents,
  });
  if (order.ok) return null;
  const [minimum, missing] = [order.minimum_order_cents, order.remaining_cents].map((sum) =>
    formatCurrency(sum, currency),
  );
  return `The minimum order for ${partner?.partnerName} is ${minimum}. Add ${missing} more.`;
}

/** A setting that can't be read stops no sale. */
async function blocksUnderMinimum(storeId: string): Promise<boolean> {
  const settings = await attempt('[PaymentCheckout] Failed to read the selling rules', () =>
    getRow('store_settings', storeId),
  );
  return isFlagOn(settings?.block_partner_minimum_order);
}

/** Why the sale, as the sheet shows it, can't be taken. */
export async function preCheckProblem({ customer, metadata, amount, currency }: Payment): Promise<string | null> {
  if (customerFromOtherOutlet(customer, metadata.store_id)) return CUSTOMER_OTHER_OUTLET_MESSAGE;
  await partnerPricingSettled();
  const { items, partnerPricing: partner } = useCartStore.getState();
  const otherCustomer = isNamedCustomer(customer) && customer.id !== effectiveCartCustomerId();
  if (otherCustomer || items.length === 0 || cartTotalCents(items) !== amount) return SALE_CHANGED_MESSAGE;
  const shortfall = minimumOrderShortfall(partner, amount, currency);
  return shortfall && (await blocksUnderMinimum(metadata.store_id)) ? shortfall : null;
}
