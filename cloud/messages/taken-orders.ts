// People are ranked and paid by their orders, and on a till Sales Reps see none of a colleague's. So those who run the outlet
// read who takes such an order over, calls it off, packs it short, or puts on a visit what a colleague had delivered.

import { formatCurrency } from '#lib/money.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, can } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { tellOfEarlierOrder } from './earlier-pay.ts';
import { saleNumber } from './sale-number.ts';
import { tellOf } from './send.ts';

/** Call once an order has changed, with who has changed it, whoever sends that. `before` is the order as it stood. */
export function tellOfChangedOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  tellOfTakenOrder(cloud, actor, before);
  const after = cloud.db.get('sales', before.id);
  if (after && !before.fulfillment_visit_id) tellOfTakenDelivery(cloud, actor, after);
  tellOfEarlierOrder(cloud, actor, before);
}

function tellOfTakenOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const { store, userId } = actor;
  const after = cloud.db.get('sales', before.id);
  if (!after || [userId, null].includes(before.cashier_id) || can(actor, 'orders:read_all')) return;
  const isCalledOff = CALLED_OFF.includes(after.lifecycle_status) && !CALLED_OFF.includes(before.lifecycle_status);
  // Orders of the counter are packed by whoever delivers them, and nobody is paid by those.
  const isCut = after.visit_id !== null && after.short_supply_goods_cents > before.short_supply_goods_cents;
  if (!isCalledOff && !isCut && after.cashier_id === before.cashier_id) return;
  const how = isCalledOff ? 'called off' : isCut ? 'packed short' : 'taken over';
  tellAsTaken(cloud, store, { ...orderOf(cloud, before), by: userId, of: before.cashier_id, how });
}

/**
 * A phone names the visit as it delivers, so two have said that they did, or one of them was never there. Call once both are here:
 * only then is it known whose visit it is.
 */
export function tellOfTakenDelivery(cloud: Cloud, { store, userId }: Actor, sale: Row<'sales'>): void {
  const visit = cloud.db.get('agent_visits', sale.fulfillment_visit_id);
  const of = cloud.db.get('sale_tenders', sale.id)?.delivered_by ?? sale.cashier_id;
  if (!visit || of === visit.agent_user_id) return;
  const customer = cloud.db.get('customers', sale.customer_id)?.name ?? 'a customer';
  tellAsTaken(cloud, store, { ...orderOf(cloud, sale), by: userId, of, how: `put on a visit to ${customer}` });
}

export const orderOf = (cloud: Cloud, { id, total_cents: cents }: Row<'sales'>) => ({
  what: saleNumber(cloud, id),
  cents,
});

interface Taken {
  by: string | null;
  what: string;
  /** The colleague whose it was. */
  of: string | null;
  cents?: number | undefined;
  how: string;
}

export function tellAsTaken(cloud: Cloud, store: Row<'stores'>, { by, what, of, cents, how }: Taken): void {
  const name = displayName(cloud, by);
  const amount = cents === undefined ? '' : ` ${formatCurrency(cents, store.currency_code)},`;
  const deed = {
    store_id: store.id,
    by,
    type: 'taken_orders',
    subject: `Work of colleagues changed by ${name}`,
    body: `${name} has taken over, called off or packed short these orders of colleagues, or has put on a visit what they had delivered. They count as ${name} says, and for nobody once they are called off. Please see whether that was agreed.`,
    at: cloud.nowIso(),
    line: `${what} of ${displayName(cloud, of)},${amount} ${how}`,
  };
  tellOf(cloud, deed);
}
