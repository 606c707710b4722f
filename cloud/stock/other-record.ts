// A line of a count that is left at the record confirms what its till says. Some of that may never have reached the cloud, or have
// become something else there. Then nobody has looked whether the rest is on the shelf.

import { quantityText } from '#lib/quantity.ts';
import type { JsonRecord } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { EXPLAINED_WITHIN_MS } from '../sales/taken-for-orders.ts';
import { floorId } from './locations.ts';

/** What has come since the line was on the sheet may not have been there as somebody looked. */
const RECORD_THEN = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE product_id = @product AND store_id = @store AND coalesce(location_id, @floor) = @place
    AND (created_at <= @since OR (created_at <= @at AND quantity_change < 0))`;

/** Most count again for less. */
const WORTH_A_WORD_CENTS = 100_00;

/** How much more than its till said. `row` is the movement of the line. */
export function unseenOf(cloud: Cloud, row: JsonRecord, shown: number): number {
  const left = cloud.db.get('untyped_counts', String(row.id));
  const floor = floorId(String(row.store_id));
  const place = { product: String(row.product_id), store: String(row.store_id), floor };
  const times = { since: left?.since ?? null, at: String(row.created_at) };
  return cloud.db.number(RECORD_THEN, { ...place, place: String(row.location_id ?? floor), ...times }) - shown;
}

/** `toldOf`: what has come back on record meanwhile, which is told by itself. */
export function noteOtherRecord(cloud: Cloud, row: JsonRecord, toldOf: number): void {
  const shown = cloud.db.get('untyped_counts', String(row.id))?.shown ?? null;
  if (shown === null || unseenOf(cloud, row, shown + toldOf) <= TOLERANCE) return;
  const line = { record_id: String(row.id), store_id: String(row.store_id), at: String(row.created_at) };
  // What its till has yet to send may explain it.
  gather(cloud, { kind: 'other_record', ...line, user_id: null, amount: shown + toldOf }, EXPLAINED_WITHIN_MS);
}

export function tellOfOtherRecord(cloud: Cloud, { store, news }: Gathered): void {
  for (const { record_id, amount } of news) {
    const row = cloud.db.get('inventory_adjustments', record_id);
    const product = cloud.db.get('products', row?.product_id);
    const unseen = row && amount !== null ? unseenOf(cloud, row, amount) : 0;
    if (!row || !product || unseen * likelyCost(product.cost_cents, product.price_cents) < WORTH_A_WORD_CENTS) continue;
    tellOf(cloud, {
      store_id: store.id,
      by: null,
      type: 'other_record',
      subject: 'Goods to count again',
      body: 'Whoever counted these has left them at what their till said. But there are more on record: the till knew of something that has never been saved, or not like that. Nobody has looked whether the rest is there.',
      at: row.created_at,
      line: `${quantityText(unseen)} × ${product.name} more than the till said`,
    });
  }
}
