// An order that is packed with less than was ordered. The first decision stands.

import { quantityText } from '#lib/quantity.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { NOTHING_SUPPLIED, voidedNotes } from '#lib/trade/orders/order-notes.ts';
import { planShortSupply } from '#lib/trade/orders/short-supply.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { displayName } from '../members/members.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { floorId } from '../stock/locations.ts';
import { stockBefore } from '../stock/movements.ts';
import { awaitGoods } from './awaited-rows.ts';
import { tellInVain } from './delivered-in-vain.ts';
import { letPaidUnheardWait } from './late-payments.ts';
import { baseOf, foundIn, hasShortPickDecision, orderedLinesOf, TOLERANCE } from './lines.ts';
import { forgetFound, noteFound } from './order-packers.ts';
import { evenOutCalledOffStock, evenOutStock, hasTakenGoods, shelfTakenFrom } from './order-stock.ts';
import { refreshSale, type Sale } from './sale-state.ts';
import { stageMetadata } from './stages.ts';
import { recountPurchases } from './transactions.ts';

/** Somebody has packed or sent it out whole, without a word about its lines, as earlier builds do. */
const hasLeftWhole = (cloud: Cloud, sale: Sale): boolean =>
  !cloud.db.get('orders', sale.id) &&
  isAtOrPast(sale.fulfillment_status ?? 'placed', 'packed') &&
  hasTakenGoods(cloud, sale);

/** Whoever says that all of an order is there, and neither packs it nor takes its goods, need not have looked. */
export const isPickDecided = (cloud: Cloud, sale: Sale): boolean =>
  hasShortPickDecision(cloud, sale.id) &&
  (isAtOrPast(sale.fulfillment_status ?? 'placed', 'packed') ||
    orderedLinesOf(cloud, sale.id).some((line) => line.unavailable_selected_quantity) ||
    hasTakenGoods(cloud, sale));

/** What else is said to be missing of it counts no more. */
export const isPickSettled = (cloud: Cloud, sale: Sale): boolean =>
  isPickDecided(cloud, sale) || hasLeftWhole(cloud, sale);

/** `at`: when somebody looked for its goods. */
export function decideShortPick(cloud: Cloud, sale: Sale, decision: unknown, at: string): void {
  const { id } = sale;
  const said = foundIn(cloud, id, decision);
  const isDecided = isPickDecided(cloud, sale);
  if (!isDecided) forgetFound(cloud, id);
  noteFound(cloud, sale, said);
  if (isDecided) return;
  const found = hasLeftWhole(cloud, sale) ? [] : said;
  const { lines, short, anythingShips } = planShortSupply(sale, orderedLinesOf(cloud, id), found);
  const isShort = short.short_supply_goods_cents > 0;
  for (const line of lines) {
    save(cloud, 'sale_items', line);
    if (cloud.db.get('order_items', line.id)) save(cloud, 'order_items', line);
  }
  const changes = {
    id,
    short_supply_goods_cents: short.short_supply_goods_cents,
    ...(!anythingShips && { fulfillment_status: 'cancelled' }),
  };
  // The buyer gets back what is still held. Of an order that ships in part, the till books the refund.
  const isReversed = !anythingShips && sale.store_funds_status === 'in_escrow';
  const reversed = isReversed && { buyer_payment_status: 'refunded', store_funds_status: 'reversed' };
  const called = !anythingShips && { lifecycle_status: 'cancelled', ...reversed };
  save(cloud, 'sales', { ...changes, ...short, ...called }, { touch: true });
  if (cloud.db.get('orders', id)) {
    const ended = !anythingShips && { status: 'cancelled', ...(isReversed && { escrow_status: 'refunded' }) };
    save(cloud, 'orders', { ...changes, ...ended });
  }
  evenOutStock(cloud, id, { hasNeverLeft: true });
  if (anythingShips && isShort && cloud.db.get('sale_tenders', id)) refreshSale(cloud, id);
  if (!anythingShips) {
    letPaidUnheardWait(cloud, id);
    const transaction = cloud.db.get('transactions', id);
    // A marketplace notes with the order alone when its buyer paid.
    const confirmedAt = isReversed && (cloud.db.get('orders', id)?.payment_confirmed_at ?? sale.placed_at);
    const paid = confirmedAt && { paidAt: confirmedAt };
    const metadata = { ...paid, ...asRecord(transaction?.metadata), ...stageMetadata('cancelled') };
    const notes = voidedNotes(transaction?.notes, NOTHING_SUPPLIED);
    save(cloud, 'transactions', { id, payment_status: 'cancelled', outcome: 'voided', metadata, notes });
    evenOutCalledOffStock(cloud, id);
  }
  if (!isShort) return;
  recountPurchases(cloud, sale.customer_id);
  awaitGoods(cloud, id, at);
}

/** Why goods are missing that were added to an order while somebody without a network packed it. People read it with the line. */
export const ORDERED_LATER = 'ordered later';

/** The shelves that this product was taken from for it, or else where its goods were to come from. */
function shelvesOf(cloud: Cloud, sale: Sale, product_id: string | null) {
  const moved = cloud.db.where('inventory_adjustments', { reference_id: sale.id, product_id });
  const taken = moved.flatMap((row) => (row.quantity_change < 0 ? (row.location_id ?? floorId(sale.store_id)) : []));
  const planned = shelfTakenFrom(cloud, sale) ?? firstText(asRecord(sale.source).fulfillmentSourceLocationId);
  const ids = new Set(taken.length > 0 ? taken : [planned ?? floorId(sale.store_id)]);
  return [...ids].flatMap((id) => cloud.db.get('inventory_locations', id) ?? []);
}

/** In base units. */
const missingOf = (lines: readonly Row<'sale_items'>[]): number =>
  sumBy(lines, (line) => (line.unavailable_selected_quantity ?? 0) * (line.conversion_factor || 1));

/**
 * Their money goes back or is not asked for. Where the stock record had enough of them, it is wrong, or somebody has them: those
 * who run the outlet read which to count.
 */
export function tellOfMissing(cloud: Cloud, { id, at, user_id, sent_by }: Row<'awaited_goods'>): void {
  const sale = cloud.db.get('sales', id);
  const store = cloud.db.get('stores', sale?.store_id);
  if (!sale || !store) return;
  const isLater = ({ short_reason }: Row<'sale_items'>) => short_reason === ORDERED_LATER;
  const [added = [], lines = []] = [true, false].map((later) =>
    orderedLinesOf(cloud, id).filter((line) => isLater(line) === later),
  );
  if (added.length > 0) {
    const names = added.map((line) => `${quantityText(missingOf([line]))} × ${line.product_name}`);
    tellInVain(cloud, sale, { by: user_id, at, what: `${names.join(', ')} missing and not charged` });
  }
  const goods = [...Map.groupBy(lines, ({ product_id }) => product_id)].flatMap(([productId, own]) => {
    const missing = missingOf(own);
    const product = missing > 0 && cloud.db.get('products', productId);
    const shelves = product ? shelvesOf(cloud, sale, product.id) : [];
    const had = sumBy(shelves, (shelf) => stockBefore(cloud, shelf, String(productId), at, id));
    const left = Math.min(missing, had - (sumBy(own, baseOf) - missing));
    return product && left > TOLERANCE
      ? `${quantityText(left)} × ${product.name} (${quantityText(had)} at ${shelves.map(({ name }) => name).join(' and ')})`
      : [];
  });
  if (goods.length === 0) return;
  const name = displayName(cloud, user_id);
  const deed = {
    store_id: store.id,
    by: user_id,
    type: 'packed_short',
    subject: `Missing, but in stock: orders packed by ${name}`,
    body: `${name} packed these orders without some of their goods, and their customers don't pay for those. By the stock record there were enough. Please count them: the record is wrong, or somebody has them.`,
    at,
    line: `order ${saleNumber(cloud, id)}, ${goods.join(', ')}`,
  };
  cloud.asSentBy(sent_by, () => tellOf(cloud, deed));
}
