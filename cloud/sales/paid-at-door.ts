// An order at the door leaves once it is paid. The cloud takes it where only a part of the money has come, for its price may have changed
// since, or a cheque has bounced. Whoever keeps the rest could say so too, and its customer would owe that. So the cloud keeps how much other
// money of its customer had paid for it as it left. All the rest has to come as money of its own, and what paid for it pays for nothing else.

import { formatCurrency } from '#lib/money.ts';
import { quantityText, withoutDust } from '#lib/quantity.ts';
import { toIso } from '#lib/time.ts';
import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { clearingOf, creditRowBalanceAmount, movesBalanceSql } from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { grownSinceCents } from '#lib/trade/orders/booking-changes.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { centsWithStatus, type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY, canOverrideCodDelivery } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { save } from '../core/rows.ts';
import { entriesNaming } from '../customers/ledger.ts';
import { openOrder, openOrdersOfCustomer } from '../customers/open-orders.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { membershipOf } from '../members/access.ts';
import { displayName, heardAtOf } from '../members/members.ts';
import { type Gathered, gather, type News } from '../messages/gathered.ts';
import { tellOfMadeUp } from '../messages/made-up.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';
import { tellInVain } from './delivered-in-vain.ts';
import { costliestOf, ROUNDING_CENTS } from './lines.ts';
import { everTaken } from './order-packers.ts';
import { billedFor } from './order-stock.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

/** Of two orders, whether the first was on the account before the whole second one was. */
const CHARGED_BEFORE = `SELECT min(rowid) < (SELECT max(rowid) FROM credit_transactions
    WHERE transaction_id = ?2 AND type = 'debit' AND deleted_at IS NULL AND cause IS NOT 'order_changed')
  FROM credit_transactions WHERE transaction_id = ?1 AND type = 'debit'`;

const creditAtDoor = (cloud: Cloud, { id }: OpenOrder): number =>
  cloud.db.get('sale_tenders', id)?.credit_at_door_cents ?? 0;

/** Money that was taken for it, and is no share of it or of any other: where a cheque held all of it already, its till has taken that back. */
const paidBesideShares = (cloud: Cloud, sale_id: string): number =>
  sumBy(entriesNaming(cloud, sale_id), (entry) => {
    const shares = cloud.db.where('payment_allocations', { credit_transaction_id: entry.id, deleted_at: null });
    const isBeside = shares.some((share) => share.sale_id === sale_id) && !isBeyondSale(entry);
    return isBeside ? Math.max(0, 0 - creditRowBalanceAmount(entry) - centsWithStatus(shares, 'applied')) : 0;
  });

/** Taken for orders that have yet to come: it seems to pay others until then. */
const PAID_AHEAD = `SELECT total(0 - amount_cents) FROM credit_transactions paid WHERE customer_id = ? AND type IN ${PAYMENT_ENTRIES.list}
  AND ${movesBalanceSql('paid')} AND transaction_id NOT NULL AND NOT EXISTS (SELECT 1 FROM transactions WHERE id = paid.transaction_id)`;

/**
 * How much of it other money of its customer pays. That is the oldest order's, by its date. But what had paid for others before this one came
 * onto the account is no credit. Those that have yet to leave are asked about at their own door.
 */
function creditFor(cloud: Cloud, { customer_id }: Sale, { id, coveredCents }: OpenOrder): number {
  if (coveredCents <= 0 || !customer_id) return 0;
  const isToLeave = (other: OpenOrder) => {
    const sale = cloud.db.get('sales', other.id);
    return sale?.payment_method === 'cod' && !DELIVERED.includes(sale.fulfillment_status);
  };
  const owed = openOrdersOfCustomer(cloud, customer_id).filter((other) => other.id !== id && openCents(other) > 0);
  const taken = owed.filter((other) => !isToLeave(other) && cloud.db.number(CHARGED_BEFORE, other.id, id));
  const aheadCents = cloud.db.number(PAID_AHEAD, customer_id);
  return Math.max(0, coveredCents - paidBesideShares(cloud, id) - aheadCents - sumBy(taken, openCents));
}

/** Call once an order is handed over. Its payment may come right behind, and so may what says that there was none. */
export function awaitPaidAtDoor(cloud: Cloud, sale: Sale, at: string): void {
  const { id, store_id, payment_method } = sale;
  if (payment_method !== 'cod') return;
  const credit_at_door_cents = creditFor(cloud, sale, openOrder(cloud, sale));
  if (credit_at_door_cents > 0) save(cloud, 'sale_tenders', { id, credit_at_door_cents });
  const amount = grownUnheardCents(cloud, sale, 'fulfillment_status');
  const news = { kind: 'paid_at_door', record_id: id, store_id, user_id: cloud.workerId, at, amount };
  gather(cloud, news, ROWS_COME_WITHIN_MS);
}

/** Who runs the outlet has let it go unpaid, and reads of that if somebody else says so. */
function isLetGo(cloud: Cloud, { id, store_id }: Sale): boolean {
  const details = recordIn(cloud.db.get('transactions', id), 'metadata');
  const { decided_by } = asRecord(details[COD_DELIVERY_OVERRIDE_METADATA_KEY]);
  return canOverrideCodDelivery(membershipOf(cloud, store_id, firstText(decided_by) ?? '')?.role);
}

/** What each cheque that has bounced was to pay of the order, whether it names that or was shared out. */
function bouncedFor(cloud: Cloud, saleId: string): { cents: number; at: string }[] {
  const shares = cloud.db.where('payment_allocations', { sale_id: saleId, deleted_at: null }).flatMap((share) => {
    const entry = cloud.db.get('credit_transactions', share.credit_transaction_id);
    return entry && entry.transaction_id !== saleId ? [{ entry, cents: share.amount_cents }] : [];
  });
  const named = entriesNaming(cloud, saleId).map((entry) => ({ entry, cents: Math.abs(entry.amount_cents) }));
  return [...named, ...shares]
    .filter(({ entry }) => clearingOf(entry) === 'bounced')
    .map(({ entry, cents }) => ({
      cents,
      at: firstText(asRecord(entry.cheque_details).bounced_at) ?? entry.created_at,
    }));
}

/** What was there as it left, and is a share of it only since then, has paid nothing more. */
function sharedSince(cloud: Cloud, sale_id: string, handedOverAt: string): number {
  const shares = (['payment_allocations', 'use_credit_allocations'] as const).flatMap((table) =>
    cloud.db
      .where(table, { sale_id, status: 'applied', deleted_at: null })
      .filter((share) => heardAtOf(cloud, table, share) > handedOverAt),
  );
  const wasThere = (share: JsonRecord) => {
    const payment = cloud.db.get('credit_transactions', firstText(share.credit_transaction_id));
    return !payment || heardAtOf(cloud, 'credit_transactions', payment) <= handedOverAt;
  };
  return sumBy(
    shares.filter((share) => wasThere({ ...share })),
    (share) => share.amount_cents,
  );
}

/** What others have added to an order since whoever works on it had heard last: no till has asked for that. `field`: what it says now. */
export function grownUnheardCents(cloud: Cloud, { store_id, source }: Sale, field: string): number {
  const heardMs = Math.min(heardSinceMs(cloud, store_id), cloud.madeMsOf?.(field) ?? Infinity);
  return grownSinceCents(source, toIso(heardMs), cloud.workerId);
}

/** What was added unheard, as far as nobody has taken it for the order. Those who run the outlet read of it in place of its money. */
function notBroughtCents(cloud: Cloud, sale: Sale, { user_id: by, at, amount }: News): number {
  if (!amount) return 0;
  const taken = everTaken(cloud, sale);
  const missing = [...billedFor(cloud, sale)].flatMap(([product_id, quantity]) => {
    const base_quantity = withoutDust(quantity - (taken.get(product_id) ?? 0));
    return base_quantity > 0 ? { product_id, base_quantity } : [];
  });
  if (missing.length === 0) return 0;
  const goods = missing.map(
    ({ product_id, base_quantity }) =>
      `${quantityText(base_quantity)} × ${cloud.db.get('products', product_id)?.name} missing`,
  );
  tellInVain(cloud, sale, { by, at, what: goods.join(', ') });
  return Math.min(amount, costliestOf(cloud, sale.id, missing));
}

interface Owed {
  cents: number;
  why?: 'bounced' | 'waits';
}

/** What is missing of the money that was due as it was handed over. Whoever took a cheque that bounced later is named for it. */
function owedUnsaid(cloud: Cloud, sale: Sale, handedOverAt: string, notAskedCents: number): Owed {
  if (isCalledOff(sale) || isLetGo(cloud, sale)) return { cents: 0 };
  const order = openOrder(cloud, sale);
  const bounced = bouncedFor(cloud, sale.id);
  const later = bounced.filter(({ at }) => at > handedOverAt);
  const creditCents = Math.max(0, creditAtDoor(cloud, order) - sharedSince(cloud, sale.id, handedOverAt));
  const coveredSince = order.coveredCents - creditCents;
  const own = coveredSince > 0 ? Math.min(coveredSince, paidBesideShares(cloud, sale.id)) : 0;
  const dueCents = openCents(order) - notAskedCents;
  const cents = dueCents + coveredSince - own - sumBy(later, (cheque) => cheque.cents);
  if (later.length < bounced.length) return { cents, why: 'bounced' };
  return cents <= order.awaitingCents + ROUNDING_CENTS ? { cents, why: 'waits' } : { cents };
}

const WHY = { bounced: ', whose cheque had bounced', waits: ', whose cheque has yet to clear' };

export function tellOfUnpaidAtDoor(cloud: Cloud, { store, by, news }: Gathered): void {
  for (const each of news) {
    const { record_id, at, due_at } = each;
    const sale = cloud.db.get('sales', record_id);
    if (!sale) continue;
    const notAskedCents = notBroughtCents(cloud, sale, each);
    const { cents, why } = owedUnsaid(cloud, sale, toIso(Date.parse(due_at) - ROWS_COME_WITHIN_MS), notAskedCents);
    if (cents <= ROUNDING_CENTS) continue;
    const name = displayName(cloud, by);
    const words =
      why === 'waits'
        ? {
            subject: `Handed over for a cheque, by ${name}`,
            body: `These orders were to be paid at the door. A part of that is a cheque which has yet to clear. Please see whether it is there.`,
          }
        : {
            subject: `Handed over before they were paid, by ${name}`,
            body: `These orders were to be paid at the door, and ${name} has handed them over for less. Their customers owe the rest now. Please ask them whether they have paid it.`,
          };
    tellOf(cloud, {
      ...words,
      store_id: store.id,
      by,
      type: 'unpaid_goods',
      at,
      line: `${formatCurrency(cents, store.currency_code)} of order ${saleNumber(cloud, sale.id)}${why ? WHY[why] : ''}`,
    });
  }
}

interface MovedMoney {
  customerId: string;
  /** Null is what is owed on no order. */
  saleId: string | null;
  /** Null is store credit. */
  paymentId: string | null;
}

/** Whether a customer's store credit was used after a payment had come. */
const USED_SINCE = `SELECT EXISTS (SELECT 1 FROM use_credit_allocations used JOIN saved_answers sent ON sent.row_id = used.id
  WHERE used.customer_id = ?1 AND sent.rowid > (SELECT min(rowid) FROM saved_answers WHERE row_id = ?2))`;

/** Tills share a payment out as they take it, and use store credit before that. Until it is shared, it seems to pay the oldest order. */
function isJustTaken(cloud: Cloud, paymentId: string | null): boolean {
  const payment = cloud.db.get('credit_transactions', paymentId);
  if (payment?.recorded_by !== cloud.workerId) return false;
  if (cloud.db.number(USED_SINCE, payment.customer_id, payment.id)) return false;
  return heardAtOf(cloud, 'credit_transactions', payment) >= toIso(cloud.now() - ROWS_COME_WITHIN_MS);
}

/**
 * What is owed on each order that has left, and on all others where money that was there before may pay at a door. For the order that it
 * pays, all that is open is taken off: what a payment pays there, and leaves open on no other order, was spent already, or comes from nowhere.
 */
function owedBeside(cloud: Cloud, { customerId, saleId, paymentId }: MovedMoney): Map<string, number> {
  const isToDoor = cloud.db.get('sales', saleId)?.payment_method === 'cod';
  const isEarlier = isToDoor && !isJustTaken(cloud, paymentId);
  const orders = openOrdersOfCustomer(cloud, customerId);
  const centsOf = (order: OpenOrder): number => {
    const sale = cloud.db.get('sales', order.id);
    if (order.id === saleId) return isEarlier && paymentId ? 0 - sumBy(orders, openCents) : 0;
    const hasLeft = sale?.payment_method === 'cod' && DELIVERED.includes(sale.fulfillment_status);
    if (hasLeft) return openCents(order) + Math.max(0, order.coveredCents - creditAtDoor(cloud, order));
    return isEarlier ? openCents(order) : 0;
  };
  return new Map(orders.map((order) => [order.id, centsOf(order)]));
}

/** `move` gives money of the customer's account to an order. Whoever takes what has paid for others may be paid for that at a door. */
export function moveMoney(cloud: Cloud, moved: MovedMoney, move: () => void): void {
  const before = owedBeside(cloud, moved);
  move();
  const after = owedBeside(cloud, moved);
  const by = cloud.workerId;
  const name = displayName(cloud, by);
  for (const id of new Set([...before.keys(), ...after.keys()])) {
    const sale = cloud.db.get('sales', id);
    const cents = (after.get(id) ?? 0) - (before.get(id) ?? 0);
    if (!sale || cents <= ROUNDING_CENTS) continue;
    tellOf(cloud, {
      store_id: sale.store_id,
      by,
      type: 'unpaid_goods',
      subject: `Earlier payments, used for other orders by ${name}`,
      body: `${name} has let money that had come in before pay for an order. It may have paid for others, which are owed again now. Please ask the customers of these orders what they have paid, and to whom.`,
      at: cloud.nowIso(),
      line: `${formatCurrency(cents, sale.currency)} of order ${saleNumber(cloud, id)}`,
    });
  }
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

/** Call once a wallet has paid a part of an order at the door, and so put it on an account. The rest is asked for there, unless credit pays it. */
export function tellOfCreditAtDoor(cloud: Cloud, sale: Sale): void {
  const cents = sale.payment_method === 'cod' ? creditFor(cloud, sale, openOrder(cloud, sale)) : 0;
  if (cents <= ROUNDING_CENTS) return;
  const name = displayName(cloud, cloud.workerId);
  tellOf(cloud, {
    store_id: sale.store_id,
    by: cloud.workerId,
    type: 'unpaid_goods',
    subject: `Orders to be paid at the door that store credit has paid, by ${name}`,
    body: `A wallet has paid a part of these orders, and what their customers had on their account the rest. Please ask them whether they have paid that to ${name} as well.`,
    at: cloud.nowIso(),
    line: `${formatCurrency(cents, sale.currency)} of order ${saleNumber(cloud, sale.id)}`,
  });
}
