// A sales rep sells from the van, and always to somebody with a name.
export const FIELD_NAMED_CUSTOMER_MESSAGE = 'Pick a named customer for the field visit. Walk-in is not allowed.';

export const FIELD_STOCK_UNASSIGNED_MESSAGE =
  'You don’t have Van Inventory assigned. Ask a manager to create or assign Van Inventory before you sell.';

export const FIELD_STOCK_EMPTY_MESSAGE =
  'Van Inventory is empty. Ask a manager to add stock via Transfer — this visit cannot use floor stock.';

export const shouldRequireNamedFieldCustomer = (seller: { isFieldWorkspace: boolean; memberRole?: string | null }) =>
  seller.isFieldWorkspace || seller.memberRole === 'agent';

export type FieldSellGate = { canSell: true } | { canSell: false; reason: 'unassigned' | 'empty'; message: string };

export function evaluateFieldSellGate(van: { assignedLocationId?: string | null; unitCount: number }): FieldSellGate {
  if (!van.assignedLocationId) return { canSell: false, reason: 'unassigned', message: FIELD_STOCK_UNASSIGNED_MESSAGE };
  return van.unitCount > 0
    ? { canSell: true }
    : { canSell: false, reason: 'empty', message: FIELD_STOCK_EMPTY_MESSAGE };
}
