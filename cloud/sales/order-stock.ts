// One till may pack an order while another voids, cancels or changes it, neither knowing of the other. Whatever arrives
// first, an order that was called off ends up having taken nothing, and a changed one what it is billed for. A sale that
// was voided here and returned there has taken nothing either.

import { withoutDust } from '#lib/quantity.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { floorId } from '../stock/locations.ts';
import { knownMovement, moveStock } from '../stock/movements.ts';
import { awaitGoods } from './awaited-rows.ts';
import { isPackedTwice } from './paid-twice.ts';
import { returnState, returnsOf } from './returns.ts';
import { isCalledOff, type Sale } from './sale-state.ts';
import { isTakenHome } from './transactions.ts';

interface Uneven {
  product_id: string;
  location: string;
  change: number;
  /** When goods came back last. */
  back_at: string | null;
  /** When the cloud has put some back by itself, which have yet to be taken off again. */
  put_back_at: string | null;
}

const CALLED_OFF = 'Order called off';
const CHANGED = 'Order changed while it was packed';

/** A device may say any reason, but not that nobody has moved the goods. */
const BY_NOBODY = 'adjusted_by IS NULL';

const OF_CLOUD = `${BY_NOBODY} AND reason IN ('${CALLED_OFF}', '${CHANGED}')`;

const BACK_AT = `max(CASE WHEN quantity_change > 0 THEN created_at END) AS back_at,
  iif(total(CASE WHEN ${OF_CLOUD} THEN quantity_change END) > 0,
    max(CASE WHEN quantity_change > 0 AND ${OF_CLOUD} THEN created_at END), NULL) AS put_back_at`;

interface Correction {
  quantity: number;
  created_at?: string;
}

const CORRECTED_BEFORE = `SELECT created_at, round(sum(quantity_change), 6) AS quantity FROM inventory_adjustments
  WHERE reference_id = ? AND product_id = ? AND ${BY_NOBODY} AND reason = '${CALLED_OFF}'
  GROUP BY created_at HAVING quantity <> 0 ORDER BY created_at DESC`;

/**
 * The goods of a sale may be told of last, when a return and a void have brought them back. What was put right for want of
 * them is undone at its own time: whoever has counted since has seen both.
 */
function correctionsOf(
  cloud: Cloud,
  { id }: Sale,
  productId: string,
  { quantity, created_at }: Correction,
): Correction[] {
  let left = quantity;
  const undone: Correction[] = [];
  for (const before of cloud.db.all<Required<Correction>>(CORRECTED_BEFORE, id, productId)) {
    if (before.quantity * left >= 0) continue;
    const part = Math.sign(left) * Math.min(Math.abs(before.quantity), Math.abs(left));
    undone.push({ quantity: withoutDust(part), created_at: before.created_at });
    left = withoutDust(left - part);
  }
  return left === 0 ? undone : [...undone, { quantity: left, created_at }];
}

const BY_SHELF = `SELECT product_id, COALESCE(location_id, @floor) AS location, round(sum(quantity_change), 6) AS change, ${BACK_AT}
  FROM inventory_adjustments WHERE reference_id = @sale GROUP BY 1, 2 HAVING change <> 0`;

const shelfSql = (which: string, order: string) => `(SELECT COALESCE(took.location_id, @floor)
  FROM inventory_adjustments took JOIN products ON products.id = took.product_id
  WHERE took.reference_id = @sale AND ${which} GROUP BY 1 ${order}, min(took.rowid) LIMIT 1)`;

const MOST_GIVEN = 'ORDER BY sum(took.quantity_change)';
const OF_THESE = 'took.product_id = moved.product_id';

/** Of several shelves, the one that has given most. */
const TAKEN_FROM = shelfSql('TRUE', MOST_GIVEN);

/** Goods that have yet to leave do so with the others. */
const OWN_SHELF = `COALESCE(${shelfSql(OF_THESE, MOST_GIVEN)}, ${TAKEN_FROM})`;

/** The one that got them gives back what came too often. */
const GOT_MORE = shelfSql(OF_THESE, 'HAVING sum(took.quantity_change) > 0 ORDER BY sum(took.quantity_change) DESC');

/** Null while none of them has left. */
export const shelfTakenFrom = (cloud: Cloud, { id, store_id }: Sale): string | null =>
  cloud.db.column<string | null>(`SELECT ${TAKEN_FROM}`, { floor: floorId(store_id), sale: id })[0] ?? null;

/**
 * Returned goods are restocked under the return's own name, and maybe in isolation. Where the sale itself got none back,
 * the floor gives what came back too often. What did not come back belongs where it left.
 */
const WITH_RETURNS = `SELECT product_id, iif(sum(quantity_change) < 0, ${OWN_SHELF}, COALESCE(${GOT_MORE}, @floor)) AS location,
    round(sum(quantity_change), 6) AS change, ${BACK_AT}
  FROM inventory_adjustments moved WHERE reference_id IN (
    SELECT @sale UNION SELECT id FROM sale_returns WHERE sale_id = @sale AND status = 'completed')
  GROUP BY 1 HAVING change <> 0`;

const AGAINST_LINES = `SELECT product_id, COALESCE(iif(sum(quantity_change) > 0, ${GOT_MORE}, NULL), ${OWN_SHELF}) AS location, round(sum(quantity_change), 6) AS change, ${BACK_AT}
  FROM (SELECT product_id, quantity_change, created_at, reason, adjusted_by FROM inventory_adjustments WHERE reference_id = @sale
    UNION ALL SELECT product_id, COALESCE(fulfilled_selected_quantity * conversion_factor, base_quantity), NULL, NULL, NULL
    FROM sale_items WHERE sale_id = @sale AND product_id IS NOT NULL AND deleted_at IS NULL) moved
  GROUP BY 1 HAVING change <> 0`;

const detailsOf = (cloud: Cloud, { id }: Sale): JsonRecord => recordIn(cloud.db.get('transactions', id), 'metadata');

/** Whoever packs it without a network can't have heard of that. */
export const wasChanged = (cloud: Cloud, sale: Sale): boolean => Boolean(detailsOf(cloud, sale).bookingChangedAt);

const isHandedOver = (cloud: Cloud, { id }: Sale): boolean => cloud.db.get('sale_tenders', id)?.take_now !== 0;

/** Goods that were handed over come back by the void alone, unless a till has met them with a return, maybe a refused one. */
const hasMetReturn = (cloud: Cloud, { id }: Sale): boolean =>
  returnState(cloud, id) !== null ||
  cloud.db.number(
    `SELECT count(*) FROM inventory_adjustments WHERE reference_id = ? AND ${BY_NOBODY} AND reason = ?`,
    id,
    CALLED_OFF,
  ) > 0;

/** Whatever a till takes for such an order or puts back, the right quantity is left in the end. */
export const isEvenedOut = (cloud: Cloud, sale: Sale): boolean =>
  isCalledOff(sale)
    ? !isHandedOver(cloud, sale) || hasMetReturn(cloud, sale)
    : sale.short_supply_goods_cents > 0 ||
      wasChanged(cloud, sale) ||
      (!isTakenHome(cloud, sale.id) && isPackedTwice(cloud, sale.id));

/**
 * When goods that had been handed over came back. They had left by then, whatever a till says later, and what a refused
 * return takes out again goes with the void that has put back all: whoever has counted since has seen both.
 */
export function backSince(cloud: Cloud, saleId: string | null, productId: string, isOfReturn: boolean): string | null {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return null;
  const awaitedAt = (id: string) => cloud.db.get('awaited_goods', id)?.at;
  const withVoid = () => {
    const cause = { product_id: productId, reference_type: 'void', reference_id: sale.id, quantity_change: 1 };
    const restock = knownMovement(cloud, { ...cause, id: voidRestockId(sale.id, productId) });
    return restock?.created_at ?? awaitedAt(sale.id);
  };
  const times = [
    isCalledOff(sale) && (isOfReturn || isHandedOver(cloud, sale)) ? withVoid() : null,
    ...(isOfReturn ? [] : returnsOf(cloud, sale.id).map(({ id }) => awaitedAt(id))),
  ];
  return times.flatMap((at) => at ?? []).sort()[0] ?? null;
}

const unevenLines = (cloud: Cloud, { id, store_id }: Sale): Uneven[] =>
  cloud.db.all<Uneven>(AGAINST_LINES, { sale: id, floor: floorId(store_id) });

/** All goods that it is billed for have left the shelf. */
export const hasTakenGoods = (cloud: Cloud, sale: Sale): boolean => unevenLines(cloud, sale).length === 0;

/** Goods of a changed order that were packed beyond what it holds now; below 0 are those that were not. */
export const packedBesides = (cloud: Cloud, { id }: Sale) =>
  cloud.db.all<{ name: string; quantity: number }>(
    `SELECT name, round(sum(quantity_change), 6) AS quantity FROM inventory_adjustments
       JOIN products ON products.id = product_id
     WHERE reference_id = ? AND ${BY_NOBODY} AND reason = ? GROUP BY product_id HAVING quantity <> 0`,
    id,
    CHANGED,
  );

/** `cameBackAt`: a till has just said that some of its goods did then, which whoever has counted since has seen. */
export function evenOutChangedStock(cloud: Cloud, saleId: string | null, cameBackAt?: string): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || isCalledOff(sale) || !isEvenedOut(cloud, sale)) return;
  const isPacked = Boolean(detailsOf(cloud, sale).stockCapturedAt);
  for (const { product_id, location, change, put_back_at } of unevenLines(cloud, sale)) {
    const shelf = cloud.db.get('inventory_locations', location);
    // Until the order is packed, lines may still have to take theirs, but none too much.
    if (!shelf || (change > 0 && !isPacked)) continue;
    moveStock(cloud, shelf, {
      ...(cameBackAt && change > 0 && { created_at: put_back_at ?? cameBackAt }),
      product_id,
      quantity_change: withoutDust(-change),
      adjustment_type: 'correction',
      reason: CHANGED,
      reference_type: 'sale',
      reference_id: sale.id,
    });
  }
}

interface CalledOff {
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
  /** A till has just said that goods came back then. */
  cameBackAt?: string;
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

export function evenOutCalledOffStock(
  cloud: Cloud,
  saleId: string | null,
  { metReturn, at, wasPacked, isDue, cameBackAt }: CalledOff = {},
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
  const uneven = cloud.db.all<Uneven>(hasReturns ? WITH_RETURNS : BY_SHELF, {
    floor: floorId(sale.store_id),
    sale: sale.id,
  });
  for (const { product_id, location, change, back_at, put_back_at } of uneven) {
    const cause = { product_id, reference_type: 'void', reference_id: sale.id, quantity_change: 1 };
    const restockId = voidRestockId(sale.id, product_id);
    const shelf = cloud.db.get('inventory_locations', location);
    if (!shelf) continue;
    const restock = knownMovement(cloud, { ...cause, id: restockId });
    // What two tills put back came once, with the first of them. The second counts at no time, whoever has counted since.
    const backAt = (hasReturns || wasPacked) && (restock?.created_at ?? at);
    const time = change > 0 ? (put_back_at ?? cameBackAt ?? back_at) : backAt;
    const correction = { quantity: withoutDust(-change), created_at: time || undefined };
    const corrections = isHanded ? correctionsOf(cloud, sale, product_id, correction) : [correction];
    for (const [index, { quantity, created_at }] of corrections.entries())
      moveStock(cloud, shelf, {
        ...(created_at && { created_at }),
        ...cause,
        id: restock || change > 0 || index > 0 ? undefined : restockId,
        quantity_change: quantity,
        adjustment_type: 'correction',
        reason: CALLED_OFF,
      });
  }
}
