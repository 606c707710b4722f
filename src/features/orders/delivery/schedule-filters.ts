// How the delivery schedule starts out, and what it can be narrowed to.
export const DELIVERY_SCHEDULE_STATUS_KEYS = ['packed', 'ready_for_delivery', 'out_for_delivery', 'delivered'] as const;

type StatusKey = (typeof DELIVERY_SCHEDULE_STATUS_KEYS)[number];

export const DELIVERY_SCHEDULE_DEFAULT_STATUSES: readonly StatusKey[] = ['packed', 'out_for_delivery'];
export const DELIVERY_SCHEDULE_QUICK_DATE_PRESETS = ['today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;
export const DELIVERY_SCHEDULE_DEFAULT_DATE_PRESET = 'all';
export const DELIVERY_SCHEDULE_DATE_PRESETS = ['all', ...DELIVERY_SCHEDULE_QUICK_DATE_PRESETS] as const;
export const DELIVERY_SCHEDULE_EMPTY_COPY =
  'No delivery orders for these filters. Status defaults to Packed and Out for delivery — open Filters to include more statuses or widen the date.';

export const shouldShowDeliveryPhoneDetail = (isSplit: boolean, selected: unknown): boolean => !isSplit && !!selected;

export const toggleDeliveryStatusFilter = (keys: readonly StatusKey[], key: StatusKey): StatusKey[] =>
  keys.includes(key) ? keys.filter((each) => each !== key) : [...keys, key];
