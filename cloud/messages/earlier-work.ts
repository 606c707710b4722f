// What a device brings of an earlier day, although it has been in touch since.

import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { asRecord, firstText } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { sentUntilMs } from '../devices/syncs.ts';
import type { Actor } from '../members/access.ts';
import { displayName, othersInCharge } from '../members/members.ts';
import { tellOf } from './send.ts';

function isOfEarlierDay(cloud: Cloud, { id, timezone }: Row<'stores'>, time: string | null): boolean {
  const madeMs = parseTimeMs(time) ?? Infinity;
  // What had to wait keeps its rights, but the drawer of its day was counted without it all the same.
  const sinceMs = sentUntilMs(cloud, id);
  return madeMs < sinceMs && formatStoreDate(toIso(madeMs), timezone) !== formatStoreDate(toIso(sinceMs), timezone);
}

/** Call with what is done, by a call or an upload. `time` is when it counts. Answers whether anybody had to be told. */
export function tellOfEarlierWork(
  cloud: Cloud,
  { store, userId }: Actor,
  time: string | null,
  inWords: () => string | null,
): boolean {
  const what = isOfEarlierDay(cloud, store, time) && inWords();
  if (!what) return false;
  const deed = {
    store_id: store.id,
    by: userId,
    type: 'earlier_day',
    subject: `Work of an earlier day, sent by ${displayName(cloud, userId)}`,
    body: 'These come from a till that had been in touch since and had not brought them, or on which nobody had signed in yet. They count on the day that they name. You may have counted its drawer already, or worked out its losses and pay. Please see whether they are right.',
    line: `${formatStoreDateTime(time, store.timezone)}: ${what}`,
  };
  tellOf(cloud, deed, othersInCharge(cloud, store.id, userId));
  return true;
}

/** The report of losses names goods on the day on which they were taken away, or missed by a count. */
export function tellOfEarlierStock(cloud: Cloud, actor: Actor, change: Row<'inventory_adjustments'>): void {
  const product = cloud.db.get('products', change.product_id);
  if (product) tellOfEarlierWork(cloud, actor, change.created_at, () => `change of the stock of ${product.name}`);
}

/** Sales Reps are paid by the day on which they deliver. `before` is the order as it stood. */
export function tellOfEarlierDelivery(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const after = cloud.db.get('sales', before.id);
  if (
    !after?.visit_id ||
    DELIVERED.includes(before.fulfillment_status) ||
    !DELIVERED.includes(after.fulfillment_status)
  )
    return;
  const amount = formatCurrency(after.total_cents, actor.store.currency_code);
  const inWords = () => `delivery #${orderNumber(after.id, null)}, ${amount}`;
  tellOfEarlierWork(cloud, actor, firstText(asRecord(after.source).deliveredAt), inWords);
}
