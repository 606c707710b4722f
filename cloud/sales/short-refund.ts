// One till may change an order, which settles the difference on the customer's account, while another packs it as it
// stood before. That one hands back money for goods that were cut already, and none for goods that were added. Cut from
// 100 to 60 here and packed there with 40, an order gives 40 to the account and 60 in cash, so 40 is charged again.

import { newSyncUuid } from '#lib/ids.ts';
import { allocateCents } from '#lib/money.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { BY_PROVIDER, IN_CASH, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { refundedCents, refundsOf, UNDECIDED } from '#lib/trade/money/refunds.ts';
import { isAtOrPast, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { isOnAccount } from '#lib/trade/orders/open-orders.ts';
import {
  NOTHING_SUPPLIED,
  REFUNDED_TWICE_NOTE,
  SHORT_SUPPLY_NOTE,
  voidedNotes,
} from '#lib/trade/orders/order-notes.ts';
import {
  missingTaxCents,
  planShortSupply,
  shortRefundIdForSale,
  shortSupplyCents,
} from '#lib/trade/orders/short-supply.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { asRecord, clamp, firstNumber } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit } from '../core/input.ts';
import { save } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming, entryOf, saveLedgerRow } from '../customers/ledger.ts';
import { isPutRight } from '../stock/movements.ts';
import { isSentLater, refundUpTo } from './fitting-refund.ts';
import {
  hasShortPickDecision,
  linesOf,
  MOST_ROUNDED_CENTS,
  orderedLinesOf,
  ROUNDING_CENTS,
  saveLines,
  soldOf,
  TOLERANCE,
} from './lines.ts';
import { adjustAccount, creditMissingGoods, creditOf, isPackingAwaited } from './off-the-debt.ts';
import { wholePackerId } from './order-packers.ts';
import { evenOutStock, hasTakenGoods } from './order-stock.ts';
import { flagCharges, notePaidTwice } from './paid-twice.ts';
import { isVoided } from './returns.ts';
import { beyondGoodsCents } from './sale-money.ts';
import { isCalledOff, refreshSale, type Sale } from './sale-state.ts';
import { recountPurchases, saveTransaction } from './transactions.ts';

export const isShortPickOfChanged = (cloud: Cloud, saleId: string): boolean =>
  Boolean(asRecord(cloud.db.get('transactions', saleId)?.metadata).bookingChangedAt) &&
  hasShortPickDecision(cloud, saleId);

/** With all of it there, or before anybody had looked: its customer owes nothing for what is missed afterwards. */
export function isCalledOffWhole(cloud: Cloud, saleId: string): boolean {
  const sale = cloud.db.get('sales', saleId);
  return sale !== undefined && isCalledOff(sale) && sale.short_supply_goods_cents === 0;
}

function missingLines(cloud: Cloud, { id: saleId }: Sale) {
  const lines = orderedLinesOf(cloud, saleId);
  const refunded = linesOf(cloud, shortRefundIdForSale(saleId));
  return lines.flatMap((line) => {
    const missing = line.unavailable_selected_quantity;
    const share = missing / (line.selected_quantity ?? line.quantity);
    if (!missing) return [];
    return {
      ...omit(line, ['sale_id', 'version', 'created_at']),
      id: refunded.find(({ metadata }) => asRecord(metadata).originalItemId === line.id)?.id ?? newSyncUuid(),
      quantity: -missing,
      selected_quantity: -missing,
      base_quantity: -missing * line.conversion_factor,
      subtotal_cents: 0 - Math.round(line.subtotal_cents * share),
      tax_cents: 0 - Math.round(line.tax_cents * share),
      metadata: { originalItemId: line.id, condition: 'sellable' },
    };
  });
}

const refundedTwiceId = (cloud: Cloud, sale: Sale): string => cloudId(cloud, 'refunded-twice', sale.id);

/**
 * What a provider has still to pay, or somebody to decide, is paid in the right amount. Store credit has not left the account, and is put
 * right there. Cash is out of the drawer, so the account bears the rest.
 */
function chargeExcess(cloud: Cloud, sale: Sale, refund: Row<'transactions'>, cents: number): void {
  if (isSentLater(refund.payment_method)) return;
  if (STORE_CREDIT.includes(refund.payment_method)) {
    const credit = cloud.db.get('credit_transactions', refund.id);
    if (credit) saveLedgerRow(cloud, { id: credit.id, amount_cents: Math.min(0, credit.amount_cents + cents) });
    return;
  }
  adjustAccount(cloud, sale, {
    id: refundedTwiceId(cloud, sale),
    transaction_id: refund.id,
    amount_cents: cents,
    cause: 'refunded_twice',
    notes: REFUNDED_TWICE_NOTE,
    recorded_by: refund.cashier_id,
    created_at: refund.created_at,
  });
}

/** Of an order of which nothing was left the till pays back everything. What the change had credited is too much. */
export function takeCreditBack(cloud: Cloud, sale: Sale): void {
  const leftCents = cloud.db.number(
    `SELECT sum(amount_cents) FROM credit_transactions WHERE transaction_id = ? AND deleted_at IS NULL
       AND type NOT IN ${PAYMENT_ENTRIES.list}`,
    sale.id,
  );
  if (leftCents >= 0) return;
  const notes = voidedNotes(null, NOTHING_SUPPLIED);
  adjustAccount(cloud, sale, { id: refundedTwiceId(cloud, sale), amount_cents: -leftCents, notes });
}

/** `tillCents`: what the missing goods were worth to the till that packed the order. */
export function settleShortPick(cloud: Cloud, saleId: string, tillCents: unknown): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !isShortPickOfChanged(cloud, saleId)) return;
  creditMissingGoods(cloud, sale);
  const isOutdated = (firstNumber(tillCents) ?? 0) > sale.short_supply_goods_cents;
  if (isOutdated && isCalledOff(sale)) takeCreditBack(cloud, sale);
  correctShortRefund(cloud, saleId);
}

function refundAmounts(sale: Sale, cents: number) {
  const tax_cents = 0 - allocateCents(missingTaxCents(sale), cents, sale.short_supply_goods_cents);
  return { subtotal_cents: -cents - tax_cents, tax_cents, total_cents: 0 - cents, total_amount_cents: 0 - cents };
}

/** Makes the refund what its till would have booked, had it known of the change. The decision may come after it. */
export function correctShortRefund(cloud: Cloud, saleId: string | null): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !isShortPickOfChanged(cloud, sale.id)) return;
  const refund = cloud.db.get('transactions', shortRefundIdForSale(sale.id));
  if (!refund || isVoided(refund) || isCalledOff(sale)) return;
  const credited = creditOf(cloud, sale);
  const booked = -refund.total_cents;
  const due = clamp(sale.short_supply_goods_cents + (credited?.amount_cents ?? 0), 0, booked);
  if (due === booked) return;

  // One over nothing is none.
  const status = due === 0 ? 'cancelled' : 'completed';
  const { metadata } = isSentLater(refund.payment_method) ? refundUpTo(refund, due) : refund;
  const changes = due === 0 ? { payment_status: status } : { ...refundAmounts(sale, due), metadata };
  saveLines(cloud, save(cloud, 'transactions', { id: refund.id, ...changes }), missingLines(cloud, sale), false);
  save(cloud, 'sale_returns', { id: refund.id, status, total_refund_cents: due });
  chargeExcess(cloud, sale, refund, booked - due);
  refreshSale(cloud, sale.id);
  recountPurchases(cloud, sale.customer_id);
}

/** What was paid for missing goods and is not handed back yet waits until somebody decides how its customer gets it. */
function letMissingWait(cloud: Cloud, sale: Sale, cents: number): void {
  const { id: payment_ref, store_id, customer_id } = sale;
  const id = shortRefundIdForSale(payment_ref);
  const [store, refund] = [cloud.db.get('stores', store_id), cloud.db.get('transactions', id)];
  const left = cents + (refund?.total_cents ?? 0);
  if (left <= 0 || !store || (refund && isVoided(refund))) return;
  const before = refund ? refundsOf(refund) : {};
  const refundedBy = { ...before, [UNDECIDED]: (before[UNDECIDED] ?? 0) + left };
  const waits = { refundedBy, refundMethod: UNDECIDED, refundStatus: UNDECIDED };
  const changes = { id, ...refundAmounts(sale, cents), payment_method: UNDECIDED };
  if (refund) {
    save(cloud, 'transactions', { ...changes, metadata: { ...asRecord(refund.metadata), ...waits } }, { touch: true });
    save(cloud, 'sale_returns', { id, total_refund_cents: cents });
    refreshSale(cloud, payment_ref);
    return;
  }
  const cashier_id = cloud.db.get('awaited_goods', payment_ref)?.user_id;
  const metadata = { type: 'return', originalTransactionId: payment_ref, returnedItems: [], ...waits };
  const transaction = { ...changes, payment_ref, customer_id, cashier_id, metadata, notes: SHORT_SUPPLY_NOTE };
  saveTransaction(cloud, store, { transaction, lines: missingLines(cloud, sale) });
}

/**
 * Call with an order that may be on no account, once all is known of how it was packed or paid. Whoever packed it may not
 * have heard that it was paid, and whoever was paid for it neither of missing goods nor of another payment.
 */
export function letOverpaidWait(cloud: Cloud, saleId: string | undefined): void {
  const [sale, tender] = [cloud.db.get('sales', saleId), cloud.db.get('sale_tenders', saleId)];
  if (!sale || !tender || isCalledOff(sale) || isPackingAwaited(cloud, sale.id)) return;
  if (isOnAccount({ rows: entriesNaming(cloud, sale.id) })) return;
  // What they have back as store credit stands on the account alone.
  const beyond = beyondGoodsCents(cloud, sale) + (creditOf(cloud, sale)?.amount_cents ?? 0);
  if (beyond <= ROUNDING_CENTS) return;
  const forMissing = Math.min(beyond, sale.short_supply_goods_cents);
  letMissingWait(cloud, sale, forMissing);
  const flagged = flagCharges(cloud, sale.id, beyond - forMissing);
  save(cloud, 'sale_tenders', { id: sale.id, tender_cents: tender.tender_cents - flagged });
}

/**
 * Money went back for more than the order lacked: another packer had found more of it missing, or nobody had. The refund
 * counts for what was missing. Cash beyond that is out of the drawer, so somebody has to ask what the customer got.
 */
function holdToMissing(cloud: Cloud, sale: Sale, refund: Row<'transactions'>): void {
  const lines = missingLines(cloud, sale);
  const credit = creditOf(cloud, sale);
  const due = Math.max(0, shortSupplyCents(sale) + (credit?.amount_cents ?? 0));
  const held = refundUpTo(refund, due, Math.min(lines.length, MOST_ROUNDED_CENTS));
  if (held === refund) return;

  const status = due === 0 ? 'cancelled' : 'completed';
  const saved = save(cloud, 'transactions', { ...held, id: refund.id, payment_status: status }, { touch: true });
  saveLines(cloud, saved, lines, false);
  save(cloud, 'sale_returns', { id: refund.id, status, total_refund_cents: due });
  const { id: transaction_id, store_id } = refund;
  const onAccount = entryOf(cloud, { id: refund.id, store_id, transaction_id, type: 'credit' });
  if (onAccount) saveLedgerRow(cloud, { id: refund.id, amount_cents: 0 - refundedCents(held, STORE_CREDIT) });
  const cents = refundedCents(refund, IN_CASH) - refundedCents(held, IN_CASH);
  notePaidTwice(cloud, sale.id, { at: refund.created_at, by: refund.cashier_id, cents, apart: true, packed: true });
  refreshSale(cloud, sale.id);
  recountPurchases(cloud, sale.customer_id);
}

/** The order as whoever found all of it has packed it. */
function packWhole(cloud: Cloud, sale: Sale): void {
  const ordered = orderedLinesOf(cloud, sale.id);
  const { lines, short } = planShortSupply(sale, ordered, []);
  for (const line of lines) save(cloud, 'sale_items', line);
  save(cloud, 'sales', { id: sale.id, ...short }, { touch: true });
  refreshSale(cloud, sale.id);
  recountPurchases(cloud, sale.customer_id);
}

/** What people say has left the shelf for an order, by its goods. */
function takenFor(cloud: Cloud, saleId: string): Map<unknown, number> {
  const taken = new Map<unknown, number>();
  const moved = cloud.db.where('inventory_adjustments', { reference_id: saleId }).filter((row) => !isPutRight(row));
  for (const { product_id, quantity_change } of moved)
    taken.set(product_id, (taken.get(product_id) ?? 0) - quantity_change);
  return taken;
}

/** Of some goods, more has left the shelf than the refund leaves of the order. The order may have grown since. */
function haveRefundedLeft(cloud: Cloud, sale: Sale, refund: Row<'transactions'>): boolean {
  const [ordered, taken] = [soldOf(cloud, sale.id), takenFor(cloud, sale.id)];
  return [...soldOf(cloud, refund.id)].some(
    ([goods, refunded]) => refunded + (taken.get(goods) ?? 0) > (ordered.get(goods) ?? 0) + TOLERANCE,
  );
}

/** What has left the shelf is what the refund leaves of the order, so the word of what was missing is still at its till. */
function isPackedAsRefunded(cloud: Cloud, sale: Sale, refund: Row<'transactions'>): boolean {
  const [refunded, taken] = [soldOf(cloud, refund.id), takenFor(cloud, sale.id)];
  if (taken.size === 0) return false;
  return [...soldOf(cloud, sale.id)].every(
    ([goods, ordered]) => Math.abs(ordered - (refunded.get(goods) ?? 0) - (taken.get(goods) ?? 0)) <= TOLERANCE,
  );
}

const HANDED_BACK = wordGroup(...IN_CASH.words, ...BY_PROVIDER.words);

const STORE_CREDIT = wordGroup('store_credit');

const GIVEN_BACK = wordGroup(...HANDED_BACK.words, ...STORE_CREDIT.words);

/**
 * One packer found goods missing and gave back their money, while another packed all of them. Both may be right about what
 * they saw, so it waits for somebody who asks them, whoever was heard first. Where no money went back, the first stands.
 */
export function noteRefundOfPacked(cloud: Cloud, saleId: string | null): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || isCalledOff(sale) || isShortPickOfChanged(cloud, sale.id)) return;
  const refund = cloud.db.get('transactions', shortRefundIdForSale(sale.id));
  const refunded = refund && !isVoided(refund) ? refundedCents(refund, GIVEN_BACK) : 0;
  // What is paid at the door is what was packed, and every till brings the account in step with that.
  const credit = sale.payment_method === 'cod' ? undefined : creditOf(cloud, sale);
  const credited = credit ? 0 - credit.amount_cents : 0;
  if (refunded + credited <= 0) return;
  // A till decides what is missing before it gives the money back. Without that, all was packed.
  const isPacked =
    isAtOrPast(parseStage(sale.fulfillment_status), 'packed') ||
    (refund ? haveRefundedLeft(cloud, sale, refund) : hasTakenGoods(cloud, sale));
  const isStillUntold = !isPacked || (refund && isPackedAsRefunded(cloud, sale, refund));
  if (isStillUntold && !hasShortPickDecision(cloud, sale.id)) return;
  const packedBy = wholePackerId(cloud, sale);
  if (sale.short_supply_goods_cents > 0) {
    if (!packedBy) {
      if (refund && refunded > 0) holdToMissing(cloud, sale, refund);
      return;
    }
    packWhole(cloud, sale);
  }
  if (refund)
    notePaidTwice(cloud, refund.id, {
      at: refund.created_at,
      by: refund.cashier_id,
      cents: refunded,
      packed: true,
      packedBy,
    });
  if (credit)
    notePaidTwice(cloud, sale.id, { at: credit.created_at, cents: credited, packed: true, packedBy, onAccount: true });
  evenOutStock(cloud, sale.id);
}

/** The customer had all goods and has paid for them again, or owes them again, so nothing is off the sale any more. */
export function endRefundOfPacked(cloud: Cloud, id: string): void {
  const row = cloud.db.get('transactions', id);
  const ended = paidTwiceOf(row ?? {}).filter(
    ({ packed, apart, closed }) => packed && !apart && closed?.how === 'came_back',
  );
  if (!row || ended.length === 0) return;
  if (ended.some(({ onAccount }) => onAccount)) {
    saveLedgerRow(cloud, { id: codShortSupplyCreditIdForSale(row.id), amount_cents: 0 });
    refreshSale(cloud, row.id);
    return;
  }
  if (isVoided(row) || refundedCents(row, HANDED_BACK) < -row.total_cents) return;
  save(cloud, 'transactions', { id: row.id, payment_status: 'cancelled', outcome: 'refused' });
  save(cloud, 'sale_returns', { id: row.id, status: 'cancelled' });
  if (row.payment_ref) refreshSale(cloud, row.payment_ref);
  recountPurchases(cloud, row.customer_id);
}
