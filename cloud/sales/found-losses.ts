// Goods that a count has missed are lost until a late row explains where they went. If it also puts them back on record, nobody
// would look for them: so whoever sent it is asked where they are.

import { quantityText } from '#lib/quantity.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { firstText, type JsonRecord, parseJson, sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import {
  displayName,
  joinSenders,
  memberOfBusiness,
  othersInCharge,
  readAboutOf,
  uploadsOf,
} from '../members/members.ts';
import { isJustHeard } from '../messages/earlier-figures.ts';
import { KEPT_BY_DEVICE_MS } from '../messages/earlier-work.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { type Deed, tellOf } from '../messages/send.ts';
import { enteredAfter } from '../reports/late-entries.ts';
import { leftForIsolation } from '../reports/never-arrived.ts';
import { firstIdsOf, type HeardMovement, heardSince, placeOf } from '../stock/heard-movements.ts';
import { floorId } from '../stock/locations.ts';
import type { Movement } from '../stock/movements.ts';
import { noteOtherRecord, WORTH_A_WORD_CENTS } from '../stock/other-record.ts';
import { TOLERANCE } from './lines.ts';
import { askAbout, EXPLAINED_WITHIN_MS } from './taken-for-orders.ts';

const FOUND = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE reference_type = 'count' AND reference_id = ? AND product_id = ? AND coalesce(location_id, ?) = ?`;

/** By nobody, for want of a word. */
const PUT_BACK = `SELECT 1 FROM inventory_adjustments
  WHERE reference_id = ? AND product_id = ? AND quantity_change > 0 AND adjusted_by IS NULL LIMIT 1`;

const sumOf = (changes: Cloud['changes']): number => sumBy(changes, ({ row }) => Number(row.quantity_change));

const isEarlier = ({ row, before }: Cloud['changes'][number]): boolean =>
  !before || String(before.created_at) > String(row.created_at);

/** They are on record in the isolation, maybe by a later upload. */
const isSetAside = ({ row }: Cloud['changes'][number]): boolean => leftForIsolation(row.reason);

const isPutByHand = ({ quantity_change, reference_type }: JsonRecord): boolean =>
  Number(quantity_change) > 0 && !OF_SALE.includes(reference_type);

/** Devices choose all three ids. `cause`: what has explained what the count had missed. */
const explainedId = ({ product_id, reference_id }: JsonRecord, cause: unknown): string =>
  JSON.stringify([product_id, reference_id, cause]);

const explainedProductId = (recordId: string): string => String([parseJson(recordId)].flat()[0]);

export interface Told {
  cents: number;
  at: string | undefined;
  text: string;
}

export function toldOf(cloud: Cloud, productId: string, quantity: number, at: string | undefined): Told[] {
  const product = cloud.db.get('products', productId);
  if (!product || quantity <= TOLERANCE) return [];
  const cents = quantity * likelyCost(product.cost_cents, product.price_cents);
  return [{ cents, at, text: `${quantityText(quantity)} × ${product.name}` }];
}

/** What counts had missed of each product. */
const explainedOf = (cloud: Cloud, news: readonly News[]) =>
  [...Map.groupBy(news, ({ record_id }) => explainedProductId(record_id))].flatMap(([id, explained]) => {
    const quantity = sumBy(explained, ({ amount }) => Math.max(0, amount ?? 0));
    return toldOf(cloud, id, quantity, explained[0]?.at);
  });

/**
 * What had left before a count is not lost, though its till sends it later. Only that till says when that was, and whoever has counted
 * knows of the loss alone. `about`: who that was.
 */
export function tellOfExplainedLosses(cloud: Cloud, { store, by, about, news }: Gathered): void {
  const lines = explainedOf(cloud, news);
  if (lines.length === 0) return;
  // The same sender may have said as much of each colleague.
  const waiting = { kind: 'explained_losses', store_id: store.id, sent_by: cloud.sentBy };
  const all = explainedOf(cloud, [...news, ...cloud.db.where('gathered_news', waiting)]);
  if (sumBy(all, ({ cents }) => cents) < WORTH_A_WORD_CENTS) {
    // Bit by bit it may still come to more.
    for (const { kind, record_id, at, amount } of news)
      if ((amount ?? 0) > 0 && cloud.now() - Date.parse(at) < KEPT_BY_DEVICE_MS)
        gather(cloud, { kind, record_id, store_id: store.id, user_id: by, about, at, amount });
    return;
  }
  tellOfExplained(cloud, store.id, { by, about, lines });
}

function tellOfExplained(
  cloud: Cloud,
  store_id: string,
  { by, about, lines }: { by: string | null; about: string | null; lines: Told[] },
): void {
  const told = {
    store_id,
    by,
    type: 'explained_losses',
    subject: 'Missing goods that were explained after the count',
    body: 'A count had missed these goods, had found too many, or they came back on record while it went on. Whoever is named below has counted them anew, or has sent something that is said to be older than the count, such as a sale, a packed order or a delivery, so they are not among its losses. Please see whether that is so.',
    at: lines[0]?.at,
    line: `${displayName(cloud, by)}: ${lines.map(({ text }) => text).join(', ')}`,
    isOfMany: true,
  };
  tellWithCounter(cloud, told, about);
}

/** Those who run the outlet, and whoever has counted: in the report of losses they stand beside these goods. */
export function tellWithCounter(cloud: Cloud, told: Deed, counterId: string | null): void {
  const { store_id, by } = told;
  const readers = othersInCharge(cloud, store_id, by);
  const counter = counterId === by ? undefined : memberOfBusiness(cloud, store_id, counterId);
  tellOf(cloud, told, readers);
  if (counter && !readers.some(({ id }) => id === counter.id)) tellOf(cloud, told, [counter]);
}

/** How many too many counts have found at a place that are no older than what was entered, by all that is known now. */
const STILL_TOO_MANY = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE product_id = @product AND store_id = @store AND coalesce(location_id, @floor) = @place AND reference_type = 'count' AND created_at >= @since`;

/** Of a count at one place, the first one first. */
const linesOf = ({ db }: Cloud, count: JsonRecord): Movement[] =>
  db.where('inventory_adjustments', {
    ...pick(count, ['reference_id', 'product_id', 'location_id']),
    reference_type: 'count',
  });

/** With all that was there and on no record: only its papers tell how many came. */
function hasOpened(cloud: Cloud, count: Movement): boolean {
  const { product_id, location_id, store_id } = count;
  const opened = cloud.db.find('stock_counts', { location_id: location_id ?? floorId(String(store_id)), product_id });
  return linesOf(cloud, count).some(({ id }) => id === opened?.opened_by);
}

/** Call with the first line of a count that has found too many. Whoever enters these may have to do so from a phone that has no network now. */
function noteFound(cloud: Cloud, { id, store_id, adjusted_by: about, created_at: at }: Movement): void {
  const news = { kind: 'explained_finds', record_id: id, store_id: String(store_id), about, at };
  // By nobody: who has entered something is asked for as it is due.
  gather(cloud, { ...news, user_id: null }, EXPLAINED_WITHIN_MS);
}

/**
 * Who enters what was there leaves none too many, but for the few by which any record is off. Behind others that are on no record yet,
 * some could be entered that never came: then as many are left.
 */
function hiddenOf(cloud: Cloud, count: Movement, { quantity, since }: { quantity: number; since: string }): number {
  if (hasOpened(cloud, count)) return quantity;
  const { product_id: product, store_id } = count;
  const floor = floorId(String(store_id));
  const there = { product, store: store_id, floor, place: count.location_id ?? floor, since };
  const left = cloud.db.number(STILL_TOO_MANY, there);
  return left >= quantity / 2 ? Math.min(left, quantity) : 0;
}

export function tellOfEnteredFinds(cloud: Cloud, { store, about, news }: Gathered): void {
  const movementIds = news.map(({ record_id }) => record_id);
  const hidden = [...enteredAfter(cloud, store.id, movementIds)].flatMap(([id, entered]) => {
    const count = cloud.db.get('inventory_adjustments', id);
    if (!count) return [];
    // Who counts the same finds as many too many.
    const late = entered.filter(({ is_put }) => is_put);
    return late.flatMap(({ by, sent_by, ...each }) =>
      toldOf(cloud, count.product_id, hiddenOf(cloud, count, each), count.created_at).map((line) => ({
        by,
        sent_by,
        line,
      })),
    );
  });
  for (const own of Map.groupBy(hidden, ({ by, sent_by }) => `${by} ${sent_by}`).values()) {
    const [{ by, sent_by }] = own as [(typeof own)[number]];
    const lines = own.map(({ line }) => line);
    if (sumBy(lines, ({ cents }) => cents) >= WORTH_A_WORD_CENTS)
      cloud.asSentBy(sent_by, () => tellOfExplained(cloud, store.id, { by, about, lines }));
  }
}

/**
 * Whatever lessens what a count had missed, once that was heard. `added`: what this request has corrected of the count, each by an older
 * movement that it had not seen. What belongs together may take it back, also later.
 */
function noteExplained(
  cloud: Cloud,
  count: JsonRecord,
  { added, found, byIds }: { added: Cloud['changes']; found: number; byIds: ReadonlyMap<unknown, string | null> },
): void {
  const explained = new Map<unknown, { amount: number; by: string | null }>();
  let before = found - sumOf(added);
  for (const { row } of added) {
    const after = before + Number(row.quantity_change);
    const cause = cloud.db.get('inventory_adjustments', cloud.db.get('count_corrections', String(row.id))?.movement_id);
    const causeId = cause?.reference_id ?? cause?.id;
    // Whoever types a count anew may have missed nothing at first, and has taken that back all the same.
    const isTypedAnew = cause?.reference_type === 'count';
    const { amount, by } = explained.get(causeId) ?? {
      amount: 0,
      by: (isTypedAnew ? null : byIds.get(cause?.id)) ?? cause?.adjusted_by ?? null,
    };
    const less = Math.min(0, after) - Math.min(0, before);
    // What another count says is that one's own word.
    if (cause && (!isTypedAnew || causeId === count.reference_id))
      explained.set(causeId, { amount: amount + (isTypedAnew ? Math.max(0, less) : less), by });
    before = after;
  }
  for (const [causeId, { amount, by }] of explained) {
    if (Math.abs(amount) <= TOLERANCE) continue;
    const [store_id, record_id] = [String(count.store_id), explainedId(count, causeId)];
    gather(cloud, {
      kind: 'explained_losses',
      record_id,
      store_id,
      user_id: readAboutOf(cloud, store_id, by, cloud.userId),
      about: firstText(count.adjusted_by),
      at: String(count.created_at),
      amount: amount + (cloud.db.get('gathered_news', `explained_losses:${record_id}`)?.amount ?? 0),
    });
  }
}

const onRecordAgain = (goods: string): string => `${goods}, which a count had missed, and which are on record again`;

/** What a count had missed until the sale was heard of, which is said to be older. */
const EXPLAINED = `SELECT total(fix.quantity_change) FROM inventory_adjustments fix
  WHERE fix.product_id = @product AND fix.reference_type = 'count' AND EXISTS (
    SELECT 1 FROM inventory_adjustments sold JOIN inventory_adjustments count
      ON count.reference_id = fix.reference_id AND count.reference_type = 'count' AND count.product_id = fix.product_id
      AND count.location_id IS fix.location_id
    WHERE sold.reference_id = @sale AND sold.product_id = @product AND sold.quantity_change < 0
      AND sold.adjusted_by IS NOT NULL AND sold.created_at <= count.created_at
      AND count.rowid < sold.rowid AND sold.rowid < fix.rowid)`;

/** What was sold as somebody typed a count may be heard a moment later. */
const UNDER_WAY_MS = MINUTE_MS / 2;

/** A till that had no network sends what it has kept in several requests. */
const LONGEST_UPLOAD_MS = 5 * MINUTE_MS;

/**
 * Such a sale is voided, so its goods are on record again. Whichever was heard first: what one upload says of both was so on a till
 * without a network.
 */
function tellOfVoidedSince(cloud: Cloud, moved: Cloud['changes'], isCorrected: boolean): void {
  const ofSales = moved.filter(({ row, before }) => !before && ['sale', 'void'].includes(String(row.reference_type)));
  const isBack = ({ row }: Cloud['changes'][number]) =>
    row.reference_type === 'void' && Number(row.quantity_change) > 0;
  if (!isCorrected && !ofSales.some(isBack)) return;
  const ofGoods = Map.groupBy(ofSales, ({ row }) => JSON.stringify([row.reference_id, row.product_id]));
  const again = [...ofGoods.values()].flatMap((same) => {
    if (same.some(isBack) === same.some(({ row }) => Number(row.quantity_change) < 0)) return [];
    const [{ row }] = same as [(typeof same)[number]];
    const [sale, product] = [String(row.reference_id), String(row.product_id)];
    if (isJustHeard(cloud, sale, LONGEST_UPLOAD_MS)) return [];
    const rows = cloud.db.where('inventory_adjustments', { reference_id: sale, product_id: product });
    const back = sumBy(rows, (each) => (each.reference_type === 'void' ? Math.max(0, each.quantity_change) : 0));
    const quantity = back > 0 ? Math.min(back, cloud.db.number(EXPLAINED, { sale, product })) : 0;
    const sold = rows.find((each) => each.quantity_change < 0);
    return sold ? toldOf(cloud, product, quantity, sold.created_at).map((told) => ({ ...told, sold })) : [];
  });
  // Lesser sales that explain a loss are added up as they come.
  if (sumBy(again, ({ cents }) => cents) < WORTH_A_WORD_CENTS) return;
  for (const { sold, text } of again)
    askAbout(cloud, String(sold.store_id), sold.adjusted_by, { at: sold.created_at, line: onRecordAgain(text) });
}

/** A count is corrected by whoever has caused that. What the cloud puts right is by nobody, and of whoever had moved the same before. */
function moverOf({ db }: Cloud, row: Movement): string | null {
  const moved = db.get('inventory_adjustments', db.get('count_corrections', row.id)?.movement_id) ?? row;
  const { reference_id, product_id, adjusted_by } = moved;
  const before = () =>
    db.where('inventory_adjustments', { reference_id, product_id }).findLast((each) => each.adjusted_by);
  return adjusted_by ?? before()?.adjusted_by ?? null;
}

/**
 * Whoever leaves a line at the record has compared the shelf with what that said then. What is put back on record until they post, and
 * is said to have been there before, they would have missed.
 */
export function notePutBackMeanwhile(
  cloud: Cloud,
  moved: readonly Pick<Cloud['changes'][number], 'row' | 'before'>[],
): void {
  const lines = moved.flatMap(({ row, before }) => {
    const left = !before && row.reference_type === 'count' && cloud.db.get('untyped_counts', String(row.id));
    return left ? [{ row, left, sheets: [left.since, left.said_since].flatMap((since) => since ?? []) }] : [];
  });
  if (lines.length === 0) return;
  const earliest = Math.min(
    ...lines.flatMap(({ left, sheets }) => [left.told_at ?? left.since, ...sheets].map(Date.parse)),
  );
  const heard = Map.groupBy(heardSince(cloud, earliest), placeOf);
  for (const { row } of lines) noteOtherRecord(cloud, row, heard.get(placeOf(row)) ?? []);
  for (const { row, since } of lines.flatMap(({ row, sheets }) => sheets.map((since) => ({ row, since })))) {
    // Whoever types a count anew is read about for that.
    const isMeanwhile = ({ heard_ms, created_at, reference_type }: HeardMovement) =>
      heard_ms > Date.parse(since) && created_at <= since && reference_type !== 'count';
    const back = (heard.get(placeOf(row)) ?? []).filter(isMeanwhile);
    const inAll = sumBy(back, ({ quantity_change }) => quantity_change);
    if (inAll <= TOLERANCE) continue;
    for (const [user_id, own] of Map.groupBy(back, (each) => moverOf(cloud, each))) {
      const amount = Math.min(
        inAll,
        sumBy(own, ({ quantity_change }) => quantity_change),
      );
      // Their own till has brought it, or a colleague's, and not that of whoever counts.
      const sent_by = joinSenders(...own.map(({ id }) => uploadsOf(cloud, 'inventory', id)[0]?.sent_by));
      const isOwn = user_id === row.adjusted_by && (sent_by ?? user_id) === user_id;
      if (amount <= TOLERANCE || isOwn) continue;
      const record_id = explainedId(row, user_id);
      const known = cloud.db.get('gathered_news', `explained_losses:${record_id}`);
      if ((known?.amount ?? 0) >= amount) continue;
      const news = { kind: 'explained_losses', record_id, store_id: String(row.store_id), user_id, amount, sent_by };
      gather(cloud, { ...news, about: firstText(row.adjusted_by), at: String(row.created_at) });
    }
  }
}

/**
 * Whoever types a count may post it hours later. What has left the record by then, and is said to have left before, they have not missed any
 * more. A till knows what was sold on it, unless it had nothing left to send after that time.
 */
function noteGoneMeanwhile(cloud: Cloud, moved: Cloud['changes']): void {
  const isPosted = ({ id }: JsonRecord) =>
    [undefined, id].includes(cloud.db.get('count_corrections', String(id))?.movement_id) &&
    !cloud.db.get('untyped_counts', String(id));
  const counts = moved.flatMap(({ row, before }) => {
    return !before && row.reference_type === 'count' && isPosted(row) ? [row] : [];
  });
  if (counts.length === 0) return;
  const earliest = Math.min(...counts.map((row) => Date.parse(String(row.created_at))));
  const heard = Map.groupBy(heardSince(cloud, earliest), placeOf);
  for (const count of counts) {
    const countedAt = String(count.created_at);
    const isMeanwhile = ({ id, heard_ms, created_at, reference_type }: HeardMovement) => {
      const sinceMs = heard_ms - Date.parse(countedAt);
      if (sinceMs <= 0 || created_at > countedAt || reference_type === 'count') return false;
      const [upload] = uploadsOf(cloud, 'inventory', id);
      return upload?.was_sent_by_then === 1 || (sinceMs > UNDER_WAY_MS && upload?.device_key !== cloud.deviceKey);
    };
    const gone = (heard.get(placeOf(count)) ?? []).filter(isMeanwhile);
    const store_id = String(count.store_id);
    for (const [mover, own] of Map.groupBy(gone, (each) => moverOf(cloud, each))) {
      const amount = 0 - sumBy(own, ({ quantity_change }) => quantity_change);
      if (amount <= TOLERANCE) continue;
      const record_id = explainedId(count, mover);
      const user_id = readAboutOf(cloud, store_id, mover, cloud.userId);
      const sent_by = joinSenders(...own.map(({ id }) => uploadsOf(cloud, 'inventory', id)[0]?.sent_by));
      const news = { kind: 'explained_losses', record_id, store_id, user_id, amount, sent_by };
      gather(cloud, { ...news, about: firstText(count.adjusted_by), at: countedAt });
    }
  }
}

/** Call after each request. */
export function tellOfFoundLosses(cloud: Cloud): void {
  const moved = cloud.changes.filter(({ table }) => table === 'inventory_adjustments');
  cloud.asSentBy(joinSenders(...moved.map(({ sentBy }) => sentBy)), () => tellOfMoved(cloud, moved));
}

/** Its first one names itself, and so may whoever types it anew. */
const isLaterLine = ({ db }: Cloud, { id, reference_id }: JsonRecord): boolean =>
  reference_id !== id || db.get('count_corrections', String(id)) !== undefined;

/** The lines of counts that were heard just now, each as it stands: some may have given way to an order's goods meanwhile. */
function heardLines(cloud: Cloud, moved: Cloud['changes']): Cloud['changes'] {
  const made = moved.filter(({ operation }) => operation === 'create');
  const lines = made.filter(({ row }) => row.reference_type === 'count' && isLaterLine(cloud, row));
  if (lines.length === 0) return lines;
  const firstIds = firstIdsOf(cloud);
  const heard = new Set(made.map(({ row }) => row.id));
  const gone = new Set(lines.map(({ row }) => firstIds.get(String(row.id))));
  return lines.filter(({ row }) => {
    const firstId = firstIds.get(String(row.id));
    return !gone.has(String(row.id)) && (!firstId || heard.has(firstId));
  });
}

function tellOfMoved(cloud: Cloud, moved: Cloud['changes']): void {
  const corrected = heardLines(cloud, moved);
  tellOfVoidedSince(cloud, moved, corrected.length > 0);
  notePutBackMeanwhile(cloud, moved);
  noteGoneMeanwhile(cloud, moved);
  const byIds = new Map(corrected.length > 0 ? moved.map(({ row, by = null }) => [row.id, by]) : []);
  for (const same of Map.groupBy(corrected, ({ row }) => JSON.stringify([row.reference_id, placeOf(row)])).values()) {
    const [{ row }] = same as [(typeof same)[number]];
    const added = sumOf(same);
    const floor = floorId(String(row.store_id));
    const place = firstText(row.location_id) ?? floor;
    const found = cloud.db.number(FOUND, String(row.reference_id), String(row.product_id), floor, place);
    const lost = added - found;
    const product = cloud.db.get('products', String(row.product_id));
    if (!product) continue;
    noteExplained(cloud, row, { added: same, found, byIds });
    const here = moved.filter(
      (change) => change.row.reference_type !== 'count' && placeOf(change.row) === placeOf(row),
    );
    const isNew = Math.abs(lost) <= TOLERANCE;
    if (
      isNew ? found > TOLERANCE || same.length > 1 : here.some((change) => !change.before && isPutByHand(change.row))
    ) {
      const [count] = linesOf(cloud, row);
      if (count && (found > TOLERANCE || hasOpened(cloud, count))) noteFound(cloud, count);
    }
    for (const [cause, rows] of Map.groupBy(here, (change) => String(change.row.reference_id))) {
      const late = rows.filter(
        (change) => String(change.row.created_at) <= String(row.created_at) && isEarlier(change),
      );
      const aside = late.filter(isSetAside);
      const isOther = (change: (typeof rows)[number]) => !aside.includes(change);
      // Whatever else has left since takes nothing off those that were set aside.
      const others = sumOf(rows.filter((change) => !change.before && isOther(change))) - sumOf(late.filter(isOther));
      const quantity = Math.min(added, lost, Math.max(0, others) - sumOf(aside));
      if (!(quantity > TOLERANCE)) continue;
      // Whoever has sold them and taken them back says so of both.
      const isExplained = late.every(({ before }) => !before) && !cloud.db.first(PUT_BACK, cause, product.id);
      if (isExplained && aside.length === 0) continue;
      askAbout(cloud, String(row.store_id), late[0]?.by ?? cloud.userId, {
        at: String(row.created_at),
        line: onRecordAgain(`${quantityText(quantity)} × ${product.name}`),
      });
    }
  }
}
