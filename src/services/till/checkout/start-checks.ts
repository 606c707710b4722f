/*
 * Decides whether a sale may go on to payment, from facts the caller has gathered beforehand. The
 * checks run in a fixed order and the first that fails gives the refusal, so the cashier is told
 * of one problem at a time. Null means that nothing here stands in the way.
 */
import type { Customer } from '#services/customers/types.ts';
import type { LiveSale } from '#state/cart-types.ts';
import { NO_LONGER_SOLD } from '../cart/pricing.ts';
import { DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE, isNamedCustomer } from './customer-rules.ts';
import { evaluateFieldSellGate, FIELD_NAMED_CUSTOMER_MESSAGE } from './field-sell-gate.ts';
import type { PayOptions, Refusal } from './types.ts';

export interface StartFacts extends PayOptions {
  hasStoreAndUser: boolean;
  cart: LiveSale;
  /** The notice of a device that may not sell. */
  blockMessage: string | null;
  settingsLoaded: boolean;
  cashEnabled: boolean;
  customer: Customer | null;
  fieldRuleNeedsCustomer: boolean;
  isFieldWorkspace: boolean;
}

const needsCustomer = (message: string): Refusal => ({
  title: 'Named customer required',
  message,
  needsCustomer: true,
});

const BEGIN_VISIT_FIRST: Refusal = {
  title: 'Begin visit first',
  message: 'No visit is open. Pause this sale, begin a visit at the shop, and resume it there.',
};

/** The first thing that keeps this sale from going to payment. */
export function startRefusal(facts: StartFacts): Refusal | null {
  const { items, checkout, activeVisit } = facts.cart;
  if (!facts.hasStoreAndUser) return { title: 'Error', message: 'Missing store or user information' };
  if (items.length === 0) return { title: 'Empty Cart', message: 'Add items to cart before checkout' };
  if (facts.blockMessage) return { title: 'Read-only', message: facts.blockMessage };
  // The sale waits for the settings, since its tax is worked out from them.
  if (!facts.settingsLoaded) return { title: 'Please wait', message: 'Loading tax settings for this store…' };
  if (facts.requireCash && !facts.cashEnabled) {
    return { title: 'Cash unavailable', message: 'Cash is not enabled for this store.' };
  }
  // The delivery rule goes first, so when both apply the cashier reads the delivery message.
  if (!isNamedCustomer(facts.customer)) {
    if (checkout.fulfillmentMode === 'deliver_later') return needsCustomer(DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE);
    if (facts.fieldRuleNeedsCustomer) return needsCustomer(FIELD_NAMED_CUSTOMER_MESSAGE);
  }
  // The payment would refuse it too, but only once the money has been counted.
  const gone = items.filter((line) => line.unavailable_reason);
  // The message names every such line, but `lineId` points only at the first: with Rice and Soap
  // gone, both are listed and Rice's line is given.
  if (gone[0]) {
    const names = gone.map(({ name }) => name).join(', ');
    return { title: NO_LONGER_SOLD, message: `Remove before taking payment: ${names}.`, lineId: gone[0].id };
  }
  // Without a visit only a field workspace is refused; elsewhere the sale may proceed. An open
  // visit goes through the gate below in either case.
  if (!activeVisit) return facts.isFieldWorkspace ? BEGIN_VISIT_FIRST : null;
  // The van's stock is checked later, in the stock check.
  const gate = evaluateFieldSellGate({ assignedLocationId: activeVisit.bagLocationId, unitCount: 1 });
  return gate.canSell ? null : { title: 'No Van Inventory', message: gate.message };
}
