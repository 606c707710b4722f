// A sales rep sells from the van, and always to somebody with a name.
import { firstText } from '#lib/values.ts';

export const FIELD_NAMED_CUSTOMER_MESSAGE = 'Pick a named customer for the field visit. Walk-in is not allowed.';

export const FIELD_STOCK_UNASSIGNED_MESSAGE =
  'You don’t have Van Inventory assigned. Ask a manager to create or assign Van Inventory before you sell.';

export const FIELD_STOCK_EMPTY_MESSAGE =
  'Van Inventory is empty. Ask a manager to add stock via Transfer — this visit cannot use floor stock.';

/**
 * Either sign is enough: an agent outside the field workspace needs a named customer, and so does
 * anybody inside it.
 */
export const shouldRequireNamedFieldCustomer = (seller: { isFieldWorkspace: boolean; memberRole?: string | null }) =>
  seller.isFieldWorkspace || seller.memberRole === 'agent';

export const FIELD_STOCK_EMPTY_CATALOG_TITLE = 'Nothing in Van Inventory';

/** Without a van a rep may only collect; with an empty one also visit and book; with stock, everything. */
export function evaluateFieldSellGate(van: { assignedLocationId?: string | null; unitCount?: unknown }) {
  const locationId = firstText(van.assignedLocationId);
  const assigned = locationId !== null;
  const always = { canBegin: assigned, canBook: assigned, canCollect: true, assigned, locationId };
  // The count may be of any type, so it goes through Number. '3' opens selling, while undefined
  // becomes NaN, fails the comparison and closes it just as 0 does.
  if (assigned && Number(van.unitCount) > 0) {
    return { ...always, canSell: true, canFulfill: true, empty: false, reason: null, message: null } as const;
  }
  // The flag empty is true without a van as well, so reason or assigned has to be read to tell the
  // two cases apart.
  const reason = assigned ? 'empty' : 'unassigned';
  const message = assigned ? FIELD_STOCK_EMPTY_MESSAGE : FIELD_STOCK_UNASSIGNED_MESSAGE;
  return { ...always, canSell: false, canFulfill: false, empty: true, reason, message } as const;
}

export type FieldSellGate = ReturnType<typeof evaluateFieldSellGate>;

/**
 * An isDefault that is left out counts as named, provided there is a customer id.
 */
export const isNamedFieldCustomer = (customer: { customerId?: string | null; isDefault?: boolean }): boolean =>
  firstText(customer.customerId) !== null && customer.isDefault !== true;

export interface OpenStop {
  visitId?: string | null;
  customerId?: string | null;
  isDefaultCustomer?: boolean;
}

export const isNamedStop = ({ visitId, customerId, isDefaultCustomer }: OpenStop): boolean =>
  firstText(visitId) !== null && isNamedFieldCustomer({ customerId, isDefault: isDefaultCustomer });

/**
 * Sellers outside the rule need no stop. An agent with visit 'v1' and customer 'c1' is still kept
 * out while isDefaultCustomer is true.
 */
export const canOpenFieldRegister = (seller: { isFieldWorkspace: boolean; memberRole?: string | null } & OpenStop) =>
  !shouldRequireNamedFieldCustomer(seller) || isNamedStop(seller);
