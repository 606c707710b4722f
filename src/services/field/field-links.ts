// The ways between a rep's screens.
import { firstText } from '#lib/values.ts';
import { type Path, pathOf } from '#platform/navigation.ts';
import { FIELD_SELL_HUB_HREF } from '#services/navigation/paths.ts';
import { isNamedFieldCustomer } from '#services/till/checkout/field-sell-gate.ts';
import { HUB_ACTIONS } from '#state/cart-types.ts';

export const FIELD_OPERATIONS_HREF = '/(tabs)/home';
export const FIELD_SELL_CUSTOMERS_HREF = '/(tabs)/customers';

export type FieldHubAction = (typeof HUB_ACTIONS)[number];

/**
 * Typed by FieldHubAction, so an action added to HUB_ACTIONS does not compile until it has a title
 * here.
 */
export const FIELD_HUB_TITLES: Record<FieldHubAction, string> = {
  van_sale: 'Van sale',
  take_order: 'Take order',
  collect: 'Collect',
  fulfill: 'Deliver',
  merchandising: 'Merchandising',
  stock_count: 'Stock count',
  feedback: 'Feedback',
};

/**
 * Looks the value up in HUB_ACTIONS instead of casting it, so an unknown action comes back as
 * null.
 */
export const parseFieldHubAction = (value: unknown): FieldHubAction | null =>
  HUB_ACTIONS.find((action) => action === firstText(value)) ?? null;

export const fieldActionHubHref = (action?: FieldHubAction | null): Path =>
  pathOf({ pathname: FIELD_SELL_HUB_HREF, params: { action: action ?? undefined } });

/** Begins a visit with the customer; without one, leads to where the rep picks them. */
export function fieldActionBeginHref(link: { customerId?: string | null; action?: FieldHubAction | null }): Path {
  const [customerId, action] = [firstText(link.customerId), link.action ?? undefined];
  // The action goes along either way, so the rep's choice is kept while they still have to pick a
  // customer.
  return customerId
    ? pathOf({ pathname: '/(tabs)/agents', params: { startSale: 1, customerId, action } })
    : pathOf({ pathname: FIELD_SELL_CUSTOMERS_HREF, params: { action } });
}

/** Null for the walk-in customer, whom nobody visits. */
export function resolveFieldCustomerRowHref(tap: {
  pressedCustomerId?: string | null;
  isDefault?: boolean;
  visitId?: string | null;
  visitCustomerId?: string | null;
  action?: FieldHubAction | null;
}): Path | null {
  const customerId = firstText(tap.pressedCustomerId);
  // Stands before the visit check, so a customer the gate turns down gives null even when the
  // visit names them.
  if (!isNamedFieldCustomer({ customerId, isDefault: tap.isDefault })) return null;
  // With a visit to customer a, a tap on a leads to the hub and a tap on b begins a visit with b.
  // A matching customer without a visit id does not count as being there.
  const isThere = firstText(tap.visitId) && firstText(tap.visitCustomerId) === customerId;
  return isThere ? fieldActionHubHref(tap.action) : fieldActionBeginHref({ customerId, action: tap.action });
}
