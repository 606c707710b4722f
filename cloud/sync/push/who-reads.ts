// Who reads of an upload beside its sender: those who run the outlet, and whoever is named in it.

import { formatCurrency } from '#lib/money.ts';
import { quantityText, withoutDust } from '#lib/quantity.ts';
import { MINUTE_MS, toIso } from '#lib/time.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { countIn } from '#lib/trade/goods/stock-count.ts';
import { withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { CLEARING_STEPS, clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { DELIVERED, isAtOrPast, knownStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { timeHere } from '../../core/device-clock.ts';
import type { Row } from '../../core/tables.ts';
import { type Actor, membershipOf } from '../../members/access.ts';
import { displayName, isReadAbout, joinSenders, uploadsOf } from '../../members/members.ts';
import { isJustHeard } from '../../messages/earlier-figures.ts';
import { tellOfEarlierPay } from '../../messages/earlier-pay.ts';
import { stockText, tellOfEarlierWork } from '../../messages/earlier-work.ts';
import { tellOfMadeUp } from '../../messages/made-up.ts';
import { valueText } from '../../messages/overruled.ts';
import { saleNumber } from '../../messages/sale-number.ts';
import { tellOf } from '../../messages/send.ts';
import { tellInVain } from '../../sales/delivered-in-vain.ts';
import type { ShareTable } from '../../sales/payment-shares.ts';
import { isReturn, isVoided } from '../../sales/returns.ts';
import { isCalledOff } from '../../sales/sale-state.ts';
import { explainTaken } from '../../sales/taken-for-orders.ts';
import { termsInWords, wayInWords } from '../../sales/terms-in-words.ts';
import { isForLater } from '../../sales/transactions.ts';
import { floorId } from '../../stock/locations.ts';
import { isMadeInAbsence } from './authors.ts';
import { isEveryday } from './everyday-work.ts';
import {
  type AuthoredOperation,
  cameBackMerged,
  type NeededRight,
  requestHash,
  rowIdOf,
  sentIdOf,
  sentRowOf,
} from './operation.ts';
import { saleIdOf } from './own-sales.ts';

export interface Standing {
  store_id: string | null;
  merchant_id?: string | null;
}

/** A product is the whole business's. */
export const standsHere = (standing: Standing | undefined, store: Row<'stores'>): boolean =>
  standing !== undefined &&
  (standing.store_id === store.id || (!!standing.merchant_id && standing.merchant_id === store.merchant_id));

/** A row may name no more than it changes, so its amount is read from what stands here. */
function entryOf(authored: AuthoredOperation): JsonRecord {
  const { cloud, entityType } = authored;
  const sent = sentRowOf(authored);
  if (entityType !== 'credit_transactions' && entityType !== 'transactions') return sent;
  const known = cloud.db.get(entityType, rowIdOf({ ...authored, payload: sent }));
  const isOther = known?.store_id !== authored.actor.store.id || (isReturn(sent) && !isReturn(known));
  return isOther ? sent : { ...sent, ...known };
}

const isSaidLetGo = ({ metadata }: JsonRecord): boolean =>
  Boolean(asRecord(metadata)[COD_DELIVERY_OVERRIDE_METADATA_KEY]);

const letGoText = (cloud: Cloud, orderId: string): string => `order ${saleNumber(cloud, orderId)}, handed over unpaid`;

export function tradeOf(authored: AuthoredOperation, entry = entryOf(authored)): string | null {
  const { cloud, entityType, kind, actor } = authored;
  const sent = sentRowOf(authored);
  const amount = formatCurrency(Math.abs(Number(entry.total_cents ?? entry.amount_cents)), actor.store.currency_code);
  if (entityType === 'credit_transactions') {
    const type = statusWord(entry.type);
    const customer = cloud.db.get('customers', firstText(entry.customer_id));
    // Else it would read as one cheque more.
    const said = clearingOf({ ...entry, cheque_details: sent.cheque_details ?? entry.cheque_details });
    const step = CLEARING_STEPS.slice(1).find((each) => each === said);
    return ['payment', 'cheque'].includes(type)
      ? `${type} of ${amount}${customer ? ` from ${customer.name}` : ''}${step ? `, ${step}` : ''}`
      : null;
  }
  const order = ['sales', 'orders'].includes(entityType) && cloud.db.get('sales', saleIdOf(authored));
  const isLetGo = isSaidLetGo(sent);
  if (order && isLetGo) return letGoText(cloud, order.id);
  if (entityType !== 'transactions' || kind === 'delete') return null;
  const id = rowIdOf({ ...authored, payload: sent });
  const number = saleNumber(cloud, id, firstText(sent.payment_ref));
  // Whoever has booked an order knows that it is theirs, but not that they are said to have its money.
  const isPaidSince = asRecord(entry.metadata).paidAt && statusWord(sent.payment_status) === 'completed';
  const isSale = !isReturn(sent) && !isVoided(sent);
  if (isSale && isPaidSince) return `payment of ${amount} for order ${number}`;
  const sold = isForLater(asRecord(entry.metadata)) ? 'order' : 'sale';
  const what = isReturn(sent) ? 'return' : isVoided(sent) ? 'void' : sold;
  return `${what} ${number}, ${amount}${isSale && isLetGo ? ', handed over unpaid' : ''}`;
}

/** What else was done, and to what: it may be gone, or still to come. */
const OTHER_WORK: Record<string, [done: string, unnamed?: string]> = {
  agent_duty_sessions: ['working day'],
  agent_visits: ['visit to', 'a customer'],
  customers: ['entry or change of', 'a customer'],
  global_units: ['entry of a unit'],
  order_cancellations: ['cancellation of', 'an order'],
  orders: ['change of', 'an order'],
  product_price_tiers: ['change of a price of', 'a product'],
  product_uom_stacks: ['change of a price of', 'a product'],
  product_categories: ['change of a shelf label'],
  product_images: ['change of', 'a product'],
  products: ['change of', 'a product'],
  sales: ['change of', 'an order'],
  store_product_sell_options: ['change of a price of', 'a product'],
  store_products: ['change of what the outlet sells'],
  store_settings: ["change of the outlet's settings"],
  transactions: ['removal of', 'an order'],
};

function namedIn(authored: AuthoredOperation, unnamed: string): string | null {
  const { db } = authored.cloud;
  const sent = sentRowOf(authored);
  // What was refused may name no record at all.
  const recordId = sentIdOf(authored, sent);
  if (!recordId) return null;
  if (unnamed === 'an order') return `order ${saleNumber(authored.cloud, firstText(sent.sale_id) ?? recordId)}`;
  if (unnamed === 'a product') {
    const product = db.get('products', firstText(sent.product_id, recordId));
    return firstText(standsHere(product, authored.actor.store) && product?.name, sent.name);
  }
  const visited = db.get('agent_visits', recordId)?.customer_id;
  return firstText(db.get('customers', firstText(sent.customer_id, visited, recordId))?.name, sent.name);
}

/** A change by hand may name a sale too, but is stored without the word for one. Those of their own sale are told with it. */
function goodsText(authored: AuthoredOperation): string | undefined {
  const { cloud, payload, id, found } = authored;
  // Under the id that it gives may stand what somebody else has moved.
  const movedId = firstText(found.get('movedId'), payload.adjustment_id, id);
  const moved = cloud.db.get('inventory_adjustments', movedId);
  const count = countIn(payload);
  const isOfSale = !count && moved?.reference_type && moved.reference_id === firstText(payload.reference_id);
  const sale = isOfSale ? cloud.db.get('transactions', moved.reference_id) : undefined;
  const product = cloud.db.get('products', firstText(payload.product_id, moved?.product_id));
  if (!product || (sale && sale.cashier_id === moved?.adjusted_by)) return undefined;
  const change = Number(payload.quantity_change ?? payload.delta);
  // A line that was left at the record.
  if (!count && change === 0) return undefined;
  // Whatever its row says that it changes, the place holds what was counted.
  const text = count
    ? `count of the stock: ${quantityText(count.quantity)} × ${product.name}`
    : stockText(cloud, product.name, change, moved?.location_id);
  return sale ? `${text}, for order ${saleNumber(cloud, sale.id)}` : text;
}

/** What a payment has paid is told with it, unless somebody changes that afterwards, be it by the same row. */
function isShareChanged(authored: AuthoredOperation): boolean {
  const { cloud, entityType, kind } = authored;
  if (!entityType.endsWith('_allocations')) return false;
  const share = cloud.db.get(entityType as ShareTable, sentIdOf(authored, sentRowOf(authored)));
  return kind !== 'create' || (share !== undefined && share.version > 1);
}

/** Goods and debts that belong to a sale are told with it. */
function otherWorkOf(authored: AuthoredOperation): string | undefined {
  const { cloud, entityType, kind, payload, actor, found } = authored;
  const { amount_cents, transaction_id, customer_id } = entryOf(authored);
  const spentCents = found.get('spentCredit');
  const cents = Number(spentCents ?? amount_cents);
  const saleId = firstText(transaction_id);
  const isByHand = entityType === 'credit_transactions' && (cents < 0 || !saleId || !isJustHeard(cloud, saleId));
  const amount = formatCurrency(Math.abs(cents), actor.store.currency_code);
  const customer = cloud.db.get('customers', firstText(customer_id))?.name ?? 'a customer';
  if (spentCents || (entityType === 'use_credit_allocations' && kind === 'create'))
    return `${amount} of ${customer}'s store credit spent`;
  if (isByHand) return `${amount} ${cents < 0 ? 'off' : 'put on'} ${customer}'s account`;
  if (isShareChanged(authored)) return 'change of what a payment has paid';
  if (entityType === 'inventory') return goodsText(authored);
  const stage = ['sales', 'orders'].includes(entityType) && knownStage(firstText(payload.fulfillment_status));
  if (stage) return `order ${saleNumber(cloud, rowIdOf(authored))}, ${stage}`;
  const byCardCents = entityType === 'sales' && firstNumber(asRecord(payload.metadata).card_paid_cents);
  if (byCardCents) {
    const paid = formatCurrency(byCardCents, actor.store.currency_code);
    return `order ${saleNumber(cloud, rowIdOf(authored))}, ${paid} paid by card`;
  }
  const [done, unnamed] = OTHER_WORK[entityType] ?? [];
  return done && unnamed ? `${done} ${namedIn(authored, unnamed) ?? unnamed}` : done;
}

export const workInWords = (authored: AuthoredOperation): string | undefined =>
  tradeOf(authored) ?? otherWorkOf(authored);

/** What whoever has sold it, or was paid, may be asked about later. */
export function termsOf(authored: AuthoredOperation, said = entryOf(authored)): string {
  const { cloud, actor, entityType, found } = authored;
  const entry: JsonRecord = { ...said, id: rowIdOf({ ...authored, payload: sentRowOf(authored) }) };
  if (entityType === 'transactions') return termsInWords(cloud, actor.store, entry as Row<'transactions'>);
  if (entityType !== 'credit_transactions' || statusWord(entry.type) !== 'payment') return '';
  const { tender } = withFactsFromNotes(entityType, entry);
  const way = wayInWords(cloud, firstText(tender) ?? 'cash', entry as Row<'credit_transactions'>);
  const spentCents = Number(found.get('spentCredit') ?? 0);
  const spent = spentCents > 0 && `beside ${formatCurrency(spentCents, actor.store.currency_code)} of store credit`;
  return [way, spent].map((term) => (term ? `, ${term}` : '')).join('');
}

/** What was done, and when: by the right time, whatever the clock of the device said. */
export function workOf(authored: AuthoredOperation): { line: string; at: string } | null {
  const { cloud, madeAt, clockAheadMs, entityType, found } = authored;
  const payment = entityType === 'transactions' && found.get('payment');
  // Its till had not heard that the order has come onto an account, was paid or called off, and so sends it as paid.
  if (payment) {
    const paid = { ...authored, entityType: 'credit_transactions', payload: asRecord(payment), clockAheadMs: 0 };
    const [work, sent] = [workOf(paid), sentRowOf(authored)];
    // A pesewa of it does not hide who is said to have let the rest go.
    const orderId = rowIdOf({ ...authored, payload: sent });
    return work && isSaidLetGo(sent) ? { ...work, line: `${work.line}; ${letGoText(cloud, orderId)}` } : work;
  }
  const trade = tradeOf(authored);
  const line = trade ? `${trade}${termsOf(authored)}` : otherWorkOf(authored);
  const time = trade ? firstText(sentRowOf(authored).created_at, madeAt) : madeAt;
  return line ? { line, at: timeHere(cloud, time, clockAheadMs) } : null;
}

/** Whoever sends a colleague's change can have typed something else into it. Call once it is saved. */
function savedWorkOf(authored: AuthoredOperation): { line: string; at: string } | null {
  const { cloud, actor } = authored;
  const work = workOf(authored);
  const set = cloud.edited.flatMap(({ table, field, won: row }) => {
    const [word, text] = [fieldWord(field), valueText(cloud, actor.store.id, { table, field, row })];
    return field === 'deleted_at' ? [] : row[field] === null ? `no ${word}` : text ? `${word} ${text}` : word;
  });
  return work && set.length > 0 ? { ...work, line: `${work.line} (${[...new Set(set)].join(', ')})` } : work;
}

function tellAsLate({ cloud, actor }: AuthoredOperation, by: string, work: { line: string; at: string }): void {
  const store_id = actor.store.id;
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
    body: `${since} This was done on a device without a network, and has arrived only now. It counts. Please see whether it is right.`,
    ...work,
  });
}

/** Call with what somebody did who has left since, or could not do it any more, whoever sends it. */
export function tellOfLateWork(authored: AuthoredOperation): void {
  const work = savedWorkOf(authored);
  if (work) tellAsLate(authored, authored.actor.userId, work);
}

/**
 * Call with a stage that came too late. Whoever packs or delivers without a network can't hear that the order was called off:
 * its goods are back on record, but lie packed, or its customer has them. Who cancels a packed order knows of those.
 */
export function tellOfDeliveredInVain(authored: AuthoredOperation): void {
  const { cloud, actor, worker, payload, madeAt, clockAheadMs } = authored;
  const order = cloud.db.get('sales', saleIdOf(authored));
  if (!order || !isCalledOff(order)) return;
  const stage = knownStage(firstText(payload.fulfillment_status)) ?? 'placed';
  const wasPacked = Boolean(asRecord(cloud.db.get('transactions', order.id)?.metadata).stockCapturedAt);
  if (!DELIVERED.includes(stage) && (wasPacked || !isAtOrPast(stage, 'packed'))) return;
  explainTaken(cloud, order.id, worker.userId);
  const what = `called off, ${formatCurrency(order.total_cents, actor.store.currency_code)}`;
  tellInVain(cloud, order, { by: worker.userId, at: timeHere(cloud, madeAt, clockAheadMs), what });
}

/**
 * Call with a sale, a return or a payment. `time` is when it counts: today's drawer is not expected to hold its cash.
 * `onVisit`: a sale by which a Sales Rep is paid.
 */
export function tellOfEarlierDay(
  authored: AuthoredOperation,
  time: string | null,
  onVisit?: Row<'transactions'>,
): void {
  const { cloud, worker } = authored;
  const inWords = () => tradeOf(authored);
  if (onVisit)
    tellOfEarlierPay(cloud, worker, { paidBy: 'order', id: onVisit.id, time, inWords, madeBy: onVisit.cashier_id });
  else tellOfEarlierWork(cloud, worker, { time, inWords });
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

/**
 * A shared till keeps what its sender may not do for whoever it names, and sends it once they have signed in. A colleague could
 * have written it there, in a backup of the till.
 */
export function writerOf({ cloud, actor, authorToken, id }: AuthoredOperation, caller: Actor): Actor {
  const isUnproven = actor.userId === caller.userId && !authorToken;
  const userId = isUnproven ? cloud.db.get('unproven_rows', id)?.user_id : null;
  return userId ? { ...caller, userId } : caller;
}

/**
 * Call with whatever was saved. What a colleague may have written in somebody's name that person knows best: all that counts as the
 * owner's, of which nobody else reads, and of others all but what comes every day. Of their sales without a proof they read each.
 */
export function tellAuthor(authored: AuthoredOperation, caller: Actor, needed: NeededRight | null): void {
  const { cloud, actor, worker } = authored;
  const writer = worker === actor ? writerOf(authored, caller) : caller;
  if (worker.userId === writer.userId) return;
  const { cashier_id, recorded_by } = sentRowOf(authored);
  const isUnproven = writer !== caller && [cashier_id, recorded_by].includes(worker.userId);
  const isKnown =
    isReadAbout(cloud, actor.store.id, worker.userId) && !isUnproven && !isMadeInAbsence(cloud, caller, authored);
  if (isKnown && isEveryday(authored, writer, needed)) return;
  tellAsTheirs({ ...authored, actor: { ...writer, store: actor.store } }, worker.userId);
}

function tellAsTheirs(authored: AuthoredOperation, sellerId: string): void {
  const { cloud, actor, found } = authored;
  const work = savedWorkOf(authored);
  const seller = membershipOf(cloud, actor.store.id, sellerId);
  const told = `told ${sellerId}`;
  if (!work || !seller || found.has(told)) return;
  found.set(told, true);
  const name = displayName(cloud, actor.userId);
  // No message reaches somebody who has left.
  if (seller.status !== 'active') {
    // It may have waited here since a colleague wrote it.
    cloud.asSentBy(joinSenders(actor.userId, cloud.sentBy), () => tellAsLate(authored, sellerId, work));
    return;
  }
  const deed = {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'named_sales',
    subject: `Sales in your name, sent by ${name}`,
    body: `These count as yours, and what was taken on a visit of yours is expected from you. If you sold without a network, all is well. If one of them isn't yours, tell whoever runs the outlet.`,
    ...work,
  };
  tellOf(cloud, deed, [seller]);
}

/** Movements have met a count in between, or a count has met movements. */
const MET_BETWEEN = `SELECT 1 FROM inventory_adjustments other JOIN inventory_adjustments moved ON moved.id = @id
  WHERE other.product_id = moved.product_id AND other.store_id = moved.store_id AND coalesce(other.location_id, @floor) = coalesce(moved.location_id, @floor)
    AND other.created_at > @from AND other.created_at <= @to AND other.quantity_change <> 0
    AND other.reference_id IS NOT moved.reference_id AND 'count' IN (other.reference_type, moved.reference_type)`;

/** Whether it matters that somebody says another time of goods: some minutes are nothing, unless a count lies in them. */
export function hasMetBetween(cloud: Cloud, moved: Row<'inventory_adjustments'>, saidMs: number): boolean {
  const [from = '', to = ''] = [moved.created_at, toIso(saidMs)].sort();
  if (Date.parse(to) - Date.parse(from) < MINUTE_MS) return false;
  return cloud.db.first(MET_BETWEEN, { id: moved.id, floor: floorId(String(moved.store_id)), from, to }) !== undefined;
}

/** As it came first. Of a count that others have followed no figure stands anywhere. */
function savedAs(authored: AuthoredOperation, known: Row<'inventory_adjustments'>, said: number): string | null {
  const { cloud, actor, payload, clockAheadMs } = authored;
  const [floor, count] = [floorId(actor.store.id), countIn(payload)];
  const isCount = statusWord(payload.reference_type) === 'count' || count !== null;
  if (isCount !== (known.reference_type === 'count')) return isCount ? 'a change by hand' : 'a count';
  if ((known.location_id ?? floor) !== (firstText(payload.location_id) ?? floor)) return 'those of another place';
  const saved = count ? cloud.db.find('stock_counts', { movement_id: known.id })?.quantity : known.quantity_change;
  if (saved !== undefined && withoutDust(said - saved) !== 0) return quantityText(saved);
  const [first] = uploadsOf(cloud, 'inventory', known.id);
  // Sent again from Review, the same bears other words, and its till may have had its clock put right.
  if (!first || first.request_hash === requestHash(authored) || cameBackMerged(authored)) return null;
  if (saved === undefined) return 'something else';
  const saidAt = timeHere(cloud, count?.at ?? payload.timestamp, clockAheadMs);
  return hasMetBetween(cloud, known, Date.parse(saidAt)) ? `${quantityText(saved)} at another time` : null;
}

/** Call with a movement that comes again. No till changes what the same person has moved or counted. */
export function tellOfOtherWords(authored: AuthoredOperation, knownId: string | null): void {
  const { cloud, actor, worker, payload } = authored;
  const known = cloud.db.get('inventory_adjustments', knownId);
  if (known?.adjusted_by !== worker.userId || OF_SALE.includes(known.reference_type)) return;
  const count = countIn(payload);
  const said = count?.quantity ?? firstNumber(payload.quantity_change, payload.delta) ?? 0;
  const saved = savedAs(authored, known, said);
  const name = cloud.db.get('products', known.product_id)?.name ?? 'another product';
  const line = `${quantityText(said)} × ${name}${count ? ' counted' : ''}, which are saved as ${saved}`;
  if (!saved) return;
  // Somebody else may have sent the first as theirs.
  const by = uploadsOf(cloud, 'inventory', known.id)[0]?.sent_by ?? worker.userId;
  tellOfMadeUp(cloud, { store_id: actor.store.id, by, line });
}
