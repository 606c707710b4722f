import { DAY_MS, toIso } from '#lib/time.ts';
import { FEED_ONLY_TABLES } from '#lib/trade/feed-only.ts';
import { FUNDS_SETTLED } from '#lib/trade/money/store-funds.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type AddressedTable, OF_OUTLET, outletParams, reachesOutletSql } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Database } from '../core/database.ts';
import { sentMsOf } from '../core/device-clock.ts';
import { Refusal } from '../core/refusal.ts';
import { digest } from '../core/signing.ts';
import { hasColumn, type Row } from '../core/tables.ts';
import { wire, wireSql } from '../core/wire.ts';
import { seeDevice } from '../devices/admission.ts';
import { noteNews } from '../devices/syncs.ts';
import { type Actor, holdsAnyRight } from '../members/access.ts';
import type { WorkCall } from '../members/entries.ts';
import { memberRecord, passcodeRecord, visibleMembers } from '../members/members.ts';
import { storeRecord, storeSign } from '../stores/outlets.ts';
import { hiddenFrom, placeAt, privateAudience, type Reader, sendRows } from './feed.ts';
import { capabilityDrift } from './handshake.ts';
import { findDownload, keepDownload } from './kept-download.ts';
import { authorToken } from './push/authors.ts';
import { MOVEMENT_DAYS, RECENT_DAYS, SALE_DAYS } from './sales-history.ts';

type Store = Row<'stores'>;

const PIECE_LENGTH = 64 * 1024;

/** A device that lacks a sale whose money is held could not pay it out. */
const IS_UNFINISHED = `(lifecycle_status = 'open' OR NOT ${FUNDS_SETTLED.sql('store_funds_status')})`;
const UNFINISHED_SALES = `SELECT id FROM sales WHERE store_id = @store AND placed_at < @salesSince AND ${IS_UNFINISHED}`;

/** In a short download a sale's rows come with it, now or later. */
const OF_SENT_SALE = `(NOT @isShort OR t.sale_id IN (
  SELECT id FROM sales WHERE store_id = @store AND (placed_at >= @salesSince OR ${IS_UNFINISHED})))`;
const MOVED_LATELY = `t.created_at >= @movementsSince
  AND (t.created_at >= @salesSince OR coalesce(t.reference_type, '') NOT IN ('sale', 'void', 'return'))`;

/** The lists of a snapshot: their key, their table, and what limits them beyond being live and the outlet's. */
const LISTS: [key: string, table: AddressedTable, condition?: string][] = [
  ['categories', 'product_categories'],
  ['products', 'products'],
  ['product_images', 'product_images'],
  ['global_units', 'global_units'],
  ['product_uom_stacks', 'product_uom_stacks'],
  ['product_price_tiers', 'product_price_tiers'],
  ['store_products', 'store_products'],
  ['store_product_sell_options', 'store_product_sell_options'],
  ['inventory', 'inventory'],
  ['inventory_locations', 'inventory_locations'],
  ['inventory_balances', 'inventory_balances'],
  ['inventory_adjustments', 'inventory_adjustments', MOVED_LATELY],
  ['location_assignments', 'location_assignments'],
  ['customers', 'customers'],
  ['customer_profiles', 'customer_profiles'],
  ['credit_transactions', 'credit_transactions'],
  ['payment_allocations', 'payment_allocations', OF_SENT_SALE],
  ['payment_balance_allocations', 'payment_balance_allocations'],
  ['use_credit_allocations', 'use_credit_allocations', OF_SENT_SALE],
  ['transactions', 'transactions', `(t.created_at >= @salesSince OR t.id IN (${UNFINISHED_SALES}))`],
  ['sales', 'sales', `(t.placed_at >= @salesSince OR ${IS_UNFINISHED})`],
  ['devices', 'store_devices'],
];

const COUNTED = ['products', 'customers', 'transactions'];

const liveRowsSql = (table: AddressedTable): string =>
  `FROM ${table} t WHERE ${reachesOutletSql(table)}${hasColumn(table, 'deleted_at') ? ' AND t.deleted_at IS NULL' : ''}`;

/** The snapshot's JSON: the members of `head`, the lists, and how long some of them were. */
function* readLists(
  db: Pick<Database, 'iterate'>,
  cloud: Cloud,
  store: Store,
  head: string,
  { isShort, asked }: { isShort: boolean; asked?: string[] },
  mayRead: (table: AddressedTable) => boolean,
): Generator<string> {
  const daysAgo = (days: number) => toIso(cloud.now() - days * DAY_MS);
  const params = {
    ...outletParams(store),
    movementsSince: daysAgo(MOVEMENT_DAYS),
    salesSince: daysAgo(isShort ? RECENT_DAYS : SALE_DAYS),
    isShort: Number(isShort),
  };
  const counts: Record<string, number> = {};
  let text = `${head.slice(0, -1)},`;
  for (const [key, table, condition = 'TRUE'] of LISTS) {
    const isSent = mayRead(table) && (asked?.includes(key) ?? true);
    const sql = `SELECT ${wireSql(table)} AS json ${liveRowsSql(table)} AND ${isSent ? condition : 'FALSE'}`;
    let count = 0;
    text += `"${key}":[`;
    for (const { json } of db.iterate<{ json: string }>(sql, params)) {
      text += count === 0 ? json : `,${json}`;
      count += 1;
      if (text.length < PIECE_LENGTH) continue;
      yield text;
      text = '';
    }
    text += '],';
    if (COUNTED.includes(key)) counts[key] = count;
  }
  yield `${text}"counts":${JSON.stringify(counts)}}`;
}

type Pieces<T> = Pick<Generator<T>, 'next' | 'return'>;

function streamed(pieces: Pieces<string | Buffer>, type = 'application/json'): Response {
  // A browser would otherwise keep a copy on its disk, and gather in memory what the till has not read yet.
  const headers = { 'Content-Type': type, 'Cache-Control': 'no-store' };
  const body = new ReadableStream({
    pull(stream) {
      const { value, done } = pieces.next();
      if (done) stream.close();
      else stream.enqueue(Buffer.from(value));
    },
    cancel: () => void pieces.return(undefined),
  });
  return new Response(body, { headers });
}

function mediaOf(cloud: Cloud, store: Store) {
  const photos = cloud.db.all<Row<'product_images'>>(`SELECT * ${liveRowsSql('product_images')}`, outletParams(store));
  const pictures = [
    { url: store.logo_url, id: `${store.id}:logo`, entityType: 'store', entityId: store.id, productId: null },
    { url: store.banner_image_url, id: `${store.id}:banner`, entityType: 'store', entityId: store.id, productId: null },
    ...photos.map(({ id, image_url, product_id }) => ({
      url: image_url,
      id,
      entityType: 'product',
      entityId: product_id,
      productId: product_id,
    })),
  ];
  return pictures.flatMap(({ url, ...picture }) => {
    if (!url) return [];
    const [mimeType = null] = cloud.db.column<string>(
      'SELECT mime_type FROM media_files WHERE id = ?',
      url.slice(cloud.mediaUrl.length),
    );
    return [{ ...picture, url, filename: url.split('/').at(-1), checksum: null, mimeType }];
  });
}

/**
 * What a snapshot does not carry follows it in the feed, for this device alone. Deleted rows too: the device goes on
 * behind their removal, and would keep a withdrawn price book for good.
 */
function sendFeedOnlyRows(cloud: Cloud, reader: Omit<Reader, 'hidden'>): void {
  for (const table of FEED_ONLY_TABLES) sendRows(cloud, reader, table);
  // Their sales, and the cash that they still have, stand under the names of those who have left.
  for (const { user_id: id } of cloud.db.where('store_members', { store_id: reader.store.id, status: 'revoked' })) {
    const entry = { table_name: 'users', operation: 'create', entity_id: id } as const;
    const data = JSON.stringify(wire(cloud.db, 'users', { id }));
    cloud.log.append({ ...entry, data, audience: privateAudience(reader) }, cloud.now());
  }
}

/** Each reader and each device gets other passcodes and devices: one such snapshot must not pass for another. */
function versionOf(cloud: Cloud, { store }: Actor, members: JsonRecord[], hidden: string[]): string {
  const sql = `SELECT position FROM change_log WHERE audience IN ${OF_OUTLET} ORDER BY position DESC LIMIT 1`;
  const position = Math.max(cloud.db.number(sql, outletParams(store)), cloud.log.floor);
  return `${position}-${digest(JSON.stringify([members, hidden, cloud.log.markAt(position)])).slice(0, 16)}`;
}

/** Another person, or one who may see other things by now, must not get the rest of it. */
const downloadName = ({ actor, caller, query }: WorkCall): string | null =>
  query.download
    ? JSON.stringify([query.download, actor.store.id, actor.userId, caller.deviceId, hiddenFrom(actor)])
    : null;

export function restOfSnapshot(call: WorkCall): Response {
  const name = holdsAnyRight(call.actor) ? downloadName(call) : null;
  const download = name && findDownload(call.cloud, name);
  if (!download) throw new Refusal(410, 'This download can only begin anew.');
  return streamed(download.after(Number(call.query.after)), 'text/plain');
}

export function snapshot(call: WorkCall): Response {
  const { cloud } = call;
  const { actor } = call;
  const { store } = actor;
  const { deviceId } = call.caller;
  seeDevice(cloud, actor, deviceId);
  const drift = capabilityDrift(
    cloud,
    store.id,
    call.header('X-Stock-Authority-Capability'),
    call.header('X-Max-Store-Protocol-Version'),
  );
  if (drift) throw new Refusal(403, drift.upgrade_message, { reason: drift.kind, message: drift.upgrade_message });

  const { device_id, sent_at, has_unsent } = call.query;
  // Earlier builds, which don't say when they ask, download their outlet also after an upload that got lost.
  const saysNothing = Boolean(device_id) && !sent_at;
  noteNews(cloud, store.id, sentMsOf(cloud, sent_at, call.arrivedMs), saysNothing ? null : has_unsent === '1');
  cloud.logChanges();
  const members = visibleMembers(cloud, actor)
    .filter(({ status }) => status !== 'revoked')
    .map((member) => ({
      ...memberRecord(cloud, member),
      passcode: passcodeRecord(call, member, actor.member),
    }));
  const hidden = hiddenFrom(actor);
  const version = versionOf(cloud, actor, members, hidden);
  if (call.header('If-None-Match')?.replaceAll('"', '') === version) return new Response(null, { status: 304 });

  const mayRead = holdsAnyRight(actor);
  const isShort = mayRead && call.query.recent === '1';
  // A till that sets some figure right has all the rest.
  const asked = call.query.lists?.split(',');
  const watermark = cloud.log.head;
  if (mayRead && !asked) sendFeedOnlyRows(cloud, { store, deviceId });
  const head = JSON.stringify({
    version,
    etag: version,
    generatedAt: cloud.nowIso(),
    // From there the feed brings everything once a job is given.
    oplog_watermark: String(mayRead ? watermark : 0),
    oplog_mark: mayRead ? placeAt(cloud, watermark).mark : null,
    // A cloud that is set back before the device has read them lacks the rows that follow.
    feed: mayRead ? placeAt(cloud, cloud.log.head) : undefined,
    is_withheld: !mayRead,
    sales_since: isShort ? toIso(cloud.now() - RECENT_DAYS * DAY_MS) : null,
    outbox_author_token: authorToken(cloud, actor, call.caller),
    store: mayRead ? storeRecord(cloud, store.id) : storeSign(cloud, store.id),
    merchant: mayRead ? wire(cloud.db, 'merchants', { id: store.merchant_id ?? '' }) : null,
    settings: mayRead ? wire(cloud.db, 'store_settings', { store_id: store.id }) : null,
    members,
    media: mayRead ? mediaOf(cloud, store) : [],
    syncMetadata: [],
    syncQueue: [],
  });

  const mayReadTable = (table: AddressedTable) => mayRead && !hidden.includes(table);
  const pieces = cloud.db.asOfNow((db) => readLists(db, cloud, store, head, { isShort, asked }, mayReadTable));
  const name = isShort && downloadName(call);
  return streamed(name ? keepDownload(cloud, name, pieces).after(0) : pieces);
}
