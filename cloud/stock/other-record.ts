// A line of a count that is left at the record confirms what its till says. Some of that may never have reached the cloud, or have
// become something else there. Then nobody has looked whether the rest is on the shelf.

import { quantityText } from '#lib/quantity.ts';
import { DAY_MS } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { uploadsOf } from '../members/members.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { EXPLAINED_WITHIN_MS } from '../sales/taken-for-orders.ts';
import { floorId } from './locations.ts';
import type { Movement } from './movements.ts';

/** With the time at which it was heard here. */
export type HeardMovement = Movement & { heard_ms: number };

const ON_RECORD = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE product_id = @product AND store_id = @store AND coalesce(location_id, @floor) = @place`;

/** What was heard after a line, and is said to be older. */
const HEARD_LATER = `SELECT later.* FROM inventory_adjustments line JOIN inventory_adjustments later
    ON later.product_id = line.product_id AND later.store_id = line.store_id
      AND coalesce(later.location_id, @floor) = coalesce(line.location_id, @floor)
  WHERE line.id = @id AND later.rowid > line.rowid AND later.created_at <= line.created_at`;

/** Most count again for less. */
export const WORTH_A_WORD_CENTS = 100_00;

/** Line by line it may still come to more. */
const ADDED_UP_FOR_MS = 30 * DAY_MS;

/** Call with a line that was left at the record, once it has moved: it has only confirmed what its device said. */
export function noteShown(cloud: Cloud, movement_id: string, shown: number | null): void {
  if (shown !== null && cloud.db.get('untyped_counts', movement_id))
    save(cloud, 'untyped_counts', { movement_id, shown, device_key: cloud.deviceKey });
}

/** What has been taken away on a till itself is off its record before the cloud has heard of that, and nothing else is. */
const isTakenThere = (
  cloud: Cloud,
  { device_key }: Row<'untyped_counts'>,
  { id, quantity_change }: Movement,
): boolean =>
  quantity_change < 0 &&
  uploadsOf(cloud, 'inventory', id).some((upload) => [device_key, null].includes(upload.device_key));

/** `heard`: at its place since its sheet. Somewhere between then and the line its till had its last news. */
export function noteOtherRecord(cloud: Cloud, row: JsonRecord, heard: readonly HeardMovement[]): void {
  const left = cloud.db.get('untyped_counts', String(row.id));
  if (!left || left.shown === null) return;
  const { shown, since, said_since } = left;
  const sheets = [since, said_since ?? since].filter((time) => Date.parse(time) >= cloud.log.floorMs);
  if (sheets.length === 0) return;
  const [floor, postedAt] = [floorId(String(row.store_id)), String(row.created_at)];
  const place = { product: String(row.product_id), store: String(row.store_id), floor };
  const now = cloud.db.number(ON_RECORD, { ...place, place: String(row.location_id ?? floor) });
  const unknown = heard.filter((moved) => moved.created_at > postedAt || !isTakenThere(cloud, left, moved));
  const knownAt = (time: string) =>
    now - sumBy(unknown, ({ heard_ms, quantity_change }) => (heard_ms > Date.parse(time) ? quantity_change : 0));
  const amount = Math.min(Math.max(...sheets.map(knownAt)), knownAt(postedAt)) - shown;
  if (amount <= TOLERANCE) return;
  const line = { record_id: String(row.id), store_id: place.store, amount };
  // What its till has yet to send may explain it.
  gather(cloud, { kind: 'more_on_record', ...line, user_id: null }, EXPLAINED_WITHIN_MS);
}

/** What its till has sent since may explain a part of it. */
export function unseenOf(
  cloud: Cloud,
  { record_id, store_id, amount }: Pick<News, 'record_id' | 'store_id' | 'amount'>,
) {
  const left = cloud.db.get('untyped_counts', record_id);
  const later = cloud.db.all<Movement>(HEARD_LATER, { id: record_id, floor: floorId(store_id) });
  const own = left ? later.filter((moved) => isTakenThere(cloud, left, moved)) : [];
  return Math.max(0, (amount ?? 0) + sumBy(own, ({ quantity_change }) => quantity_change));
}

export function tellOfOtherRecord(cloud: Cloud, { store, news }: Gathered): void {
  const lines = news.flatMap(({ record_id, amount }) => {
    const row = cloud.db.get('inventory_adjustments', record_id);
    const product = cloud.db.get('products', row?.product_id);
    if (!row || !product) return [];
    const unseen = unseenOf(cloud, { record_id, store_id: store.id, amount });
    const cents = unseen * likelyCost(product.cost_cents, product.price_cents);
    const line = `${quantityText(unseen)} × ${product.name} more than the till said`;
    return unseen > TOLERANCE ? [{ cents, at: row.created_at, line }] : [];
  });
  if (sumBy(lines, ({ cents }) => cents) < WORTH_A_WORD_CENTS) {
    for (const { record_id, store_id, amount, at } of news)
      if (cloud.now() - Date.parse(at) < ADDED_UP_FOR_MS)
        gather(cloud, { kind: 'more_on_record', record_id, store_id, amount, at, user_id: null }, EXPLAINED_WITHIN_MS);
    return;
  }
  for (const { at, line } of lines)
    tellOf(cloud, {
      store_id: store.id,
      by: null,
      type: 'other_record',
      subject: 'Goods to count again',
      body: 'Whoever counted these has left them at what their till said. But there are more on record: the till knew of something that has never been saved, or not like that. Nobody has looked whether the rest is there.',
      at,
      line,
    });
}
