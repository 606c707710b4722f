// Goods leave the shelf with their sale, and those of an order when it is packed. Somebody else could say so of goods that
// they have taken for themselves: nothing would be missing, or whoever sells or packs would be asked for them.

import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { isAtOrPast, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { PACKS_ALONE } from '#lib/trade/people/rights.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { displayName, joinSenders } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { floorId } from '../stock/locations.ts';
import { soldOf, TOLERANCE } from './lines.ts';
import { isCalledOff, isTakenHome, type Sale } from './sale-state.ts';
import { tellIfTakenTwice } from './taken-twice.ts';

/** A phone may lose its network in between. `docs/cloud-contract.md` names it too. */
export const EXPLAINED_WITHIN_MS = 72 * HOUR_MS;
const HANDED_OVER_WITHIN_MS = 14 * DAY_MS;

/** A till takes the goods of an order as it is packed, and sends both at once. */
const SAID_WITHIN_MS = HOUR_MS;
const IN_ONE_GO_MS = MINUTE_MS;

type Taken = Row<'taken_for_orders'>;
type Movement = Row<'inventory_adjustments'>;

const idOf = (saleId: string, userId: string | null): string => `${saleId}:${userId ?? ''}`;

/**
 * What the seller has handed over the counter left with its customer. The sale itself may still be on its way. Goods of a return
 * are what that says.
 */
function isNothingToExplain(cloud: Cloud, movement: Movement, takerId: string | null): boolean {
  const { reference_id, reference_type } = movement;
  const sale = cloud.db.get('sales', reference_id);
  if (!sale) return reference_type === 'return' || !OF_SALE.includes(reference_type);
  return isCalledOff(sale) || (sale.cashier_id === takerId && isTakenHome(cloud, sale.id));
}

/** If a packer's till has taken nothing, it was told that the goods had left. */
const hasTaken = (cloud: Cloud, saleId: string, userId: string): boolean =>
  cloud.db.get('taken_for_orders', idOf(saleId, userId)) !== undefined;

interface Taking {
  mayPack: boolean;
  /** A colleague had taken them, and only now is said to have come second. */
  isDatedBack: boolean;
}

/** Call when somebody's device has taken goods for a sale. */
export function noteTaken(cloud: Cloud, movement: Movement, { mayPack, isDatedBack }: Taking): void {
  const { reference_id: sale_id } = movement;
  // What was handed over the counter may leave once more in its seller's name.
  const isSentAsSellers = cloud.senderId !== null && isTakenHome(cloud, sale_id);
  const takerId = isSentAsSellers ? cloud.senderId : cloud.workerId;
  if (!sale_id || isNothingToExplain(cloud, movement, takerId)) return;
  const [id, user_id] = [idOf(sale_id, takerId), takerId ?? ''];
  const known = cloud.db.get('taken_for_orders', id);
  // Whoever takes some more gets no more time.
  const due_at = known?.due_at ?? toIso(cloud.now() + EXPLAINED_WITHIN_MS);
  const [taken_at, may_pack] = [movement.created_at, mayPack ? 1 : 0];
  const sent_by = joinSenders(known?.sent_by, cloud.sentBy);
  // Its till has found it packed already.
  const isPacked = isAtOrPast(cloud.db.get('sales', sale_id)?.fulfillment_status ?? 'placed', 'packed');
  const packed_by = known || !isPacked ? known?.packed_by : user_id;
  const is_dated_back = isDatedBack ? 1 : known?.is_dated_back;
  const taken = { id, sale_id, user_id, taken_at, may_pack, packed_by, is_dated_back, sent_by, due_at };
  save(cloud, 'taken_for_orders', taken);
}

/** Call where it is told that somebody has packed an order in vain: that is where its goods are. */
export const explainTaken = (cloud: Cloud, saleId: string, userId: string): void =>
  remove(cloud, 'taken_for_orders', { id: idOf(saleId, userId) });

/** Whoever never worked here has taken nothing here, though another outlet's goods had named the sale before it came. */
const othersWhoTook = (cloud: Cloud, { id: sale_id, store_id }: Sale, userId: string | null): Taken[] =>
  cloud.db
    .where('taken_for_orders', { sale_id })
    .filter(({ user_id }) => user_id !== userId && membershipOf(cloud, store_id, user_id) !== undefined);

/** Whoever sold something hands it over, also where somebody else has taken as much in its name. */
export const isTakenByOthers = (cloud: Cloud, sale: Sale, userId: string): boolean =>
  sale.cashier_id === userId && isTakenHome(cloud, sale.id) && othersWhoTook(cloud, sale, userId).length > 0;

/** The goods of a batch leave as it is made, by somebody who may give it to others. A till may say of any order that it is in one. */
export function batchGiverId(cloud: Cloud, { id: sale_id }: Sale): string | null {
  const batch = cloud.db.get('fulfillment_batches', cloud.db.find('fulfillment_batch_items', { sale_id })?.batch_id);
  const maker = batch && membershipOf(cloud, batch.store_id, batch.created_by ?? '');
  return maker && !PACKS_ALONE.includes(maker.role) ? maker.user_id : null;
}

/** When the cloud heard that they had taken its goods. */
const heardMsOf = ({ due_at }: Taken): number => Date.parse(due_at) - EXPLAINED_WITHIN_MS;

/** Call when somebody brings an order to "packed". */
export function notePacked(cloud: Cloud, sale: Sale): void {
  const packed_by = cloud.workerId;
  if (!packed_by) return;
  const own = cloud.db.get('taken_for_orders', idOf(sale.id, packed_by));
  if (own) save(cloud, 'taken_for_orders', { id: own.id, packed_by, packed_at: own.packed_at ?? cloud.nowIso() });
  const giverId = batchGiverId(cloud, sale);
  for (const taken of othersWhoTook(cloud, sale, packed_by))
    if (taken.user_id !== giverId) save(cloud, 'taken_for_orders', { id: taken.id, packed_by });
}

/**
 * Call with what a till sends of an order, before it changes that. Its packer's word may come later than that of a
 * colleague, who saw that the goods had left. Tells whether it does.
 */
export function noteLatePacker(cloud: Cloud, { id, fulfillment_status, metadata }: JsonRecord): boolean {
  const taken = cloud.db.get('taken_for_orders', idOf(String(id), cloud.workerId));
  const { stockCapturedAt } = asRecord(metadata);
  if (!taken?.packed_by || !stockCapturedAt || !isAtOrPast(firstText(fulfillment_status) ?? 'placed', 'packed'))
    return false;
  if (cloud.now() > heardMsOf(taken) + SAID_WITHIN_MS) return false;
  // Whoever takes the order on from there sends what their colleague's till has noted.
  if (asRecord(cloud.db.get('transactions', taken.sale_id)?.metadata).stockCapturedAt === stockCapturedAt) return false;
  const packed_at = taken.packed_at ?? cloud.nowIso();
  // Where both have taken goods, it stays to be seen whether those are the same.
  const packed_by = hasTaken(cloud, taken.sale_id, taken.packed_by) ? taken.packed_by : taken.user_id;
  save(cloud, 'taken_for_orders', { id: taken.id, packed_by, packed_at });
  return true;
}

/** `besides`: what was put right of what people had said. */
const GOODS = `SELECT products.id, products.name, 0 - sum(quantity_change) AS gone,
    total(max(0, 0 - quantity_change)) FILTER (WHERE adjusted_by = ?) AS own,
    max(0, 0 - total(quantity_change) FILTER (WHERE adjusted_by IS NULL)) AS besides
  FROM inventory_adjustments JOIN products ON products.id = product_id WHERE reference_id = ? GROUP BY product_id`;

/**
 * Those that are too much for it: with a return no more leaves than came back. `takerId`: every one that they took, or all that
 * left where a colleague had taken the same.
 */
function goodsOf(cloud: Cloud, saleId: string, takerId: string | null = null): string[] {
  const sold = cloud.db.get('sales', saleId) ? soldOf(cloud, saleId) : new Map();
  const goods = cloud.db.all<{ id: string; name: string; own: number; besides: number; gone: number }>(
    GOODS,
    takerId,
    saleId,
  );
  const isOfColleague = goods.every(({ own, besides }) => own + besides === 0);
  return goods.flatMap(({ id, name, own, besides, gone }) => {
    const ordered = sold.get(id) ?? 0;
    const taken = isOfColleague ? gone : Math.max(own, Math.min(own + besides, ordered));
    const quantity = takerId ? taken : gone - ordered;
    return quantity > TOLERANCE ? [`${quantityText(quantity)} × ${name}`] : [];
  });
}

/** Somebody else has taken out of the van what was there, and only then the goods of an order came back to its record. */
const CAME_TOO_LATE = `SELECT 1 FROM inventory_adjustments gone
  JOIN inventory_locations van ON van.id = gone.location_id AND van.location_type = 'agent_bag'
  JOIN inventory_adjustments unloaded ON unloaded.location_id = van.id AND unloaded.product_id = gone.product_id
    AND unloaded.reference_type = 'transfer' AND unloaded.quantity_change < 0
    AND unloaded.adjusted_by IS NOT gone.adjusted_by AND unloaded.rowid > gone.rowid
  JOIN inventory_adjustments back ON back.reference_id = gone.reference_id AND back.product_id = gone.product_id
    AND back.location_id = van.id AND back.quantity_change > 0 AND back.rowid > unloaded.rowid
  WHERE gone.reference_id = ? AND gone.quantity_change < 0 LIMIT 1`;

const LEFT_BY_PLACE = `SELECT product_id, total(0 - quantity_change) AS gone FROM inventory_adjustments
  WHERE reference_id = ? AND adjusted_by IS NOT NULL AND quantity_change < 0 GROUP BY product_id, coalesce(location_id, ?)`;

/** By what people say, more has left one place than was ordered. Two who have packed the same lines there say the same. */
function hasLeftTwice(cloud: Cloud, { id, store_id }: Sale): boolean {
  const sold = soldOf(cloud, id);
  const left = cloud.db.all<{ product_id: string; gone: number }>(LEFT_BY_PLACE, id, floorId(store_id));
  return left.some(({ product_id, gone }) => gone > (sold.get(product_id) ?? 0) + TOLERANCE);
}

/** Else whoever has counted since they were taken has missed them. */
const CAME_BACK_LATER =
  'SELECT 1 FROM inventory_adjustments WHERE reference_id = ? AND quantity_change > 0 AND created_at > ? LIMIT 1';

/** What is posted after them has gone by them, also where it was typed before they were heard of. A correction is no count. */
const COUNTED_BETWEEN = `SELECT 1 FROM inventory_adjustments gone CROSS JOIN inventory_adjustments count
    ON count.product_id = gone.product_id AND count.store_id = gone.store_id
    AND coalesce(count.location_id, @floor) = coalesce(gone.location_id, @floor)
    AND count.reference_type = 'count' AND count.created_at >= gone.created_at AND count.created_at <= @packed
    AND count.rowid > gone.rowid
  WHERE gone.reference_id = @sale AND gone.quantity_change < 0
    AND NOT EXISTS (SELECT 1 FROM count_corrections WHERE id = count.id AND movement_id <> id) LIMIT 1`;

/** Somebody has counted after its goods had left, and before whoever took them said that it was packed: they were not missed. */
function wasCountedBetween(cloud: Cloud, { id: sale, store_id }: Sale, taken: Taken): boolean {
  const packed = taken.packed_at;
  if (!packed || Date.parse(packed) <= heardMsOf(taken) + IN_ONE_GO_MS) return false;
  return cloud.db.first(COUNTED_BETWEEN, { sale, packed, floor: floorId(store_id) }) !== undefined;
}

/** Whoever may pack has packed it, unless nobody did. */
export function isUnexplained(cloud: Cloud, taken: Taken): boolean {
  const { sale_id, user_id, may_pack, packed_by, packed_at, is_dated_back, taken_at } = taken;
  const sale = cloud.db.get('sales', sale_id);
  // Goods may come ahead of the order that they are for, which explains no more than it holds.
  if (goodsOf(cloud, sale_id).length > 0) return true;
  if (!sale || isTakenHome(cloud, sale_id)) return false;
  if (!may_pack || wasCountedBetween(cloud, sale, taken) || cloud.db.first(CAME_TOO_LATE, sale_id)) return true;
  // Whoever has counted meanwhile has not missed them.
  if (is_dated_back && !packed_at) return true;
  const isOthers = packed_by !== null && packed_by !== user_id;
  const isByOther = isOthers && (!hasTaken(cloud, sale_id, packed_by) || hasLeftTwice(cloud, sale));
  if (isByOther) return true;
  if (!isCalledOff(sale)) return !isAtOrPast(sale.fulfillment_status ?? 'placed', 'packed');
  const hasPacked = packed_by === user_id || packed_at !== null || batchGiverId(cloud, sale) === user_id;
  return !hasPacked && cloud.db.first(CAME_BACK_LATER, sale_id, taken_at) !== undefined;
}

/** Its goods are in no count, and no customer has them. */
const isOnItsWay = (cloud: Cloud, sale: Sale): boolean =>
  !isCalledOff(sale) && !isTakenHome(cloud, sale.id) && OPEN_STAGES.includes(sale.fulfillment_status);

function tellOfTaken(
  cloud: Cloud,
  { sale_id, user_id, taken_at }: Pick<Taken, 'sale_id' | 'user_id' | 'taken_at'>,
  after = '',
): void {
  const sale = cloud.db.get('sales', sale_id);
  const place = sale ?? cloud.db.find('inventory_adjustments', { reference_id: sale_id });
  const store = cloud.db.get('stores', place?.store_id);
  if (!store) return;
  const number = saleNumber(cloud, sale_id);
  const isOrder = sale !== undefined && !isTakenHome(cloud, sale_id);
  const tooMuch = goodsOf(cloud, sale_id);
  const reason = !sale
    ? `sale ${number}, which has never come`
    : isOrder
      ? `order ${number}${tooMuch.length > 0 ? ', which does not hold so many' : after}`
      : `sale ${number} of ${displayName(cloud, sale.cashier_id)}, whose goods had left already`;
  const goods = tooMuch.length > 0 ? tooMuch : goodsOf(cloud, sale_id, isOrder ? user_id : null);
  askAbout(cloud, store.id, user_id, { at: taken_at, line: `${reason}, ${goods.join(', ')}` });
}

/** Those who run the outlet ask somebody where goods are. */
export function askAbout(cloud: Cloud, store_id: string, by: string | null, what: { at: string; line: string }): void {
  const name = displayName(cloud, by);
  tellOf(cloud, {
    store_id,
    by,
    type: 'taken_for_orders',
    subject: `Goods to ask ${name} about`,
    body: `${name}'s phone says that these goods left the shelf for orders or sales, or were set aside. But ${name} has not packed the order, did not make the sale, has packed an order that its customer still does not have, or has said so only after a count had missed them. Please ask ${name} where the goods are, and count what is there.`,
    ...what,
  });
}

/** Call after each upload. */
export function tellOfTakenForOrders(cloud: Cloud): void {
  const due = 'SELECT * FROM taken_for_orders WHERE due_at <= ? ORDER BY rowid';
  cloud.each(cloud.db.all<Taken>(due, cloud.nowIso()), (taken) => {
    const { sale_id, user_id, taken_at: at, sent_by } = taken;
    const sale = cloud.db.get('sales', sale_id);
    if (sale) tellIfTakenTwice(cloud, sale, at);
    if (isUnexplained(cloud, taken)) cloud.asSentBy(sent_by, () => tellOfTaken(cloud, taken));
    else if (sale && isOnItsWay(cloud, sale)) {
      const news = { kind: 'not_handed_over', record_id: sale_id, store_id: sale.store_id, user_id, at, sent_by };
      gather(cloud, news, HANDED_OVER_WITHIN_MS - EXPLAINED_WITHIN_MS);
    } else if (sale && isTakenHome(cloud, sale_id) && cloud.now() < Date.parse(at) + HANDED_OVER_WITHIN_MS) {
      // The till that has sold them may yet say that it was its own.
      const due_at = toIso(Date.parse(at) + HANDED_OVER_WITHIN_MS);
      save(cloud, 'taken_for_orders', { id: taken.id, due_at });
      return;
    }
    remove(cloud, 'taken_for_orders', { id: taken.id });
  });
}

export function tellOfNotHandedOver(cloud: Cloud, { by: user_id, news }: Gathered): void {
  for (const { record_id: sale_id, at: taken_at } of news) {
    const sale = cloud.db.get('sales', sale_id);
    if (sale && isOnItsWay(cloud, sale))
      tellOfTaken(cloud, { sale_id, user_id, taken_at }, ', which nobody has handed over');
  }
}
