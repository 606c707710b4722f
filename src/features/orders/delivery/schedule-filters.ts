// How the delivery schedule starts out, and what it can be narrowed to.
import { type ListedStage, listedAs, stagesAfter, stagesBetween } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderReportStatusLabel } from '#services/reports/orders/statuses.ts';

/**
 * Two keys are written out and the rest come from the stage module, so a change to the stages
 * there carries over to the tail of this list.
 */
export const DELIVERY_SCHEDULE_STATUS_KEYS: readonly ListedStage[] = [
  'packed',
  'ready_for_delivery',
  ...listedAs(stagesAfter('packed')),
];

export const DELIVERY_SCHEDULE_DEFAULT_STATUSES: readonly ListedStage[] = listedAs(
  stagesBetween('packed', 'delivered'),
);
export const DELIVERY_SCHEDULE_DEFAULT_DATE_PRESET = 'all';
/**
 * Built from the default list itself, so the empty text below can't name other statuses than the
 * preset ones.
 */
const DEFAULT_STATUSES = new Intl.ListFormat('en-US').format(
  DELIVERY_SCHEDULE_DEFAULT_STATUSES.map(orderReportStatusLabel),
);
export const DELIVERY_SCHEDULE_EMPTY_COPY = `No delivery orders for these filters. Status defaults to ${DEFAULT_STATUSES} — open Filters to include more statuses or widen the date.`;
