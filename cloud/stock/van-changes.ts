// A Sales Rep answers for what their van should hold. So they read what others have put into it or taken out, and can say
// that it never came. Of a van without one, those who run the outlet read what was put into it: nobody else would miss it.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { changeText, quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { countSentBySql, displayName, leadersOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import type { Location } from './locations.ts';

/** A phone sells only what its van holds. So somebody has taken goods off the record that were sold already. */
function tellOfOversold(cloud: Cloud, sold: { store_id: string; by: string; at: string; line: string }): void {
  tellOf(cloud, {
    type: 'van_oversold',
    subject: `Sold from a van that did not hold it any more, by ${displayName(cloud, sold.by)}`,
    body: 'When these sales arrived, the goods had been taken out of the van on record. So the place that they went to holds fewer than its record says. Please count both.',
    ...sold,
  });
}

/** A quarter of a year: somebody reads of no van more than four times in one. */
const COUNTED_WITHIN_MS = 91 * DAY_MS;

/** Whoever knew the moment could take the goods off the van's record for it. */
const unforeseenMs = (): number => Math.random() * 7 * DAY_MS;

/** What came while a line stood on the sheet that nobody has typed may not have been there when they looked. */
const COUNTED = `SELECT 1 FROM inventory_adjustments m LEFT JOIN untyped_counts untyped ON untyped.movement_id = m.id
  WHERE m.product_id = @product AND m.store_id = @store AND m.location_id = @van AND m.created_at >= @since AND m.reference_type = 'count'
    AND m.adjusted_by IN (SELECT value FROM json_each(@leaders))
    AND coalesce(${countSentBySql}, m.adjusted_by) IN (SELECT value FROM json_each(@leaders))
    AND NOT EXISTS (SELECT 1 FROM inventory_adjustments came
      WHERE came.product_id = m.product_id AND came.store_id = m.store_id AND came.location_id = m.location_id
        AND came.quantity_change > 0 AND came.created_at > untyped.since AND came.created_at <= m.created_at) LIMIT 1`;

/** A van is out whenever its outlet counts. So whatever somebody says to be in there would never be missed. */
export function tellOfUncountedVans(cloud: Cloud, { store, about, news }: Gathered): void {
  const van = cloud.db.get('inventory_locations', about);
  if (!van || van.deleted_at) return;
  const since = toIso(cloud.now() - COUNTED_WITHIN_MS);
  const driver = van.assigned_user_id;
  // Two friends could count for each other what neither has, and a device may say that a leader has.
  const leaders = JSON.stringify(leadersOf(cloud, store.id).map(({ user_id }) => user_id));
  const goods = news.flatMap(({ amount, words, ...loaded }) => {
    const product = cloud.db.get('products', loaded.record_id.split(':')[1]);
    if (!product || product.deleted_at) return [];
    const held = cloud.db.find('inventory_balances', { product_id: product.id, location_id: van.id });
    const quantity = held?.quantity_base ?? 0;
    const isTold =
      quantity > 0 && !cloud.db.first(COUNTED, { product: product.id, store: store.id, van: van.id, since, leaders });
    gather(cloud, loaded, (isTold ? COUNTED_WITHIN_MS : 0) + unforeseenMs());
    const price = formatCurrency(Math.round(quantity * product.price_cents), store.currency_code);
    return isTold ? [`${quantityText(quantity)} × ${product.name}, worth ${price}`] : [];
  });
  if (goods.length === 0) return;
  tellOf(cloud, {
    store_id: store.id,
    by: driver,
    type: 'van_uncounted',
    subject: 'Goods in vans that you have not counted for three months',
    body: 'Nobody who runs the outlet has counted these goods for three months. Please see whether they are there, on a day that nobody knows beforehand.',
    line: `${van.name}${driver ? ` (${displayName(cloud, driver)})` : ''}: ${goods.join('; ')}`,
  });
}

/** Call with each movement at a van, and with what it holds of the goods now. What is sold from it is told by its sale. */
export function tellOfVanChange(
  cloud: Cloud,
  van: Location,
  movement: Row<'inventory_adjustments'>,
  left: number,
): void {
  const { adjusted_by: by, quantity_change: change, reference_type, created_at } = movement;
  const { store_id, assigned_user_id: repId } = van;
  const product = cloud.db.get('products', movement.product_id);
  if (!store_id || !by || !cloud.userId || change === 0 || !product) return;
  if (change < 0 && reference_type === 'sale') {
    const missing = Math.min(-change, -left);
    const line = `${quantityText(missing)} × ${product.name}`;
    if (missing > 0) tellOfOversold(cloud, { store_id, by, at: created_at, line });
    return;
  }
  if (change > 0) {
    const loaded = { kind: 'van_uncounted', record_id: `${van.id}:${product.id}`, about: van.id, user_id: by };
    gather(cloud, { ...loaded, store_id, at: created_at }, COUNTED_WITHIN_MS + unforeseenMs());
  }
  if (by === repId) return;
  const at = formatStoreDateTime(created_at, cloud.db.get('stores', store_id)?.timezone);
  const rep = membershipOf(cloud, store_id, repId ?? '');
  const goods = `${changeText(change)} × ${product.name}`;
  const deed = { store_id, by, type: 'van_stock', line: `${at}, ${displayName(cloud, by)}: ${goods}` };
  if (rep?.status === 'active') {
    const subject = 'Goods were put into your van, or taken out';
    const body =
      'Please count these before you drive off: your van should now hold so much more or less of them. If something is not there, tell whoever runs the outlet.';
    tellOf(cloud, { ...deed, subject, body, isOfMany: true }, [rep]);
  } else if (change > 0) {
    const subject = 'Goods were put into a van that nobody uses';
    const body = 'No Sales Rep answers for these goods. Please see whether they are there, or give somebody the van.';
    tellOf(cloud, { ...deed, line: `${deed.line}, ${van.name}`, subject, body });
  }
}
