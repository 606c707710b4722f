// Whoever has left an outlet may still hold what they sold there, on a device that had no line until now. It is taken
// as they made it, and those who run the outlet read what came.

import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { HOUR_MS, MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { asRecord, firstText, type JsonRecord, statusWord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { findDevice } from '../../devices/admission.ts';
import { type Actor, can, membershipOf } from '../../members/access.ts';
import { displayName, othersInCharge } from '../../members/members.ts';
import { tellOfEarlierWork } from '../../messages/earlier-work.ts';
import { gather, type News } from '../../messages/gathered.ts';
import { tellOf } from '../../messages/send.ts';
import { isReturn, isVoided, returnedSaleId } from '../../sales/returns.ts';
import { type AuthoredOperation, type Operation, rowIdOf } from './operation.ts';

const ORDERS = ['sales', 'orders', 'order_cancellations'];

const transactionOf = ({ payload }: Operation): JsonRecord => asRecord(payload.transaction ?? payload);

function saleIdOf(operation: Operation): string | null {
  const { entityType, payload } = operation;
  const sent = transactionOf(operation);
  if (entityType === 'transactions')
    return isReturn(sent) ? returnedSaleId(sent) : firstText(sent.id, rowIdOf(operation));
  if (ORDERS.includes(entityType)) return firstText(payload.sale_id) ?? rowIdOf(operation);
  if (entityType === 'inventory')
    return firstText(asRecord(payload.metadata).originalTransactionId, payload.reference_id);
  return firstText(payload.sale_id, payload.transaction_id);
}

/** A sale of theirs, its goods and money, and its customer, who comes first. */
export function isOfOwnSale(cloud: Cloud, seller: Actor, operation: Operation): boolean {
  const { entityType, kind } = operation;
  if (entityType === 'customers') return kind === 'create';
  const sale = cloud.db.get('transactions', saleIdOf(operation));
  const sent = transactionOf(operation);
  if (!sale) return entityType === 'transactions' && kind !== 'delete' && !isReturn(sent);
  const isTheirs = sale.store_id === seller.store.id && [seller.userId, null].includes(sale.cashier_id);
  const undoes = entityType === 'transactions' && isVoided(sent) && !isVoided(sale);
  return isTheirs && (!undoes || can(seller, 'sales:void'));
}

/** Longer than it takes to be paid, and to hear of another job. */
const LONGEST_PAYMENT_MS = HOUR_MS;

const PAST_SQL =
  'SELECT * FROM past_rights WHERE member_id = ? AND held_until <= ? ORDER BY held_until DESC, rowid DESC';

/**
 * Somebody may be given a job without sales while a customer pays. They finish that one sale, which is judged by what
 * they held as it was begun. Answers when that was, or null.
 */
export function begunMsOf(cloud: Cloud, member: Row<'store_members'>, operation: Operation, madeMs: number) {
  const { entityType, payload, clockAheadMs } = operation;
  const [past] = cloud.db.all<Row<'past_rights'>>(PAST_SQL, member.id, toIso(madeMs));
  const heldUntilMs = parseTimeMs(past?.held_until) ?? -Infinity;
  const saleId = saleIdOf(operation);
  if (!past || !saleId || madeMs - heldUntilMs > LONGEST_PAYMENT_MS) return null;
  if (!past.last_sale_id) {
    const begunMs = (parseTimeMs(payload.begun_at) ?? Infinity) - clockAheadMs;
    if (entityType !== 'transactions' || begunMs > heldUntilMs || cloud.db.get('transactions', saleId)) return null;
    save(cloud, 'past_rights', { id: past.id, last_sale_id: saleId });
  } else if (past.last_sale_id !== saleId) return null;
  return heldUntilMs - 1;
}

function tradeOf(authored: AuthoredOperation): string | null {
  const { entityType, actor } = authored;
  const sent = transactionOf(authored);
  const amount = formatCurrency(Math.abs(Number(sent.total_cents ?? sent.amount_cents)), actor.store.currency_code);
  if (entityType === 'credit_transactions') {
    const type = statusWord(sent.type);
    return ['payment', 'cheque'].includes(type) ? `${type} of ${amount}` : null;
  }
  if (entityType !== 'transactions') return null;
  const id = rowIdOf({ ...authored, payload: sent });
  const what = isReturn(sent) ? 'return' : isVoided(sent) ? 'void' : 'sale';
  return `${what} #${orderNumber(id, firstText(sent.payment_ref))}, ${amount}`;
}

function lineOf(authored: AuthoredOperation): string | null {
  const what = tradeOf(authored);
  const at = firstText(transactionOf(authored).created_at, authored.madeAt);
  return what && `${formatStoreDateTime(at, authored.actor.store.timezone)}: ${what}`;
}

const OTHER_WORK: Record<string, string> = {
  customers: 'entry or change of a customer',
  order_cancellations: 'cancellation of an order',
  orders: 'change of an order',
  products: 'change of a product',
  sales: 'change of an order',
  store_product_sell_options: 'change of a price',
  store_settings: "change of the outlet's settings",
};

/** Goods and debts that belong to a sale are told with it. */
function otherLineOf({ cloud, entityType, payload, actor: { store }, madeAt }: AuthoredOperation): string | null {
  const cents = Number(payload.amount_cents);
  const goods = entityType === 'inventory' && !cloud.db.get('transactions', firstText(payload.reference_id));
  const product = goods && cloud.db.get('products', firstText(payload.product_id));
  const offAccount = entityType === 'credit_transactions' && cents < 0;
  const what = offAccount
    ? `${formatCurrency(-cents, store.currency_code)} off a customer's account`
    : product
      ? `change of the stock of ${product.name}`
      : OTHER_WORK[entityType];
  return what ? `${formatStoreDateTime(madeAt, store.timezone)}: ${what}` : null;
}

function tellAsLate(cloud: Cloud, store_id: string, by: string, line: string): void {
  const name = displayName(cloud, by);
  const since =
    membershipOf(cloud, store_id, by)?.status === 'active'
      ? `${name} has other rights at this outlet now.`
      : `The access of ${name} to this outlet has ended.`;
  tellOf(cloud, {
    store_id,
    by,
    type: 'late_sales',
    subject: `Late sales by ${name}`,
    body: `${since} This was done before that, on a device without a network, and has arrived only now. It counts. Please see whether it is right.`,
    line,
  });
}

/** Call with what somebody did who has left since, or could not do it any more, whoever sends it. */
export function tellOfLateWork(authored: AuthoredOperation): void {
  const line = lineOf(authored) ?? otherLineOf(authored);
  if (line) tellAsLate(authored.cloud, authored.actor.store.id, authored.actor.userId, line);
}

/** What Sales Reps are paid by, besides what they sell and deliver. */
function workOf({ cloud, entityType, payload }: AuthoredOperation): string | null {
  if (entityType === 'agent_duty_sessions') return 'start of a working day';
  if (entityType === 'customers') return `new customer ${firstText(payload.name)}`;
  if (entityType === 'agent_visits') {
    const customer = cloud.db.get('customers', survivorId(cloud, firstText(payload.customer_id)));
    return `visit to ${customer?.name ?? 'a customer'}`;
  }
  return null;
}

/** A shop that is open past midnight counts its drawer when it closes. */
const COUNTED_AFTER_MS = HOUR_MS;

/** Longer than a till takes to send what it has kept. */
const SENT_WITHIN_MS = 10 * MINUTE_MS;

/** Nobody can prove when a till without a network has sold something. */
function noteEarlierCash(authored: AuthoredOperation, time: string | null): void {
  const { cloud, actor, entityType } = authored;
  const madeMs = parseTimeMs(time) ?? Infinity;
  const { id: store_id, timezone } = actor.store;
  const isCash = ['transactions', 'credit_transactions'].includes(entityType);
  if (!isCash || cloud.now() - madeMs < COUNTED_AFTER_MS) return;
  const at = toIso(madeMs);
  if (formatStoreDate(at, timezone) === formatStoreDate(cloud.nowIso(), timezone)) return;
  const record_id = `${entityType}:${firstText(transactionOf(authored).id) ?? rowIdOf(authored)}`;
  const [user_id, about] = [actor.userId, cloud.deviceKey ?? ''];
  gather(cloud, { kind: 'earlier_cash', record_id, store_id, user_id, about, at }, SENT_WITHIN_MS);
}

const IN_CASH = `SELECT at, cents FROM money_movements
  WHERE place IN ('drawer', 'rep') AND sale_id = @sale AND entry_id IS @entry`;

/** Devices choose the ids: a payment may have that of a sale. */
function cashOf({ db }: Cloud, record: string): { at: string; cents: number }[] {
  const [table, id] = [record.slice(0, record.indexOf(':')), record.slice(record.indexOf(':') + 1)];
  const entry = table === 'credit_transactions' ? id : null;
  return db.all(IN_CASH, { sale: (entry && db.get('credit_transactions', entry)?.transaction_id) ?? id, entry });
}

/** What a till without a network has sold on earlier days raises their "Cash to count", which may be counted already. */
export function tellOfEarlierCash(cloud: Cloud, news: News[]): void {
  const [first] = news;
  const store = cloud.db.get('stores', first?.store_id);
  if (!first || !store) return;
  const dayOf = (time: string) => formatStoreDate(time, store.timezone);
  const cash = news.flatMap(({ record_id, at }) =>
    cashOf(cloud, record_id).filter((movement) => dayOf(movement.at) === dayOf(at)),
  );
  cash.sort((a, b) => a.at.localeCompare(b.at));
  const lines = [...Map.groupBy(cash, ({ at }) => dayOf(at))].flatMap(([day, moved]) => {
    const cents = sumBy(moved, (movement) => movement.cents);
    return cents > 0 ? [`${day}: ${formatCurrency(cents, store.currency_code)} more`] : [];
  });
  if (lines.length === 0) return;
  const name = displayName(cloud, first.user_id);
  const till = findDevice(cloud, store.id, first.about)?.device_name ?? 'Their till';
  const deed = {
    store_id: store.id,
    by: first.user_id,
    type: 'earlier_cash',
    subject: `More cash for earlier days, from ${name}`,
    body: `${till} had no network and has only now sent what ${name} sold on these days. So there was more cash to count, in the drawer or with ${name}. If you have counted it already, please see whether this money was there.`,
    line: lines.join('\n'),
  };
  tellOf(cloud, deed, othersInCharge(cloud, store.id, first.user_id));
}

/**
 * The drawer of that day was counted without it, and today's is not expected to hold its cash. Sales Reps are paid by the
 * day on which they visit and bring in customers. `time` is when it counts.
 */
export function tellOfEarlierDay(authored: AuthoredOperation, time: string | null): void {
  const inWords = () => tradeOf(authored) ?? workOf(authored);
  if (!tellOfEarlierWork(authored.cloud, authored.actor, time, inWords)) noteEarlierCash(authored, time);
}

/**
 * A shared till can't prove who had signed in on it without a network, so whoever is named reads what counts as theirs. Call
 * with a new sale or payment as it is saved. The cash of a visit is expected from its rep.
 */
export function tellNamed(authored: AuthoredOperation, visitId: string | null, ...by: (string | null)[]): void {
  const visit = authored.cloud.db.get('agent_visits', visitId);
  for (const userId of new Set([...by, visit?.agent_user_id]))
    if (userId && userId !== authored.actor.userId) tellAsTheirs(authored, userId);
}

function tellAsTheirs(authored: AuthoredOperation, sellerId: string): void {
  const { cloud, actor } = authored;
  const line = lineOf(authored);
  const seller = membershipOf(cloud, actor.store.id, sellerId);
  if (!line || !seller) return;
  const name = displayName(cloud, actor.userId);
  // No message reaches somebody who has left.
  if (seller.status !== 'active') {
    tellAsLate(cloud, actor.store.id, sellerId, `${line}, says ${name}`);
    return;
  }
  const deed = {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'named_sales',
    subject: `Sales in your name, sent by ${name}`,
    body: `These count as yours, and what was taken on a visit of yours is expected from you. If you sold without a network, all is well. If one of them isn't yours, tell whoever runs the outlet.`,
    line,
  };
  tellOf(cloud, deed, [seller]);
}

/** A customer with what they owe or have left here. */
function accountText({ actor }: AuthoredOperation, { name, phone, credit_balance_cents: cents }: Row<'customers'>) {
  const amount = formatCurrency(Math.abs(cents), actor.store.currency_code);
  return `${name} (${phone ?? 'no phone'}) ${cents > 0 ? `owed ${amount}` : `had ${amount} of store credit`}`;
}

/** Tills find a customer by their phone, so with another one the account may be somebody else's. Call before it is saved. */
export function tellOfOtherPhone(authored: AuthoredOperation, customer: Row<'customers'>, edited: JsonRecord): void {
  const { cloud, actor } = authored;
  const isSame = !customer.phone || customerPhonesMatch(customer.phone, firstText(edited.phone));
  if (isSame || customer.credit_balance_cents === 0) return;
  const name = displayName(cloud, actor.userId);
  const deed = {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'other_phone',
    subject: `Phone numbers of customers changed by ${name}`,
    body: `Whoever has the new number is now taken for the customer, with their store credit or debt. Please see whether it is still the same person.`,
    line: `${accountText(authored, customer)}, now ${edited.name} (${edited.phone ?? 'no phone'})`,
  };
  tellOf(cloud, deed, othersInCharge(cloud, actor.store.id, actor.userId));
}

/** Whoever gives one customer another's phone pays the debt of one with the money of the other. */
export function tellOfJoinedAccounts(authored: AuthoredOperation, ...customers: Row<'customers'>[]): void {
  const { cloud, actor } = authored;
  if (customers.some((customer) => customer.credit_balance_cents === 0)) return;
  const name = displayName(cloud, actor.userId);
  const deed = {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'joined_accounts',
    subject: `Customers' accounts joined by ${name}`,
    body: `${name} gave a customer the phone number of another one, so the two are one customer now. Their accounts are one too. Please see whether they really are the same person.`,
    line: customers.map((customer) => accountText(authored, customer)).join('; '),
  };
  tellOf(cloud, deed, othersInCharge(cloud, actor.store.id, actor.userId));
}
