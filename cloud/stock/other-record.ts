// A line of a count that is left at the record confirms what its till says. Some of that may never have reached the cloud, or have
// become something else there. Then nobody has looked whether the rest is on the shelf.

import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { heardUntilMs } from '../devices/syncs.ts';
import { uploadsOf } from '../members/members.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { EXPLAINED_WITHIN_MS } from '../sales/taken-for-orders.ts';
import { type HeardMovement, heardSince, placeOf } from './heard-movements.ts';
import { floorId } from './locations.ts';
import { type Movement, stockAt } from './movements.ts';

/** Most count again for less. */
export const WORTH_A_WORD_CENTS = 100_00;

/** Line by line it may still come to more, and what explains it may be undone. */
const LOOKED_AT_FOR_MS = 30 * DAY_MS;

/** Call with a line that was left at the record, once it has moved: it has only confirmed what its device said. */
export function noteShown(cloud: Cloud, { id, store_id, created_at }: Movement, shown: number | null): void {
  const left = cloud.db.get('untyped_counts', id);
  if (shown === null || !left) return;
  const toldMs = heardUntilMs(cloud, String(store_id), Date.parse(created_at));
  const told_at = toldMs ? toIso(toldMs) : left.since;
  save(cloud, 'untyped_counts', { movement_id: id, shown, device_key: cloud.deviceKey, told_at });
}

const sumOf = (moved: readonly Movement[]): number => sumBy(moved, ({ quantity_change }) => quantity_change);

/**
 * What has been taken away on a till itself is off its record before the cloud has heard of that. It explains no more than is still gone
 * by then, whoever says that it was back.
 */
function takenThere(cloud: Cloud, { device_key }: Row<'untyped_counts'>, moved: readonly Movement[]): number {
  const uploads = new Map(moved.map((row) => [row, uploadsOf(cloud, 'inventory', row.id)]));
  const isOwn = (row: Movement) =>
    row.quantity_change < 0 && uploads.get(row)?.some((upload) => [device_key, null].includes(upload.device_key));
  // What the cloud corrects of a count goes by what others have moved.
  const said = moved.filter((row) => row.reference_type !== 'count' || uploads.get(row)?.length);
  const byCause = [...Map.groupBy(said, ({ id, reference_id }) => reference_id ?? id).values()];
  return sumBy(byCause, (same) => (same.some(isOwn) ? Math.min(0, sumOf(same)) : 0));
}

/**
 * How much more than its till said, by the last news that this had. It hears of its own calls at once. `heard`: at its place since then.
 * `isExplained`: by what was taken away there. That may be undone later.
 */
function unseenOf(cloud: Cloud, row: JsonRecord, heard: readonly HeardMovement[], isExplained: boolean): number {
  const left = cloud.db.get('untyped_counts', String(row.id));
  if (!left?.told_at || left.shown === null || Date.parse(left.told_at) < cloud.log.floorMs) return 0;
  const postedAt = String(row.created_at);
  const place = cloud.db.get('inventory_locations', String(row.location_id ?? floorId(String(row.store_id))));
  const now = place ? stockAt(cloud, place, String(row.product_id)) : 0;
  const knownAt = (time: string) => {
    const later = heard.filter(({ heard_ms }) => heard_ms > Date.parse(time));
    const own = isExplained ? later.filter(({ created_at }) => created_at <= postedAt) : [];
    return now - sumOf(later) + takenThere(cloud, left, own);
  };
  const unseen = Math.min(knownAt(left.told_at), knownAt(postedAt)) - left.shown;
  return unseen > TOLERANCE ? unseen : 0;
}

const KIND = 'other_record';

export function noteOtherRecord(cloud: Cloud, row: JsonRecord, heard: readonly HeardMovement[]): void {
  if (unseenOf(cloud, row, heard, false) === 0) return;
  const line = { record_id: String(row.id), store_id: String(row.store_id), user_id: null };
  gather(cloud, { kind: KIND, ...line }, EXPLAINED_WITHIN_MS);
}

function unseenGoods(cloud: Cloud, news: readonly News[]) {
  const told = news.flatMap(({ record_id }) => cloud.db.get('untyped_counts', record_id)?.told_at ?? []);
  const heard = Map.groupBy(heardSince(cloud, Math.min(cloud.now(), ...told.map(Date.parse))), placeOf);
  return news.flatMap(({ record_id }) => {
    const row = cloud.db.get('inventory_adjustments', record_id);
    const product = cloud.db.get('products', row?.product_id);
    if (!row || !product) return [];
    const unseen = unseenOf(cloud, row, heard.get(placeOf(row)) ?? [], true);
    const cents = unseen * likelyCost(product.cost_cents, product.price_cents);
    const line = `${quantityText(unseen)} × ${product.name} more than the till said`;
    return unseen > 0 ? [{ cents, at: row.created_at, line }] : [];
  });
}

export function tellOfOtherRecord(cloud: Cloud, { store, news }: Gathered): void {
  const lines = unseenGoods(cloud, news);
  if (sumBy(lines, ({ cents }) => cents) < WORTH_A_WORD_CENTS) {
    for (const { record_id, store_id, at } of news)
      if (cloud.now() - Date.parse(at) < LOOKED_AT_FOR_MS)
        gather(cloud, { kind: KIND, record_id, store_id, at, user_id: null }, EXPLAINED_WITHIN_MS);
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
