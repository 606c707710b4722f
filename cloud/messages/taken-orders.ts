// On a till, Sales Reps see no order of a colleague. People are ranked and paid by their orders, so whoever takes one over,
// or calls it off or packs it short to book its goods anew, is read about.

import { formatCurrency } from '#lib/money.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import type { Cloud } from '../core/cloud.ts';
import { found } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, can } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { tellOfEarlierOrder } from './earlier-pay.ts';
import { tellOf } from './send.ts';

/** Call once an order has changed. `before` is the order as it stood. */
export function tellOfChangedOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  tellOfTakenOrder(cloud, actor, before);
  tellOfEarlierOrder(cloud, actor, before);
}

function tellOfTakenOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const { userId } = actor;
  const after = cloud.db.get('sales', before.id);
  if (!after || [userId, null].includes(before.cashier_id) || can(actor, 'orders:read_all')) return;
  const isCalledOff = CALLED_OFF.includes(after.lifecycle_status) && !CALLED_OFF.includes(before.lifecycle_status);
  // Orders of the counter are packed by whoever delivers them, and nobody is paid by those.
  const isCut = after.visit_id !== null && after.short_supply_goods_cents > before.short_supply_goods_cents;
  if (!isCalledOff && !isCut && after.cashier_id === before.cashier_id) return;
  tellAsTaken(cloud, userId, before, isCalledOff ? 'called off' : isCut ? 'packed short' : 'taken over');
}

/**
 * Call with a sale that comes again from its own seller, though a colleague has sent it as theirs. Whoever works on a till can
 * read what waits there.
 */
export const tellOfTakenSale = (cloud: Cloud, seller: string, { id, cashier_id }: Row<'transactions'>): void => {
  const sale = cloud.db.get('sales', id);
  if (sale) tellAsTaken(cloud, cashier_id, { ...sale, cashier_id: seller }, 'sent as their own sale');
};

function tellAsTaken(
  cloud: Cloud,
  by: string | null,
  { id, cashier_id, store_id, total_cents }: Row<'sales'>,
  how: string,
) {
  const name = displayName(cloud, by);
  const amount = formatCurrency(total_cents, found(cloud.db.get('stores', store_id), 'Outlet').currency_code);
  const deed = {
    store_id,
    by,
    type: 'taken_orders',
    subject: `Orders of colleagues changed by ${name}`,
    body: `${name} has taken over these orders, packed them short, or called them off. They count for whoever has them, and for nobody once they are called off. Please see whether that was agreed.`,
    at: cloud.nowIso(),
    line: `#${orderNumber(id, null)} of ${displayName(cloud, cashier_id)}, ${amount}, ${how}`,
  };
  tellOf(cloud, deed);
}
