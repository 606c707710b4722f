// A van is out whenever its outlet counts, and what was set aside is on no sheet. So whatever somebody says to be there would never be
// missed, and those who run the outlet are asked to look.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { countSentBySql, displayName, leadersOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import type { Location } from './locations.ts';

/** By the kind of place. */
const NEWS: Partial<Record<string, { type: string; subject: string; body: string }>> = {
  agent_bag: {
    type: 'van_uncounted',
    subject: 'Goods in vans that you have not counted for three months',
    body: 'Nobody who runs the outlet has counted these goods for three months. Please see whether they are there, on a day that nobody knows beforehand.',
  },
  isolation: {
    type: 'aside_uncounted',
    subject: 'Goods that have lain in the Isolation Depot for three months',
    body: 'Nobody who runs the outlet has released or written off any of these for three months, and no count asks for them. Please see whether they are there.',
  },
};

/** A quarter of a year: somebody reads of no van more than four times in one. */
const COUNTED_WITHIN_MS = 91 * DAY_MS;

/** Whoever knew the moment could take the goods off the van's record for it. */
const unforeseenMs = (): number => Math.random() * 7 * DAY_MS;

/** What came while a line stood on the sheet that nobody has typed may not have been there when they looked. */
const LOOKED_AT = `SELECT 1 FROM inventory_adjustments m LEFT JOIN untyped_counts untyped ON untyped.movement_id = m.id
  WHERE m.product_id = @product AND m.store_id = @store AND m.location_id = @place AND m.created_at >= @since AND m.reference_type IN ('count', 'isolation_release', 'isolation_write_off')
    AND m.adjusted_by IN (SELECT value FROM json_each(@leaders))
    AND coalesce(${countSentBySql}, m.adjusted_by) IN (SELECT value FROM json_each(@leaders))
    AND NOT EXISTS (SELECT 1 FROM inventory_adjustments came
      WHERE came.product_id = m.product_id AND came.store_id = m.store_id AND came.location_id = m.location_id
        AND came.quantity_change > 0 AND came.created_at > untyped.since AND came.created_at <= m.created_at) LIMIT 1`;

/** Call with each movement at a place. */
export function remindToCount(cloud: Cloud, place: Location, movement: Row<'inventory_adjustments'>): void {
  const kind = NEWS[place.location_type]?.type;
  const { store_id } = place;
  const { product_id, quantity_change, adjusted_by: user_id, created_at: at } = movement;
  if (!kind || !store_id || !user_id || !cloud.userId || quantity_change <= 0) return;
  const came = { kind, record_id: `${place.id}:${product_id}`, about: place.id, user_id, store_id, at };
  gather(cloud, came, COUNTED_WITHIN_MS + unforeseenMs());
}

export function tellOfUncounted(cloud: Cloud, { store, about, news }: Gathered): void {
  const place = cloud.db.get('inventory_locations', about);
  const message = NEWS[place?.location_type ?? ''];
  if (!place || !message || place.deleted_at) return;
  const since = toIso(cloud.now() - COUNTED_WITHIN_MS);
  const driver = place.assigned_user_id;
  // Two friends could count for each other what neither has, and a device may say that a leader has.
  const leaders = JSON.stringify(leadersOf(cloud, store.id).map(({ user_id }) => user_id));
  const goods = news.flatMap(({ amount, words, ...loaded }) => {
    const product = cloud.db.get('products', loaded.record_id.split(':')[1]);
    if (!product || product.deleted_at) return [];
    const held = cloud.db.find('inventory_balances', { product_id: product.id, location_id: place.id });
    const quantity = held?.quantity_base ?? 0;
    const isTold =
      quantity > 0 &&
      !cloud.db.first(LOOKED_AT, { product: product.id, store: store.id, place: place.id, since, leaders });
    gather(cloud, loaded, (isTold ? COUNTED_WITHIN_MS : 0) + unforeseenMs());
    const price = formatCurrency(Math.round(quantity * product.price_cents), store.currency_code);
    return isTold ? [`${quantityText(quantity)} × ${product.name}, worth ${price}`] : [];
  });
  if (goods.length === 0) return;
  tellOf(cloud, {
    store_id: store.id,
    by: driver,
    ...message,
    line: `${place.name}${driver ? ` (${displayName(cloud, driver)})` : ''}: ${goods.join('; ')}`,
  });
}
