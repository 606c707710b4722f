// What a till records: a sale, a later state of one, a void or a return. None of them moves stock or writes the
// ledger: the till sends those rows itself.

import { withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { joinNotes, notesWith } from '#lib/trade/money/ledger-notes.ts';
import { HELD_IN_ESCROW, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { clearedDebtCents, refundedCents } from '#lib/trade/money/refunds.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { CANCELLED } from '#lib/trade/orders/called-off.ts';
import { HANDED_OVER, NOT_REQUIRED, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, firstNumber, firstText, isFlagOn, isRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { recordIn } from '../core/known-rows.ts';
import { conflict } from '../core/refusal.ts';
import { save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { totalsOf } from '../customers/customers.ts';
import { freeOthersEntries, freeSaleId } from '../customers/ledger.ts';
import { issueForTransaction } from '../fiscal/documents.ts';
import { displayName } from '../members/members.ts';
import { freeMovedGoods, hasShippedGoods } from '../stock/movements.ts';
import { freeOthersRows } from '../stores/own-records.ts';
import { assertNotKept, keepIds } from './kept-ids.ts';
import {
  byCardCents,
  cutUnheardCents,
  followPayment,
  isPaidOnWord,
  isPaidOrCalledOff,
  notePaidUnheard,
  withCardTime,
} from './late-payments.ts';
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
import { isTakenHome, refreshSale } from './sale-state.ts';
import { deliveryTimes, laterStage, stageMetadata } from './stages.ts';
import { noteUnknownGoods } from './unknown-goods.ts';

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

const isTakenNow = (metadata: JsonRecord): boolean => HANDED_OVER.includes(stageOf(metadata)) && !isForLater(metadata);

/** Tills look for that in another place first, and whoever packs an order takes its goods only where it says so there. */
function asOrder(metadata: JsonRecord): JsonRecord {
  const said = { fulfillmentMode: 'deliver_later', fulfillment_mode: 'deliver_later' };
  return { ...metadata, ...said, ...(isRecord(metadata.source) && { source: { ...metadata.source, ...said } }) };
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
    take_now: isTakenNow(details),
    till_status: payment_status === 'pending' || isPaidSince ? 'pending' : 'completed',
    settled: isPaidSince && isPaidOnWord(cloud, transaction),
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

const PACKED = ['stockCapturedAt', 'stock_captured_at'];

const PACKED_FROM = [
  'fulfillmentSourceLocationId',
  'fulfillment_source_location_id',
  'fulfillmentSourceType',
  'fulfillment_source_type',
];

const hasGoodsOut = ({ db }: Cloud, reference_id: string): boolean =>
  db.where('inventory_adjustments', { reference_id }).some((row) => row.quantity_change < 0);

/**
 * Whoever packs an order takes its goods from the place that it names, else from the shop's floor, and none that have left. Only who has
 * taken them knows that, and sends it behind them. No till takes anything twice.
 */
function withItsPacking(cloud: Cloud, id: string, details: JsonRecord): JsonRecord {
  if (firstText(...PACKED.map((name) => details[name])) && hasGoodsOut(cloud, id)) return details;
  const own = omit(details, [...PACKED, ...PACKED_FROM]);
  return own.source ? { ...own, source: withItsPacking(cloud, id, asRecord(own.source)) } : own;
}

/** Goods that were ordered for later are taken home only as they are handed over. */
function withItsMode(details: JsonRecord): JsonRecord {
  const own = omit(details, ['fulfillmentMode', 'fulfillment_mode']);
  return own.source ? { ...own, source: withItsMode(asRecord(own.source)) } : own;
}

/** Tills add their own to what is said here. No card pays more than the order has cost, or they could say no sum any more. */
function withFittingCard(cloud: Cloud, order: Transaction, details: JsonRecord): JsonRecord {
  const cents = byCardCents(details);
  if (cents === 0) return details;
  if (isPaidOrCalledOff(cloud, order)) return omit(details, ['card_paid_cents']);
  const most = order.total_cents + cutUnheardCents(cloud, order.id);
  return { ...details, card_paid_cents: Math.min(cents, most) };
}

/** What was taken home at the till is never packed, and what was paid for there is not paid by card again. */
export function openDetails(cloud: Cloud, id: string, sent: unknown): JsonRecord {
  const [before, details] = [cloud.db.get('transactions', id), asRecord(sent)];
  if (!before) return isForLater(details) ? withItsPacking(cloud, id, details) : details;
  if (!isTakenHome(cloud, id)) {
    const own = withItsMode(withItsPacking(cloud, id, details));
    return asFirstPacked(cloud, before, withFittingCard(cloud, before, own));
  }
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

function followSale(cloud: Cloud, before: Transaction | undefined, after: Transaction, sent: JsonRecord): void {
  const { id } = after;
  if (!before) recordTender(cloud, after);
  followPayment(cloud, before, after, sent);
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
    if (isVoided(given)) return;
    if (isShortRefund(given) && isTakenHome(cloud, returnedSaleId(given)))
      throw conflict('Nothing was missing of what was taken home.', 'INELIGIBLE_SALE');
    assertReturnable(cloud, given, lines);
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
  const merged = mergeMetadata(before?.metadata, openDetails(cloud, sent.id, sent.metadata));
  const booked = isSale && !isTakenNow(merged) ? asOrder(merged) : merged;
  const metadata = before ? withCardTime(cloud, before, merged) : booked;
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
    if (!before) {
      noteLowPrices(cloud, store, after);
      noteUnknownGoods(cloud, store, after);
    }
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
