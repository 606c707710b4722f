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

/** What is noted at a visit that was still open when its rep's day ended, by how that ended. */
export const ENDED_WITH_DAY = {
  self: 'Ended because the day ended.',
  manager_force: 'Force-checked out by store manager.',
  inferred: 'Ended by inferred midnight end day.',
};

/** What is noted at a visit that was left open past the midnight of its outlet. */
export const STALE_VISIT_POLICY_NOTE = 'Ended by leftover visit policy.';
