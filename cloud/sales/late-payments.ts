// What somebody was paid for an order or a sale after it was rung up. Their till may not have heard what others have charged, cut, paid or
// called off meanwhile, and earlier builds say little of it. All of it is expected in a drawer or on the card terminal's slip.
//
// `followPayment` reads what they were paid (`paymentSaidBy`) and where that belongs by now (`placeFor`):
// - the order still waits for it at the door: it pays the order, and what is too much goes back (`notePaidAtDoor`);
// - its customer owes it on an account: it is a payment there (`payOntoAccount`);
// - others were paid, or have called it off: it goes back to its payer, and is a case until then (`notePaidTwice`).

import { nonNegativeCents } from '#lib/money.ts';
import { toIso } from '#lib/time.ts';
import { codCollectCreditIdForSale, missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { openChequeCents } from '#lib/trade/money/ledger-rows.ts';
import { onTerminalSlipCents } from '#lib/trade/money/movements.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { CLEARS_LATER, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { inAllCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { cutSinceCents } from '#lib/trade/orders/booking-changes.ts';
import { isOnAccount } from '#lib/trade/orders/open-orders.ts';
import { asRecord, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit } from '../core/input.ts';
import { save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { cutCents, entriesNaming, saveLedgerRow } from '../customers/ledger.ts';
import { heardSinceMs } from '../devices/syncs.ts';
import { goesOnVisits, isPaidInShop, visitPaidOn } from '../field/visits.ts';
import { uploadsOf } from '../members/members.ts';
import { chargeBeforePayment, mayHaveAccount } from './account-debts.ts';
import { grownUnheardCents, tellOfCreditAtDoor } from './paid-at-door.ts';
import { notePaidTwice } from './paid-twice.ts';
import { isVoided } from './returns.ts';
import { returnedCents } from './sale-money.ts';
import { cashAtTill, isPaidFor, isTakenHome, leftToPay } from './sale-state.ts';

type Transaction = Row<'transactions'>;

/** An order whose cheque has not come is on no account, so tills ask for all of it. */
const isAskedAtDoor = (cloud: Cloud, { id, payment_method: method }: Transaction): boolean =>
  IN_CASH.includes(method) || (CLEARS_LATER.includes(method) && !isTakenHome(cloud, id));

/**
 * Whether a till may say of an order that it has been paid since. What stands on an account or went through a provider is
 * paid by rows that the cloud has seen.
 */
export function isPaidOnWord(cloud: Cloud, transaction: Transaction): boolean {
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

/** Of an order on nobody's account, what a card is said to have paid later is a case of its own. */
export const isPaidOrCalledOff = (cloud: Cloud, order: Transaction): boolean =>
  (isVoided(order) || Boolean(asRecord(order.metadata).paidAt)) &&
  !isOnAccount({ rows: entriesNaming(cloud, order.id) });

/** By how much its till may think that the order costs more. Rows of an account tell of it only where it is on one. */
export const cutUnheardCents = (cloud: Cloud, saleId: string): number =>
  Math.max(cutCents(cloud, saleId), cutSinceCents(cloud.db.get('sales', saleId)?.source));

/** What Sales Reps are paid for an order that they had booked on a visit is with them. Undefined where it is not theirs. */
export function bookedOnVisit(
  cloud: Cloud,
  { visit_id, store_id }: Pick<Transaction, 'visit_id' | 'store_id'>,
): string | null | undefined {
  const booked = cloud.db.get('agent_visits', visit_id);
  if (!booked || booked.agent_user_id !== cloud.workerId || !goesOnVisits(cloud, store_id, booked.agent_user_id))
    return undefined;
  return isPaidInShop(cloud, booked) ? null : visit_id;
}

/** On which visit its money came in, and so who has it: an order that a Sales Rep has booked may be paid at the counter. */
function paidOnVisit(cloud: Cloud, order: Transaction, paidAt: string): string | null {
  const { visit_id, store_id, customer_id } = order;
  const agent_user_id = cloud.workerId;
  if (!agent_user_id) return visit_id;
  const own = bookedOnVisit(cloud, order);
  return own === undefined ? (visitPaidOn(cloud, paidAt, { store_id, customer_id, agent_user_id })?.id ?? null) : own;
}

const BY_CARD = ['card_paid_cents', 'cardPaidAt', 'cardPaidBy'];

export const byCardCents = (details: unknown): number => nonNegativeCents(asRecord(details).card_paid_cents);

/** Of a sale that comes again, as far as it was known. */
export const expectedCash = (cloud: Cloud, known: Transaction, sent: JsonRecord): number =>
  isPaidBy(cloud, known, sent) ? known.total_cents - byCardCents(known.metadata) : cashAtTill(known);

const byCashCents = (details: unknown): number => nonNegativeCents(asRecord(details).cash_paid_cents);

/** A device may say of anybody on it that they did something. Without their proof that is the word of whoever sends it. */
export const saidBy = ({ userId }: Cloud): string | null => userId;

/** Call with the details of an order before and after a device has changed them. The terminal's slip shows its card payment on that day. */
export function withCardTime(cloud: Cloud, before: Transaction, after: JsonRecord): JsonRecord {
  if (byCardCents(after) <= byCardCents(before.metadata)) return after;
  noteCardWord(cloud, before.id, byCardCents(after));
  const cardPaidAt = toIso(cloud.madeMsOf?.('payment_status') ?? cloud.now());
  return { ...after, cardPaidAt, cardPaidBy: cloud.workerId };
}

/** Call with what a row of the order says that the shop's card terminal has paid. Its payment comes behind that. */
export const noteCardWord = (cloud: Cloud, id: string, card_cents: number) =>
  save(cloud, 'sale_tenders', { id, card_cents, card_by: saidBy(cloud) });

/** What a colleague has called a card's they may have kept as cash, so only the word of whoever is paid counts. */
function ownCardWord(cloud: Cloud, saleId: string): number {
  const { card_by, card_cents = 0 } = cloud.db.get('sale_tenders', saleId) ?? {};
  return card_by === saidBy(cloud) ? card_cents : 0;
}

/**
 * Paid for at the door by somebody without an account: no row of its own tells the drawer of that cash, nor when it came. Whoever says
 * no sum had all that was left, and their till may not have heard what others packed, were paid or cut.
 */
export function notePaidAtDoor(
  cloud: Cloud,
  id: string,
  paidAt: string,
  { cents, byCard }: SaidPayment = { cents: ownCardWord(cloud, id), byCard: true },
  payment_ref?: string,
): void {
  const [transaction, sale] = [cloud.db.get('transactions', id), cloud.db.get('sales', id)];
  if (!transaction || !sale) return;
  const visit_id = paidOnVisit(cloud, transaction, paidAt);
  const before = cashAtTill(transaction);
  const left = Math.max(0, leftToPay(cloud, sale));
  const [saidInCash, saidByCard] = byCard ? [0, cents] : [cents, 0];
  const cardCents = Math.min(saidByCard, transaction.total_cents + cutUnheardCents(cloud, id));
  const card_paid_cents = Math.min(cardCents, transaction.total_cents - before);
  const broughtCents = before + Math.max(left - card_paid_cents, saidInCash);
  const splitCashReceivedCents = Math.min(broughtCents, transaction.total_cents);
  const cardPart = card_paid_cents > 0 && { card_paid_cents };
  const metadata = {
    // Whatever part was to be paid before, it is all paid now.
    ...omit(asRecord(transaction.metadata), ['isPartial', ...BY_CARD]),
    ...(splitCashReceivedCents < transaction.total_cents && { isPartial: true, splitCashReceivedCents }),
    ...(cardPart && { ...cardPart, cardPaidBy: cloud.workerId }),
    paidAt,
    paidBefore: { cents: before, visit_id: transaction.visit_id },
  };
  // By that of the charge which has paid a part, people find it.
  const ref = transaction.payment_ref ?? payment_ref;
  const source = { ...omit(asRecord(sale.source), BY_CARD), ...cardPart };
  save(cloud, 'sale_tenders', {
    id,
    card_by: null,
    paid_by: cloud.workerId,
    paid_said_by: saidBy(cloud),
    paid_key: cloud.deviceKey,
    paid_ms: cloud.now(),
  });
  const changes = { id, payment_method: 'cash', payment_ref: ref, visit_id, metadata };
  save(cloud, 'transactions', changes, { above: 1, touch: true });
  save(cloud, 'sales', { id, payment_method: 'cash', source });
  const tooMuch = { at: paidAt, byCustomer: true } as const;
  notePaidTwice(cloud, id, { ...tooMuch, cents: broughtCents - splitCashReceivedCents, visit_id });
  notePaidTwice(cloud, id, { ...tooMuch, cents: cardCents - card_paid_cents, byCard: true, apart: true });
}

/** Of what was paid in part, or taken home unpaid, the rest is owed, whether or not its debt has come. */
function owedRestCents(cloud: Cloud, before: Transaction): number {
  const sale = cloud.db.get('sales', before.id);
  const isOpen = before.payment_status === 'pending' && !isTakenHome(cloud, before.id);
  if (!sale || isOpen || isVoided(before) || isPaidFor(cloud, sale)) return 0;
  return leftToPay(cloud, sale);
}

/** It has come onto an account by others, or may yet with its customer. Whoever knows of that pays it there. */
function isChargedUnheard(cloud: Cloud, before: Transaction): boolean {
  const { id, customer_id, payment_status } = before;
  const rows = entriesNaming(cloud, id);
  const isAwaited = customer_id !== null && !cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  const isOwn = ({ id: rowId, recorded_by }: (typeof rows)[number]) => {
    // A colleague could have charged it in their name.
    const sentBy = uploadsOf(cloud, 'credit_transactions', rowId)[0]?.sent_by ?? recorded_by;
    return recorded_by === cloud.workerId && sentBy === recorded_by && rowId !== missingDebtIdForSale(id);
  };
  const isCharged =
    owedRestCents(cloud, before) > 0 || (payment_status === 'pending' && (isAwaited || isOnAccount({ rows })));
  // What was sold on account is known to every till.
  return isAskedAtDoor(cloud, before) && isCharged && !rows.some(isOwn);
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
  return isKnown ? 0 : Math.max(0, leftToPay(cloud, sale) - awaitedCents);
}

/**
 * Somebody's payment of an order was refused, as a colleague's has its id. Their till asks them whether it is the same money, and sends it by
 * itself if not. What else it says of the order brings nothing more.
 */
const isUnderReview = (cloud: Cloud, saleId: string): boolean =>
  cloud.workerId === saidBy(cloud) && cloud.db.get('sale_tenders', saleId)?.reviewed_by === cloud.workerId;

interface SaidPayment {
  cents: number;
  byCard: boolean;
}

/**
 * What the author of a row was handed for an order that this says is paid, and how. Earlier tills say of the card terminal by the row
 * before alone, and of cash nothing.
 */
function paymentSaidBy(cloud: Cloud, before: Transaction, sent: JsonRecord): SaidPayment {
  const details = asRecord(sent.metadata);
  if (details.cash_paid_cents != null) return { cents: byCashCents(details), byCard: false };
  if (isUnderReview(cloud, before.id)) return { cents: 0, byCard: false };
  const isWhole = sent.total_cents != null;
  // A till that sends the whole sale again has been paid no rest of it.
  if (isWhole && before.payment_status !== 'pending') return { cents: 0, byCard: false };
  // And it repeats what others have said of a card.
  const cardCents = (!isWhole && byCardCents(details)) || ownCardWord(cloud, before.id);
  return cardCents > 0 ? { cents: cardCents, byCard: true } : { cents: dueUnheardCents(cloud, before), byCard: false };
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

/** What is known of it already: tills repeat what a card has paid, and a colleague may have said in their name that it was cash. */
function knownCents(cloud: Cloud, before: Transaction, { byCard }: SaidPayment): number {
  const tender = cloud.db.get('sale_tenders', before.id);
  if (tender?.paid_by !== cloud.workerId) return 0;
  const isOwnWord = tender.paid_said_by === saidBy(cloud);
  if (!byCard) return isOwnWord || isVoided(before) ? 0 : cashAtTill(before);
  const cases = paidTwiceOf(before).filter((each) => each.byCard && each.by === cloud.workerId);
  return isOwnWord ? byCardCents(before.metadata) + sumBy(cases, (each) => each.cents) : 0;
}

/** A till may say so ahead of the void, and with the payment only behind it. */
const isOnSlipAlready = (cloud: Cloud, order: Transaction, cents: number): boolean =>
  undoingOf(order) === 'void' &&
  asRecord(order.metadata).cardPaidBy === cloud.workerId &&
  onTerminalSlipCents(order, entriesNaming(cloud, order.id)) >= cents &&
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
  const centsOf = (rows: typeof told) => sumBy(rows, ({ amount_cents }) => 0 - amount_cents);
  const own = centsOf(told.filter(({ recorded_by }) => recorded_by === cloud.workerId));
  const others = centsOf(told) - own;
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

/** What a card has paid of it, and whoever has said so. `by`: who was paid the rest. */
const cardPartOf = (details: JsonRecord, by: string | null) =>
  ({ cents: byCardCents(details), by: firstText(details.cardPaidBy) ?? by, byCard: true }) as const;

/**
 * A till has called an order off, and not heard that somebody was paid for it at the door. As where that payment comes behind
 * the void, they have the money until its customer gets it back.
 */
export function notePaidUnheard(cloud: Cloud, after: Transaction): void {
  const { id, visit_id } = after;
  const details = asRecord(after.metadata);
  const { paidAt, void: noted } = details;
  const backCents = inAllCents(refundsOf({ metadata: noted })) + returnedCents(cloud, id);
  if (undoingOf(after) !== 'void' || !paidAt || backCents > 0) return;
  const { paid_by: by } = save(cloud, 'sale_tenders', { id, settled: false });
  const notDue = { at: paidAt, byCustomer: true, visit_id, by } as const;
  notePaidTwice(cloud, id, { ...notDue, cents: cashAtTill(after) });
  notePaidTwice(cloud, id, { ...notDue, ...cardPartOf(details, by) });
}

const OF_PAYMENT = ['paidAt', 'paidBefore', 'isPartial', 'splitCashReceivedCents'];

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
  const [cash, card] = [cashAtTill(order), cardPartOf(details, tender.paid_by)];
  if (cash + card.cents === 0) return;
  const paid = { at, byCustomer: true, by: tender.paid_by } as const;
  const [metadata, source] = [details, cloud.db.get('sales', id)?.source].map((each) =>
    omit(asRecord(each), [...OF_PAYMENT, ...BY_CARD]),
  );
  save(cloud, 'sale_tenders', { id, settled: false });
  const visit_id = firstText(asRecord(paidBefore).visit_id);
  save(cloud, 'transactions', { id, payment_method: 'cod', visit_id, metadata }, { touch: true });
  save(cloud, 'sales', { id, payment_method: 'cod', source });
  notePaidTwice(cloud, id, { ...paid, cents: cash, visit_id: order.visit_id });
  notePaidTwice(cloud, id, { ...paid, ...card, apart: true });
}

/**
 * No till has asked for what others have added since it heard last: that is still to be paid, and so the order goes onto its customer's account.
 * Who says less of an order as they knew it would keep the rest.
 */
function withoutGrowth(cloud: Cloud, order: Transaction, paid: SaidPayment): SaidPayment {
  const sale = cloud.db.get('sales', order.id);
  if (!sale || !isPaidOnWord(cloud, order)) return paid;
  const dueCents = leftToPay(cloud, sale);
  const cents = Math.max(paid.cents, dueCents - grownUnheardCents(cloud, sale, 'payment_status'));
  if (cents >= dueCents) return paid;
  chargeBeforePayment(cloud, sale.id);
  return { ...paid, cents };
}

/** What nobody owes any more belongs to whoever has paid it. */
function placeFor(
  cloud: Cloud,
  [before, after]: [Transaction, Transaction],
  { cents }: SaidPayment,
): 'order' | 'account' | 'payer' {
  const isRest = cents > 0 && owedRestCents(cloud, before) > 0;
  if (isRest && mayHaveAccount(cloud, after.customer_id)) return 'account';
  const isOpen = isRest || before.payment_status === 'pending';
  // Or a wallet has paid it unheard. Once the second payment is noted, it is a cash sale.
  const isPaidBesides = cents > 0 && PAID_LATER.includes(after.payment_method) && !isVoided(before);
  if (!isOpen && !isPaidBesides) return 'payer';
  return isPaidOnWord(cloud, after) ? 'order' : 'account';
}

/** Call with a sale as it was and as it is, and with what a device has said of it. */
export function followPayment(
  cloud: Cloud,
  before: Transaction | undefined,
  after: Transaction,
  sent: JsonRecord,
): void {
  const { id, created_at, payment_method } = after;
  const paidMs = cloud.madeMsOf?.('payment_status') ?? cloud.now();
  const paidAt = toIso(Math.max(paidMs, Date.parse(created_at)));
  if (!before) {
    const isPaid = PAID_LATER.includes(payment_method) && cloud.db.get('sale_tenders', id)?.settled;
    if (isPaid) notePaidAtDoor(cloud, id, paidAt, { cents: byCardCents(after.metadata), byCard: true });
    return;
  }
  if (sent.payment_status !== 'completed') return;
  const said = paymentSaidBy(cloud, before, sent);
  const paid = before.payment_status === 'pending' ? withoutGrowth(cloud, after, said) : said;
  if (isByAwaitedCheque(cloud, after, paid)) return;
  const place = placeFor(cloud, [before, after], paid);
  if (place === 'order') {
    // What payments on the account have paid before is charged to it at once.
    save(cloud, 'sale_tenders', { id, settled: true, debts_due_at: cloud.nowIso() });
    notePaidAtDoor(cloud, id, paidAt, paid.cents > 0 ? paid : undefined);
    return;
  }
  const cents = untoldCents(cloud, id, paid) - (place === 'payer' ? knownCents(cloud, before, paid) : 0);
  if (cents <= 0) return;
  if (place === 'account') {
    payOntoAccount(cloud, after, { ...paid, cents }, paidAt);
    const sale = cloud.db.get('sales', id);
    if (sale && paid !== said) tellOfCreditAtDoor(cloud, sale);
  } else if (paid.byCard) {
    const apart = isOnSlipAlready(cloud, after, cents) ? undefined : true;
    const metadata = asRecord(after.metadata);
    const card_paid_cents = Math.max(0, byCardCents(metadata) - cents);
    // It is none of what a card has paid of the order, however that changes since.
    if (apart && !isPaidOrCalledOff(cloud, before))
      save(cloud, 'transactions', { id, metadata: { ...metadata, card_paid_cents } });
    notePaidTwice(cloud, id, { at: paidAt, cents, byCustomer: true, byCard: true, apart });
    save(cloud, 'sale_tenders', { id, card_by: null });
  } else notePaidTwice(cloud, id, { at: paidAt, cents, byCustomer: true, visit_id: paidOnVisit(cloud, after, paidAt) });
}
