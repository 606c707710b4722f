// What was sold or paid on a visit that is not here yet. Visits go ahead of the rows that name them, so this one may never
// come: until it does, the money is with the shop and not with a Sales Rep.

import { MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { clockErrorOf } from '../core/device-clock.ts';
import { remove, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, can } from '../members/access.ts';

/**
 * Money that is taken on a visit is with its Sales Rep, who is paid by it. So only its rep names it, or who manages the
 * reps, and at the outlet where both are. One that is not here yet may be on its way.
 */
export function mayNameVisit(cloud: Cloud, actor: Actor, visitId: string, worker = actor): boolean {
  const visit = cloud.db.get('agent_visits', visitId);
  const isTheirs = !visit || visit.agent_user_id === worker.userId || can(actor, 'agents:manage');
  return isTheirs && can(worker, 'visits:create') && (visit?.store_id ?? actor.store.id) === actor.store.id;
}

/** Goods that had left for an order by then, or with the Sales Rep, less what others have taken for it since. */
const HAD_LEFT = `SELECT total(iif(created_at <= @by OR adjusted_by = @rep, -quantity_change, quantity_change))
  FROM inventory_adjustments WHERE reference_id = @sale AND quantity_change < 0 AND adjusted_by IS NOT NULL`;

/** Clocks are off by as much as the line is slow. */
const CLOCKS_DIFFER_MS = 5 * MINUTE_MS;

/**
 * A visit comes to something by what is handed over there: to its own customer, and not before it began, nor before a colleague
 * had packed it. Of one that is not here yet that is asked as it comes.
 */
export function wasDeliveredOn(
  cloud: Cloud,
  visitId: string | null,
  sale: Row<'sales'>,
  deliveredAt: unknown,
): boolean {
  const visit = cloud.db.get('agent_visits', visitId);
  if (!visit) return true;
  const holderOf = ({ customer_id }: { customer_id: string | null }) => survivorId(cloud, 'customers', customer_id);
  const isAtCustomer = sale.customer_id === null || holderOf(sale) === holderOf(visit);
  const deliveredMs = parseTimeMs(deliveredAt) ?? cloud.now();
  // Each of the two times is by its phone or by the cloud.
  const aheadMs = clockErrorOf(cloud, `agent_visits:${visit.id}`);
  if (!isAtCustomer || deliveredMs < (parseTimeMs(visit.started_at) ?? 0) - Math.max(0, aheadMs)) return false;
  const by = toIso(deliveredMs + Math.max(0, 0 - aheadMs) + CLOCKS_DIFFER_MS);
  return cloud.db.number(HAD_LEFT, { sale: sale.id, rep: visit.agent_user_id, by }) >= 0;
}

/** Call when something has come that the delivery of the order hangs on. */
export function judgeDelivery(cloud: Cloud, sale: Row<'sales'>): void {
  const { id, fulfillment_visit_id: visitId, source } = sale;
  if (visitId && !wasDeliveredOn(cloud, visitId, sale, asRecord(source).deliveredAt))
    save(cloud, 'sales', { id, fulfillment_visit_id: null });
}

const SALES = ['transactions', 'sales'] as const;

const NAMING_VISITS = [...SALES, 'credit_transactions'] as const;

/** On which visit something was sold or paid is said as it is made. A later row could bring a colleague's sale along. */
export const isOnRecord = (cloud: Cloud, id: string): boolean =>
  NAMING_VISITS.some((table) => cloud.db.get(table, id) !== undefined);

interface Awaited extends Pick<Row<'awaited_visits'>, 'id' | 'visit_id' | 'user_id'> {
  is_payment: boolean;
  paid_sale_id?: string;
}

export const awaitVisit = (cloud: Cloud, awaited: Awaited) => save(cloud, 'awaited_visits', awaited);

/** Its money is expected from the visit's rep, and not in the drawer. The visit may still be on its way. */
export const isOnVisit = (cloud: Cloud, { id, visit_id }: { id: string; visit_id: string | null }): boolean =>
  Boolean(visit_id) || cloud.db.get('awaited_visits', id) !== undefined;

/** An order stays with the visit on which it was booked, and what a colleague was paid for it since with that colleague. */
function linkTransaction(cloud: Cloud, id: string, { id: visit_id, agent_user_id }: Row<'agent_visits'>): void {
  const metadata = asRecord(cloud.db.get('transactions', id)?.metadata);
  const takerId = metadata.paidAt ? cloud.db.get('sale_tenders', id)?.paid_by : null;
  const isOthers = takerId && takerId !== agent_user_id;
  const paidBefore = { ...asRecord(metadata.paidBefore), visit_id };
  save(cloud, 'transactions', isOthers ? { id, metadata: { ...metadata, paidBefore } } : { id, visit_id });
}

/** Call when a visit is saved. Answers what sales and payments count there from now on. */
export function linkToVisit(
  cloud: Cloud,
  visit: Row<'agent_visits'>,
): { sales: Row<'transactions'>[]; payments: Row<'credit_transactions'>[] } {
  const { id: visit_id, agent_user_id, store_id } = visit;
  const sales: Row<'transactions'>[] = [];
  const payments: Row<'credit_transactions'>[] = [];
  for (const sale of cloud.db.where('sales', { fulfillment_visit_id: visit_id })) judgeDelivery(cloud, sale);
  for (const awaited of cloud.db.where('awaited_visits', { visit_id })) {
    const { user_id, is_payment, paid_sale_id } = awaited;
    const id = paid_sale_id ?? awaited.id;
    const made = paid_sale_id ? (['transactions'] as const) : SALES;
    if (user_id === agent_user_id)
      for (const table of is_payment ? (['credit_transactions'] as const) : made) {
        if (cloud.db.get(table, id)?.store_id !== store_id) continue;
        if (table === 'transactions') linkTransaction(cloud, id, visit);
        else save(cloud, table, { id, visit_id });
      }
    remove(cloud, 'awaited_visits', { id: awaited.id });
    const sale = cloud.db.get('transactions', id);
    if (sale?.visit_id === visit_id) sales.push(sale);
    const payment = is_payment && cloud.db.get('credit_transactions', id);
    if (payment && payment.visit_id === visit_id) payments.push(payment);
  }
  return { sales, payments };
}
