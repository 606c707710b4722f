// A void, and an order of which nothing is found, give the customer all their money back. A till that has not heard of
// another's refund pays it again, and somebody there has to learn of that.
import { nonNegativeCents } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { decidedRefundTakenBackId } from '#lib/trade/money/ledger-ids.ts';
import { wayOfTender } from '#lib/trade/money/money-back.ts';
import { type PaidTwice, paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { NOTHING_SUPPLIED, voidedNotes } from '#lib/trade/orders/order-notes.ts';
import { planShortSupply, shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, clamp, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming, saveLedgerRow } from '../customers/ledger.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { displayName, readAboutOf } from '../members/members.ts';
import { letVoidReplaceCancellation } from './cancellation.ts';
import { foundIn, orderedLinesOf } from './lines.ts';
import { tellOfLost } from './lost-money.ts';
import { closePaidTwice, endCasesOfPacked, notePaidTwice } from './paid-twice.ts';
import { cashPaidAgain } from './provider-refunds.ts';
import { moneyOfTill, returnedCents } from './sale-money.ts';
import { isCalledOff, type Sale } from './sale-state.ts';
import { isPickSettled } from './short-pick.ts';
import { takeCreditBack } from './short-refund.ts';

/**
 * By the tender that is kept beside each sale, and not by its movements: these are about what the sale has become, and here
 * it may have been voided already. Money that came by phone for an order on no account is in the tender alone.
 */
const wasPaidAtTill = (cloud: Cloud, saleId: string): boolean =>
  (cloud.db.get('sale_tenders', saleId)?.tender_cents ?? 0) > 0;

const isPaidBack = (transaction: Row<'transactions'> | undefined): boolean => transaction?.outcome === 'voided';

/** Two people decided how the customer gets the same money. Cash is gone; store credit is taken back. */
export function settleSecondDecision(cloud: Cloud, known: Row<'transactions'>, sent: JsonRecord): void {
  const first = asRecord(asRecord(known.metadata).decidedRefund);
  const { at, way, cents, keptCents } = asRecord(asRecord(sent.metadata).decidedRefund);
  const amount_cents = Math.min(nonNegativeCents(cents), nonNegativeCents(first.cents));
  // What both have kept of it for spent store credit is one payment.
  const kept = nonNegativeCents(first.keptCents) > 0 ? nonNegativeCents(keptCents) : 0;
  if (IN_CASH.includes(way))
    notePaidTwice(cloud, known.id, { at, cents: Math.max(0, amount_cents - kept), apart: true });
  if (way !== 'store_credit' || first.way === way || !known.customer_id) return;
  const id = decidedRefundTakenBackId(known.id);
  const { customer_id, store_id } = known;
  const notes = 'Refunded in cash at another till';
  saveLedgerRow(cloud, { id, customer_id, store_id, transaction_id: known.id, amount_cents, type: 'debit', notes });
}

/** What was paid for missing goods that a colleague had packed is a case already. */
function returnedUnasked(cloud: Cloud, saleId: string): number {
  const refund = cloud.db.get('transactions', shortRefundIdForSale(saleId));
  const asked = paidTwiceOf(refund ?? {}).filter(({ packed }) => packed);
  return returnedCents(cloud, saleId) - sumBy(asked, ({ cents }) => cents);
}

/** `known`: the sale as it was before this void. */
export function isVoidPaidTwice(cloud: Cloud, known: Row<'transactions'>, metadata: unknown): boolean {
  const [before, sent] = [asRecord(asRecord(known.metadata).void), asRecord(asRecord(metadata).void)];
  // The same void may come again.
  if (!sent.at || sent.at === before.at) return false;
  // An order may have been paid at the door.
  if (!wasPaidAtTill(cloud, known.id) && cashPaidAgain(cloud, known, sent) === 0) return false;
  return isPaidBack(known) || returnedUnasked(cloud, known.id) > (firstNumber(sent.refundedCents) ?? 0);
}

/** Whoever finds nothing of an order hands back all the cash that it had brought, also what came with a cheque. */
const cashOfUnfound = (cloud: Cloud, { id, payment_method }: Sale | Row<'transactions'>): number =>
  wayOfTender(payment_method ?? '') === 'cash' ? moneyOfTill(cloud, id).tender.moneyCents : 0;

/**
 * How much of a void's cash another till had handed back. The drawer counts it with the void, and no more what went back as
 * nothing was found.
 */
export function noteVoidPaidTwice(cloud: Cloud, known: Row<'transactions'>, metadata: unknown): void {
  const sent = asRecord(asRecord(metadata).void);
  if (undoingOf(known) === 'nothing_found') {
    // What was paid for goods that had been cut before is on the account, unless their till has paid that out too.
    const corrections = entriesNaming(cloud, known.id).filter(({ type }) => type === 'debit' || type === 'adjustment');
    const keptCents = Math.max(0, 0 - sumBy(corrections, (row) => row.amount_cents));
    const cents = Math.max(0, cashOfUnfound(cloud, known) - keptCents);
    notePaidTwice(cloud, known.id, { at: sent.at, cents, apart: true });
    return;
  }
  const cash = cashPaidAgain(cloud, known, sent);
  const unheard = isPaidBack(known) ? cash : returnedUnasked(cloud, known.id) - (firstNumber(sent.refundedCents) ?? 0);
  notePaidTwice(cloud, known.id, { at: sent.at, cents: clamp(unheard, 0, cash) });
}

/** Somebody was paid for what was not due any more, and had given that back with a void before they heard of it. */
export function closeGivenBack(cloud: Cloud, id: string, metadata: unknown): void {
  const transaction = cloud.db.get('transactions', id);
  const [sent, known] = [asRecord(asRecord(metadata).void), asRecord(asRecord(transaction?.metadata).void)];
  const counted =
    known.at === sent.at
      ? refundedCents({ metadata: known }, IN_CASH)
      : nonNegativeCents(asRecord(known.paidAgain)[String(sent.at)]);
  const left = refundedCents({ metadata: sent }, IN_CASH) - counted;
  const given = paidTwiceOf(transaction ?? {}).find((paid) => paid.byCustomer && !paid.closed && paid.cents <= left);
  if (transaction && given) closePaidTwice(cloud, transaction, { [given.at]: { closedAt: sent.at, end: 'came_back' } });
  endCasesOfPacked(cloud, id, nonNegativeCents(sent.refundedCents));
}

/** Whoever else sends it could have the money themselves. */
const isOwnCase = (cloud: Cloud, { by, closed }: PaidTwice): boolean =>
  !closed && by === cloud.workerId && cloud.senderId === null;

/** Likewise with an order of which their till found nothing, before that had heard any news. */
export function closeGivenBackUnfound(cloud: Cloud, { id, store_id }: Sale): void {
  const transaction = cloud.db.get('transactions', id);
  const since = toIso(heardSinceMs(cloud, store_id));
  const given = paidTwiceOf(transaction ?? {}).filter(
    (paid) => paid.byCustomer && paid.at > since && isOwnCase(cloud, paid),
  );
  const closing = { closedAt: cloud.nowIso(), end: 'came_back' };
  if (transaction && given.length > 0)
    closePaidTwice(cloud, transaction, Object.fromEntries(given.map(({ at }) => [at, closing])));
}

/**
 * Likewise with goods that came back to their till, before that had heard that the sale was called off: what it was paid has gone
 * out again with the return that is refused now.
 */
export function closeReturnedUnheard(cloud: Cloud, saleId: string | null): void {
  const isOpen = (paid: PaidTwice) => isOwnCase(cloud, paid);
  const sale = cloud.db.get('transactions', saleId);
  const paid = paidTwiceOf(sale ?? {}).filter((paid) => paid.byCustomer && isOpen(paid));
  if (!sale || paid.length === 0) return;
  const refused = cloud.db.where('transactions', { payment_ref: saleId, outcome: 'refused' });
  const handedBack = refused.flatMap((row) => paidTwiceOf(row).filter(isOpen));
  const centsOf = (cases: PaidTwice[]) => sumBy(cases, ({ cents }) => cents);
  if (centsOf(paid) !== centsOf(handedBack)) return;
  const closing = { closedAt: cloud.nowIso(), end: 'came_back' };
  const all = Object.fromEntries([...paid, ...handedBack].map(({ at }) => [at, closing]));
  for (const row of [sale, ...refused]) closePaidTwice(cloud, row, all);
}

export function foundNothing(cloud: Cloud, sale: Sale, metadata: unknown): boolean {
  const found = foundIn(cloud, sale.id, asRecord(metadata).shortPick);
  return found.length > 0 && !planShortSupply(sale, orderedLinesOf(cloud, sale.id), found).anythingShips;
}

/** Its till had heard of that, and packs nothing of the order since. Its customer counts on the store credit. */
function isKnownCancelled(cloud: Cloud, { id, store_id }: Sale): boolean {
  const cancelledMs = parseTimeMs(asRecord(cloud.db.get('transactions', id)?.metadata).cancelledAt);
  return cancelledMs !== null && cancelledMs < heardSinceMs(cloud, store_id);
}

/** Call before the decision of a till that found nothing is saved. */
export function isMissingPaidTwice(cloud: Cloud, sale: Sale): boolean {
  const isSettled =
    isPaidBack(cloud.db.get('transactions', sale.id)) ||
    // Of what was packed and then cancelled, it has paid out what the cancellation had left on the account.
    (isPickSettled(cloud, sale) && !isCalledOff(sale)) ||
    isKnownCancelled(cloud, sale);
  return isSettled && wasPaidAtTill(cloud, sale.id);
}

/** What its till has handed back. If that had heard of a cut, the order's customer has the money for that on their account. */
function paidOutCents(sale: Sale, broughtCents: number, tillCents: unknown): number {
  const worth = firstNumber(tillCents) ?? sale.total_cents;
  return worth > sale.total_cents ? broughtCents : Math.min(broughtCents, worth);
}

/** `tillCents`: what its goods were worth to the till that found nothing. */
export function noteMissingPaidTwice(cloud: Cloud, sale: Sale, metadata: unknown, tillCents: unknown): void {
  const at = firstText(asRecord(asRecord(metadata).shortPick).decidedAt);
  const cents = paidOutCents(sale, cashOfUnfound(cloud, sale), tillCents);
  notePaidTwice(cloud, sale.id, { at, cents, apart: true });
}

/**
 * The money of a cancelled order went to the account. A till that found nothing of it has paid it out instead. Its customer may
 * know nothing of that, so somebody asks whoever says so. `tillCents`: what its goods were worth to that till.
 */
export function letRefundReplaceCancellation(
  cloud: Cloud,
  sale: Sale,
  shortPick: JsonRecord,
  tillCents: unknown,
): void {
  const { id } = sale;
  const transaction = cloud.db.get('transactions', id);
  if (isPaidBack(transaction) || isKnownCancelled(cloud, sale) || !wasPaidAtTill(cloud, id)) return;
  const metadata = { ...asRecord(transaction?.metadata), shortPick };
  const notes = voidedNotes(transaction?.notes, NOTHING_SUPPLIED);
  save(cloud, 'transactions', { id, outcome: 'voided', notes, metadata });
  const worth = firstNumber(tillCents) ?? sale.total_cents;
  // It had not heard of a cut either, and has paid out its credit with the rest.
  const isUncut = worth > sale.total_cents;
  const broughtCents = cloud.db.get('sale_tenders', id)?.tender_cents ?? 0;
  const cents = paidOutCents(sale, broughtCents, tillCents);
  letVoidReplaceCancellation(cloud, id, cents);
  if (isUncut) takeCreditBack(cloud, sale);
  const by = readAboutOf(cloud, sale.store_id, cloud.userId, cloud.workerId);
  const name = displayName(cloud, by);
  tellOfLost(cloud, {
    saleId: id,
    cents,
    by,
    words: {
      subject: `Paid back for called off orders by ${name}`,
      body: `These orders had been called off, and what they had brought was store credit. ${name} says that nothing of them was found, and has handed it back in cash instead. Please ask their customers whether they got it.`,
    },
  });
}
