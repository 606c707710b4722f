// The goods of an order leave the shelf when it is packed. Somebody else could say so of goods that they have sold for
// themselves: nothing would be missing until the order is packed, and then its packer would be asked.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { quantityText } from '#lib/quantity.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import type { Cloud } from '../core/cloud.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { displayName, othersInCharge } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import { isCalledOff } from './sale-state.ts';
import { isTakenHome } from './transactions.ts';

/** A phone may lose its network between the two. `docs/cloud-contract.md` names it too. */
const PACKED_WITHIN_MS = 72 * HOUR_MS;

type Taken = Row<'taken_for_orders'>;

/** Call when somebody's device has taken goods for a sale. What was sold over the counter left with its customer. */
export function noteTaken(cloud: Cloud, saleId: string | null, mayPack: boolean): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || isCalledOff(sale) || isTakenHome(cloud, sale.id)) return;
  const user_id = cloud.userId ?? '';
  const id = `${sale.id}:${user_id}`;
  // Whoever takes some more gets no more time.
  const due_at = cloud.db.get('taken_for_orders', id)?.due_at ?? toIso(cloud.now() + PACKED_WITHIN_MS);
  const [taken_at, may_pack] = [cloud.nowIso(), mayPack ? 1 : 0];
  save(cloud, 'taken_for_orders', { id, sale_id: sale.id, user_id, taken_at, may_pack, due_at });
}

const GOODS = `SELECT products.name, 0 - sum(quantity_change) AS quantity
  FROM inventory_adjustments JOIN products ON products.id = product_id
  WHERE reference_id = ? AND quantity_change < 0 GROUP BY product_id`;

/** Whoever may pack has packed it, unless nobody did. Of an order that is called off they have nothing more to say. */
export function isUnpacked(cloud: Cloud, { sale_id, may_pack }: Taken): boolean {
  const sale = cloud.db.get('sales', sale_id);
  if (!sale) return false;
  if (!may_pack) return true;
  return !isCalledOff(sale) && !isAtOrPast(sale.fulfillment_status ?? 'placed', 'packed');
}

function tellOfTaken(cloud: Cloud, { sale_id, user_id, taken_at }: Taken): void {
  const store = cloud.db.get('stores', cloud.db.get('sales', sale_id)?.store_id);
  if (!store) return;
  const goods = cloud.db
    .all<{ name: string; quantity: number }>(GOODS, sale_id)
    .map(({ name, quantity }) => `${quantityText(quantity)} × ${name}`);
  const name = displayName(cloud, user_id);
  const deed = {
    store_id: store.id,
    by: user_id,
    type: 'taken_for_orders',
    subject: `Taken for orders, but not packed by ${name}`,
    body: `${name}'s phone says that these goods left the shelf for orders, but ${name} has not packed them. Please ask ${name} where the goods are, and count what is there.`,
    line: `${formatStoreDateTime(taken_at, store.timezone)}: order #${orderNumber(sale_id, null)}, ${goods.join(', ')}`,
  };
  tellOf(cloud, deed, othersInCharge(cloud, store.id, user_id));
}

/** Call after each request. */
export function tellOfTakenForOrders(cloud: Cloud): void {
  const due = 'SELECT * FROM taken_for_orders WHERE due_at <= ? ORDER BY rowid';
  for (const taken of cloud.db.all<Taken>(due, cloud.nowIso())) {
    if (isUnpacked(cloud, taken)) tellOfTaken(cloud, taken);
    remove(cloud, 'taken_for_orders', { id: taken.id });
  }
}
