// Whoever packs an order may say that goods are missing, and their money goes back or is not asked for. Where the stock
// record had enough of them, it is wrong, or somebody has them: those who run the outlet read which to count.

import { quantityText } from '#lib/quantity.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { displayName } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import { floorId } from '../stock/locations.ts';
import { stockBefore } from '../stock/movements.ts';
import { shelfTakenFrom } from './order-stock.ts';
import { baseOf, orderedLinesOf, TOLERANCE } from './returns.ts';
import type { Sale } from './sale-state.ts';

/** The shelf that its goods were taken from, or else were to come from. */
function shelfOf(cloud: Cloud, sale: Sale) {
  const planned = firstText(asRecord(sale.source).fulfillmentSourceLocationId);
  return cloud.db.get('inventory_locations', shelfTakenFrom(cloud, sale) ?? planned ?? floorId(sale.store_id));
}

export function tellOfMissing(cloud: Cloud, { id, at, user_id }: Row<'awaited_goods'>): void {
  const sale = cloud.db.get('sales', id);
  const [store, shelf] = [cloud.db.get('stores', sale?.store_id), sale && shelfOf(cloud, sale)];
  if (!sale || !store || !shelf) return;
  const lines = orderedLinesOf(cloud, id);
  const goods = [...Map.groupBy(lines, ({ product_id }) => product_id)].flatMap(([productId, own]) => {
    const missing = sumBy(own, (line) => (line.unavailable_selected_quantity ?? 0) * (line.conversion_factor || 1));
    const product = missing > 0 && cloud.db.get('products', productId);
    const had = product ? stockBefore(cloud, shelf, product.id, at, id) : 0;
    const left = Math.min(missing, had - (sumBy(own, baseOf) - missing));
    return product && left > TOLERANCE
      ? `${quantityText(left)} × ${product.name} (${quantityText(had)} at ${shelf.name})`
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
    line: `order #${orderNumber(id, null)}, ${goods.join(', ')}`,
  };
  tellOf(cloud, deed);
}
