// One till may pack an order while another voids, cancels or changes it, neither knowing of the other, and anybody could say that
// goods have left for it or come back. Whatever arrives, in whichever order, it ends up having taken what it is billed for, and
// nothing once it was called off: place by place, but for what its returns have brought elsewhere.

import { withoutDust } from '#lib/quantity.ts';
import { packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { asRecord, clamp, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { floorId } from '../stock/locations.ts';
import {
  countedSince,
  hasOwnId,
  isPutRight,
  knownMovement,
  type Movement,
  moveStock,
  type NewMovement,
  PUT_RIGHT,
} from '../stock/movements.ts';
import { awaitGoods } from './awaited-rows.ts';
import { baseOf, orderedLinesOf } from './lines.ts';
import { awaySince, type Moved, putRight } from './put-right.ts';
import { returnedOf, returnState, returnsOf } from './returns.ts';
import { isCalledOff, isTakenHome, type Sale } from './sale-state.ts';

const BY_NOBODY = 'adjusted_by IS NULL';

/** What a void brings back is no mere correction, whoever has booked it: nobody can say later that it was earlier. */
const BACK = 'Back as the order was called off';

type OnShelf = Movement & { readonly location_id: string };

/** With the shelf of each, which earlier outlets leave out for the floor. */
export const movedFor = (cloud: Cloud, { id, store_id }: Pick<Sale, 'id' | 'store_id'>): OnShelf[] =>
  cloud.db
    .where('inventory_adjustments', { reference_id: id })
    .map((row) => ({ ...row, location_id: row.location_id ?? floorId(store_id) }));

/** Of several shelves, the one that has given most. Null while none of them has. */
export function shelfTakenFrom(cloud: Cloud, sale: Sale): string | null {
  const moved = movedFor(cloud, sale).filter(({ product_id }) => cloud.db.get('products', product_id));
  const shelves = Map.groupBy(moved, ({ location_id }) => location_id);
  const changes = [...shelves].map(([shelf, rows]) => ({ shelf, change: sumBy(rows, (row) => row.quantity_change) }));
  return changes.sort((a, b) => a.change - b.change)[0]?.shelf ?? null;
}

const isUndoing = ({ reference_type: type, quantity_change }: Movement): boolean =>
  quantity_change > 0 && (type === 'void' || type === 'return');

/** As they were heard. But of two tills that undo one sale, the first has brought its goods back. */
function inTurn(moved: OnShelf[]): OnShelf[] {
  const undoing = moved.filter(isUndoing).sort((a, b) => a.created_at.localeCompare(b.created_at));
  return moved.map((row) => (isUndoing(row) && undoing.shift()) || row);
}

const movedBy = ({ location_id: location, quantity_change: quantity, created_at }: OnShelf): Moved => ({
  location,
  quantity,
  created_at,
});

/** In base units, by product. */
export function billedFor(cloud: Cloud, { id }: Sale): Map<string, number> {
  const billed = new Map<string, number>();
  for (const line of orderedLinesOf(cloud, id)) {
    const { product_id, fulfilled_selected_quantity: found, conversion_factor } = line;
    const quantity = found === null ? baseOf(line) : found * (conversion_factor || 1);
    if (product_id) billed.set(product_id, (billed.get(product_id) ?? 0) + quantity);
  }
  return billed;
}

/**
 * Nothing comes back before it has left: since when as many have been out beyond what the order is billed for, or else when the
 * last had left.
 */
export function outSince(
  cloud: Cloud,
  saleId: string | null,
  back: Pick<Movement, 'product_id' | 'quantity_change'> & { id?: string | undefined },
): string | undefined {
  const sale = cloud.db.get('sales', saleId);
  const { id, product_id, quantity_change } = back;
  const newestFirst = cloud.db
    .where('inventory_adjustments', { reference_id: saleId, product_id })
    .filter((row) => row.id !== id && !isPutRight(row))
    .map((row) => ({ quantity: 0 - row.quantity_change, created_at: row.created_at }))
    .sort((a, b) => b.created_at.localeCompare(a.created_at));
  const stays = sale && !isCalledOff(sale) ? (billedFor(cloud, sale).get(product_id) ?? 0) : 0;
  return awaySince(newestFirst, quantity_change, stays) ?? newestFirst.find(({ quantity }) => quantity > 0)?.created_at;
}

const detailsOf = (cloud: Cloud, { id }: Sale): JsonRecord => recordIn(cloud.db.get('transactions', id), 'metadata');

/** Whoever packs it without a network can't have heard of that. */
export const wasChanged = (cloud: Cloud, sale: Sale): boolean => Boolean(detailsOf(cloud, sale).bookingChangedAt);

const isHandedOver = (cloud: Cloud, { id }: Sale): boolean => cloud.db.get('sale_tenders', id)?.take_now !== 0;

/** Goods that were handed over come back by the void alone, unless a till has met them with a return, maybe a refused one. */
const hasMetReturn = (cloud: Cloud, { id }: Sale): boolean =>
  returnState(cloud, id) !== null ||
  cloud.db.number(
    `SELECT count(*) FROM inventory_adjustments WHERE reference_id = ? AND ${BY_NOBODY} AND reference_type = 'void'`,
    id,
  ) > 0;

/** Whatever a till takes for such an order or puts back, the right quantity is left in the end. */
export const isEvenedOut = (cloud: Cloud, sale: Sale): boolean =>
  isCalledOff(sale) ? !isHandedOver(cloud, sale) || hasMetReturn(cloud, sale) : !isTakenHome(cloud, sale.id);

/**
 * When goods that had been handed over came back. They had left by then, whatever a till says later: whoever has counted since
 * has seen both. Those that a refused return had brought at `cameAt` have come once more.
 */
export function backSince(cloud: Cloud, saleId: string | null, productId: string, cameAt = ''): string | undefined {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return undefined;
  const awaitedAt = (id: string) => cloud.db.get('awaited_goods', id)?.at;
  const withVoid = () => {
    const cause = { product_id: productId, reference_type: 'void', reference_id: sale.id, quantity_change: 1 };
    const restock = knownMovement(cloud, { ...cause, id: voidRestockId(sale.id, productId) });
    return restock?.created_at ?? awaitedAt(sale.id);
  };
  const times = [
    isCalledOff(sale) && (cameAt || isHandedOver(cloud, sale)) ? withVoid() : null,
    ...returnsOf(cloud, sale.id).map(({ id }) => awaitedAt(id)),
  ];
  return times
    .flatMap((at) => at ?? [])
    .sort()
    .find((at) => at > cameAt);
}

/** By what people say, all goods that it is billed for have left the shelf. */
export function hasTakenGoods(cloud: Cloud, sale: Sale): boolean {
  const left = billedFor(cloud, sale);
  for (const { product_id, quantity_change } of movedFor(cloud, sale).filter((row) => !isPutRight(row)))
    left.set(product_id, (left.get(product_id) ?? 0) + quantity_change);
  return [...left.values()].every((quantity) => withoutDust(quantity) <= 0);
}

/**
 * Goods of a changed order that were packed beyond what it holds now; below 0 are those that were not. What somebody else has taken
 * beside the lines that this person packed is no part of it.
 */
export function packedBesides(
  cloud: Cloud,
  sale: Sale,
  packerId: string,
): { product_id: string; name: string; quantity: number }[] {
  const lines = orderedLinesOf(cloud, sale.id).map((line) => packedLineId(sale.id, line.id));
  const packers = cloud.db.where('order_packers', { sale_id: sale.id, user_id: packerId });
  const packed = [...lines, ...packers.flatMap(({ taken }) => Object.keys(asRecord(taken)))];
  const isOthers = ({ id, adjusted_by }: Movement) =>
    adjusted_by !== null && adjusted_by !== packerId && !packed.includes(id);
  return [...Map.groupBy(movedFor(cloud, sale), (row) => row.product_id)].flatMap(([productId, moved]) => {
    const besides = sumBy(moved, (row) =>
      isPutRight(row) && row.reason === PUT_RIGHT.changed ? row.quantity_change : 0,
    );
    const others = 0 - sumBy(moved.filter(isOthers), (row) => row.quantity_change);
    const quantity = withoutDust(besides > 0 ? clamp(besides - others, 0, besides) : besides);
    const name = cloud.db.get('products', productId)?.name;
    return name && quantity !== 0 ? [{ product_id: productId, name, quantity }] : [];
  });
}

/** Shares goods out among these movements, by their places or their times: each takes back what has left with it. */
function sharedOut(back: Moved, lastFirst: readonly Movement[], by: 'location_id' | 'created_at'): Moved[] {
  let left = back.quantity;
  const parts = [...Map.groupBy(lastFirst, (row) => String(row[by]))].map(([key, same]) => {
    const quantity = clamp(left, 0, Math.max(0, 0 - sumBy(same, ({ quantity_change }) => quantity_change)));
    left = withoutDust(left - quantity);
    return { ...back, [by === 'location_id' ? 'location' : by]: key, quantity };
  });
  return [...parts, { ...back, quantity: left }].filter(({ quantity }) => quantity !== 0);
}

interface Changed {
  /** A till has just said that these goods have moved. */
  said?: Movement | undefined;
  /** What it needs no more was on its shelf all along: it was cut before anybody had packed it, or packed without that. */
  hasNeverLeft?: boolean;
}

interface End extends Changed {
  /** What its movements have to come to. */
  due: number;
  /** When goods go back, or leave, of which nobody has said so. */
  at?: string | undefined;
  /** What its returns have moved. */
  returned?: OnShelf[];
}

const leftAtOf = (said: Movement | undefined) => (said && said.quantity_change < 0 ? said.created_at : undefined);

const wordOn = (productId: string, { said }: Changed) => (said?.product_id === productId ? said : undefined);

/**
 * Those that had never left were on their shelf all along. So were those that a count has found since the time at which they are only
 * now said to have left, and what had left it for the order already: that is the same said twice.
 */
function backOnShelf(cloud: Cloud, back: Moved, here: OnShelf[], { hasNeverLeft, said }: Changed): Moved[] {
  const newestFirst = here.toSorted((a, b) => b.created_at.localeCompare(a.created_at));
  if (hasNeverLeft) return sharedOut(back, newestFirst, 'created_at');
  const [since, shelf] = [leftAtOf(said), cloud.db.get('inventory_locations', back.location)];
  if (!said || !since || !shelf) return [back];
  const ofThem = { product_id: said.product_id, quantity: 0 - said.quantity_change, since };
  const before = sumBy(here, (row) =>
    row.id === said.id || isPutRight(row) ? 0 : Math.max(0, 0 - row.quantity_change),
  );
  // Each line leaves by itself, also of an order that was cut meanwhile.
  const isSaidTwice = back.quantity > 0 && before >= back.quantity && !hasOwnId(cloud, said);
  return [isSaidTwice || countedSince(cloud, shelf, ofThem) ? { ...back, created_at: since } : back];
}

/**
 * What an order has never held can't have left for it: it is back at the very time at which it is said to have left, and whoever has
 * counted since has missed it. Of an order that was cut, somebody may have packed all that it had held.
 */
function neverHeld(cloud: Cloud, sale: Sale, here: OnShelf[], said: Movement | undefined): Moved[] {
  const [since, own] = [leftAtOf(said), here.find(({ id }) => id === said?.id)];
  const shelf = cloud.db.get('inventory_locations', own?.location_id);
  if (!own || !since || !shelf || wasChanged(cloud, sale) || !isEvenedOut(cloud, sale)) return [];
  const changeOf = (rows: OnShelf[]) => sumBy(rows, (row) => row.quantity_change);
  const held = sumBy(orderedLinesOf(cloud, sale.id), (line) => (line.product_id === own.product_id ? baseOf(line) : 0));
  const putBack = Math.max(0, changeOf(here.filter((row) => isPutRight(row) && row.created_at >= since)));
  // What had come back before may have left once more.
  const told = here.filter((row) => !isPutRight(row) && (row.quantity_change < 0 || row.created_at <= since));
  const all = 0 - own.quantity_change;
  const quantity = withoutDust(clamp(0 - changeOf(told) - putBack - held, 0, all));
  const isFound = quantity > 0 && countedSince(cloud, shelf, { product_id: own.product_id, quantity: all, since });
  return quantity > 0 && !isFound ? [{ ...movedBy(own), quantity }] : [];
}

/**
 * What a sale has moved of a product comes to what is due, shelf by shelf, whatever was said in whichever order: what had left first
 * is with the customer. So nothing is carried from one place to another. `isUnsaid`: no till has said anything of the like.
 */
function settle(
  cloud: Cloud,
  sale: Sale,
  own: OnShelf[],
  { due, at = cloud.nowIso(), returned = [], said, hasNeverLeft }: End,
  book: (change: Moved, isUnsaid: boolean) => void,
): void {
  const way = due > 0 ? 1 : -1;
  const firstTaken = own.find((row) => row.quantity_change < 0 && !isPutRight(row))?.location_id;
  const location = firstTaken ?? shelfTakenFrom(cloud, sale) ?? floorId(sale.store_id);
  const left = own.map((row) => ({ ...row, quantity_change: 0 - way * row.quantity_change }));
  const shares = sharedOut({ location, created_at: at, quantity: way * due }, left, 'location_id');
  const saidAt = own.find(({ id }) => id === said?.id)?.location_id;
  for (const place of new Set([...own.map((row) => row.location_id), ...shares.map((share) => share.location)])) {
    const [here = [], back = []] = [own, returned].map((rows) => rows.filter((row) => row.location_id === place));
    const share = sumBy(shares, ({ location, quantity }) => (location === place ? quantity : 0));
    const isElsewhere = saidAt !== undefined && saidAt !== place;
    const word = { said: isElsewhere ? undefined : said, hasNeverLeft };
    const never = neverHeld(cloud, sale, here, word.said);
    for (const change of never) book(change, false);
    let unsaid: Moved[] = [];
    const changes = putRight({
      told: inTurn([...back, ...here.filter((row) => !isPutRight(row))]).map(movedBy),
      before: [...here.filter(isPutRight).map(movedBy), ...never],
      due: way * share + sumBy(back, (row) => row.quantity_change),
      rest(quantity) {
        // What was said to come to another place came back here then.
        const created_at = (isElsewhere && said?.created_at) || at;
        unsaid = backOnShelf(cloud, { location: place, quantity, created_at }, here, word);
        return unsaid;
      },
      leftAt: leftAtOf(word.said),
    });
    for (const change of changes) book(change, unsaid.includes(change));
  }
}

/** Call with whatever somebody has just moved for a sale, and where an order is changed. */
export function evenOutStock(cloud: Cloud, saleId: string | null, word: Changed = {}): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return;
  const isEvened = !isCalledOff(sale) && isEvenedOut(cloud, sale);
  const hasLeft = (row: Movement) => row.quantity_change < 0;
  // Most sales: nothing has come to any place.
  if (!isEvened && cloud.db.where('inventory_adjustments', { reference_id: sale.id }).every(hasLeft)) return;
  const [billed, moved] = [isEvened ? billedFor(cloud, sale) : new Map<string, number>(), movedFor(cloud, sale)];
  // Whoever has taken some of it is asked for all of it: nothing leaves for a word alone.
  const taken = moved.filter((row) => hasLeft(row) && !isPutRight(row));
  const isPacked = isEvened && taken.length > 0 && Boolean(detailsOf(cloud, sale).stockCapturedAt);
  const products = isEvened ? [...billed.keys(), ...moved.map((row) => row.product_id)] : [word.said?.product_id];
  const reason = isCalledOff(sale) ? PUT_RIGHT.calledOff : PUT_RIGHT.changed;
  for (const product_id of new Set(products.flatMap((id) => id ?? []))) {
    const own = moved.filter((row) => row.product_id === product_id);
    const change = withoutDust(sumBy(own, (row) => row.quantity_change));
    const ordered = 0 - (billed.get(product_id) ?? 0);
    // Until the order is packed, lines may still have to take theirs, but none too much.
    const due = isPacked ? ordered : isEvened ? clamp(change, ordered, 0) : change;
    // What is only now said of the rest has left with the first of it: whoever has counted since has seen that.
    const at = due < change ? taken.map((row) => row.created_at).sort()[0] : undefined;
    settle(cloud, sale, own, { ...word, said: wordOn(product_id, word), due, at }, (moves) =>
      correct(cloud, moves, { product_id, reason, reference_type: 'sale', reference_id: sale.id }),
    );
  }
}

function correct(
  cloud: Cloud,
  { location, quantity, created_at }: Moved,
  cause: Omit<NewMovement, 'quantity_change' | 'adjustment_type'>,
): Movement | undefined {
  const shelf = cloud.db.get('inventory_locations', location);
  const change = { created_at, quantity_change: quantity, adjustment_type: 'correction', isPutRightHere: true };
  return shelf && moveStock(cloud, shelf, { ...cause, ...change });
}

interface CalledOff extends Pick<Changed, 'said'> {
  /** A till has taken goods of this sale back, whether or not its return was accepted. */
  metReturn?: boolean;
  /**
   * When a till voided the sale. Its goods were back then, which whoever has counted since has seen. Or when another took
   * them out again, as its return was refused.
   */
  at?: string;
  /** That till knew that the order was packed. Else its goods go back when the other till hears of it. */
  wasPacked?: boolean;
  /** Its till has had the time to send them. */
  isDue?: boolean;
}

/**
 * Another till has voided the sale before the one that was heard first. The goods were back then, which whoever has
 * counted since has seen. Earlier tills don't say so of movements that they find here already.
 */
export function noteEarlierVoid(cloud: Cloud, saleId: string, { at, wasPacked }: CalledOff): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !(wasPacked || isHandedOver(cloud, sale))) return;
  for (const restock of cloud.db.where('inventory_adjustments', { reference_id: saleId, reference_type: 'void' })) {
    const { id, product_id, location_id } = restock;
    const shelf = cloud.db.get('inventory_locations', location_id ?? floorId(sale.store_id));
    if (shelf && id === voidRestockId(saleId, product_id)) moveStock(cloud, shelf, { ...restock, created_at: at });
  }
}

/** What returns have brought to another place since was here until then, and whoever counted before has seen it. */
function withReturns(change: Moved, returned: OnShelf[]): Moved {
  const since = returned
    .filter((row) => row.location_id !== change.location && row.created_at > change.created_at)
    .sort((a, b) => a.created_at.localeCompare(b.created_at));
  const isThem = withoutDust(change.quantity + sumBy(since, (row) => row.quantity_change)) === 0;
  return { ...change, created_at: (isThem && since.at(-1)?.created_at) || change.created_at };
}

/** Whoever looked for its goods has found none, so none has ever left, whatever a till had taken for it before. */
const hasFoundNone = (cloud: Cloud, saleId: string): boolean => {
  const lines = orderedLinesOf(cloud, saleId);
  return lines.length > 0 && lines.every((line) => line.fulfilled_selected_quantity === 0);
};

export function evenOutCalledOffStock(
  cloud: Cloud,
  saleId: string | null,
  { metReturn, at, wasPacked, isDue, said }: CalledOff = {},
): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !isCalledOff(sale)) return;
  const isHanded = isHandedOver(cloud, sale);
  const hasReturns =
    metReturn || isDue || (isHanded ? hasMetReturn(cloud, sale) : returnState(cloud, sale.id) !== null);
  if (!hasReturns && isHanded) {
    awaitGoods(cloud, sale.id, at);
    return;
  }
  const returned = returnedOf(cloud, sale.id, true);
  const returns = returnsOf(cloud, sale.id).flatMap(({ id }) => movedFor(cloud, { id, store_id: sale.store_id }));
  const foundNone = hasFoundNone(cloud, sale.id);
  for (const [product_id, own] of Map.groupBy(movedFor(cloud, sale), (row) => row.product_id)) {
    const cause = { product_id, reference_type: 'void', reference_id: sale.id };
    const restockId = voidRestockId(sale.id, product_id);
    let restock = knownMovement(cloud, { ...cause, id: restockId, quantity_change: 1 });
    const end: End = {
      due: 0 - (returned.get(product_id) ?? 0),
      // What two tills put back came once, with the first of them. The second counts at no time, whoever has counted since.
      at: hasReturns || wasPacked ? (restock?.created_at ?? at) : undefined,
      returned: returns.filter((row) => row.product_id === product_id),
      hasNeverLeft: foundNone,
      said: wordOn(product_id, { said }),
    };
    settle(cloud, sale, own, end, (change, isUnsaid) => {
      const isBack = !foundNone && change.quantity > 0 && isUnsaid;
      const isRestock = isBack && !restock && end.at !== undefined;
      // Of what is heard to have left only now, its till may still say when it came back.
      const reason = isRestock || (isBack && !leftAtOf(end.said)) ? BACK : PUT_RIGHT.calledOff;
      const back = withReturns(change, end.returned ?? []);
      const moved = correct(cloud, back, { ...cause, reason, id: isRestock ? restockId : undefined });
      if (isRestock) restock = moved;
    });
  }
}
