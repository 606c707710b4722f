// What somebody was paid for an order or a sale after it was rung up. Their till may not have heard what others have charged, cut, paid or
// called off meanwhile, and earlier builds say little of it. All of it is expected in a drawer or on the card terminal's slip, or is a case.

import { nonNegativeCents } from '#lib/money.ts';
import { toIso } from '#lib/time.ts';
import { codCollectCreditIdForSale, missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { openChequeCents } from '#lib/trade/money/ledger-rows.ts';
import { onTerminalSlipCents } from '#lib/trade/money/movements.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { CLEARS_LATER, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { inAllCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { cutSinceCents, grownSinceCents } from '#lib/trade/orders/booking-changes.ts';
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
import { tellOfCreditAtDoor } from './paid-at-door.ts';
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
export const saidBy = ({ userId }: Cloud): string | null => userId;

/** By a row that names nothing else of the order. Others may have called it a card's before. */
export const isPaidByCard = ({ payment_status, total_cents, metadata }: JsonRecord): boolean =>
  payment_status === 'completed' && total_cents == null && byCardCents(metadata) > 0;

/**
 * Call with the details of an order before and after a device has changed them, and whether it `says` that somebody was paid by card:
 * also as much as a colleague has said before. The terminal's slip shows it on that day.
 */
export function withCardTime(cloud: Cloud, before: Transaction, after: JsonRecord, says = false): JsonRecord {
  const isOwnWord = says && (before.payment_status === 'pending' || owedRestCents(cloud, before) > 0);
  if (!isOwnWord && byCardCents(after) <= byCardCents(before.metadata)) return after;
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
  const left = leftToPay(cloud, sale) - byCard;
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
  return leftToPay(cloud, sale);
}

/** Its till may not know of that. What was sold on account is known to every till. */
const owesRestUnheard = (cloud: Cloud, before: Transaction): boolean =>
  IN_CASH.includes(before.payment_method) && owedRestCents(cloud, before) > 0;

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
  const isUnheard =
    owesRestUnheard(cloud, before) || (payment_status === 'pending' && (isAwaited || isOnAccount({ rows })));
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
function paymentSaidBy(cloud: Cloud, before: Transaction | undefined, sent: JsonRecord): SaidPayment {
  if (!before || sent.payment_status !== 'completed') return { cents: 0, byCard: false };
  const [details, known] = [asRecord(sent.metadata), asRecord(before.metadata)];
  if (details.cash_paid_cents != null) return { cents: byCashCents(details), byCard: false };
  if (isUnderReview(cloud, before.id)) return { cents: 0, byCard: false };
  const { card_by, late_card_by, late_card_cents = 0 } = cloud.db.get('sale_tenders', before.id) ?? {};
  const isOwnWord = known.cardPaidBy === cloud.workerId && card_by === saidBy(cloud);
  const saidBefore = late_card_by === saidBy(cloud) ? late_card_cents : isOwnWord ? byCardCents(known) : 0;
  const cardCents = byCardCents(details) || saidBefore;
  // A row that names the whole order repeats what others have said of it.
  if (cardCents > 0) return { cents: sent.total_cents == null ? cardCents : 0, byCard: true };
  // A till that sends the whole sale again has been paid no rest of it.
  const isClosed =
    before.payment_status === 'completed'
      ? sent.total_cents != null
      : isTakenHome(cloud, before.id) && !owesRestUnheard(cloud, before);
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
  const ownCases = paidTwiceOf(before).filter((each) => each.byCard && each.by === cloud.workerId);
  const knownCents = isOwn ? byCardCents(before.metadata) + sumBy(ownCases, (each) => each.cents) : 0;
  return Math.max(0, untoldCents(cloud, before.id, { cents, byCard }) - knownCents);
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

/** What a card has paid of this too much, where others have cut the order unheard. In cash, that stands with the rest. */
function beyondCutCents(cloud: Cloud, { id, total_cents }: Transaction, cents: number): number {
  const sale = cloud.db.get('sales', id);
  const most = Math.min(cents, total_cents + cutUnheardCents(cloud, id));
  return sale ? Math.max(0, most - Math.max(0, leftToPay(cloud, sale))) : 0;
}

/** What a card has paid too much is a case of its own, and none of what it has paid of the order, however that changes since. */
function noteCardCase(cloud: Cloud, id: string, cents: number, at: string): void {
  const metadata = asRecord(cloud.db.get('transactions', id)?.metadata);
  const card_paid_cents = Math.max(0, byCardCents(metadata) - cents);
  if (cents > 0) save(cloud, 'transactions', { id, metadata: { ...metadata, card_paid_cents } });
  notePaidTwice(cloud, id, { at, cents, byCustomer: true, byCard: true, apart: true });
}

/**
 * No till has asked for what others have added since it heard last: that is still to be paid, and so the order goes onto its customer's account.
 * Who says less of an order as they knew it would keep the rest.
 */
function withoutGrowth(cloud: Cloud, order: Transaction, paid: SaidPayment): SaidPayment {
  const sale = cloud.db.get('sales', order.id);
  if (!sale || !isPaidOnWord(cloud, order)) return paid;
  const heardMs = Math.min(heardSinceMs(cloud, sale.store_id), cloud.madeMsOf?.('payment_status') ?? Infinity);
  const grownCents = grownSinceCents(sale.source, toIso(heardMs), cloud.workerId);
  const dueCents = leftToPay(cloud, sale);
  const cents = Math.max(paid.cents, dueCents - grownCents);
  if (cents >= dueCents) return paid;
  chargeBeforePayment(cloud, sale.id);
  return { ...paid, cents };
}

/** Call with a sale as it was and as it is, and with what a device has said of it. */
export function followPayment(
  cloud: Cloud,
  before: Transaction | undefined,
  after: Transaction,
  sent: JsonRecord,
): void {
  const { id } = after;
  const said = paymentSaidBy(cloud, before, sent);
  const isPaidAtDoor = before?.payment_status === 'pending' && sent.payment_status === 'completed';
  const paid = isPaidAtDoor ? withoutGrowth(cloud, after, said) : said;
  const isSaidPaid = sent.payment_status === 'completed' && !isByAwaitedCheque(cloud, after, paid);
  const saidCents = paid.byCard ? 0 : paid.cents;
  const isRest = before && paid.cents > 0 && owedRestCents(cloud, before) > 0;
  const isOwedRest = isRest && mayHaveAccount(cloud, after.customer_id);
  const isPaidNow =
    before?.payment_status === 'pending' ||
    (before && !isVoided(before) && isPaidBesides(after, saidCents)) ||
    // What nobody owes is asked for at the door.
    (isRest && !isOwedRest);
  const isPaidSince = isPaidNow && isSaidPaid && isPaidOnWord(cloud, after);
  // What payments on the account have paid before is charged to it at once.
  if (isPaidSince) save(cloud, 'sale_tenders', { id, settled: true, debts_due_at: cloud.nowIso() });
  const isPaidAhead = PAID_LATER.includes(after.payment_method) && cloud.db.get('sale_tenders', id)?.settled;
  // Its till had not heard that others were paid for the order, or called it off.
  const notDueCents = !isPaidNow && before ? saidCents - saidForThemCents(cloud, before) : 0;
  const isNotDue = notDueCents > 0;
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
      if (apart && before && !isPaidOrCalledOff(cloud, before)) noteCardCase(cloud, id, cardCents, paidAt);
      else notePaidTwice(cloud, id, { ...notDue, cents: cardCents, byCard: true, apart });
      save(cloud, 'sale_tenders', { id, late_card_by: null });
    } else if (isOnAccountSince && !isPaidAhead) {
      payOntoAccount(cloud, after, { ...paid, cents: ontoAccountCents }, paidAt);
      const sale = cloud.db.get('sales', id);
      if (sale && paid !== said) tellOfCreditAtDoor(cloud, sale);
    } else if (isNotDue)
      notePaidTwice(cloud, id, { ...notDue, cents: notDueCents, visit_id: paidOnVisit(cloud, after, paidAt) });
    else {
      const cents = paid.byCard && isPaidSince ? beyondCutCents(cloud, after, paid.cents) : 0;
      notePaidAtDoor(cloud, id, paidAt, { saidCents });
      noteCardCase(cloud, id, cents, paidAt);
    }
  }
}
