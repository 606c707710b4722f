/** Why a visit ended without a sale. */
export const UNPRODUCTIVE_REASON_LABELS = {
  store_closed: 'Store closed',
  owner_absent: 'Owner absent',
  sufficient_stock: 'Sufficient stock',
  insufficient_funds: 'Insufficient funds',
  price_objection: 'Price objection',
  dispute_or_complaint: 'Dispute or complaint',
  other: 'Other',
};
