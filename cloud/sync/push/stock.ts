import { changeText, withoutDust } from '#lib/quantity.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { listedStockId } from '#lib/trade/goods/movement-ids.ts';
import { LOSSES, OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { countIn } from '#lib/trade/goods/stock-count.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import type { Filter } from '../../core/database.ts';
import { timeHere } from '../../core/device-clock.ts';
import { pick, requireNumber, requireText } from '../../core/input.ts';
import type { Row } from '../../core/tables.ts';
import { judgeDelivery } from '../../field/awaited-visits.ts';
import { visitHeldAt } from '../../field/visits.ts';
import { heardAtOf, uploadsOf } from '../../members/members.ts';
import { tellOfEarlierStock } from '../../messages/earlier-work.ts';
import { tellOfMadeUp } from '../../messages/made-up.ts';
import { saleNumber } from '../../messages/sale-number.ts';
import { awaitPacked } from '../../sales/delivered-in-vain.ts';
import { isExplained } from '../../sales/explained-goods.ts';
import { assertNotKept } from '../../sales/kept-ids.ts';
import { hasShortPickDecision } from '../../sales/lines.ts';
import { broughtSince, evenOutReturn } from '../../sales/missing-goods.ts';
import { noteTakenByTill } from '../../sales/order-packers.ts';
import { backSince, evenOutCalledOffStock, evenOutStock, outSince } from '../../sales/order-stock.ts';
import { isReturn, returnedSaleId } from '../../sales/returns.ts';
import { isCalledOff, isTakenHome } from '../../sales/sale-state.ts';
import { noteRefundOfPacked } from '../../sales/short-refund.ts';
import { noteTaken } from '../../sales/taken-for-orders.ts';
import { droveThen, floorId, type Location, requireLocation } from '../../stock/locations.ts';
import {
  balanceAt,
  countedSince,
  isLegacyOutlet,
  isRetired,
  knownMovement,
  type Movement,
  moveStock,
  stockAt,
} from '../../stock/movements.ts';
import { noteShown } from '../../stock/other-record.ts';
import { workerOf } from './authors.ts';
import { madeAfter, madeSinceMsOf, noEarlierThanSent, noEarlierThanSold, soldAtHere } from './made-at.ts';
import { noteSaidSheet, openMsOf } from './open-sheets.ts';
import {
  type AuthoredOperation,
  type EntityHandler,
  FULFIL,
  mayDo,
  type NeededRight,
  notAllowed,
  ownRow,
  SALE_RIGHTS,
  waitFor,
} from './operation.ts';
import { tellOfOtherWords } from './who-reads.ts';

const BY_HAND: NeededRight = [
  'change stock by hand',
  'inventory:adjust',
  'inventory:count',
  'products:create',
  'products:update',
  'products:delete',
];

const LIST_PRODUCTS: NeededRight = ['add products', 'products:create'];

const MOVE_SOLD: NeededRight = ['move the goods of sales', ...SALE_RIGHTS];

const TAKE_BACK: NeededRight = ['take goods back', 'orders:refund'];

const VOID: NeededRight = ['void sales', 'sales:void'];

/** Its right is asked before it is applied, and each of the two needs to know. */
function once<Answer>(
  authored: AuthoredOperation,
  name: string,
  find: (authored: AuthoredOperation) => Answer,
): Answer {
  const { found } = authored;
  if (!found.has(name)) found.set(name, find(authored));
  return found.get(name) as Answer;
}

/** Reports go by these words as they are stored. */
const causedBy = ({ payload }: AuthoredOperation): string => statusWord(payload.reference_type);

const isCount = (authored: AuthoredOperation): boolean => countIn(authored.payload) !== null;

const productIdOf = (authored: AuthoredOperation): string =>
  once(authored, 'product', ({ entityId, payload }) =>
    requireText('product_id' in payload ? payload : { product_id: entityId.split(':').at(-1) }, 'product_id'),
  );

const changeOf = (authored: AuthoredOperation): number =>
  once(authored, 'change', ({ payload }) =>
    requireNumber('quantity_change' in payload ? payload : { quantity_change: payload.delta }, 'quantity_change'),
  );

/** The first stock of a listed product has an id that anybody can work out, and comes from whoever lists products. */
function movementIdOf(authored: AuthoredOperation): string {
  const { adjustment_id, reference_id } = authored.payload;
  const isFirst = !reference_id && adjustment_id === listedStockId(productIdOf(authored));
  return (isFirst && !mayDo(authored, LIST_PRODUCTS) ? null : firstText(adjustment_id)) ?? authored.id;
}

/**
 * Of a sale or a return, whether that is here or still to come. A count or an opening says what it is: anybody can ring up a sale
 * under its id.
 */
function namesSale(authored: AuthoredOperation): boolean {
  const referenceId = firstText(authored.payload.reference_id);
  const type = causedBy(authored);
  const isHere = () => authored.cloud.db.get('transactions', referenceId) !== undefined;
  return referenceId !== null && (type ? OF_SALE.includes(type) : isHere());
}

/** Whose goods a return brings back. A movement that names the sale itself is of none. */
const returnedSaleOf = (authored: AuthoredOperation): string | null =>
  once(authored, 'returnedSale', ({ cloud, payload }) => {
    const known = cloud.db.get('transactions', firstText(payload.reference_id));
    if (known) return isReturn(known) ? returnedSaleId(known) : null;
    return firstText(asRecord(payload.metadata).originalTransactionId);
  });

/** The goods of a sale that stands come back with no void, unless that is still on its way. */
function saleWordOf(authored: AuthoredOperation): string {
  if (returnedSaleOf(authored)) return 'return';
  const type = causedBy(authored);
  const sale = authored.cloud.db.get('sales', firstText(authored.payload.reference_id));
  if (type === 'return' && sale) return isCalledOff(sale) ? 'void' : 'sale';
  if (type === 'void' && sale && !isCalledOff(sale) && !mayDo(authored, VOID)) return 'sale';
  return OF_SALE.includes(type) ? type : 'sale';
}

const knownOf = (authored: AuthoredOperation): Movement | undefined =>
  once(authored, 'known', ({ cloud, payload, worker }) =>
    knownMovement(cloud, {
      id: movementIdOf(authored),
      product_id: productIdOf(authored),
      reference_type: namesSale(authored) ? saleWordOf(authored) : undefined,
      reference_id: payload.reference_id,
      quantity_change: changeOf(authored),
      adjusted_by: worker.userId,
      location_id: placeOf(authored).location.id,
    }),
  );

/** The goods of a sale move with it: those that it sold, and no more. Null while that can't be told. */
const isOfSale = (authored: AuthoredOperation): boolean | null => once(authored, 'isOfSale', findSaleOf);

function findSaleOf(authored: AuthoredOperation): boolean | null {
  const { cloud, actor, payload } = authored;
  const referenceId = firstText(payload.reference_id);
  if (isCount(authored) || !referenceId || !namesSale(authored)) return false;
  const product = cloud.db.get('products', productIdOf(authored));
  const isOnShelf = product?.merchant_id === actor.store.merchant_id;
  // It moves nothing.
  if (!isOnShelf || knownOf(authored)) return true;
  const returnedId = returnedSaleOf(authored);
  // Whatever is moved for a return, in the end it is what that says.
  const isOfIt =
    returnedId && mayDo(authored, MOVE_SOLD)
      ? cloud.db.get('sales', returnedId) !== undefined || null
      : isExplained(cloud, {
          saleId: referenceId,
          productId: product.id,
          change: changeOf(authored),
          mayVoid: mayDo(authored, VOID),
          userId: actor.userId,
        });
  // Nobody sells or takes back who has no right to, so nothing is to come that would explain it.
  return isOfIt ?? (mayDo({ ...authored, actor: authored.worker }, MOVE_SOLD) ? null : false);
}

/**
 * What a colleague has packed on a shared till without a network. Like the order itself it waits for them, or they would be
 * asked where the goods are.
 */
function isPackedByColleague(authored: AuthoredOperation): boolean {
  const { cloud, actor, payload } = authored;
  const order = cloud.db.get('sales', firstText(payload.reference_id));
  const isOfOrder = order !== undefined && !isTakenHome(cloud, order.id);
  const isNew = changeOf(authored) < 0 && !knownOf(authored);
  return isOfOrder && isNew && workerOf(authored, payload.adjusted_by) !== actor.userId;
}

const SHIPPED = /^(transfer|consignment|isolation)/;

/**
 * What a movement by hand may say of itself. Deliveries and transfers are made here, and whatever else somebody takes off a
 * shelf is lost: the report of losses would not name it as a sale, or as a delivery below nothing.
 */
function causeOf(authored: AuthoredOperation) {
  const { payload, worker } = authored;
  const adjusted_by = workerOf(authored, payload.adjusted_by);
  const reference_type = causedBy(authored) || undefined;
  const cause: JsonRecord = { ...pick(payload, ['reference_id']), reference_type, adjusted_by };
  const adjustment_type = statusWord(payload.adjustment_type) || 'manual';
  if (isOfSale(authored) !== false) {
    const word = saleWordOf(authored);
    // Tills name who had sold the goods. It is for whoever voids the sale to say where they are now.
    const isVoid = word === 'void' && changeOf(authored) > 0;
    return { ...cause, ...(isVoid && { adjusted_by: worker.userId }), reference_type: word, adjustment_type };
  }
  const isOwn = (word: unknown) => !OF_SALE.includes(String(word)) && !SHIPPED.test(String(word));
  return {
    ...(isOwn(cause.reference_type) && cause),
    adjusted_by: worker.userId,
    adjustment_type:
      isOwn(adjustment_type) && (changeOf(authored) >= 0 || LOSSES.includes(adjustment_type))
        ? adjustment_type
        : 'correction',
  };
}

/** A Sales Rep hands over what colleagues have booked for the customer, too, out of their own van. */
function isAtCustomer(authored: AuthoredOperation, { id, store_id, customer_id }: Row<'sales'>): boolean {
  const { cloud, worker, payload, clockAheadMs } = authored;
  const customer = { store_id, customer_id, agent_user_id: worker.userId };
  return (
    !isTakenHome(cloud, id) &&
    mayDo(authored, FULFIL) &&
    visitHeldAt(cloud, timeHere(cloud, payload.timestamp, clockAheadMs), customer) !== undefined
  );
}

/**
 * What is sold leaves the floor or its seller's van, and for an order the warehouse that delivers it. A van may have
 * changed hands since. What comes back goes to where it was taken from, or to the floor: elsewhere nobody would look for it.
 */
function mayMoveAt(authored: AuthoredOperation, { id, location_type, assigned_user_id }: Location): boolean {
  const { cloud, worker, payload } = authored;
  if (mayDo(authored, BY_HAND)) return true;
  const saleId = returnedSaleOf(authored) ?? firstText(payload.reference_id);
  const hasMoved = (cause: Filter<'inventory_adjustments'>) =>
    cloud.db.find('inventory_adjustments', { ...cause, location_id: id }) !== undefined;
  if (location_type === 'warehouse') return !isTakenHome(cloud, saleId) || hasMoved({ reference_id: saleId });
  if (location_type === 'isolation') return returnedSaleOf(authored) !== null;
  if (location_type !== 'agent_bag') return true;
  const sale = cloud.db.get('sales', saleId);
  const sellerId = sale?.cashier_id ?? worker.userId;
  // Whoever had booked it may have lost it to a colleague since.
  const bookedBy = cloud.db.get('agent_visits', sale?.visit_id)?.agent_user_id;
  const isSellers = [sellerId, bookedBy].includes(assigned_user_id ?? '');
  const isOwn = assigned_user_id === worker.userId;
  if (isOwn && sale && changeOf(authored) < 0 && isAtCustomer(authored, sale)) return true;
  if (sale && droveThen(cloud, id, sellerId, soldAtHere(cloud, sale.id))) return true;
  return isSellers || hasMoved(changeOf(authored) < 0 ? { adjusted_by: sellerId } : { reference_id: saleId });
}

/** When whatever brings the goods of a sale back was done. */
function undoneAt(authored: AuthoredOperation): string {
  const { cloud, payload } = authored;
  const transaction = cloud.db.get('transactions', firstText(payload.reference_id));
  if (!transaction) return '';
  const { cancelledAt, void: voided, shortPick, bookingChangedAt } = asRecord(transaction.metadata);
  const ofAll = [cancelledAt, asRecord(voided).at];
  const isOfAll = saleWordOf(authored) === 'void' && ofAll.some(Boolean);
  const times = isOfAll ? ofAll : [...ofAll, asRecord(shortPick).decidedAt, bookingChangedAt];
  const known = times.flatMap((time) => firstText(time) ?? []);
  return isReturn(transaction) ? transaction.created_at : (known.sort()[0] ?? '');
}

/** By how much the clock ran ahead that has dated that. Whoever else tells of the goods has another one. */
function clockOfUndoing(authored: AuthoredOperation): number {
  const { cloud, payload } = authored;
  if (!mayDo(authored, VOID) && !mayDo(authored, TAKE_BACK)) return 0;
  const uploads = uploadsOf(cloud, 'transactions', String(payload.reference_id));
  return uploads.findLast(({ device_key }) => device_key === cloud.deviceKey)?.clock_ahead_ms ?? 0;
}

const TO_THE_MINUTE = '2027-01-31T12:59'.length;

/** It had left by the time the cloud heard of its sale, whatever its till says of the goods since. */
function takenHomeAt(cloud: Cloud, saleId: string | null, saidAt: string): string {
  const sale = cloud.db.get('transactions', saleId);
  // Most say so in the same minute, and to look for the upload takes long.
  if (!sale || saidAt.startsWith(sale.created_at.slice(0, TO_THE_MINUTE))) return saidAt;
  return saidAt > heardAtOf(cloud, 'transactions', sale) ? soldAtHere(cloud, saleId) : saidAt;
}

/** Whoever has delivered an order themselves had its goods with them, however late they say that these have left. */
function broughtAt({ cloud, worker }: AuthoredOperation, saleId: string | null, saidAt: string): string {
  if (cloud.db.get('sale_tenders', saleId)?.delivered_by !== worker.userId) return saidAt;
  const { deliveredAt } = asRecord(cloud.db.get('transactions', saleId)?.metadata);
  return [saidAt, firstText(deliveredAt) ?? saidAt].sort()[0] ?? saidAt;
}

/**
 * By the cloud's clock. Whoever has counted has seen what had left and what was back by then. So goods leave with their sale
 * and come back with what brings them back, and no earlier than their device can have kept that to itself. Nor do they leave
 * after they came back.
 */
function movedAt(authored: AuthoredOperation, time: unknown, known: Movement | undefined): string {
  const { cloud, actor, worker, payload, clockAheadMs } = authored;
  const at = timeHere(cloud, time, clockAheadMs);
  const change = known?.quantity_change ?? changeOf(authored);
  if (change === 0 || isOfSale(authored) === false) return at;
  const [reference_id, product_id] = [firstText(payload.reference_id), productIdOf(authored)];
  const returnedId = returnedSaleOf(authored);
  const moved = returnedId === null ? [] : cloud.db.where('inventory_adjustments', { reference_id, product_id });
  if (change < 0) {
    const soldAt = noEarlierThanSold(cloud, reference_id, at);
    // What was taken home was paid for, and its till may have brought later sales first.
    const leftAt = isTakenHome(cloud, reference_id)
      ? takenHomeAt(cloud, reference_id, soldAt)
      : noEarlierThanSent(cloud, authored, actor.store.id, broughtAt(authored, reference_id, soldAt));
    // What leaves again with a return leaves as its like came in. But whoever may take goods back may have had them before a
    // colleague took back the same: then they leave as these came. Of an exchange they had none.
    const cameAt =
      (returnedId && broughtSince(cloud, reference_id, product_id, 0 - change)) ??
      moved.find((row) => row.quantity_change > 0)?.created_at;
    const stayed = sumBy(moved, (row) => (row.adjusted_by === null ? 0 : row.quantity_change)) > 0;
    const isRefused = stayed && !cloud.db.get('transactions', reference_id) && mayDo(authored, TAKE_BACK);
    if (cameAt && !isRefused) return cameAt;
    const backAt = backSince(cloud, returnedId ?? reference_id, product_id, cameAt);
    return [leftAt, backAt ?? cameAt ?? leftAt].sort()[0] ?? leftAt;
  }
  // The return was refused, and what came with it has waited in Review until it had left again.
  const leftAgainAt = moved.find((row) => row.quantity_change < 0)?.created_at;
  if (leftAgainAt) return leftAgainAt;
  const order = cloud.db.get('sales', reference_id);
  const isOfOrder = order !== undefined && !isTakenHome(cloud, reference_id);
  const leftAt = outSince(cloud, reference_id, { id: known?.id, product_id, quantity_change: change }) ?? at;
  // What nobody has found for an order, or packed, had never left: whoever has counted since has missed it.
  const isPacked = isAtOrPast(order?.fulfillment_status ?? 'placed', 'packed');
  const wasMissing = () => !isPacked || hasShortPickDecision(cloud, String(reference_id));
  if (isOfOrder && saleWordOf(authored) === 'sale' && wasMissing()) return leftAt;
  // Only who has packed an order, or may undo it, knows that some of it was back before, also where they say so once more.
  const hasTaken = () =>
    cloud.db
      .where('inventory_adjustments', { reference_id, adjusted_by: worker.userId })
      .some(({ quantity_change }) => quantity_change < 0);
  if (isOfOrder && !mayDo(authored, VOID) && !hasTaken()) return known?.created_at ?? cloud.nowIso();
  // What was rung up by mistake lay there all along, if somebody has counted it since.
  const isVoid = returnedId === null && saleWordOf(authored) === 'void';
  const ofThem = { product_id, quantity: change, since: leftAt };
  const foundAt = isVoid ? countedSince(cloud, placeOf(authored).location, ofThem) : undefined;
  // Where its till was a day off, that stands by the cloud's clock already.
  const undone = undoneAt(authored);
  const undoneHere = undone && timeHere(cloud, undone, Math.max(0, clockOfUndoing(authored)));
  const backAt = noEarlierThanSent(cloud, authored, actor.store.id, at, undoneHere || at, leftAt);
  return foundAt && foundAt < backAt ? foundAt : backAt;
}

/** Another business's goods are out of reach. A sale of them was kept without the product, and has taken nothing here. */
function movesOwnGoods(authored: AuthoredOperation): boolean {
  const { cloud, actor } = authored;
  const product = cloud.db.get('products', productIdOf(authored));
  if (!product || product.merchant_id === actor.store.merchant_id) return true;
  if (OF_SALE.includes(causedBy(authored))) return false;
  throw notAllowed("move another business's goods");
}

/** The place that a movement names, else the floor. */
const placeOf = (authored: AuthoredOperation) => once(authored, 'place', findPlace);

function findPlace(authored: AuthoredOperation): { location: Location; isNamed: boolean } {
  const { cloud, payload } = authored;
  const { store } = authored.actor;
  const named = cloud.db.get('inventory_locations', firstText(payload.location_id));
  if (named && (named.merchant_id !== store.merchant_id || (named.store_id ?? store.id) !== store.id))
    throw notAllowed("move another outlet's stock");
  // A van that was given up since still takes its late movements.
  const isOpen = named && mayMoveAt(authored, named);
  const location = isOpen ? named : requireLocation(cloud, store, floorId(store.id));
  return { location, isNamed: named !== undefined };
}

/** Tills sell from the floor and out of vans. Whoever names another place makes good there what somebody has taken elsewhere. */
function tellOfSoldElsewhere(
  authored: AuthoredOperation,
  { product_id, quantity_change, adjusted_by }: Movement,
): void {
  const { cloud, actor, payload } = authored;
  const { location } = placeOf(authored);
  const isSoldThere = !['warehouse', 'isolation'].includes(location.location_type);
  const isBack = quantity_change > 0 && saleWordOf(authored) === 'void';
  if (isSoldThere || isBack || isOfSale(authored) === false || saleWordOf(authored) === 'return') return;
  const goods = `${changeText(quantity_change)} × ${cloud.db.get('products', product_id)?.name}`;
  const line = `${goods} at ${location.name}, for sale ${saleNumber(cloud, String(payload.reference_id))}`;
  tellOfMadeUp(cloud, { store_id: actor.store.id, by: adjusted_by, line });
}

/** A device that has been in touch since the time at which goods are said to have left had nothing more to say of it. */
const wasSentByThen = (authored: AuthoredOperation, { quantity_change, created_at }: Movement): boolean => {
  const { cloud, actor } = authored;
  const madeMs = Date.parse(created_at) + MINUTE_MS;
  return quantity_change < 0 && madeMs < cloud.now() && madeMs < madeSinceMsOf(cloud, authored, actor.store.id);
};

/** Its sale may have been changed, called off, returned or packed short meanwhile. */
function followMovement(
  authored: AuthoredOperation,
  movement: Movement,
  { isRepeat, isDatedBack }: { isRepeat: boolean; isDatedBack: boolean },
): void {
  // Nothing of a sale follows from what somebody changes by hand.
  if (isOfSale(authored) === false) return;
  const { cloud } = authored;
  const { reference_id: referenceId, quantity_change: change } = movement;
  const mayPack = mayDo(authored, FULFIL);
  // Two may have packed one order, whose goods are the same movement.
  if (change < 0 && (!isRepeat || mayPack || isDatedBack)) noteTaken(cloud, movement, { mayPack, isDatedBack });
  if (referenceId && movement.reference_type === 'return') evenOutReturn(cloud, referenceId);
  evenOutStock(cloud, referenceId, { said: movement });
  const order = cloud.db.get('sales', referenceId);
  if (order && !isTakenHome(cloud, order.id)) {
    if (mayPack && changeOf(authored) < 0) {
      noteTakenByTill(cloud, order, movement.id, 0 - changeOf(authored));
      judgeDelivery(cloud, order);
      // Only what the first has packed counts, but the customer may have what the second one has.
      if (changeOf(authored) !== change) awaitPacked(cloud, order, cloud.nowIso());
    }
    noteRefundOfPacked(cloud, order.id);
  }
  const returnedId = returnedSaleOf(authored);
  const at = returnedId && change < 0 ? movement.created_at : undefined;
  evenOutCalledOffStock(cloud, returnedId ?? referenceId, { metReturn: returnedId !== null, at, said: movement });
}

/** The device adopts the figure, so a movement that comes again is told the stock as it is now. */
function stockAnswer(cloud: Cloud, location: Location, movement: Movement, isLegacyFloor: boolean): JsonRecord {
  const { product_id, store_id, quantity_change } = movement;
  const balance = balanceAt(cloud, location, product_id);
  const quantity = balance?.quantity_base ?? 0;
  const stock = { product_id, store_id, updated_at: cloud.nowIso() };
  if (isLegacyFloor) {
    const version = cloud.db.find('inventory', { product_id, store_id })?.version;
    return { server_inventory: { ...stock, quantity, version } };
  }
  // The feed brings this balance as well, which the device would drop if the answer bore a later time.
  const updated_at = balance?.updated_at ?? stock.updated_at;
  const figures = { quantity_before: withoutDust(quantity - quantity_change), quantity_after: quantity };
  return {
    server_location_balance: { ...stock, ...figures, updated_at, location_id: location.id, adjustment_id: movement.id },
  };
}

export const inventory: EntityHandler = {
  changedHands: true,

  right(authored) {
    const { cloud, payload } = authored;
    const isOfItsSale = isOfSale(authored);
    if (isOfItsSale) return isPackedByColleague(authored) ? FULFIL : MOVE_SOLD;
    // Nothing comes back of a sale that nobody has, whoever says so.
    const isAhead =
      changeOf(authored) > 0 && !cloud.db.get('sales', returnedSaleOf(authored) ?? firstText(payload.reference_id));
    // Anybody else could take goods before a count, for what customers buy only after it.
    if (isOfItsSale === null && (isAhead || !mayDo(authored, VOID)))
      throw waitFor('sale_missing', 'Waiting for the sale to sync.');
    return BY_HAND;
  },

  apply(authored) {
    const { cloud, actor, worker, payload } = authored;
    // Movements of a sale that was called off are evened out where it was sold.
    const named = namesSale(authored) ? [returnedSaleOf(authored), firstText(payload.reference_id)] : [];
    for (const saleId of named) ownRow(authored, 'transactions', saleId);
    if (!movesOwnGoods(authored)) return undefined;
    const product_id = productIdOf(authored);
    const { location, isNamed } = placeOf(authored);
    const isLegacyFloor = location.location_type === 'floor' && isLegacyOutlet(cloud, actor.store.id);
    const count = countIn(authored.payload);
    const known = knownOf(authored);
    const created_at = movedAt(authored, count?.at ?? payload.timestamp, known);
    if (known) tellOfOtherWords(authored, known.id);
    const isByHand = !known && isOfSale(authored) === false;
    const isLeft = causedBy(authored) === 'count' && !count;
    const before = isByHand ? stockAt(cloud, location, product_id) : 0;
    const movement = moveStock(cloud, location, {
      ...pick(payload, ['reason']),
      ...causeOf(authored),
      id: movementIdOf(authored),
      product_id,
      location_id: isLegacyFloor && !isNamed ? null : location.id,
      quantity_change: changeOf(authored),
      counted: count?.quantity,
      openMs: isLeft ? openMsOf(authored, created_at) : undefined,
      created_at,
    });
    authored.found.set('movedId', movement.id);
    if (isByHand) authored.found.set('madeAfter', madeAfter(cloud, authored));
    if (wasSentByThen(authored, movement)) authored.found.set('wasSentByThen', true);
    if (isLeft) {
      noteShown(cloud, movement, firstNumber(payload.quantity_after));
      noteSaidSheet(authored, movement.id);
    }
    if (!known) {
      assertNotKept(cloud, movement.id, movement.reference_id);
      tellOfSoldElsewhere(authored, movement);
    }
    if (isByHand) tellOfEarlierStock(cloud, authored.worker, movement, stockAt(cloud, location, product_id) - before);
    // One that is earlier now may have changed what a count has missed.
    const isRepeat = known?.reference_id === movement.reference_id && known.created_at <= movement.created_at;
    const isDatedBack = known !== undefined && created_at < known.created_at && known.adjusted_by !== worker.userId;
    followMovement(authored, movement, { isRepeat, isDatedBack });
    return isRetired(cloud, product_id) ? undefined : stockAnswer(cloud, location, movement, isLegacyFloor);
  },
};
