// Tills hand over an order at the door once it is paid. The cloud takes it where only a part of the money has come, for its price may
// have changed since, or a cheque has bounced. Whoever keeps the rest could say so too, and its customer would owe that.

import { formatCurrency } from '#lib/money.ts';
import { toIso } from '#lib/time.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY, canOverrideCodDelivery } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { balanceOf, entriesNaming, type LedgerRow } from '../customers/ledger.ts';
import { openOrder, openOrdersOfCustomer } from '../customers/open-orders.ts';
import { membershipOf } from '../members/access.ts';
import { displayName, uploadsOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOfMadeUp } from '../messages/made-up.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';
import { ROUNDING_CENTS } from './lines.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

/** Call once an order is handed over. Its payment may come right behind, where anything is due. */
export function awaitPaidAtDoor(cloud: Cloud, sale: Sale, at: string): void {
  const { id: record_id, store_id, payment_method } = sale;
  if (payment_method !== 'cod' || openOrder(cloud, sale).pickableCents <= ROUNDING_CENTS) return;
  gather(cloud, { kind: 'paid_at_door', record_id, store_id, user_id: cloud.workerId, at }, ROWS_COME_WITHIN_MS);
}

/** What is open of this customer's orders at the door that have left. */
export const openPastDoor = (cloud: Cloud, customerId: string): Map<string, number> =>
  new Map(
    openOrdersOfCustomer(cloud, customerId).flatMap(({ id, pickableCents }) => {
      const sale = cloud.db.get('sales', id);
      return sale?.payment_method === 'cod' && DELIVERED.includes(sale.fulfillment_status) ? [[id, pickableCents]] : [];
    }),
  );

/**
 * Call once money has gone to another of their orders, with what was open before: these were paid for as they left. What comes with its
 * share has covered them only until that.
 */
export function awaitOpenedAgain(
  cloud: Cloud,
  customerId: string,
  before: ReadonlyMap<string, number>,
  payment?: LedgerRow,
): void {
  const isNew = cloud.changes.some(({ row, operation }) => operation === 'create' && row.id === payment?.id);
  for (const [id, cents] of openPastDoor(cloud, customerId)) {
    // What has left in the same upload may have been covered by it.
    if (isNew && !cloud.changes.some(({ row }) => row.id === id)) continue;
    const sale = cloud.db.get('sales', id);
    if (sale && cents - (before.get(id) ?? 0) > ROUNDING_CENTS) awaitPaidAtDoor(cloud, sale, cloud.nowIso());
  }
}

/** Who runs the outlet has let it go unpaid, and reads of that if somebody else says so. */
function isLetGo(cloud: Cloud, { id, store_id }: Sale): boolean {
  const details = recordIn(cloud.db.get('transactions', id), 'metadata');
  const { decided_by } = asRecord(details[COD_DELIVERY_OVERRIDE_METADATA_KEY]);
  return canOverrideCodDelivery(membershipOf(cloud, store_id, firstText(decided_by) ?? '')?.role);
}

/** As it was handed over, a cheque that had bounced by then was worth nothing. Whoever took any other one is named for it. */
function owedUnsaid(cloud: Cloud, sale: Sale, handedOverAt: string): { cents: number; hadBounced: boolean } {
  const bounced = entriesNaming(cloud, sale.id).filter((row) => clearingOf(row) === 'bounced');
  const later = bounced.filter(
    ({ cheque_details, created_at }) => (firstText(asRecord(cheque_details).bounced_at) ?? created_at) > handedOverAt,
  );
  const isSaid = isCalledOff(sale) || isLetGo(cloud, sale);
  const coming = sumBy(later, ({ amount_cents }) => Math.abs(amount_cents));
  return {
    cents: isSaid ? 0 : openOrder(cloud, sale).pickableCents - coming,
    hadBounced: later.length < bounced.length,
  };
}

export function tellOfUnpaidAtDoor(cloud: Cloud, { store, by, news }: Gathered): void {
  for (const { record_id, at, due_at } of news) {
    const sale = cloud.db.get('sales', record_id);
    if (!sale) continue;
    const { cents, hadBounced } = owedUnsaid(cloud, sale, toIso(Date.parse(due_at) - ROWS_COME_WITHIN_MS));
    if (cents <= ROUNDING_CENTS) continue;
    const name = displayName(cloud, by);
    const why = hadBounced ? ', whose cheque had bounced' : '';
    tellOf(cloud, {
      store_id: store.id,
      by,
      type: 'unpaid_goods',
      subject: `Handed over before they were paid, by ${name}`,
      body: `These orders were to be paid at the door, and ${name} has handed them over for less. Their customers owe the rest now. Please ask them whether they have paid it.`,
      at,
      line: `${formatCurrency(cents, store.currency_code)} of order ${saleNumber(cloud, sale.id)}${why}`,
    });
  }
}

/** Whatever has changed of it since, such as the visit on which it was taken. */
function isJustTaken(cloud: Cloud, { id, created_at }: LedgerRow): boolean {
  const [first] = uploadsOf(cloud, 'credit_transactions', id);
  const heardAt = firstText(asRecord(first?.answer).server_timestamp) ?? created_at;
  return heardAt >= toIso(cloud.now() - ROWS_COME_WITHIN_MS);
}

/** Call once store credit has paid for the order. Whoever owes more than what is left of it had none: other goods are unpaid now. */
const hadCredit = (cloud: Cloud, order: Sale): boolean =>
  balanceOf(cloud, order.customer_id ?? '') <= openOrder(cloud, order).uncoveredCents + ROUNDING_CENTS;

/**
 * Tills share a payment out as they take it. Whoever lets an earlier one pay for an order at the door may be paid for that as well. But the
 * line may also have broken between the two.
 */
export function tellOfEarlierMoney(cloud: Cloud, payment: LedgerRow | undefined, saleId: string | null, cents: number) {
  const order = cloud.db.get('sales', saleId);
  if (order?.payment_method !== 'cod') return;
  if (payment ? isJustTaken(cloud, payment) : hadCredit(cloud, order)) return;
  const by = cloud.workerId;
  const name = displayName(cloud, by);
  tellOf(cloud, {
    store_id: order.store_id,
    by,
    type: 'unpaid_goods',
    subject: `Orders at the door, paid from earlier payments by ${name}`,
    body: `These orders were to be paid at the door, and ${name} has let money pay for them that had come in before. Please ask their customers whether they have paid at the door as well.`,
    at: cloud.nowIso(),
    line: `${formatCurrency(cents, order.currency)} of order ${saleNumber(cloud, order.id)}`,
  });
}

/**
 * Tills take all that they know to be due for an order at the door. That may be less by now: a cheque has bounced, or the order has grown.
 * But they name it only where it stands on an account already. A part that puts it there lets other money seem to pay the rest.
 */
export function tellOfPartAtDoor(cloud: Cloud, saleId: string | null, cents: number): void {
  const order = cloud.db.get('sales', saleId);
  if (order?.payment_method !== 'cod') return;
  const { pickableCents: dueCents, isOnAccount } = openOrder(cloud, order);
  if (isOnAccount || cents + ROUNDING_CENTS >= dueCents) return;
  const [taken, due] = [cents, dueCents].map((each) => formatCurrency(each, order.currency));
  tellOfMadeUp(cloud, {
    store_id: order.store_id,
    by: cloud.workerId,
    line: `only ${taken} of ${due} taken for order ${saleNumber(cloud, order.id)}, which is to be paid at the door`,
  });
}
