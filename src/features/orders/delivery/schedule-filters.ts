// How the delivery schedule starts out, and what it can be narrowed to.
export const DELIVERY_SCHEDULE_STATUS_KEYS = ['packed', 'ready_for_delivery', 'out_for_delivery', 'delivered'] as const;

type StatusKey = (typeof DELIVERY_SCHEDULE_STATUS_KEYS)[number];

export const DELIVERY_SCHEDULE_DEFAULT_STATUSES: readonly StatusKey[] = ['packed', 'out_for_delivery'];
export const DELIVERY_SCHEDULE_DEFAULT_DATE_PRESET = 'all';
export const DELIVERY_SCHEDULE_EMPTY_COPY =
  'No delivery orders for these filters. Status defaults to Packed and Out for delivery — open Filters to include more statuses or widen the date.';
