// The only code that changes stock.

import { newSyncUuid } from '#lib/ids.ts';
import { quantityText, withoutDust } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { listedStockId, missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { TYPED_ANEW_WITHIN_MS } from '#lib/trade/goods/stock-count.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { clamp, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict, found, Refusal } from '../core/refusal.ts';
import { moveAside, remove, save } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import type { Patch, Row } from '../core/tables.ts';
import { keepSenders } from '../members/members.ts';
import { gather, renameNews } from '../messages/gathered.ts';
import { tellOfMadeUpId } from '../messages/made-up.ts';
import { balanceStoreId, floorId, type Location, type Place } from './locations.ts';
import { remindToCount } from './uncounted.ts';
import { tellOfVanChange } from './van-changes.ts';

export type Movement = Row<'inventory_adjustments'>;

interface MovementCause extends Patch<'inventory_adjustments'> {
  id?: string;
  product_id: string;
}

export interface NewMovement extends MovementCause {
  quantity_change: number;
  adjustment_type: string;
  /** It is a count: what lay there at `created_at`. */
  counted?: number;
  /** Of a line of a count that says no figure, from `readOpenMs`. */
  openMs?: number;
  /** It evens out what others have said of a sale. */
  isPutRightHere?: boolean;
}

export const isLegacyOutlet = (cloud: Cloud, storeId: string): boolean =>
  cloud.db.get('store_settings', storeId)?.stock_authority !== 'balances_v1';

export const balanceAt = (cloud: Cloud, location: Place, product_id: string) =>
  cloud.db.find('inventory_balances', {
    product_id,
    store_id: balanceStoreId(cloud, location),
    location_id: location.id,
  });

export const stockAt = (cloud: Cloud, location: Place, productId: string): number =>
  balanceAt(cloud, location, productId)?.quantity_base ?? 0;

export const isRetired = (cloud: Cloud, productId: string): boolean =>
  Boolean(cloud.db.get('products', productId)?.deleted_at);

/** Of a paper with many lines, the refusal names the one that was withdrawn. */
export function requireProduct(cloud: Cloud, merchant_id: string | null, id: string): Row<'products'> {
  const product = cloud.db.find('products', { id, merchant_id });
  if (product?.deleted_at) throw new Refusal(404, `${product.name} is no longer sold. Take it off the list.`);
  return found(product, 'Product');
}

export function assertEnoughStock(cloud: Cloud, location: Location, productId: string, quantity: number): void {
  if (stockAt(cloud, location, productId) >= quantity) return;
  const name = cloud.db.get('products', productId)?.name ?? 'this product';
  throw conflict(`Not enough stock of ${name} at ${location.name}.`, 'INSUFFICIENT_STOCK');
}

function setStock(cloud: Cloud, location: Location, store_id: string, product_id: string, quantity: number): void {
  const id = balanceAt(cloud, location, product_id)?.id ?? seededUuid(`balance:${location.id}:${product_id}`);
  save(cloud, 'inventory_balances', { id, product_id, store_id, location_id: location.id, quantity_base: quantity });
  if (location.location_type !== 'floor') return;
  save(cloud, 'inventory', { product_id, store_id, tenant_id: store_id, quantity });
}

function applyMovement(
  cloud: Cloud,
  location: Location,
  movement: Omit<NewMovement, 'counted' | 'openMs' | 'isPutRightHere'> & { id: string },
): Movement {
  const { product_id, quantity_change, adjustment_type } = movement;
  const store_id = balanceStoreId(cloud, location);
  const quantity_before = stockAt(cloud, location, product_id);
  const quantity_after = withoutDust(quantity_before + quantity_change);
  // A late movement of a retired product is kept in the ledger, but must not bring its stock back.
  if (!isRetired(cloud, product_id)) setStock(cloud, location, store_id, product_id, quantity_after);
  return save(cloud, 'inventory_adjustments', {
    location_id: location.id,
    ...movement,
    store_id,
    adjustment_type: adjustment_type === 'recount' ? 'correction' : adjustment_type,
    quantity_before,
    quantity_after,
  });
}

interface Count extends Movement {
  found: number;
  heardAt: string | null;
}

function newestCount(cloud: Cloud, location_id: string, product_id: string): Count | undefined {
  const count = cloud.db.find('stock_counts', { location_id, product_id });
  const movement = cloud.db.get('inventory_adjustments', count?.movement_id);
  return count && movement && { ...movement, found: count.quantity, heardAt: count.heard_at };
}

const COUNTED_SINCE = `SELECT *, min(created_at) AS created_at, total(quantity_change) AS found FROM inventory_adjustments
  WHERE reference_type = 'count' AND product_id = ? AND store_id = ? AND COALESCE(location_id, ?) = ? AND created_at >= ?
  GROUP BY reference_id ORDER BY created_at, rowid`;

/** What was opened is a count of its own, for as long as nothing has corrected it. */
function openingSince(cloud: Cloud, location_id: string, product_id: string, since: string): Count[] {
  const { opened_by = null } = cloud.db.find('stock_counts', { location_id, product_id }) ?? {};
  const opening = cloud.db.get('inventory_adjustments', opened_by);
  if (opening?.reference_type !== 'opening' || opening.created_at < since) return [];
  return [{ ...opening, found: opening.quantity_change, heardAt: null }];
}

/** Each with what it has found more than was on record, also those whose line was left at that. */
function countsSince(cloud: Cloud, location: Location, productId: string, since: string): Count[] {
  const store_id = balanceStoreId(cloud, location);
  const counts = cloud.db.all<Count>(COUNTED_SINCE, productId, store_id, floorId(store_id), location.id, since);
  return [...openingSince(cloud, location.id, productId, since), ...counts];
}

/** With its corrections. Each is looked at again as the next one comes. */
const MOST_LINES = 500;

/** The same count was taken before: whoever names it again later would even out what it had found. */
function isOtherCount(cloud: Cloud, location: Location, movement: MovementCause, countId: string | null): boolean {
  const { product_id } = movement;
  const same = cloud.db.where('inventory_adjustments', { reference_type: 'count', reference_id: countId, product_id });
  if (same.length === 0) return false;
  if (same.length > MOST_LINES) return true;
  const last = newestCount(cloud, location.id, product_id);
  if (last?.reference_id !== countId || last.adjusted_by !== (movement.adjusted_by ?? null)) return true;
  const madeMs = parseTimeMs(movement.created_at) ?? cloud.now();
  const [since = ''] = [toIso(madeMs), ...same.map((row) => row.created_at)].sort();
  if (countsSince(cloud, location, product_id, since).some((count) => count.reference_id !== countId)) return true;
  // Nobody can prove when a device without a network has typed something, and others have seen the count by then.
  if (cloud.now() > (parseTimeMs(last.heardAt) ?? Infinity) + 2 * TYPED_ANEW_WITHIN_MS) return true;
  // Reports look for the rest of a count no further, before its first row or after it.
  return same.some((row) => Math.abs(madeMs - Date.parse(row.created_at)) > TYPED_ANEW_WITHIN_MS);
}

/**
 * A line of a count that says no figure was left at the record. Where it moves something all the same, and is older than the newest
 * count, it is a change by hand: its own count would make it good, and it would explain what others have missed.
 */
function isOlderChange(cloud: Cloud, location: Location, { product_id, quantity_change, created_at }: MovementCause) {
  const last = newestCount(cloud, location.id, product_id);
  return quantity_change !== 0 && last !== undefined && (firstText(created_at) ?? cloud.nowIso()) <= last.created_at;
}

const MOVED_AT = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE product_id = ? AND store_id = ? AND COALESCE(location_id, ?) = ?`;

const MOVED_SINCE = `${MOVED_AT} AND created_at > ?`;

/** What lay there at a time by all that is known now, without what one order has taken or put back. */
export function stockBefore(cloud: Cloud, location: Location, productId: string, at: string, orderId: string): number {
  const store_id = balanceStoreId(cloud, location);
  const since = cloud.db.number(
    `${MOVED_AT} AND (created_at > ? OR reference_id = ?)`,
    productId,
    store_id,
    floorId(store_id),
    location.id,
    at,
    orderId,
  );
  return withoutDust(stockAt(cloud, location, productId) - since);
}

interface Counted {
  product_id: string;
  quantity: number;
  since: string;
  /** How many a count may have found of them, and with others. */
  least?: number;
  most?: number;
}

/**
 * Since when a count has found them: just so many more than were on record have been counted there, so they had never left. Where counts
 * have found anything else besides, nobody can say.
 */
export function countedSince(
  cloud: Cloud,
  location: Location,
  { product_id, quantity, since, least = Math.abs(quantity), most = least }: Counted,
): string | undefined {
  const later = countsSince(cloud, location, product_id, since).filter(({ created_at }) => created_at > since);
  const inAll = withoutDust(Math.sign(quantity) * sumBy(later, ({ found }) => found));
  return inAll >= withoutDust(least) && inAll <= withoutDust(most)
    ? later.find(({ found }) => found * quantity > 0)?.created_at
    : undefined;
}

/** Why goods of a sale were put right here. */
export const PUT_RIGHT = { calledOff: 'Order called off', changed: 'Order changed while it was packed' };

/** A device may say any reason, but not that nobody has moved the goods. */
export const isPutRight = ({ reason, adjusted_by }: Movement): boolean =>
  adjusted_by === null && Object.values(PUT_RIGHT).includes(reason ?? '');

/** By how much the place holds fewer than a count has found, with what has moved there since. */
function offFrom(
  cloud: Cloud,
  location: Location,
  { product_id, created_at, found }: Pick<Count, 'product_id' | 'created_at' | 'found'>,
): number {
  const store_id = balanceStoreId(cloud, location);
  const since = cloud.db.number(MOVED_SINCE, product_id, store_id, floorId(store_id), location.id, created_at);
  return withoutDust(found + since - stockAt(cloud, location, product_id));
}

/** Whoever has counted last, and has left their line at the record, is held to that as if they had typed it. */
function typeLeftLine(cloud: Cloud, location: Location, product_id: string, since: string): void {
  const [typed, line] = [
    newestCount(cloud, location.id, product_id),
    countsSince(cloud, location, product_id, since).at(-1),
  ];
  if (!line || (typed && typed.created_at >= line.created_at)) return;
  const quantity = 0 - offFrom(cloud, location, { ...line, found: 0 });
  const count = { movement_id: line.id, quantity, heard_at: line.created_at };
  save(cloud, 'stock_counts', { location_id: location.id, product_id, ...count });
}

/** It bears the time of the count, so the next ones have seen it too, and says no more than that of what lay there. */
function correctCount(
  cloud: Cloud,
  location: Location,
  count: Movement,
  quantity_change: number,
  movedId?: string,
): void {
  if (quantity_change === 0) return;
  const { id: countId, product_id } = count;
  const cause = pick(count, ['location_id', 'reason', 'adjusted_by', 'reference_id', 'created_at']);
  // Reports add a count up with its corrections, and not what was opened.
  const reference_type = 'count';
  if (count.reference_type !== reference_type) save(cloud, 'inventory_adjustments', { id: countId, reference_type });
  const correction = { id: newSyncUuid(), product_id, quantity_change, adjustment_type: 'correction' };
  applyMovement(cloud, location, { ...cause, ...correction, reference_type });
  const untyped = cloud.db.get('untyped_counts', count.id);
  if (untyped) save(cloud, 'untyped_counts', { ...untyped, movement_id: correction.id, shown: null });
  if (movedId) save(cloud, 'count_corrections', { id: correction.id, movement_id: movedId });
}

/** What later counts had missed, or found too many, until something older than this one was heard. */
const EXPLAINED_LATER = `SELECT fix.*, total(fix.quantity_change) AS found FROM inventory_adjustments fix
    JOIN count_corrections caused ON caused.id = fix.id JOIN inventory_adjustments moved ON moved.id = caused.movement_id
  WHERE fix.reference_type = 'count' AND fix.product_id = ? AND fix.store_id = ? AND COALESCE(fix.location_id, ?) = ?
    AND fix.created_at > ? AND moved.created_at <= ? GROUP BY fix.reference_id ORDER BY fix.created_at`;

function explainedLater(cloud: Cloud, location: Location, { product_id, created_at: at }: Count): Count[] {
  const store_id = balanceStoreId(cloud, location);
  return cloud.db.all<Count>(EXPLAINED_LATER, product_id, store_id, floorId(store_id), location.id, at, at);
}

/**
 * Call with what is older than the newest count. It explains what the counts since have missed, or found too many, and the rest
 * belongs to the first one that has seen it. An `older` count stands for what no later one has missed: whoever says so
 * afterwards takes no loss off another month.
 */
function holdToCount(cloud: Cloud, location: Location, count: Count, moved: Movement, older?: Count): void {
  const { product_id, created_at: movedAt } = moved;
  const isCount = moved.reference_type === 'count';
  const isTypedAnew = isCount && cloud.db.get('count_corrections', moved.id) !== undefined;
  // What somebody has counted is their own word, unless they take back what they had missed.
  const causeOf = ({ reference_id }: Count) =>
    !isCount || isTypedAnew || reference_id !== moved.reference_id ? moved.id : undefined;
  if (isRetired(cloud, product_id)) return;
  if (older) correctCount(cloud, location, older, offFrom(cloud, location, older));
  let left = offFrom(cloud, location, count);
  if (left === 0) return;
  const counts = countsSince(cloud, location, product_id, movedAt)
    .filter(({ reference_id }) => reference_id !== older?.reference_id)
    // Of two counts of one time, the first that was heard stands as an earlier one would.
    .filter(({ reference_id }) => movedAt < count.created_at || reference_id === count.reference_id);
  const explain = (seen: Count) => {
    const explained = clamp(-seen.found, Math.min(0, left), Math.max(0, left));
    correctCount(cloud, location, older ?? seen, explained, causeOf(older ?? seen));
    left = withoutDust(left - explained);
  };
  counts.forEach(explain);
  const first = counts[0] ?? count;
  // The first count has seen that as well, and what is newer has yet to explain the later one.
  if (left !== 0 && !isCount) explainedLater(cloud, location, first).forEach(explain);
  correctCount(cloud, location, first, left, causeOf(first));
}

/** What counts have found by what went the other way at the same time, the last first. */
const CORRECTED = `SELECT fix.*, total(fix.quantity_change) AS found, moved.id AS moved_id FROM inventory_adjustments moved
    JOIN count_corrections caused ON caused.movement_id = moved.id JOIN inventory_adjustments fix ON fix.id = caused.id
  WHERE moved.reference_id = @reference_id AND moved.product_id = @product_id AND moved.store_id = @store_id
    AND COALESCE(moved.location_id, @floor) = @place AND moved.created_at = @created_at AND moved.quantity_change * @change < 0
  GROUP BY moved.id, fix.reference_id ORDER BY max(fix.rowid) DESC`;

/** What is put right at its very time has never moved, so no count has found anything by it. Tells how much none had seen. */
function takeBack(cloud: Cloud, location: Location, back: Movement): number {
  const { product_id, store_id, reference_id, created_at, quantity_change: change } = back;
  const places = { floor: floorId(String(store_id)), place: location.id };
  const moved = { product_id, store_id, reference_id, created_at, change, ...places };
  let left = change;
  for (const { moved_id, ...count } of cloud.db.all<Count & { moved_id: string }>(CORRECTED, moved)) {
    const found = clamp(count.found, Math.min(0, left), Math.max(0, left));
    correctCount(cloud, location, count, -found, moved_id);
    left = withoutDust(left - found);
  }
  return left;
}

/** Who has counted since, in turn, and how many had left by what was heard before them. What was put right by then was not gone. */
const COUNTED_WITHOUT = `SELECT * FROM (SELECT seen.rowid AS turn, seen.*, untyped.movement_id IS NOT NULL AS is_left,
      (SELECT 0 - total(taken.quantity_change) FROM inventory_adjustments taken
        WHERE taken.reference_id = @reference_id AND taken.product_id = @product_id AND taken.store_id = @store_id
          AND COALESCE(taken.location_id, @floor) = @place AND taken.created_at = @created_at
          AND taken.rowid < (SELECT min(heard.rowid) FROM inventory_adjustments heard
            WHERE heard.reference_id = seen.reference_id AND heard.product_id = seen.product_id)) AS gone
    FROM inventory_adjustments seen LEFT JOIN untyped_counts untyped ON untyped.movement_id = seen.id
    WHERE seen.product_id = @product_id AND seen.store_id = @store_id AND COALESCE(seen.location_id, @floor) = @place
      AND seen.reference_type = 'count' AND seen.created_at >= @created_at)
  WHERE gone > 0 ORDER BY turn`;

/**
 * What comes back at the very time at which it had left was there all along. So the first who has counted without it has missed it,
 * whatever others have found since.
 */
function missNeverTaken(cloud: Cloud, location: Location, back: Movement, quantity: number): void {
  const { product_id, store_id, reference_id, created_at } = back;
  if (quantity <= 0 || !OF_SALE.includes(back.reference_type)) return;
  const goods = { product_id, store_id, reference_id, created_at };
  const places = { floor: floorId(String(store_id)), place: location.id };
  const counts = cloud.db.all<Movement & { is_left: number; gone: number }>(COUNTED_WITHOUT, { ...goods, ...places });
  const [earliest] = counts.toSorted((a, b) => a.created_at.localeCompare(b.created_at));
  // Anybody may say later that they had counted before. What has been typed is held to that, but no line that was left.
  const seen = counts.find((count) => count.is_left || count === earliest);
  if (!seen) return;
  correctCount(cloud, location, seen, 0 - Math.min(quantity, seen.gone), back.id);
  typeLeftLine(cloud, location, product_id, created_at);
}

/**
 * Two tills may write the same movement down, as when both pack an order. The goods left with the earlier one, which
 * whoever counted in between has seen.
 */
function moveEarlier(cloud: Cloud, location: Location, known: Movement, created_at: string): void {
  // What somebody counts or changes by hand stays at its time.
  if (!['sale', 'void'].includes(known.reference_type ?? '')) return;
  if (created_at >= known.created_at || (known.location_id ?? location.id) !== location.id) return;
  // Nor does what was put right here, of which everybody can read the id.
  if (isPutRight(known)) return;
  const { reference_id, product_id, quantity_change } = known;
  const restockId = voidRestockId(String(reference_id), product_id);
  const evening = cloud.db
    .where('inventory_adjustments', { reference_id, product_id, created_at: known.created_at, adjusted_by: null })
    .filter((row) => row.id !== restockId && (row.location_id ?? location.id) === location.id);
  const all = sumBy(evening, (row) => row.quantity_change);
  // What evens it out bears its time, and is no more than that had moved. With the void it may all be back again.
  const evened = clamp(all, Math.min(0, -quantity_change), Math.max(0, -quantity_change));
  const { reason, reference_type, adjustment_type } = evening[0] ?? known;
  const cause = { product_id, reference_id, reason, reference_type, adjustment_type };
  const evenOut = (change: number, at: string) =>
    applyMovement(cloud, location, { ...cause, id: newSyncUuid(), quantity_change: change, created_at: at });
  if (evened !== 0) {
    evenOut(-evened, known.created_at);
    evenOut(evened, created_at);
  }
  save(cloud, 'inventory_adjustments', { id: known.id, created_at }, { isBackdated: true });
  const count = newestCount(cloud, location.id, known.product_id);
  if (count && count.created_at >= created_at && count.created_at < known.created_at)
    holdToCount(cloud, location, count, { ...known, created_at });
}

const SHIPPED = wordGroup('consignment', 'transfer', 'isolation_release');

/** A sale of this id would count what a delivery or a transfer moves as its own goods, or what isolation gives back. */
export const hasShippedGoods = (cloud: Cloud, id: string): boolean =>
  (['transfers', 'consignments'] as const).some((table) => cloud.db.get(table, id)) ||
  cloud.db.where('inventory_adjustments', { reference_id: id }).some((row) => SHIPPED.includes(row.reference_type));

const isByHand = ({ reference_type: type }: Pick<MovementCause, 'reference_type'>): boolean =>
  !OF_SALE.includes(type) && !SHIPPED.includes(type);

/** Of a product that came from a list, by somebody of the business that has it. */
function isFirstStock(cloud: Cloud, { id, product_id, reference_id, store_id }: MovementCause): boolean {
  if (reference_id || id !== listedStockId(product_id)) return false;
  const [product, store] = [cloud.db.get('products', product_id), cloud.db.get('stores', firstText(store_id))];
  return !product || !store || product.merchant_id === store.merchant_id;
}

/** The id follows from what is moved, and for what: anybody can work it out. */
export function hasOwnId(cloud: Cloud, movement: MovementCause): boolean {
  const { id, product_id } = movement;
  const reference_id = firstText(movement.reference_id);
  if (!id || !reference_id) return isFirstStock(cloud, movement);
  const lines = () => cloud.db.where('sale_items', { sale_id: reference_id, product_id });
  return (
    id === voidRestockId(reference_id, product_id) ||
    lines().some((line) => [packedLineId(reference_id, line.id), missingLineId(line.id)].includes(id))
  );
}

/** Whoever packs an order at another place takes other goods, though the id is the same. */
function isFromElsewhere(cloud: Cloud, known: Movement, movement: MovementCause): boolean {
  const { location_id, quantity_change } = movement;
  const placeId = known.location_id ?? floorId(String(known.store_id));
  return Boolean(location_id && Number(quantity_change) < 0 && location_id !== placeId && hasOwnId(cloud, movement));
}

/** Two people may write the same down: whoever packs or voids, and whoever imports a list. By hand nobody writes another's. */
function isSame(cloud: Cloud, known: Movement, movement: MovementCause): boolean {
  const { product_id, reference_type, adjusted_by } = movement;
  const isOpposite = known.quantity_change * Number(movement.quantity_change ?? known.quantity_change) < 0;
  if (known.product_id !== product_id || isOpposite || isByHand(known) !== isByHand(movement)) return false;
  if (isByHand(movement))
    return known.adjusted_by === (adjusted_by ?? null) || [known, movement].every((row) => isFirstStock(cloud, row));
  return (
    known.reference_id === firstText(movement.reference_id) &&
    (known.reference_type === 'void') === (reference_type === 'void') &&
    SHIPPED.includes(known.reference_type) === SHIPPED.includes(reference_type) &&
    !isFromElsewhere(cloud, known, movement)
  );
}

/**
 * What stands under an id may be another movement: whoever works on a till can read the ids of what waits there. The one
 * whose own id it is gets the place, and any other stands beside it.
 */
function freeId(cloud: Cloud, movement: MovementCause): string | undefined {
  const { id, product_id, reference_type, reference_id, quantity_change = 1, adjusted_by } = movement;
  const known = cloud.db.get('inventory_adjustments', id);
  if (!known || isSame(cloud, known, movement) || (hasOwnId(cloud, movement) && !hasOwnId(cloud, known))) return id;
  const cause = isByHand(movement) ? [adjusted_by] : [reference_type, reference_id];
  const what = [id, product_id, ...cause, Math.sign(Number(quantity_change))];
  return seededUuid(`movement:${what.join(':')}`);
}

/** The movement that comes again. */
export function knownMovement(cloud: Cloud, movement: MovementCause): Movement | undefined {
  const known = cloud.db.get('inventory_adjustments', freeId(cloud, movement));
  return known && isSame(cloud, known, movement) ? known : undefined;
}

/** For what may not bear the name that it gives: whoever sends a movement may have chosen its id as well. */
const ownName = newSyncUuid;

/** Of all that was changed by hand under the id of a sale: the lines of a count stay one change. Nobody can work it out. */
const nameBeside = (cloud: Cloud, saleId: string): string => cloudId(cloud, 'beside', saleId);

/**
 * Call with a sale or return before it is here: whatever was moved by hand in its name stands by itself, and what came or went with
 * a return belongs to no sale.
 */
export function freeMovedGoods(cloud: Cloud, reference_id: string, isReturn: boolean): void {
  for (const { id, reference_type } of cloud.db.where('inventory_adjustments', { reference_id }))
    if (!OF_SALE.includes(reference_type) || (reference_type === 'return' && !isReturn))
      save(cloud, 'inventory_adjustments', { id, reference_id: nameBeside(cloud, reference_id) });
}

/** Whoever's own id it is gets the place. */
export function giveWay(cloud: Cloud, known: Movement, store_id: string): void {
  const { id, product_id, quantity_change, adjusted_by: by } = known;
  const line = `${quantityText(quantity_change)} × ${cloud.db.get('products', product_id)?.name ?? 'another product'}`;
  tellOfMadeUpId(cloud, 'inventory', { id, store_id, by, line: `movement of ${line}, under the id of another one` });
  const movement_id = moveAside(cloud, 'inventory_adjustments', known);
  for (const count of cloud.db.where('stock_counts', { movement_id: known.id }))
    save(cloud, 'stock_counts', { ...count, movement_id });
  for (const count of cloud.db.where('stock_counts', { opened_by: known.id }))
    save(cloud, 'stock_counts', { ...count, opened_by: movement_id });
  const untyped = cloud.db.get('untyped_counts', known.id);
  if (untyped) save(cloud, 'untyped_counts', { ...untyped, movement_id });
  remove(cloud, 'untyped_counts', { movement_id: known.id });
  for (const { id } of cloud.db.where('count_corrections', { movement_id: known.id }))
    save(cloud, 'count_corrections', { id: id === known.id ? movement_id : id, movement_id });
  // A count names itself, and so do its corrections. A sale may have the same id, and keeps its goods.
  for (const row of cloud.db.where('inventory_adjustments', { reference_id: known.id }).filter(isByHand))
    save(cloud, 'inventory_adjustments', { id: row.id, reference_id: movement_id });
  renameNews(cloud, ['withdrawn_goods', 'other_record', 'explained_finds'], known.id, movement_id);
  keepSenders(cloud, 'inventory', known.id, movement_id);
}

/** No count asks for the goods of a withdrawn product. What was on its way as it was withdrawn is told with that. */
function noteComeTooLate(cloud: Cloud, store_id: string, moved: Movement): void {
  const { id, product_id, quantity_change, reference_type, adjusted_by, created_at: at } = moved;
  if (quantity_change <= 0 || reference_type === 'transfer' || !cloud.db.get('products', product_id)?.deleted_at)
    return;
  gather(cloud, { kind: 'withdrawn_goods', record_id: id, store_id, user_id: adjusted_by, at });
}

/**
 * Applies the change once: a movement whose id is known moves nothing more and is returned as it was stored.
 *
 * A place holds what its newest count found, and what has moved there since. Whoever counted has seen all that is older,
 * however late it arrives.
 */
export function moveStock(
  cloud: Cloud,
  location: Location,
  { counted, openMs, isPutRightHere, ...movement }: NewMovement,
): Movement {
  const there = { ...movement, location_id: location.id };
  const id = freeId(cloud, there) ?? newSyncUuid();
  const known = movement.id ? cloud.db.get('inventory_adjustments', id) : undefined;
  if (known && isSame(cloud, known, there)) {
    moveEarlier(cloud, location, known, firstText(movement.created_at) ?? known.created_at);
    return known;
  }
  if (known) giveWay(cloud, known, balanceStoreId(cloud, location));

  const ofItself = counted === undefined && movement.reference_type !== 'count' ? null : id;
  // Reports and later counts look for no other word.
  const isOpening = movement.reference_type === 'opening' && !newestCount(cloud, location.id, movement.product_id);
  const cause = counted === undefined || isOpening ? firstText(movement.reference_type) : 'count';
  const isNoCount = cause === 'count' && counted === undefined && isOlderChange(cloud, location, movement);
  const reference_type = isNoCount ? null : cause;
  const given = isNoCount ? null : firstText(movement.reference_id, ofItself);
  const isSales = given !== null && !OF_SALE.includes(reference_type) && cloud.db.get('transactions', given);
  const named = isSales ? nameBeside(cloud, given) : given;
  const isOthers = named !== null && isByHand({ reference_type }) && hasShippedGoods(cloud, named);
  const isOther = (isOpening || reference_type === 'count') && isOtherCount(cloud, location, movement, named);
  const reference_id = isOthers || isOther ? ownName() : named;
  const isTypedAnew =
    reference_type === 'count' &&
    cloud.db
      .where('inventory_adjustments', { reference_type, reference_id, product_id: movement.product_id })
      .some((line) => (line.location_id ?? location.id) === location.id);
  const moved = applyMovement(cloud, location, { ...movement, reference_type, reference_id, id });
  const { product_id, created_at } = moved;
  if (openMs !== undefined && reference_type === 'count' && counted === undefined)
    save(cloud, 'untyped_counts', { movement_id: id, since: toIso(Math.max(0, Date.parse(created_at) - openMs)) });
  if (isTypedAnew) save(cloud, 'count_corrections', { id, movement_id: id });
  noteComeTooLate(cloud, balanceStoreId(cloud, location), moved);
  missNeverTaken(cloud, location, moved, isPutRightHere ? takeBack(cloud, location, moved) : moved.quantity_change);
  let count = newestCount(cloud, location.id, product_id);
  if (counted !== undefined && !(count && count.created_at > created_at)) {
    const heard_at = (count?.reference_id === reference_id && count?.heardAt) || cloud.nowIso();
    const opened_by = isOpening ? id : undefined;
    const found = { movement_id: id, quantity: counted, heard_at, opened_by };
    save(cloud, 'stock_counts', { location_id: location.id, product_id, ...found });
    count = { ...moved, found: counted, heardAt: heard_at };
  }
  const older =
    counted !== undefined && count && count.id !== id ? { ...moved, found: counted, heardAt: null } : undefined;
  if (count && created_at <= count.created_at) holdToCount(cloud, location, count, moved, older);
  remindToCount(cloud, location, moved);
  if (location.location_type === 'agent_bag') {
    const stock = stockAt(cloud, location, product_id);
    tellOfVanChange(cloud, location, { ...moved, quantity_change: withoutDust(stock - moved.quantity_before) }, stock);
  }
  return moved;
}
