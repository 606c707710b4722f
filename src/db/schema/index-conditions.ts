// Conditions of partial indexes. SQLite takes such an index only for a query that uses the very same words.

import { bookingWasChangedSql } from '#lib/trade/orders/booking-changes.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { jsonOrEmpty } from '../json-sql.ts';

export const ONLINE_SALE_WITHOUT_STAGE = `lower(COALESCE(fulfillment_status, 'not_required')) = 'not_required'
  AND (lower(origin_platform) = 'marketplace' OR lower(channel) IN ('online_b2c', 'online_b2b'))`;

/** Neither the money nor a delivery fee of most sales is outstanding. */
export const SALE_MAY_OWE = `(store_funds_status <> 'received' OR buyer_payment_status <> 'paid'
  OR delivery_settlement = 'store_collect' AND delivery_payment_status <> 'collected')`;

/** An order, as against a sale that was handed over at the till. `details` is the JSON with its delivery fields. */
export function isOrderSql({ stage, isOnline, details }: { stage: string; isOnline: string; details: string }): string {
  const field = (snake: string, camel: string) =>
    `COALESCE(${[snake, camel, `source.${snake}`].map((path) => `${details} ->> '$.${path}'`).join(', ')}, '')`;
  return `${stage} <> 'not_required' AND (NOT ${stage} IN ('delivered', 'fulfilled') OR ${isOnline}
    OR lower(${field('fulfillment_mode', 'fulfillmentMode')}) = 'deliver_later'
    OR ${field('expected_delivery_at', 'expectedDeliveryAt')} <> '')`;
}

export const SALE_IS_ORDER = isOrderSql({
  stage: 'fulfillment_status',
  isOnline: "channel <> 'in_store'",
  details: jsonOrEmpty('source'),
});

/** A return, or a sale that was voided or called off. Few are, and are looked for over all time. */
export const MAY_BE_PAID_BACK = `(total_cents <= 0 OR payment_status = 'cancelled')`;

/** Cash for it was handed back by two tills. */
export const PAID_BACK_TWICE = `instr(metadata, '"paidTwice"') > 0`;

/** With a cashier it is what a Sales Rep has sold between visits. In one piece, or SQLite would take an index of visits. */
export const SALE_WITHOUT_VISIT = 'COALESCE(visit_id, fulfillment_visit_id) IS NULL';

export const SALE_IS_DELIVERED = `fulfillment_status IN ${DELIVERED.list}`;

/** Called off, packed short, or changed as a booking. Few are, and are looked for over all time. */
export const SALE_WAS_CHANGED = `(short_supply_goods_cents > 0 OR ${CALLED_OFF.sql('lifecycle_status')}
  OR ${bookingWasChangedSql()})`;
