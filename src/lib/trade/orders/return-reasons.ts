/** Why goods come back. A till that has not heard from its cloud offers the same as the others. */
export const RETURN_REASONS = [
  { code: 'wrong_item', label: 'Wrong item', is_restockable_default: true, sort_order: 10 },
  { code: 'damaged', label: 'Damaged', is_restockable_default: false, sort_order: 20 },
  { code: 'expired', label: 'Expired', is_restockable_default: false, sort_order: 30 },
  { code: 'customer_changed_mind', label: 'Changed mind', is_restockable_default: true, sort_order: 40 },
  { code: 'other', label: 'Other', is_restockable_default: true, sort_order: 90 },
];
