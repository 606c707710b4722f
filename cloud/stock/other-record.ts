// A line of a count that is left at the record confirms what its till says. Some of that may never have reached the cloud, or have
// become something else there. Then nobody has looked whether the rest is on the shelf.

import { quantityText } from '#lib/quantity.ts';
import { DAY_MS } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { EXPLAINED_WITHIN_MS } from '../sales/taken-for-orders.ts';
import { floorId } from './locations.ts';

/** What the record was as the line came onto the sheet, less what has left for good until it was posted. */
const RECORD_THEN = `SELECT total(quantity_change) FILTER (WHERE created_at <= @since)
    + min(0, total(quantity_change) FILTER (WHERE created_at > @since))
  FROM inventory_adjustments WHERE product_id = @product AND store_id = @store
    AND coalesce(location_id, @floor) = @place AND created_at <= @at`;

/** Most count again for less. */
export const WORTH_A_WORD_CENTS = 100_00;

/** What explains it may be undone later. */
const LOOKED_AT_FOR_MS = 30 * DAY_MS;

/** How much more than its till said. `row` is the movement of the line. */
function unseenOf(cloud: Cloud, row: JsonRecord, shown: number): number {
  const left = cloud.db.get('untyped_counts', String(row.id));
  const floor = floorId(String(row.store_id));
  const place = { product: String(row.product_id), store: String(row.store_id), floor };
  const times = { since: left?.since ?? null, at: String(row.created_at) };
  return cloud.db.number(RECORD_THEN, { ...place, place: String(row.location_id ?? floor), ...times }) - shown;
}

/** Call with a line that was left at the record, once it has moved: it has only confirmed what its device said. */
export function noteShown(cloud: Cloud, movement_id: string, shown: number | null): void {
  if (shown !== null && cloud.db.get('untyped_counts', movement_id))
    save(cloud, 'untyped_counts', { movement_id, shown });
}

const KIND = 'other_record';

/** `toldOf`: what has come back on record meanwhile, which is told by itself. */
export function noteOtherRecord(cloud: Cloud, row: JsonRecord, toldOf: number): void {
  const shown = cloud.db.get('untyped_counts', String(row.id))?.shown ?? null;
  if (shown === null || unseenOf(cloud, row, shown + toldOf) <= TOLERANCE) return;
  const line = { record_id: String(row.id), store_id: String(row.store_id), amount: shown + toldOf };
  // What its till has yet to send may explain it.
  gather(cloud, { kind: KIND, ...line, user_id: null }, EXPLAINED_WITHIN_MS);
}

export function tellOfOtherRecord(cloud: Cloud, { store, news }: Gathered): void {
  const lines = news.flatMap(({ record_id, amount }) => {
    const row = cloud.db.get('inventory_adjustments', record_id);
    const product = cloud.db.get('products', row?.product_id);
    if (!row || !product) return [];
    const unseen = Math.max(0, unseenOf(cloud, row, amount ?? 0));
    const cents = unseen * likelyCost(product.cost_cents, product.price_cents);
    const line = `${quantityText(unseen)} × ${product.name} more than the till said`;
    return unseen > TOLERANCE ? [{ cents, at: row.created_at, line }] : [];
  });
  if (sumBy(lines, ({ cents }) => cents) < WORTH_A_WORD_CENTS) {
    for (const { record_id, store_id, amount, at } of news)
      if (cloud.now() - Date.parse(at) < LOOKED_AT_FOR_MS)
        gather(cloud, { kind: KIND, record_id, store_id, amount, at, user_id: null }, EXPLAINED_WITHIN_MS);
    return;
  }
  for (const { at, line } of lines)
    tellOf(cloud, {
      store_id: store.id,
      by: null,
      type: KIND,
      subject: 'Goods to count again',
      body: 'Whoever counted these has left them at what their till said. But there are more on record: the till knew of something that has never been saved, or not like that. Nobody has looked whether the rest is there.',
      at,
      line,
    });
}
