// People are ranked and paid by their orders, and on a till Sales Reps see none of a colleague's. So those who run the outlet
// read who takes such an order over, calls it off, packs it short, or puts on a visit what a colleague had delivered.

import { formatCurrency } from '#lib/money.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED, isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming, type LedgerRow } from '../customers/ledger.ts';
import { newOwnerOf, wasShownTo } from '../customers/shown-to.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { type Actor, can, membershipOf } from '../members/access.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { ROUNDING_CENTS } from '../sales/lines.ts';
import { isReturn } from '../sales/returns.ts';
import { allocationsOf, delivererOf, leftToPay } from '../sales/sale-state.ts';
import { tellOfEarlierOrder } from './earlier-pay.ts';
import { type Gathered, gather } from './gathered.ts';
import { saleNumber } from './sale-number.ts';
import { tellOf } from './send.ts';

interface SaidDelivery {
  /** An order stays with the first one on which it was delivered. */
  visitId?: string | null;
  /** They say that they have delivered it, though somebody had by then. */
  isSecond?: boolean;
}

/** Call once an order has changed, with who has changed it, whoever sends that. `before` is the order as it stood. */
export function tellOfChangedOrder(
  cloud: Cloud,
  actor: Actor,
  before: Row<'sales'>,
  { visitId, isSecond = false }: SaidDelivery = {},
): void {
  tellOfTakenOrder(cloud, actor, before);
  const after = cloud.db.get('sales', before.id);
  const fulfillment_visit_id = visitId ?? after?.fulfillment_visit_id ?? null;
  const isDelivered = DELIVERED.includes(after?.fulfillment_status);
  if (after && isDelivered && fulfillment_visit_id !== before.fulfillment_visit_id)
    tellOfTakenDelivery(cloud, actor, { ...after, fulfillment_visit_id });
  else if (after && isSecond && isRep(cloud, after.store_id, delivererOf(cloud, after)))
    tellOfSecondDelivery(cloud, actor, after, actor.userId);
  tellOfEarlierOrder(cloud, actor, before);
}

function tellOfTakenOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const { store, userId, member } = actor;
  const after = cloud.db.get('sales', before.id);
  // Everybody sees what came in online and is nobody's yet, but for Sales Reps.
  const isShown = before.cashier_id === userId || (before.cashier_id === null && member.role !== 'agent');
  if (!after || isShown || can(actor, 'orders:read_all')) return;
  const isCalledOff = CALLED_OFF.includes(after.lifecycle_status) && !CALLED_OFF.includes(before.lifecycle_status);
  // Orders of the counter are packed by whoever delivers them, and nobody is paid by those.
  const isCut = after.visit_id !== null && after.short_supply_goods_cents > before.short_supply_goods_cents;
  if (!isCalledOff && !isCut && after.cashier_id === before.cashier_id) return;
  const how = isCalledOff ? 'called off' : isCut ? 'packed short' : 'taken over';
  tellAsTaken(cloud, store, { ...orderOf(cloud, before), by: userId, of: before.cashier_id, how });
}

const isRep = (cloud: Cloud, storeId: string, userId: string | null): boolean =>
  userId !== null && membershipOf(cloud, storeId, userId)?.role === 'agent';

/**
 * A phone names the visit as it delivers, so two have said that they did, or one of them was never there. Call once both are here:
 * only then is it known whose visit it is.
 */
export function tellOfTakenDelivery(cloud: Cloud, actor: Actor, sale: Row<'sales'>): void {
  const visit = cloud.db.get('agent_visits', sale.fulfillment_visit_id);
  const customer = cloud.db.get('customers', sale.customer_id)?.name ?? 'a customer';
  if (visit) tellOfSecondDelivery(cloud, actor, sale, visit.agent_user_id, ` on a visit to ${customer}`);
}

/** Reps are paid by what they are said to have brought. */
function tellOfSecondDelivery(
  cloud: Cloud,
  { store, userId }: Actor,
  sale: Row<'sales'>,
  secondId: string,
  where = '',
): void {
  const firstId = delivererOf(cloud, sale);
  if (firstId === secondId) return;
  const amount = formatCurrency(sale.total_cents, store.currency_code);
  const [first, second] = [firstId, secondId].map((id) => displayName(cloud, id));
  const line = `order ${saleNumber(cloud, sale.id)}, ${amount}, delivered by ${first}, and${where} by ${second}`;
  tellOfTwo(cloud, { store_id: store.id, by: userId, line });
}

/** Call with what two people say. Nobody here can tell which of them is right. */
export function tellOfTwo(cloud: Cloud, said: { store_id: string; by: string; line: string }): void {
  const deed = {
    ...said,
    type: 'taken_orders',
    subject: 'Two people say different things of one piece of work',
    body: 'Each of these was sent by two people: in other words, or by each as their own. It counts as it was sent first. The first may have read it on a till that both use, or the second may claim what a colleague has done. Please ask both.',
    at: cloud.nowIso(),
  };
  tellOf(cloud, deed, leadersOf(cloud, said.store_id));
}

interface Served {
  /** Of the payment, where it has a row of its own. */
  id?: string;
  store_id: string;
  customer_id: string | null;
  visit_id?: string | null;
  /** Who has sold it, be it on no visit. */
  cashier_id?: string | null;
  /** What a payment pays. */
  transaction_id?: string | null;
  created_at?: string;
}

/**
 * What was still due for the order before this payment, going by what others had taken until `heardAt`. All that was taken in its name
 * has paid it, whatever became of that: whoever brings an order could else collect older debts under its name.
 */
function dueBefore(cloud: Cloud, order: Row<'sales'>, payment: LedgerRow, heardAt: string): number {
  const isTheirs = (entry: LedgerRow) =>
    entry.recorded_by === payment.recorded_by || (entry.visit_id !== null && entry.visit_id === payment.visit_id);
  const named = entriesNaming(cloud, order.id).filter(
    (row) => PAYMENT_ENTRIES.includes(row.type) && !isBeyondSale(row),
  );
  const taken = named
    .filter((entry) => entry.id !== payment.id && clearingOf(entry) !== 'bounced')
    .filter((entry) => entry.created_at <= heardAt || isTheirs(entry));
  const isOfOthers = (share: JsonRecord) => !named.some(({ id }) => id === share.credit_transaction_id);
  const shares = allocationsOf(cloud, order.id).filter((share) => share.status === 'applied' && isOfOthers(share));
  const { tender_cents = 0, store_credit_cents = 0, settled = 0 } = cloud.db.get('sale_tenders', order.id) ?? {};
  const takenCents =
    sumBy(taken, ({ amount_cents }) => 0 - amount_cents) + sumBy(shares, (share) => share.amount_cents);
  return settled ? 0 : leftToPay(cloud, order, tender_cents + store_credit_cents + takenCents);
}

/** The order that this payment is for, if it is for no more than was due as of `heardAt`. */
function paidOrderOf(cloud: Cloud, { id, transaction_id }: Served, heardAt: string): Row<'sales'> | undefined {
  const order = cloud.db.get('sales', transaction_id);
  const payment = order && cloud.db.get('credit_transactions', id);
  const isBeyond =
    payment &&
    (isBeyondSale(payment) || 0 - payment.amount_cents > dueBefore(cloud, order, payment, heardAt) + ROUNDING_CENTS);
  return isBeyond ? undefined : order;
}

/** Whoever hands over what a colleague has booked, or was given an order, is paid for that there, and for nothing else. */
const isPaidForOwnWork = (rep: string, { visit_id }: Served, order: Row<'sales'>): boolean =>
  order.cashier_id === rep || (order.fulfillment_visit_id !== null && order.fulfillment_visit_id === visit_id);

const isCarried = ({ fulfillment_status: stage }: Row<'sales'>): boolean =>
  isAtOrPast(stage ?? 'placed', 'packed') && !DELIVERED.includes(stage);

/** Whoever is paid at the door hands the goods over right then. Their phone may have lost its network in between. */
const BROUGHT_WITHIN_MS = 3 * DAY_MS;

/** Only as a packed order is handed over is it known who has brought it. */
export function tellOfNotBrought(cloud: Cloud, { store, by, about }: Gathered): void {
  const order = cloud.db.get('sales', about);
  const broughtBy = cloud.db.get('sale_tenders', about)?.delivered_by;
  if (order && ![order.cashier_id, broughtBy].includes(by)) tellAsServed(cloud, store, by, order.customer_id);
}

function tellAsServed(
  cloud: Cloud,
  store: Row<'stores'>,
  by: string,
  customerId: string | null,
  readers?: Row<'store_members'>[],
): void {
  const customer = cloud.db.get('customers', survivorId(cloud, 'customers', customerId));
  const served = customer && { by, what: `customer ${customer.name}`, of: customer.primary_owner_id, how: 'served' };
  if (served) tellAsTaken(cloud, store, served, readers);
}

/**
 * Sales Reps are paid by what they sell to the customers in their book, and by what these pay them on a visit. Call with what was sold,
 * or with a payment once it is stored and its visit is here.
 */
export function tellOfOthersCustomer(cloud: Cloud, served: Served): void {
  const { store_id, visit_id, customer_id, cashier_id } = served;
  const visit = cloud.db.get('agent_visits', visit_id);
  const rep = visit?.agent_user_id ?? cashier_id;
  const customer = cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  if (!rep || !customer?.primary_owner_id) return;
  if (!isRep(cloud, store_id, customer.primary_owner_id)) return;
  const store = cloud.db.get('stores', store_id);
  if (!store) return;
  const order = paidOrderOf(cloud, served, toIso(heardSinceMs(cloud, store_id, rep)));
  const isOwnWork = order !== undefined && isPaidForOwnWork(rep, served, order);
  // Nobody is on one visit for longer.
  const isOfToday = visit && visit.started_at > toIso(cloud.now() - DAY_MS);
  const servedAt = isOfToday ? visit.started_at : served.created_at;
  const isShown = !isOwnWork && wasShownTo(cloud, rep, customer, servedAt);
  // Somebody has been paid for the order, of which their phone may not have heard.
  const isPaidAgain = order !== undefined && !paidOrderOf(cloud, served, cloud.nowIso());
  const newOwner = isShown || isPaidAgain ? newOwnerOf(cloud, rep, customer, servedAt) : undefined;
  if (newOwner) tellAsServed(cloud, store, rep, customer.id, [newOwner]);
  if (isOwnWork || isShown) return;
  if (order && isCarried(order)) {
    const news = { kind: 'not_brought', record_id: `${order.id}:${rep}`, store_id, user_id: rep, about: order.id };
    gather(cloud, news, BROUGHT_WITHIN_MS);
  } else tellAsServed(cloud, store, rep, customer.id);
}

/** What somebody had sold to this customer, or was paid by them, before the customer was here. Call as they come, and tell of it after that. */
export function servedBefore({ db }: Cloud, customer_id: string): Served[] {
  const sold = db.where('transactions', { customer_id }).filter((sale) => !isReturn(sale));
  const paid = db.where('credit_transactions', { customer_id, deleted_at: null });
  return [
    ...sold.map((sale) => ({ ...sale, transaction_id: null })),
    ...paid.filter(({ type }) => PAYMENT_ENTRIES.includes(type)),
  ];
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

export function tellAsTaken(
  cloud: Cloud,
  store: Row<'stores'>,
  { by, what, of, cents, how }: Taken,
  readers?: Row<'store_members'>[],
): void {
  const name = displayName(cloud, by);
  const amount = cents === undefined ? '' : ` ${formatCurrency(cents, store.currency_code)},`;
  const deed = {
    store_id: store.id,
    by,
    type: 'taken_orders',
    subject: `Work of colleagues changed by ${name}`,
    body: `${name} has taken over, called off or packed short these orders of colleagues, or has served customers in their book. They count as ${name} says, and for nobody once they are called off. Please see whether that was agreed.`,
    at: cloud.nowIso(),
    line: `${what}${of ? ` of ${displayName(cloud, of)}` : ''},${amount} ${how}`,
  };
  tellOf(cloud, deed, readers);
}
