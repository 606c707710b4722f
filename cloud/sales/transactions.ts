// What a till records: a sale, a later state of one, a void or a return. None of them moves stock or writes the
// ledger: the till sends those rows itself.

import { nonNegativeCents } from '#lib/money.ts';
import { toIso } from '#lib/time.ts';
import { withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { codCollectCreditIdForSale, missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { joinNotes, notesWith } from '#lib/trade/money/ledger-notes.ts';
import { openChequeCents } from '#lib/trade/money/ledger-rows.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { CLEARS_LATER, HELD_IN_ESCROW, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { clearedDebtCents, inAllCents, refundedCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { cutSinceCents } from '#lib/trade/orders/booking-changes.ts';
import { CANCELLED } from '#lib/trade/orders/called-off.ts';
import { HANDED_OVER, NOT_REQUIRED, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { isOnAccount } from '#lib/trade/orders/open-orders.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstNumber, firstText, isFlagOn, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { recordIn } from '../core/known-rows.ts';
import { conflict } from '../core/refusal.ts';
import { save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { totalsOf } from '../customers/customers.ts';
import { cutCents, entriesNaming, freeOthersEntries, freeSaleId, saveLedgerRow } from '../customers/ledger.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { goesOnVisits, isPaidInShop, visitPaidOn } from '../field/visits.ts';
import { issueForTransaction } from '../fiscal/documents.ts';
import { displayName, uploadsOf } from '../members/members.ts';
import { freeMovedGoods, hasShippedGoods } from '../stock/movements.ts';
import { freeOthersRows } from '../stores/own-records.ts';
import { mayHaveAccount } from './account-debts.ts';
import { assertNotKept, keepIds } from './kept-ids.ts';
import { hasShortPickDecision, saveLines } from './lines.ts';
import { discountOf, noteLowPrices } from './low-prices.ts';
import { notePaidTwice } from './paid-twice.ts';
import { isDecision, withRefund, withVoidRefund } from './provider-refunds.ts';
import {
  assertReturnable,
  assertSoldHere,
  isReturn,
  isVoided,
  returnedSaleId,
  takeReturnCreditsBack,
} from './returns.ts';
import { returnedCents } from './sale-money.ts';
import { cashAtTill, isPaidFor, leftToPay, moneyOf, refreshSale } from './sale-state.ts';
import { deliveryTimes, laterStage, stageMetadata } from './stages.ts';

type Transaction = Row<'transactions'>;

export interface Upload {
  transaction: JsonRecord & { id: string };
  lines: JsonRecord[];
  idempotencyKey?: string | null;
}

const SHARED_WITH_SALE = [
  'id',
  'store_id',
  'cashier_id',
  'customer_id',
  'visit_id',
  'subtotal_cents',
  'tax_cents',
  'total_cents',
  'payment_method',
  'notes',
  'partner_id',
  'price_book_id',
];

/** They change by the cloud's own edit of a booking, which moves the money with them, and by no later state of the sale. */
const AMOUNTS = ['subtotal_cents', 'tax_cents', 'total_cents', 'total_amount_cents'];

/**
 * How it was sold, by whom, to whom and on whose visit. An order is handed on by a change of its own: a till that voids
 * it may have yet to hear whose it is.
 */
const SOLD = [
  'payment_method',
  'created_at',
  'cashier_id',
  'user_id',
  'customer_id',
  'partner_id',
  'price_book_id',
  'visit_id',
];

const SOURCE_KEYS = [
  'creditApplied',
  'useCreditSettledCents',
  'card_paid_cents',
  'expectedDeliveryAt',
  'expected_delivery_at',
  'deliveredAt',
  'delivered_at',
];

export const isForLater = (metadata: JsonRecord): boolean =>
  firstText(metadata.fulfillmentMode, metadata.fulfillment_mode, asRecord(metadata.source).fulfillment_mode) ===
  'deliver_later';

/** Only a void or a cancellation of its own calls a sale off, which settles money and stock. */
function stageOf(metadata: JsonRecord, isVoid = false): string | null {
  const said = firstText(metadata.fulfillmentStatus, metadata.fulfillment_status);
  return laterStage(isForLater(metadata) ? 'placed' : null, CANCELLED.includes(said) && !isVoid ? null : said);
}

/** What has become of its goods and its money. Somebody may say it, and nobody unsays it. */
const HAPPENED = [
  ...['shortPick', 'stockCapturedAt', 'stock_captured_at', 'deliveredAt', 'delivered_at'],
  ...['card_paid_cents', 'void', 'decidedRefund', 'refundedBy', COD_DELIVERY_OVERRIDE_METADATA_KEY],
];

/** Key by key, so that a till which knows less takes nothing away. A confirmed delivery date stays until a later confirmation. */
export function mergeMetadata(stored: unknown, sent: unknown): JsonRecord {
  const [before, said] = [asRecord(stored), asRecord(sent)];
  const after = omit(
    said,
    HAPPENED.filter((name) => said[name] === null),
  );
  const merged: JsonRecord = { ...before, ...after };
  if (before.source || after.source) merged.source = { ...asRecord(before.source), ...asRecord(after.source) };
  // Each tells of one payment, and no till that sends the order back tells of another.
  for (const name of ['cash_paid_cents', 'fee_paid_cents', 'fee_taken_cents']) delete merged[name];
  const isConfirmedAnew = String(after.deliveryDateUpdatedAt ?? '') > String(before.deliveryDateUpdatedAt ?? '');
  if (!isFlagOn(before.deliveryDateLocked) || isConfirmedAnew) return merged;
  const dates = ['confirmedDeliveryAt', 'confirmed_delivery_at', 'expectedDeliveryAt', 'expected_delivery_at'];
  return {
    ...merged,
    ...pick(before, ['deliveryDateLocked', 'delivery_date_locked', 'deliveryDateUpdatedAt', ...dates]),
  };
}

/** An order whose cheque has not come is on no account, so tills ask for all of it. */
const isAskedAtDoor = (cloud: Cloud, { id, payment_method: method }: Transaction): boolean =>
  IN_CASH.includes(method) || (CLEARS_LATER.includes(method) && !isTakenHome(cloud, id));

/**
 * Whether a till may say of an order that it has been paid since. What stands on an account or went through a provider is
 * paid by rows that the cloud has seen.
 */
function isPaidOnWord(cloud: Cloud, transaction: Transaction): boolean {
  const { id, customer_id } = transaction;
  if (!isAskedAtDoor(cloud, transaction)) return false;
  // A new order comes ahead of its debt, and so does the order of a customer who is still on the way.
  const known = cloud.db.get('sales', id) && cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  return known ? !isOnAccount({ rows: entriesNaming(cloud, id) }) : !mayHaveAccount(cloud, customer_id);
}

/** A later state of an order brings its payment. */
export const isPaidBy = (cloud: Cloud, before: Transaction, sent: JsonRecord): boolean =>
  before.payment_status === 'pending' &&
  sent.payment_status === 'completed' &&
  isPaidOnWord(cloud, before) &&
  !isByAwaitedCheque(cloud, before, paymentSaidBy(cloud, before, sent));

function recordTender(cloud: Cloud, transaction: Transaction): void {
  const { id, payment_method, payment_status } = transaction;
  const details = recordIn(transaction, 'metadata');
  const { creditCents, moneyCents } = tenderAtTill({ ...transaction, metadata: details });
  // A later state may overtake a sale that is paid later. What has paid it since comes as rows of its own.
  const isPaidSince =
    PAID_LATER.includes(payment_method) && payment_status === 'completed' && creditCents < transaction.total_cents;
  save(cloud, 'sale_tenders', {
    id,
    tender_cents: moneyCents,
    store_credit_cents: creditCents,
    take_now: HANDED_OVER.includes(stageOf(details)) && !isForLater(details),
    till_status: payment_status === 'pending' || isPaidSince ? 'pending' : 'completed',
    settled: isPaidSince && isPaidOnWord(cloud, transaction),
    card_by: byCardCents(details) > 0 ? saidBy(cloud) : undefined,
  });
}

function projectSale(cloud: Cloud, store: Row<'stores'>, transaction: Transaction, upload: Upload): void {
  const metadata = recordIn(transaction, 'metadata');
  const known = cloud.db.get('sales', transaction.id);
  const said = firstNumber(upload.transaction.discount_cents, metadata.discount_cents, metadata.discountCents);
  const firstTime = !known && {
    merchant_id: store.merchant_id,
    currency: store.currency_code,
    discount_cents: discountOf(cloud, store, transaction, said ?? 0),
    placed_at: transaction.created_at,
    created_at: transaction.created_at,
    buyer_paid_at: transaction.created_at,
    idempotency_key: upload.idempotencyKey ?? transaction.id,
    legacy_transaction_id: transaction.id,
  };
  const sale = {
    ...firstTime,
    // An order stays with the visit that it was booked on, wherever it is paid.
    ...omit(pick(transaction, SHARED_WITH_SALE), known ? ['visit_id'] : []),
    fulfillment_status: metadata.fulfillment_status,
    tax_breakdown: metadata.tax_breakdown ?? undefined,
    source: {
      platform: 'pos',
      ...asRecord(known?.source),
      ...asRecord(metadata.source),
      ...pick(metadata, SOURCE_KEYS),
    },
  };
  // The device's own copy has version 1.
  save(cloud, 'sales', sale, { above: 1 });
}

export const isTakenHome = (cloud: Cloud, saleId: string | null): boolean =>
  cloud.db.get('sale_tenders', saleId)?.take_now === 1;

/**
 * What was taken home never becomes an open order, which could be cancelled and its goods counted back. Nor is it delivered or
 * called off as one afterwards: its rep would be paid for it twice, or for another month.
 */
export const stageAfter = (
  cloud: Cloud,
  saleId: string,
  stands: string | null | undefined,
  sent: string | null,
): string =>
  isTakenHome(cloud, saleId) && (stands || OPEN_STAGES.includes(sent))
    ? (stands ?? NOT_REQUIRED)
    : laterStage(stands, sent);

/** Its goods and its money changed hands at the till, so only a void or a return corrects it. */
function isClosedAtTill(cloud: Cloud, saleId: string): boolean {
  const tender = cloud.db.get('sale_tenders', saleId);
  return tender?.take_now === 1 && tender.till_status === 'completed';
}

/** What was not handed over at the till may be paid by card since, as the rest of a part payment is. */
function leftAtTill(sale: Transaction): number {
  const { creditCents, moneyCents } = tenderAtTill(sale);
  return sale.total_cents - creditCents - moneyCents;
}

/** Whoever packs an order again may find more, but its rep is paid less from the first time on. */
function asFirstPacked(cloud: Cloud, before: Transaction, details: JsonRecord): JsonRecord {
  const { decidedAt } = asRecord(asRecord(before.metadata).shortPick);
  return details.shortPick && decidedAt && hasShortPickDecision(cloud, before.id)
    ? { ...details, shortPick: { ...asRecord(details.shortPick), decidedAt } }
    : details;
}

const FROM = ['fulfillmentSourceLocationId', 'fulfillment_source_location_id'];

/**
 * Whoever packs an order takes its goods from the place that it names. That is the shop's floor or a warehouse, as it was booked: any
 * other gives them as they are packed or handed over, and is named with that.
 */
function withItsPlace(cloud: Cloud, isBooked: boolean, details: JsonRecord): JsonRecord {
  if (firstText(details.stockCapturedAt, details.stock_captured_at)) return details;
  const places = FROM.map((name) => cloud.db.get('inventory_locations', firstText(details[name]))?.location_type);
  const isOther = isBooked || places.includes('agent_bag') || places.includes('isolation');
  const own = isOther ? omit(details, [...FROM, 'fulfillmentSourceType', 'fulfillment_source_type']) : details;
  return details.source ? { ...own, source: withItsPlace(cloud, isBooked, asRecord(details.source)) } : own;
}

/** Of an order on nobody's account, what a card is said to have paid later is a case of its own. */
const isPaidOrCalledOff = (cloud: Cloud, order: Transaction): boolean =>
  (isVoided(order) || Boolean(asRecord(order.metadata).paidAt)) &&
  !isOnAccount({ rows: entriesNaming(cloud, order.id) });

/** By how much its till may think that the order costs more. Rows of an account tell of it only where it is on one. */
const cutUnheardCents = (cloud: Cloud, saleId: string): number =>
  Math.max(cutCents(cloud, saleId), cutSinceCents(cloud.db.get('sales', saleId)?.source));

/** Tills add their own to what is said here. No card pays more than the order has cost, or they could say no sum any more. */
function withFittingCard(cloud: Cloud, order: Transaction, details: JsonRecord): JsonRecord {
  const cents = byCardCents(details);
  if (cents === 0) return details;
  if (isPaidOrCalledOff(cloud, order)) {
    save(cloud, 'sale_tenders', { id: order.id, late_card_cents: cents, late_card_by: saidBy(cloud) });
    return omit(details, ['card_paid_cents']);
  }
  const most = order.total_cents + cutUnheardCents(cloud, order.id);
  return { ...details, card_paid_cents: Math.min(cents, most) };
}

/** What was taken home at the till is never packed, and what was paid for there is not paid by card again. */
export function openDetails(cloud: Cloud, before: Transaction | undefined, sent: unknown): JsonRecord {
  const details = asRecord(sent);
  if (!before) return isForLater(details) ? withItsPlace(cloud, false, details) : details;
  if (!isTakenHome(cloud, before.id))
    return asFirstPacked(cloud, before, withItsPlace(cloud, true, withFittingCard(cloud, before, details)));
  const left = isClosedAtTill(cloud, before.id) ? leftAtTill(before) : Infinity;
  const byCard = Math.min(byCardCents(details), left);
  return { ...omit(details, ['shortPick', 'card_paid_cents']), ...(byCard > 0 && { card_paid_cents: byCard }) };
}

/** Adds to the figures rather than counting anew: the walk-in customer has nearly every sale of the outlet. */
function addPurchase(cloud: Cloud, transaction: Transaction): void {
  const customer = cloud.db.get('customers', transaction.customer_id);
  if (!customer) return;
  const isLatest = transaction.created_at > (customer.last_purchase_at ?? '');
  save(cloud, 'customers', {
    id: customer.id,
    total_purchases_cents: customer.total_purchases_cents + transaction.total_cents - clearedDebtCents(transaction),
    ...(!isReturn(transaction) && {
      total_visits: customer.total_visits + 1,
      last_purchase_at: isLatest ? transaction.created_at : undefined,
    }),
  });
}

export function recountPurchases(cloud: Cloud, ...customerIds: (string | null)[]): void {
  for (const id of new Set(customerIds)) {
    if (id && cloud.db.get('customers', id)) save(cloud, 'customers', { ...totalsOf(cloud, id), id });
  }
}

function followPurchases(cloud: Cloud, before: Transaction | undefined, after: Transaction): void {
  const counted = (transaction: Transaction) =>
    isVoided(transaction) ? null : `${transaction.customer_id}:${transaction.total_cents}`;
  // What was missing has left the figures already.
  if (!before && isShortRefund(after)) recountPurchases(cloud, after.customer_id);
  else if (!before && counted(after)) addPurchase(cloud, after);
  if (before && counted(before) !== counted(after)) recountPurchases(cloud, before.customer_id, after.customer_id);
}

function followReturn(cloud: Cloud, transaction: Transaction): void {
  const { id, store_id, total_cents } = transaction;
  const sale_id = returnedSaleId(transaction);
  const status = isVoided(transaction) ? 'cancelled' : 'completed';
  const total_refund_cents = Math.abs(total_cents) + clearedDebtCents(transaction);
  save(cloud, 'sale_returns', { id, store_id, sale_id, status, total_refund_cents });
  refreshSale(cloud, sale_id);
}

/** On which visit its money came in, and so who has it: an order that a Sales Rep has booked may be paid at the counter. */
function paidOnVisit(cloud: Cloud, { visit_id, store_id, customer_id }: Transaction, paidAt: string): string | null {
  const agent_user_id = cloud.workerId;
  if (!agent_user_id) return visit_id;
  const booked = cloud.db.get('agent_visits', visit_id);
  if (booked?.agent_user_id === agent_user_id && goesOnVisits(cloud, store_id, agent_user_id))
    return isPaidInShop(cloud, booked) ? null : visit_id;
  return visitPaidOn(cloud, paidAt, { store_id, customer_id, agent_user_id })?.id ?? null;
}

export const byCardCents = (details: unknown): number => nonNegativeCents(asRecord(details).card_paid_cents);

/** Of a sale that comes again, as far as it was known. */
export const expectedCash = (cloud: Cloud, known: Transaction, sent: JsonRecord): number =>
  isPaidBy(cloud, known, sent) ? known.total_cents - byCardCents(known.metadata) : cashAtTill(known);

const byCashCents = (details: unknown): number => nonNegativeCents(asRecord(details).cash_paid_cents);

/** A device may say of anybody on it that they did something. Without their proof that is the word of whoever sends it. */
const saidBy = ({ userId }: Cloud): string | null => userId;

/** By a row that names nothing else of the order. Others may have called it a card's before. */
const isPaidByCard = ({ payment_status, total_cents, metadata }: JsonRecord): boolean =>
  payment_status === 'completed' && total_cents == null && byCardCents(metadata) > 0;

/**
 * Call with the details of an order before and after a device has changed them, and whether it `says` that somebody was paid by card:
 * also as much as a colleague has said before. The terminal's slip shows it on that day.
 */
export function withCardTime(cloud: Cloud, before: Transaction, after: JsonRecord, says = false): JsonRecord {
  const isOwed = before.payment_status === 'pending' || owedRestCents(cloud, before) > 0;
  if (!(says && isOwed) && byCardCents(after) <= byCardCents(before.metadata)) return after;
  save(cloud, 'sale_tenders', { id: before.id, card_by: saidBy(cloud) });
  const cardPaidAt = toIso(cloud.madeMsOf?.('payment_status') ?? cloud.now());
  return { ...after, cardPaidAt, cardPaidBy: cloud.workerId };
}

/** Whoever takes the last of an order's money says how it came. A colleague could call it a card's, and keep the cash. */
function withOwnCard(cloud: Cloud, saleId: string, details: unknown): JsonRecord {
  const by = cloud.db.get('sale_tenders', saleId)?.card_by;
  return omit(asRecord(details), by && by !== saidBy(cloud) ? ['card_paid_cents'] : []);
}

/** A till was paid for it at the door, while a wallet paid it. Once that is noted, it is a cash sale. */
const isPaidBesides = ({ payment_method, metadata }: Transaction, saidCents: number): boolean =>
  PAID_LATER.includes(payment_method) && (byCardCents(metadata) > 0 || saidCents > 0);

/** With what is paid now: all that is left, or more where its till had not heard what others packed, were paid or cut. */
function cashBroughtBy(cloud: Cloud, sale: Row<'sales'>, transaction: Transaction, saidCents: number): number {
  const byCard = byCardCents(withOwnCard(cloud, sale.id, transaction.metadata));
  const left = leftToPay(cloud, sale, moneyOf(cloud, sale.id).received) - byCard;
  return Math.max(0, cashAtTill(transaction) + Math.max(left, saidCents));
}

/**
 * Paid for at the door by somebody without an account: no row of its own tells the drawer of that cash, nor when it came.
 * `saidCents`: what its till says it was handed.
 */
export function notePaidAtDoor(
  cloud: Cloud,
  id: string,
  paidAt: string,
  { payment_ref, saidCents = 0 }: { payment_ref?: string; saidCents?: number } = {},
): void {
  const [transaction, sale] = [cloud.db.get('transactions', id), cloud.db.get('sales', id)];
  if (!transaction || !sale) return;
  const visit_id = paidOnVisit(cloud, transaction, paidAt);
  const broughtCents = cashBroughtBy(cloud, sale, transaction, saidCents);
  const splitCashReceivedCents = Math.min(broughtCents, transaction.total_cents);
  const metadata = {
    // Whatever part was to be paid before, it is all paid now.
    ...omit(withOwnCard(cloud, id, transaction.metadata), ['isPartial']),
    ...(splitCashReceivedCents < transaction.total_cents && { isPartial: true, splitCashReceivedCents }),
    paidAt,
    paidBefore: { cents: cashAtTill(transaction), visit_id: transaction.visit_id },
  };
  // By that of the charge which has paid a part, people find it.
  const ref = transaction.payment_ref ?? payment_ref;
  const source = withOwnCard(cloud, id, sale.source);
  save(cloud, 'sale_tenders', {
    id,
    card_by: null,
    paid_by: cloud.workerId,
    paid_said_by: saidBy(cloud),
    paid_key: cloud.deviceKey,
    paid_ms: cloud.now(),
  });
  const paid = { id, payment_method: 'cash', payment_ref: ref, visit_id, metadata };
  save(cloud, 'transactions', paid, { above: 1, touch: true });
  save(cloud, 'sales', { id, payment_method: 'cash', source });
  notePaidTwice(cloud, id, { at: paidAt, cents: broughtCents - splitCashReceivedCents, byCustomer: true, visit_id });
}

/** Of what was paid in part, or taken home unpaid, the rest is owed, whether or not its debt has come. */
function owedRestCents(cloud: Cloud, before: Transaction): number {
  const sale = cloud.db.get('sales', before.id);
  const isOpen = before.payment_status === 'pending' && !isTakenHome(cloud, before.id);
  if (!sale || isOpen || isVoided(before) || isPaidFor(cloud, sale)) return 0;
  return leftToPay(cloud, sale, moneyOf(cloud, sale.id).received);
}

/** It has come onto an account by others, or may yet with its customer. Whoever knows of that pays it there. */
function isChargedUnheard(cloud: Cloud, before: Transaction): boolean {
  const { id, customer_id, payment_method: method, payment_status } = before;
  // Every till knows that of others.
  const isRest = IN_CASH.includes(method) && owedRestCents(cloud, before) > 0;
  const rows = entriesNaming(cloud, id);
  const isAwaited = customer_id !== null && !cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  const isOwn = ({ id: rowId, recorded_by }: (typeof rows)[number]) => {
    // A colleague could have charged it in their name.
    const sentBy = uploadsOf(cloud, 'credit_transactions', rowId)[0]?.sent_by ?? recorded_by;
    return recorded_by === cloud.workerId && sentBy === recorded_by && rowId !== missingDebtIdForSale(id);
  };
  const isUnheard = isRest || (payment_status === 'pending' && (isAwaited || isOnAccount({ rows })));
  return isUnheard && !rows.some(isOwn);
}

/** Of an order that was charged or called off unheard, whoever doesn't say what they were handed had all that was due. */
function dueUnheardCents(cloud: Cloud, before: Transaction): number {
  const sale = cloud.db.get('sales', before.id);
  if (!sale) return 0;
  const isKnown = isVoided(before)
    ? isPaidFor(cloud, sale) || isOnAccount({ rows: entriesNaming(cloud, sale.id) }) || paidTwiceOf(before).length > 0
    : !isChargedUnheard(cloud, before);
  // A till may have noted that a cheque has cleared before it sends that.
  const awaitedCents = CLEARS_LATER.includes(before.payment_method)
    ? openChequeCents(entriesNaming(cloud, before.id))
    : 0;
  return isKnown ? 0 : Math.max(0, leftToPay(cloud, sale, moneyOf(cloud, sale.id).received) - awaitedCents);
}

interface SaidPayment {
  cents: number;
  byCard: boolean;
}

/**
 * What the author of a row was handed for an order that this says is paid, and how. Earlier tills say of the card terminal by the row
 * before alone, and of cash nothing.
 */
function paymentSaidBy(cloud: Cloud, before: Transaction | undefined, sent: JsonRecord): SaidPayment {
  if (!before || sent.payment_status !== 'completed') return { cents: 0, byCard: false };
  const [details, known] = [asRecord(sent.metadata), asRecord(before.metadata)];
  if (details.cash_paid_cents != null) return { cents: byCashCents(details), byCard: false };
  const { card_by, late_card_by, late_card_cents = 0 } = cloud.db.get('sale_tenders', before.id) ?? {};
  const isOwnWord = known.cardPaidBy === cloud.workerId && card_by === saidBy(cloud);
  const saidBefore = late_card_by === saidBy(cloud) ? late_card_cents : isOwnWord ? byCardCents(known) : 0;
  const cardCents = byCardCents(details) || saidBefore;
  // A row that names the whole order repeats what others have said of it.
  if (cardCents > 0) return { cents: sent.total_cents == null ? cardCents : 0, byCard: true };
  // A till that sends the whole sale again has been paid no rest of it, and every till knows what was sold on account.
  const isOwed = IN_CASH.includes(before.payment_method) && owedRestCents(cloud, before) > 0;
  const isClosed =
    before.payment_status === 'completed' ? sent.total_cents != null : isTakenHome(cloud, before.id) && !isOwed;
  return { cents: isClosed ? 0 : dueUnheardCents(cloud, before), byCard: false };
}

/**
 * What the card terminal has paid for an order that a colleague was paid for, or called off, unheard. A colleague may have said before
 * in their name, or with a copy of their proof, that it was cash.
 */
function byCardNotDue(cloud: Cloud, before: Transaction, { cents, byCard }: SaidPayment): number {
  const sale = cloud.db.get('sales', before.id);
  const isDue = !isVoided(before) && !(sale && isPaidFor(cloud, sale));
  if (!byCard || (isDue && !isPaidOrCalledOff(cloud, before))) return 0;
  const tender = cloud.db.get('sale_tenders', before.id);
  const isOwn = tender?.paid_by === cloud.workerId && tender.paid_said_by === saidBy(cloud);
  return Math.max(0, untoldCents(cloud, before.id, { cents, byCard }) - (isOwn ? byCardCents(before.metadata) : 0));
}

/** Its debt and its cheque may still come, and a till that says no more may only have heard that this has cleared. */
function isByAwaitedCheque(
  cloud: Cloud,
  { id, payment_method: method, customer_id }: Transaction,
  { cents }: SaidPayment,
): boolean {
  if (cents > 0 || !CLEARS_LATER.includes(method) || !mayHaveAccount(cloud, customer_id)) return false;
  return (cloud.db.get('sale_tenders', id)?.debts_due_at ?? '') > cloud.nowIso();
}

/** What a colleague had said of it in their name is the same cash. */
function saidForThemCents(cloud: Cloud, before: Transaction): number {
  const tender = cloud.db.get('sale_tenders', before.id);
  const isSame = tender?.paid_by === cloud.workerId && tender.paid_said_by !== saidBy(cloud);
  return isSame && !isVoided(before) ? cashAtTill(before) : 0;
}

/** A till may say so ahead of the void, and with the payment only behind it. */
const isOnSlipAlready = (cloud: Cloud, order: Transaction, cents: number): boolean =>
  undoingOf(order) === 'void' &&
  asRecord(order.metadata).cardPaidBy === cloud.workerId &&
  cloud.db.get('sale_tenders', order.id)?.card_by === saidBy(cloud) &&
  byCardCents(order.metadata) >= cents &&
  paidTwiceOf(order).length === 0;

/** Each collection of an order has the next id. Null where this one is here already, as its till tells of it again. */
function freeCollectId(cloud: Cloud, saleId: string, cents: number): string | null {
  for (let index = 0; ; index++) {
    const id = codCollectCreditIdForSale(saleId, index);
    const known = cloud.db.get('credit_transactions', id);
    if (!known) return id;
    if (known.recorded_by === cloud.workerId && known.amount_cents === 0 - cents) return null;
  }
}

/** As far as no payment of theirs onto the account tells of it. A till adds to what it has heard of others. */
function untoldCents(cloud: Cloud, saleId: string, { cents, byCard }: SaidPayment): number {
  const told = byCard ? entriesNaming(cloud, saleId).filter(({ tender }) => tender === 'card') : [];
  const [own, others] = [true, false].map((isOwn) =>
    sumBy(told, ({ recorded_by, amount_cents }) => ((recorded_by === cloud.workerId) === isOwn ? 0 - amount_cents : 0)),
  ) as [number, number];
  return (cents > others ? cents - others : cents) - own;
}

/** Its till had not heard that the order has come onto an account, and so has sent no payment onto that. */
function payOntoAccount(cloud: Cloud, transaction: Transaction, { cents, byCard }: SaidPayment, paidAt: string): void {
  const { id: transaction_id, store_id, customer_id } = transaction;
  const id = freeCollectId(cloud, transaction_id, cents);
  if (!customer_id || !id) return;
  const taken = { recorded_by: cloud.workerId, visit_id: paidOnVisit(cloud, transaction, paidAt), created_at: paidAt };
  saveLedgerRow(cloud, {
    id,
    store_id,
    customer_id,
    transaction_id,
    type: 'payment',
    tender: byCard ? 'card' : undefined,
    amount_cents: 0 - cents,
    ...taken,
  });
}

/**
 * A till has called an order off, and not heard that somebody was paid for it at the door. As where that payment comes behind
 * the void, they have the money until its customer gets it back.
 */
function notePaidUnheard(cloud: Cloud, after: Transaction): void {
  const { id, visit_id, metadata } = after;
  const { paidAt, void: noted } = asRecord(metadata);
  const backCents = inAllCents(refundsOf({ metadata: noted })) + returnedCents(cloud, id);
  if (undoingOf(after) !== 'void' || !paidAt || backCents > 0) return;
  const { paid_by: by } = save(cloud, 'sale_tenders', { id, settled: false });
  const notDue = { at: paidAt, byCustomer: true, visit_id, by } as const;
  notePaidTwice(cloud, id, { ...notDue, cents: cashAtTill(after) });
  const said = { cents: byCardCents(metadata), by: firstText(asRecord(metadata).cardPaidBy) ?? by };
  notePaidTwice(cloud, id, { ...notDue, ...said, byCard: true });
}

const OF_PAYMENT = ['paidAt', 'paidBefore', 'isPartial', 'splitCashReceivedCents'];
const BY_CARD = ['card_paid_cents', 'cardPaidAt', 'cardPaidBy'];

/**
 * Call before an order is called off of which a till has found nothing. It has given nothing back if it had not heard that somebody was
 * paid for the order at the door, which counts as if that came behind it.
 */
export function letPaidUnheardWait(cloud: Cloud, id: string): void {
  const [order, tender] = [cloud.db.get('transactions', id), cloud.db.get('sale_tenders', id)];
  const details = asRecord(order?.metadata);
  const { paidAt: at, paidBefore } = details;
  if (!order || !tender || !at || nonNegativeCents(asRecord(paidBefore).cents) > 0) return;
  // Who asks by a call is answered with all that is known here.
  if (!cloud.isUpload || tender.paid_key === cloud.deviceKey || tender.paid_ms <= heardSinceMs(cloud, order.store_id))
    return;
  const [cash, card] = [cashAtTill(order), byCardCents(details)];
  if (cash + card === 0) return;
  const paid = { at, byCustomer: true, by: tender.paid_by } as const;
  const [metadata, source] = [details, cloud.db.get('sales', id)?.source].map((each) =>
    omit(asRecord(each), [...OF_PAYMENT, ...BY_CARD]),
  );
  save(cloud, 'sale_tenders', { id, settled: false });
  const visit_id = firstText(asRecord(paidBefore).visit_id);
  save(cloud, 'transactions', { id, payment_method: 'cod', visit_id, metadata }, { touch: true });
  save(cloud, 'sales', { id, payment_method: 'cod', source });
  notePaidTwice(cloud, id, { ...paid, cents: cash, visit_id: order.visit_id });
  const said = { cents: card, by: firstText(details.cardPaidBy) ?? tender.paid_by };
  notePaidTwice(cloud, id, { ...paid, ...said, byCard: true, apart: true });
}

function followSale(cloud: Cloud, before: Transaction | undefined, after: Transaction, sent: JsonRecord): void {
  const { id } = after;
  if (!before) recordTender(cloud, after);
  const paid = paymentSaidBy(cloud, before, sent);
  const isSaidPaid = sent.payment_status === 'completed' && !isByAwaitedCheque(cloud, after, paid);
  const saidCents = paid.byCard ? 0 : paid.cents;
  const isPaidNow =
    before?.payment_status === 'pending' || (before && !isVoided(before) && isPaidBesides(after, saidCents));
  const isPaidSince = isPaidNow && isSaidPaid && isPaidOnWord(cloud, after);
  // What payments on the account have paid before is charged to it at once.
  if (isPaidSince) save(cloud, 'sale_tenders', { id, settled: true, debts_due_at: cloud.nowIso() });
  const isPaidAhead = PAID_LATER.includes(after.payment_method) && cloud.db.get('sale_tenders', id)?.settled;
  // Its till had not heard that others were paid for the order, or called it off.
  const notDueCents = !isPaidNow && before ? saidCents - saidForThemCents(cloud, before) : 0;
  const isNotDue = notDueCents > 0;
  const isOwedRest =
    before !== undefined && mayHaveAccount(cloud, after.customer_id) && owedRestCents(cloud, before) > 0;
  const cardCents = before && !isPaidNow && !isOwedRest ? byCardNotDue(cloud, before, paid) : 0;
  const isCharged = isOwedRest || (isPaidNow && !isPaidSince && isAskedAtDoor(cloud, after));
  const ontoAccountCents = isCharged ? untoldCents(cloud, id, paid) : 0;
  const isOnAccountSince = ontoAccountCents > 0;
  if (isPaidSince || isPaidAhead || isNotDue || isOnAccountSince || cardCents > 0) {
    const paidMs = cloud.madeMsOf?.('payment_status') ?? cloud.now();
    const paidAt = toIso(Math.max(paidMs, Date.parse(after.created_at)));
    const notDue = { at: paidAt, cents: saidCents, byCustomer: true } as const;
    if (cardCents > 0) {
      const apart = isOnSlipAlready(cloud, after, cardCents) ? undefined : true;
      notePaidTwice(cloud, id, { ...notDue, cents: cardCents, byCard: true, apart });
      save(cloud, 'sale_tenders', { id, late_card_by: null });
    } else if (isOnAccountSince && !isPaidAhead)
      payOntoAccount(cloud, after, { ...paid, cents: ontoAccountCents }, paidAt);
    else if (isNotDue)
      notePaidTwice(cloud, id, { ...notDue, cents: notDueCents, visit_id: paidOnVisit(cloud, after, paidAt) });
    else {
      const sale = cloud.db.get('sales', id);
      const dueCents = sale ? Math.max(0, leftToPay(cloud, sale, moneyOf(cloud, id).received)) : 0;
      notePaidAtDoor(cloud, id, paidAt, { saidCents });
      // Others have cut the order unheard. In cash, what is too much stands with the rest.
      const mostCents = Math.min(paid.cents, after.total_cents + cutUnheardCents(cloud, id));
      if (paid.byCard && isPaidSince)
        notePaidTwice(cloud, id, { ...notDue, cents: Math.max(0, mostCents - dueCents), byCard: true, apart: true });
    }
  }
  // What had paid a sale stays with it, also where its void comes first.
  if (!before || !isVoided(after)) refreshSale(cloud, id);
  if (isVoided(after) && !(before && isVoided(before))) {
    const isSentBack = refundedCents({ metadata: asRecord(after.metadata).void }, HELD_IN_ESCROW) > 0;
    save(cloud, 'transactions', { id, payment_status: after.payment_status });
    save(cloud, 'sales', {
      id,
      lifecycle_status: 'voided',
      ...(isSentBack && { store_funds_status: 'reversed' }),
    });
    takeReturnCreditsBack(cloud, id);
    notePaidUnheard(cloud, after);
  }
}

function saveUndoneReturn(cloud: Cloud, store_id: string, transaction: JsonRecord, lines: JsonRecord[]): void {
  if (refundedCents(transaction, IN_CASH) === 0) return;
  const customer_id = survivorId(cloud, 'customers', firstText(transaction.customer_id));
  const row = { ...omit(transaction, ['deleted_at']), id: String(transaction.id), store_id, customer_id };
  const saved = save(cloud, 'transactions', { ...row, payment_status: 'cancelled', outcome: 'refused' });
  saveLines(cloud, saved, lines, false);
  notePaidTwice(cloud, row.id, { at: saved.created_at, cents: refundedCents(transaction, IN_CASH) });
}

/** Money goes back with a void, and only a return is refused. */
function outcomeOf(sent: JsonRecord, isSale: boolean): Transaction['outcome'] | undefined {
  const outcome = isVoided(sent) && withFactsFromNotes('transactions', sent).outcome;
  return outcome ? (isSale ? 'voided' : 'refused') : undefined;
}

/** What is new is nobody else's, and something that this outlet can have sold or taken back. */
function assertNew(cloud: Cloud, store: Row<'stores'>, { transaction: given, lines }: Upload): void {
  assertNotKept(cloud, given.id, isReturn(given) ? returnedSaleId(given) : null);
  if (!isShortRefund(given) && hasShippedGoods(cloud, given.id)) throw conflict('This id belongs to another record.');
  freeMovedGoods(cloud, given.id, isReturn(given) && !isShortRefund(given));
  if (isReturn(given)) {
    assertSoldHere(cloud, store.id, given);
    if (!isVoided(given)) assertReturnable(cloud, given, lines);
    return;
  }
  // What was paid for or taken home is booked, even if the outlet has closed since.
  const isOnlyPromised = given.payment_status === 'pending' && isForLater(asRecord(given.metadata));
  if (!store.is_active && isOnlyPromised)
    throw conflict('The store is not accepting new orders right now.', 'STORE_NOT_SELLING');
}

/**
 * Of two tills that packed the order short the first refund stands, and the second till is sent it. No till undoes a return
 * that was taken: the drawer would be expected to hold its money again.
 */
const returnStands = (known: Transaction, given: JsonRecord): boolean =>
  isVoided(given) ? !isVoided(known) : isShortRefund(known) && !isDecision(known, given);

/** Answers whether nothing is left to do for a return: it stands as it is, or was refused. */
function settleReturn(
  cloud: Cloud,
  storeId: string,
  before: Transaction | undefined,
  { transaction: given, lines }: Upload,
): boolean {
  if (!before) {
    // Once it is undone on its device, it only tells the other tills what it paid out.
    if (isVoided(given)) saveUndoneReturn(cloud, storeId, given, lines);
    return isVoided(given);
  }
  const stands = returnStands(before, given);
  if (stands) save(cloud, 'transactions', { id: before.id }, { touch: true });
  // A backup may bring it back as it was before.
  else if (!isVoided(given) && isVoided(before)) throw conflict('This return was refused before.', 'OVER_RETURN');
  return stands;
}

type Sent = Upload['transaction'];

/**
 * Whoever packs and delivers an order reads there where to. So others than its seller only add to it, with their name, as does who
 * sends what is said to be the seller's. None of it may look like the next person's words.
 */
export function laterNotes(cloud: Cloud, { notes, cashier_id, metadata }: Transaction, said: string | null) {
  const stands = notes ?? '';
  const { workerId: by, senderId } = cloud;
  const isSellers = senderId === null && [cashier_id, asRecord(metadata).cashier_id].includes(by);
  if (!said || by === null || isSellers) return said?.includes(stands) ? said : notesWith(notes, said);
  const parts = said.split(/\s*[·|\n]\s*/);
  const added = parts.filter((note) => !stands.includes(note)).join(', ');
  const names = [displayName(cloud, by), ...(senderId ? [`sent by ${displayName(cloud, senderId)}`] : [])].join(', ');
  return added ? joinNotes(stands, `${names}: ${added}`) : notes;
}

function saveRow(cloud: Cloud, store: Row<'stores'>, before: Transaction | undefined, sent: Sent): Transaction {
  const [isSale, isVoid] = [!isReturn(before ?? sent), isVoided(sent)];
  const merged = mergeMetadata(before?.metadata, openDetails(cloud, before, sent.metadata));
  const metadata = before ? withCardTime(cloud, before, merged, isPaidByCard(sent)) : merged;
  const known = cloud.db.get('sales', sent.id);
  const stage = stageAfter(cloud, sent.id, known?.fulfillment_status, stageOf(metadata, isVoid));
  const delivered = deliveryTimes(cloud, {
    before: before ? known?.fulfillment_status : stage,
    stage,
    // What is taken home was never booked.
    known: before ? [before.metadata, known?.source] : isForLater(metadata) ? [sent.metadata] : [],
    sent: [sent.metadata],
    at: cloud.nowIso(),
    placedAt: known?.placed_at ?? firstText(sent.created_at) ?? cloud.nowIso(),
  });
  // By its reference people find the charge that has paid it.
  const isFixed = before && (!isSale || isVoided(before) || before.payment_ref);
  const fixed = [...(before ? AMOUNTS : []), ...(isFixed ? ['payment_ref'] : []), ...(isSale && before ? SOLD : [])];
  // Before anything of it is here: whoever asks a table has it write its new rows, which are still worked out.
  if (!before) {
    freeOthersRows(cloud, { id: sent.id, store_id: store.id }, 'transaction_id', 'payment_ref', 'reference_id');
    freeSaleId(cloud, sent.id);
    if (isSale) freeOthersEntries(cloud, sent.id, firstText(sent.customer_id));
  }
  return save(
    cloud,
    'transactions',
    {
      ...omit(sent, ['deleted_at', ...fixed]),
      ...(before && !isTakenHome(cloud, before.id) && { notes: laterNotes(cloud, before, firstText(sent.notes)) }),
      // A till that has not heard of it sends the sale as it was, and what was handed back stays so.
      outcome: before?.outcome ?? outcomeOf(sent, isSale),
      store_id: store.id,
      customer_id: survivorId(cloud, 'customers', before ? before.customer_id : firstText(sent.customer_id)),
      payment_status: isVoid ? 'cancelled' : (before?.payment_status ?? firstText(sent.payment_status) ?? 'completed'),
      metadata: isSale ? { ...metadata, ...delivered, ...stageMetadata(stage) } : metadata,
    },
    { above: before && firstNumber(sent.version) },
  );
}

export function saveTransaction(cloud: Cloud, store: Row<'stores'>, upload: Upload): void {
  const { transaction: given, lines } = upload;
  const before = cloud.db.get('transactions', given.id);
  const isSale = !isReturn(before ?? given);
  if (!before) assertNew(cloud, store, upload);
  if (before && isSale && Number(given.total_cents) < 0)
    throw conflict('A sale cannot become a return.', 'INELIGIBLE_SALE');
  if (isSale && isShortRefund(given)) throw conflict('This id belongs to another record.');
  if (!isSale && settleReturn(cloud, store.id, before, upload)) return;

  const sent: Sent = { ...(isSale ? withVoidRefund : withRefund)(cloud, before, given), id: given.id };
  const after = saveRow(cloud, store, before, sent);
  if (!before) saveLines(cloud, after, lines, isSale);

  if (isSale) {
    if (!before) noteLowPrices(cloud, store, after);
    projectSale(cloud, store, after, upload);
    followSale(cloud, before, after, sent);
    if (!before && !isTakenHome(cloud, after.id)) keepIds(cloud, after.id);
  } else {
    followReturn(cloud, after);
  }
  followPurchases(cloud, before, after);
  if (!before && !isVoided(given)) issueForTransaction(cloud, after, lines.length);
  // The till that voided it second has taken the sale off figures that may have been without it already.
  const customer = isVoided(given) && before && isVoided(before) && cloud.db.get('customers', after.customer_id);
  if (customer) save(cloud, 'customers', { id: customer.id }, { touch: true });
}
