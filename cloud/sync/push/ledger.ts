import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { formatCurrency } from '#lib/money.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { isCollection, withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { isBeyondSale, isCausedBy, KNOWN_TO_CLOUD, tenderOfEntry } from '#lib/trade/money/ledger-cause.ts';
import {
  codBookingDebitIdForSale,
  codShortSupplyCreditIdForSale,
  decidedRefundCreditId,
  missingDebtIdForSale,
  returnCreditTakenBackId,
} from '#lib/trade/money/ledger-ids.ts';
import {
  CLEARING_ENDS,
  CLEARING_STEPS,
  clearingOf,
  creditRowBalanceAmount,
  creditSpentAtTillCents,
  movesBalanceSql,
} from '#lib/trade/money/ledger-rows.ts';
import { CAME_IN_AT } from '#lib/trade/money/paid-sales.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { isShortRefund, shortSupplyCents } from '#lib/trade/orders/short-supply.ts';
import { asRecord, asRecords, firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { isSameMoment, timeHere, withTimesHere } from '../../core/device-clock.ts';
import { pick, requireNumber } from '../../core/input.ts';
import { Refusal } from '../../core/refusal.ts';
import { save, survivorId } from '../../core/rows.ts';
import { wire } from '../../core/wire.ts';
import {
  balanceOf,
  entriesNaming,
  freeSaleId,
  type LedgerRow,
  noteGivenBeyond,
  saveLedgerRow,
} from '../../customers/ledger.ts';
import { isPaidInShop } from '../../field/visits.ts';
import { displayName, senderText } from '../../members/members.ts';
import { isJustHeard, noteEarlierDebt } from '../../messages/earlier-figures.ts';
import { tellOverruled } from '../../messages/overruled.ts';
import { tellOfOthersCustomer } from '../../messages/taken-orders.ts';
import { bookAccountPaymentAgain } from '../../payments/charges.ts';
import { chargeBeforePayment, evenOutDebts, hasLeftOnAccount, standInFor } from '../../sales/account-debts.ts';
import { giveLateDebtBack } from '../../sales/cancellation.ts';
import { assertNotKept } from '../../sales/kept-ids.ts';
import { bookedOnVisit } from '../../sales/late-payments.ts';
import { ROUNDING_CENTS } from '../../sales/lines.ts';
import { evenOutMissingCredit } from '../../sales/off-the-debt.ts';
import { hasMissedGoods } from '../../sales/order-packers.ts';
import { tellOfPartAtDoor } from '../../sales/paid-at-door.ts';
import { moveSharesOf, shareStatusOf } from '../../sales/payment-shares.ts';
import { letChangeGoBack } from '../../sales/provider-refunds.ts';
import { creditGivenBy, isReturn, isVoided, returnedSaleId } from '../../sales/returns.ts';
import { isCalledOff, leftToPay, refreshSale } from '../../sales/sale-state.ts';
import { isCalledOffWhole, isShortPickOfChanged, noteRefundOfPacked } from '../../sales/short-refund.ts';
import { keptBackFrom, letRowsOfVoidCount } from '../../sales/voided-account.ts';
import { tellOfLateEntry } from './account-holders.ts';
import { workerOf } from './authors.ts';
import { awaitReason } from './given-credit.ts';
import { madeMsOf } from './later-changes.ts';
import { correctedTime } from './made-at.ts';
import {
  type AuthoredOperation,
  CONFIRM_CHEQUES,
  customerIdOf,
  type EntityHandler,
  isCustomerOf,
  mayDo,
  type NeededRight,
  ownRow,
  rowIdOf,
  SALE_RIGHTS,
  TAKE_PAYMENTS,
  waitFor,
} from './operation.ts';
import { tellNamed, tellOfEarlierDay } from './who-reads.ts';
import { collectedUnder, factIn, isOtherMoney, isUnderOwnId, typeOf } from './worked-out-ids.ts';

/** The row with why it stands there, as far as its device can know. */
function withFacts(row: JsonRecord): JsonRecord {
  const facts = withFactsFromNotes('credit_transactions', row);
  return KNOWN_TO_CLOUD.includes(facts.cause) ? { ...facts, cause: null } : facts;
}

/** Two people have ended the same cheque, each without knowing of the other. One that bounced has brought nothing. */
function tellOfOtherEnd(authored: AuthoredOperation, known: LedgerRow, ends: { known: string; sent: string }): void {
  if (ends.known === ends.sent || !CLEARING_ENDS.includes(ends.known) || !CLEARING_ENDS.includes(ends.sent)) return;
  const { cloud, actor, worker } = authored;
  const steps = asRecords(asRecord(known.cheque_details).status_history);
  const earlier = firstText(steps.findLast((step) => statusWord(step.status) === ends.known)?.by_user_id);
  const isNow = ends.sent === 'bounced';
  const [loser, winner] = isNow ? [earlier, worker.userId] : [worker.userId, earlier];
  const sender = isNow ? senderText(cloud, winner, cloud.sentBy) : '';
  const customer = cloud.db.get('customers', known.customer_id)?.name ?? 'a customer';
  const amount = formatCurrency(Math.abs(known.amount_cents), actor.store.currency_code);
  tellOverruled(cloud, actor.store.id, {
    loser,
    winner,
    subject: `The ${amount} from ${customer} bounced`,
    body: `You marked it as cleared. ${displayName(cloud, winner)} marked it as bounced${sender}, and this is what counts. The customer still owes it.`,
  });
}

const nameOfStep = ({ status, at }: JsonRecord): string => `${status} ${at}`;

/**
 * All that two tills did with one cheque, each without knowing of the other. A time that is known stays, as a rep is paid
 * by it: cleared on Monday and bounced on Friday, the money counts on Monday and comes off on Friday.
 */
function joinClearing(known: JsonRecord, sent: JsonRecord, { status = '', isOlder = false, at = '' }): JsonRecord {
  // What stands there has its name from the cloud.
  const steps = [sent, known].flatMap((details) => asRecords(details.status_history));
  const history = new Map(steps.map((step) => [nameOfStep(step), step])).values();
  const times = CLEARING_STEPS.slice(1).map((step) => {
    const name = `${step}_at`;
    return [name, firstText(known[name], sent[name], step === status && at)];
  });
  return {
    ...(isOlder ? { ...sent, ...known } : { ...known, ...sent }),
    ...Object.fromEntries(times),
    status,
    status_history: [...history].sort((a, b) => String(a.at ?? '').localeCompare(String(b.at ?? ''))),
  };
}

const latest = (...times: string[]): string => times.sort().at(-1) ?? '';

/** Somebody is asked where the paper is, or the money. A shared till sends what colleagues did who had signed in without a network. */
function withName(authored: AuthoredOperation, step: JsonRecord): JsonRecord {
  const { recorded_by } = authored.payload;
  const by_user_id = workerOf(authored, step.by_user_id ?? (statusWord(step.status) === 'pending' && recorded_by));
  return { ...step, by_user_id, by_name: displayName(authored.cloud, by_user_id) };
}

/** A cheque that pays for a sale comes with it, and whoever is said to have made the sale reads of that. */
function comesWithSale({ cloud, payload }: AuthoredOperation, takerId: string | null): boolean {
  const sale = cloud.db.get('transactions', firstText(payload.transaction_id));
  if (sale?.cashier_id !== takerId || !CLEARS_LATER.includes(sale.payment_method)) return false;
  const cheques = entriesNaming(cloud, sale.id).filter(({ type }) => CLEARS_LATER.includes(type));
  return cheques.length < 2 && isJustHeard(cloud, sale.id);
}

/** Whoever is said to have taken a cheque, or taken it on, reads of it. `takerId`: as its record says besides. */
function tellNamedInSteps(
  authored: AuthoredOperation,
  given: JsonRecord,
  before: JsonRecord = {},
  takerId: string | null = null,
): void {
  const known = asRecords(before.status_history).map(nameOfStep);
  const steps = asRecords(given.status_history).filter((step) => !known.includes(nameOfStep(step)));
  const isTaking = (step: JsonRecord) => statusWord(step.status) === 'pending';
  const namedIn = (own: JsonRecord[]) => own.map(({ by_user_id }) => firstText(by_user_id));
  const takers = [takerId, ...namedIn(steps.filter(isTaking))].filter((id) => id && !comesWithSale(authored, id));
  tellNamed(authored, null, ...takers, ...namedIn(steps.filter((step) => !isTaking(step))));
}

/** Nobody knows when a cheque clears before it has, or has had it before it came: a time that is known stays. */
function withStepsSoFar(authored: AuthoredOperation, status: string, cameAt = ''): JsonRecord {
  const { cloud, payload, clockAheadMs } = authored;
  const [details, reached] = [asRecord(payload.cheque_details), CLEARING_STEPS.indexOf(status)];
  const times = CLEARING_STEPS.flatMap((step, index) => {
    const said = details[`${step}_at`];
    return said ? [[`${step}_at`, index > reached ? null : latest(timeHere(cloud, said, clockAheadMs), cameAt)]] : [];
  });
  const status_history = asRecords(details.status_history)
    .filter((step) => CLEARING_STEPS.slice(0, reached + 1).includes(statusWord(step.status)))
    .map((step) => withName(authored, step));
  return { ...details, status, ...Object.fromEntries(times), status_history };
}

const PAPER = ['cheque_number', 'amount_cents', 'bank_code', 'received_at', 'cheque_date', 'due_date'];

/** Which piece of paper it is stays said. Its photo may come later, from whoever took it. */
function paperOf({ worker }: AuthoredOperation, { recorded_by, cheque_details }: LedgerRow): JsonRecord {
  const details = asRecord(cheque_details);
  const said = recorded_by === worker.userId ? PAPER : [...PAPER, 'photo_url'];
  return pick(
    details,
    said.filter((name) => details[name]),
  );
}

function moveClearing(authored: AuthoredOperation, known: LedgerRow, clearing: string): void {
  const [before, details] = [asRecord(known.cheque_details), asRecord(authored.payload.cheque_details)];
  const sent = clearingOf({ type: known.type, cheque_details: { status: clearing, ...details } }) ?? clearing;
  const given = withStepsSoFar(authored, sent, known.created_at);
  tellOfOtherEnd(authored, known, { known: clearing, sent });
  const isOlder = CLEARING_STEPS.indexOf(sent) < CLEARING_STEPS.indexOf(clearing);
  const status = isOlder ? clearing : sent;
  const madeAt = toIso(madeMsOf(authored, 'cheque_details'));
  const at = status === clearing ? undefined : latest(madeAt, known.created_at);
  const bouncedAt = firstText(given.bounced_at, at) ?? '';
  const hadCounted = clearing === 'cleared' && bouncedAt <= (firstText(before.cleared_at) ?? known.created_at);
  // Heard of only now, it comes off today: people may have been paid by the day on which the cheque cleared.
  const late = hadCounted && status === 'bounced' && { bounced_at: authored.cloud.nowIso() };
  const cheque_details = joinClearing(
    before,
    { ...given, ...late, ...paperOf(authored, known) },
    { status, isOlder, at },
  );
  if (JSON.stringify(cheque_details) === known.cheque_details) return;
  const moved = saveLedgerRow(authored.cloud, { id: known.id, cheque_details });
  tellNamedInSteps(authored, given, before);
  if (isOlder) return;
  if (status === 'cleared' && status !== clearing) {
    const { cleared_at } = asRecord(cheque_details);
    tellOfEarlierDay({ ...authored, payload: { ...moved } }, firstText(cleared_at));
    // It may have come ahead of its order.
    chargeBeforePayment(authored.cloud, known.transaction_id);
  }
  moveSharesOf(authored.cloud, known.id, shareStatusOf(status));
  refreshSale(authored.cloud, known.transaction_id);
}

/** Every device derives such an id from the sale or the return. */
const isSharedId = (id: string, saleId: string | null): boolean =>
  saleId !== null &&
  [returnCreditTakenBackId, decidedRefundCreditId, codBookingDebitIdForSale, codShortSupplyCreditIdForSale].some(
    (idFor) => id === idFor(saleId),
  );

/** Money that somebody was handed, whatever the row says that it was for. What is kept back from a void was there before. */
const isOwnMoney = (
  cloud: Cloud,
  { type, ...row }: Pick<LedgerRow, 'id' | 'customer_id'> & { type?: string },
): boolean => PAYMENT_ENTRIES.includes(type) && keptBackFrom(cloud, row) === undefined;

/** Ids that every device makes alike name one fact, at whatever time each device writes it down. */
const isSharedFact = (cloud: Cloud, row: LedgerRow): boolean =>
  !isOwnMoney(cloud, row) &&
  (isCausedBy(row, 'sale_voided', 'goods_returned') || isSharedId(row.id, row.transaction_id));

/** Somebody has used the id of this fact for something else. */
function isStrangers(authored: AuthoredOperation, known: LedgerRow): boolean {
  const { cloud } = authored;
  const sent = factIn(authored, known.id);
  if (!sent) return false;
  const isSame = (Object.keys(sent) as (keyof typeof sent)[]).every((name) => sent[name] === known[name]);
  return !isSame && isUnderOwnId(cloud, sent) && !isUnderOwnId(cloud, known);
}

/** The row that comes again. */
function knownRow(authored: AuthoredOperation, id: string): LedgerRow | undefined {
  const known = authored.cloud.db.get('credit_transactions', id);
  return known && isStrangers(authored, known) ? undefined : ownRow(authored, 'credit_transactions', id);
}

function isSameEntry(authored: AuthoredOperation, known: LedgerRow): boolean {
  const { cloud, payload, kind } = authored;
  const amount = firstNumber(payload.amount_cents) ?? known.amount_cents;
  // A debt may be dated here by what has paid it, and no sale leaves the same one twice. A cheque is dated by when it came.
  const isDatedHere = known.type === 'debit' || (clearingOf(known) !== null && !isUnderOwnId(cloud, known));
  const hasOwnTime = !isDatedHere && !isSharedFact(cloud, known);
  const isTimed = kind === 'create' && hasOwnTime && parseTimeMs(payload.created_at) !== null;
  return (
    Math.round(amount) === known.amount_cents &&
    (!isTimed || isSameMoment(authored, payload.created_at, known.created_at))
  );
}

/** Of one fact that two tills have reckoned differently the first stands, and the feed brings it to the second. */
function settleOtherEntry(authored: AuthoredOperation, known: LedgerRow): JsonRecord {
  const { cloud, payload } = authored;
  const customer_id = survivorId(cloud, 'customers', firstText(payload.customer_id)) ?? known.customer_id;
  const sent = { id: known.id, customer_id, type: typeOf(authored) };
  if (isSharedFact(cloud, known) && !isOwnMoney(cloud, sent)) {
    const stands = save(cloud, 'credit_transactions', { id: known.id }, { touch: true });
    return { server_row: wire(cloud.db, 'credit_transactions', stands) };
  }
  // The same money, or the customer has paid twice: only people know.
  throw new Refusal(409, 'Needs review: another device already recorded a collection on this order.', {
    code: 'LEDGER_ID_TAKEN',
    needs_review: true,
    server_row: wire(cloud.db, 'credit_transactions', known),
  });
}

/** Money that left the drawer again, or was never paid: the day close expects that much less. */
const GIVE_BACK = ['sales:void', 'orders:refund'] as const;

/** Whoever voids a sale keeps back from its cash what its customer owes for spent store credit. */
const KEEP_FROM_VOID: NeededRight = ['record payments', 'payments:process', 'payments:refund', ...GIVE_BACK];

/** Nothing is kept from the cash of a sale that stands. Whoever may void it is about to. */
function rightToKeep({ cloud, payload }: AuthoredOperation, id: string): NeededRight {
  const sale = keptBackFrom(cloud, {
    id,
    customer_id: survivorId(cloud, 'customers', firstText(payload.customer_id)) ?? '',
  });
  return sale && !isReturn(sale) && !isVoided(sale) ? ['void sales', 'sales:void'] : KEEP_FROM_VOID;
}

/** Of two tills that took the same goods back, or packed the order short, the first is right, also where the second gave more. */
function mostCredit(cloud: Cloud, refundId: string | null, id: string): number {
  const refund = cloud.db.get('transactions', refundId);
  if (!refund || !isReturn(refund)) return Infinity;
  // The goods were off the order already. Of a return that was refused, its till takes the credit back.
  if (isVoided(refund)) return isShortRefund(refund) && refund.outcome !== 'refused' ? 0 : Infinity;
  // A decision may come behind its credit.
  return id === refund.id ? creditGivenBy(refund, id) : creditGivenBy(refund, id) || Infinity;
}

/** Whoever packs an order or takes its payment credits what was not there, and no more than that. */
function isForMissingGoods(authored: AuthoredOperation, id: string): boolean {
  const { cloud, payload } = authored;
  const saleId = firstText(payload.transaction_id) ?? '';
  const cents = Math.abs(firstNumber(payload.amount_cents) ?? 0);
  const refund = cloud.db.get('transactions', saleId);
  // Under another word the same would count once more.
  const type = typeOf(authored);
  if (refund && isShortRefund(refund))
    return type === 'credit' && refund.customer_id !== null && creditGivenBy(refund, id) > 0;
  const sale = cloud.db.get('sales', saleId);
  if (type !== 'adjustment' || id !== codShortSupplyCreditIdForSale(saleId)) return false;
  // Of an order that was called off it counts for nothing.
  if (!sale || isCalledOffWhole(cloud, saleId)) return true;
  // What a second packer has missed waits for somebody to decide.
  const mostCents = hasMissedGoods(cloud, sale) ? sale.total_cents : shortSupplyCents(sale);
  return isCustomerOf(authored, sale) && cents <= mostCents;
}

const CHARGE: NeededRight = ['charge accounts', ...SALE_RIGHTS];

const CHARGE_BY_HAND: NeededRight = ['charge an account what no sale of that customer left on it', ...GIVE_BACK];

/** The store credit of a return that was refused, or whose sale was voided. */
function creditOfUndone(authored: AuthoredOperation, returnId: string): LedgerRow | undefined {
  const { cloud } = authored;
  const [credit, refund] = [ownRow(authored, 'credit_transactions', returnId), cloud.db.get('transactions', returnId)];
  const sale = refund && cloud.db.get('sales', returnedSaleId(refund));
  const stands = refund && !isVoided(refund) && !(sale && isCalledOff(sale));
  return credit?.type === 'credit' && !stands ? credit : undefined;
}

/** A debt is what a sale left on its customer's account, or takes back what a return gave. Either may still be coming. */
function rightToCharge(authored: AuthoredOperation, id: string): NeededRight {
  const { cloud, payload } = authored;
  const [saleId, cents] = [firstText(payload.transaction_id), firstNumber(payload.amount_cents) ?? 0];
  if (!saleId) return CHARGE_BY_HAND;
  const isTakenBack = id === returnCreditTakenBackId(saleId);
  const given = isTakenBack ? creditOfUndone(authored, saleId) : undefined;
  const sale = isTakenBack ? undefined : ownRow(authored, 'sales', saleId);
  const reason = given ?? sale;
  if (!reason && !mayDo(authored, CHARGE_BY_HAND) && mayDo(authored, CHARGE))
    throw waitFor('sale_missing', 'Waiting for the sale to sync.');
  const isOfSale = sale && (isPaidAtDoor(cloud, id, saleId) || hasLeftOnAccount(cloud, sale, cents));
  const fits = (given && cents <= -given.amount_cents) || isOfSale;
  return reason && fits && isCustomerOf(authored, reason) ? CHARGE : CHARGE_BY_HAND;
}

/**
 * Whatever is not in the drawer, another way must have brought. Of the shop's own card terminal that is on its slip, under the
 * name of whoever says so; no other way is a till's to name.
 */
function tenderOf(type: string | undefined, facts: JsonRecord): string | null | undefined {
  if (type !== 'payment') return type && tenderOfEntry(type);
  if (facts.tender == null) return null;
  // What somebody gives beyond their sale is change, which no terminal hands out.
  return facts.tender === 'card' && !isBeyondSale(facts) ? 'card' : 'cash';
}

/** What was missing from an order that is paid at the door has one row, whoever packs it. */
const isForShortSupply = (id: string, saleId: string | null): saleId is string =>
  saleId !== null && id === codShortSupplyCreditIdForSale(saleId);

/**
 * The till may not have known that the order was changed: what is missing was credited when its decision arrived. One that
 * was called off before has given everything back.
 */
const isCreditedBefore = (cloud: Cloud, saleId: string): boolean =>
  isShortPickOfChanged(cloud, saleId) || isCalledOffWhole(cloud, saleId);

function repeatEntry(authored: AuthoredOperation, known: LedgerRow): JsonRecord | undefined {
  const { cloud, payload, kind } = authored;
  const saleId = firstText(payload.transaction_id);
  // Of two tills that packed the order short, the first is right.
  if (isForShortSupply(known.id, saleId) && (kind === 'create' || isCreditedBefore(cloud, saleId)))
    return { server_row: wire(cloud.db, 'credit_transactions', known) };
  if (!isSameEntry(authored, known)) return settleOtherEntry(authored, known);
  const clearing = clearingOf(known);
  if (clearing === null) return undefined;
  moveClearing(authored, known, clearing);
  const row = wire(cloud.db, 'credit_transactions', known);
  return clearingOf(row) === clearingOf({ ...payload, type: known.type }) ? undefined : { server_row: row };
}

/** The cloud books it by itself as it comes in. A till brings one back that a cloud which was set back has lost. */
function bookWalletPayment(authored: AuthoredOperation, id: string): undefined {
  const { cloud, actor, payload, clockAheadMs } = authored;
  const row = pick(payload, ['transaction_id', 'request_key', 'amount_cents', 'recorded_by', 'visit_id']);
  const fact = { ...row, id, store_id: actor.store.id, customer_id: customerIdOf(authored) };
  const created_at = timeHere(cloud, payload.created_at, clockAheadMs);
  if (bookAccountPaymentAgain(cloud, { ...fact, created_at })) return undefined;
  const sentence = 'No such mobile money has come in. What a customer pays from a wallet is booked by itself.';
  throw new Refusal(409, sentence, { code: 'CHARGE_NOT_FOUND', needs_review: true });
}

/** When the customer last paid or got store credit since then, other than for this sale. */
const CREDITED_AT = `SELECT max(${CAME_IN_AT}) FROM credit_transactions entry WHERE entry.customer_id = @customer
  AND entry.amount_cents < 0 AND (entry.created_at >= @since OR entry.type IN ${CLEARS_LATER.list})
  AND ${movesBalanceSql('entry')} AND entry.transaction_id IS NOT @sale AND ${CAME_IN_AT} >= @since`;

/**
 * Money has paid what was owed as it came in: Sales Reps are paid by that, and what store credit has paid is reported on the
 * day of its debt. So a debt that comes later is no older than that money, nor newer than what was booked here in its place.
 */
function chargedAt(authored: AuthoredOperation, saleId: string | null, sentAt: unknown): unknown {
  const { cloud, actor, clockAheadMs } = authored;
  const standIn = saleId && standInFor(cloud, { id: saleId, store_id: actor.store.id });
  const isNewer = standIn && !standIn.deleted_at && timeHere(cloud, sentAt, clockAheadMs) > standIn.created_at;
  if (isNewer) return standIn.created_at;
  const corrected = correctedTime(authored, saleId, sentAt);
  const since = corrected ?? timeHere(cloud, sentAt, clockAheadMs);
  const customer = firstText(customerIdOf(authored));
  const [creditedAt] = cloud.db.column<string | null>(CREDITED_AT, { customer, since, sale: saleId });
  return creditedAt ? toIso(Date.parse(creditedAt) + 1) : (corrected ?? sentAt);
}

/** Its debt waited at another till meanwhile, and nobody owes it any more. */
const isPaidAtDoor = (cloud: Cloud, id: string, saleId: string | null): boolean =>
  id === codBookingDebitIdForSale(saleId ?? '') && cloud.db.get('sale_tenders', saleId)?.settled === 1;

/** The report names what a sale says that it spent of store credit, and beside that what its debts were covered by. */
function isSpentWithSale({ cloud }: AuthoredOperation, saleId: string | null, cents: number): boolean {
  const sale = cloud.db.get('transactions', saleId);
  return !sale || creditSpentAtTillCents(entriesNaming(cloud, sale.id)) + cents <= tenderAtTill(sale).creditCents;
}

/** The store credit of a return is that of its customer. */
function holderOf(authored: AuthoredOperation, saleId: string | null): string {
  const refund = authored.cloud.db.get('transactions', saleId);
  const own = refund && isReturn(refund) ? survivorId(authored.cloud, 'customers', refund.customer_id) : null;
  return own ?? customerIdOf(authored);
}

function isOnOneDay({ actor }: AuthoredOperation, ...times: unknown[]): boolean {
  const days = times.map((time) => formatStoreDate(firstText(time) ?? '', actor.store.timezone));
  return new Set(days).size === 1;
}

function addEntry(authored: AuthoredOperation, id: string, saleId: string | null): JsonRecord | undefined {
  const { cloud, actor, payload } = authored;
  const type = typeOf(authored);
  // The store credit of a refund has its id, and names it. Where anything else stood, no till could credit missing goods.
  const isOther = type !== 'adjustment' && isForShortSupply(id, saleId);
  if (id !== saleId) assertNotKept(cloud, id, isOther ? null : saleId);
  const isPayment = PAYMENT_ENTRIES.includes(type);
  const sentCents = requireNumber(payload, 'amount_cents');
  const isSettled =
    isPaidAtDoor(cloud, id, saleId) || (isForShortSupply(id, saleId) && isCreditedBefore(cloud, saleId));
  const amount_cents = isSettled ? 0 : Math.max(sentCents, 0 - mostCredit(cloud, saleId, id));
  const sent = withTimesHere(authored, payload, ['created_at']);
  const said = clearingOf({ type, cheque_details: payload.cheque_details });
  const corrected = said === null && !isPayment ? null : correctedTime(authored, saleId, sent.created_at);
  // What a cheque is to pay waits for it from then on, also in figures of days that are over. Money counts on the day that its
  // till names, which is read about, but comes before no sale of a colleague's there.
  const isTimed = corrected && (said !== null || isOnOneDay(authored, corrected, sent.created_at));
  const timed = isTimed ? { ...sent, created_at: corrected } : sent;
  const facts = withFacts(timed);
  // Under any other word it would stand in no list of open cheques.
  const clearing = said && !CLEARING_STEPS.includes(said) ? 'pending' : said;
  // Such a void has taken the cash of its sale out of the drawer, but none that comes after it.
  const isAfterOldVoid = isPayment && undoingOf(cloud.db.get('transactions', saleId)) === 'old_void';
  const sale = cloud.db.get('sales', saleId);
  // A debt of somebody else would pass for that of the sale, and its customer owe nothing.
  const isForOthers = (isPayment || type === 'debit') && sale && !isCustomerOf(authored, sale);
  const visit = cloud.db.get('agent_visits', firstText(facts.visit_id));
  const order = isForOthers ? undefined : cloud.db.get('transactions', saleId);
  const customer_id = holderOf(authored, saleId);
  // What is kept back of a void's cash has never left whoever had taken it on the visit.
  const isAtShop = () =>
    visit && isPaidInShop(cloud, visit) && keptBackFrom(cloud, { id, customer_id })?.visit_id !== visit.id;
  const entry = {
    ...facts,
    ...(isCausedBy(facts, 'credit_spent') && !isSpentWithSale(authored, saleId, amount_cents) && { cause: null }),
    // Only money goes beyond a sale. Such a charge would hide what is still to be paid at the door.
    ...(type === 'debit' && isBeyondSale(facts) && { cause: null }),
    ...(type === 'debit' && { created_at: chargedAt(authored, saleId, timed.created_at) }),
    ...((isAfterOldVoid || isForOthers) && { transaction_id: null }),
    // Their visit may still be open as they are back in the shop.
    ...(isPayment && isAtShop() && { visit_id: null }),
    ...(isPayment && order && !visit && { visit_id: bookedOnVisit(cloud, order) }),
    ...(clearing !== null && {
      cheque_details: withStepsSoFar(authored, clearing, firstText(timed.created_at) ?? undefined),
    }),
    recorded_by: workerOf(authored, payload.recorded_by),
    id,
    type,
    tender: tenderOf(type, facts),
    amount_cents,
    store_id: actor.store.id,
    customer_id,
    deleted_at: null,
  };
  if (isPayment && !isBeyondSale(facts)) tellOfPartAtDoor(cloud, saleId, 0 - amount_cents);
  const row = saveLedgerRow(cloud, entry, { isNew: true });
  if (clearing !== null) tellNamedInSteps(authored, asRecord(row.cheque_details), {}, row.recorded_by);
  followEntry(authored, row, saleId);
  tellOfLateEntry(authored, row, firstText(payload.customer_id));
  if (cloud.db.get('transactions', id)) freeSaleId(cloud, id);
  return amount_cents === sentCents ? undefined : { server_row: wire(cloud.db, 'credit_transactions', row) };
}

/**
 * An order at the door comes onto its customer's account once somebody pays a part of it, and store credit that was there pays
 * the rest. Only whoever is said to have done so can tell that they haven't.
 */
function noteSpentCredit({ cloud, found }: AuthoredOperation, row: LedgerRow, owedBefore: number): void {
  const chargedCents = balanceOf(cloud, row.customer_id) - owedBefore - Math.min(0, creditRowBalanceAmount(row));
  const cents = Math.min(chargedCents, 0 - owedBefore);
  if (cents > 0) found.set('spentCredit', cents);
}

/** `saleId`: as its till names it. */
function followEntry(authored: AuthoredOperation, row: LedgerRow, saleId: string | null): void {
  const { cloud } = authored;
  const isPayment = PAYMENT_ENTRIES.includes(row.type);
  const isAtDoor = cloud.db.get('sales', row.transaction_id)?.payment_method === 'cod';
  const owedBefore = isAtDoor ? balanceOf(cloud, row.customer_id) - creditRowBalanceAmount(row) : 0;
  if (isPayment) {
    if (!isBeyondSale(row)) chargeBeforePayment(cloud, row.transaction_id);
    refreshSale(cloud, saleId);
  }
  if (isAtDoor && (isPayment || row.type === 'debit')) noteSpentCredit(authored, row, owedBefore);
  if (row.type === 'payment') tellOfEarlierDay(authored, row.created_at);
  if (['payment', 'debit'].includes(row.type)) tellNamed(authored, row.visit_id, row.recorded_by);
  if (isPayment) tellOfOthersCustomer(cloud, row);
  const givesCredit = row.amount_cents < 0 && !isPayment && !isForMissingGoods(authored, row.id);
  if (givesCredit || row.tender === 'card') awaitReason(authored, row);
  if (row.type === 'debit') {
    noteEarlierDebt(cloud, row);
    evenOutDebts(cloud, saleId);
  }
  const packed = isForShortSupply(row.id, saleId) && cloud.db.get('sales', saleId);
  if (packed) evenOutMissingCredit(cloud, packed);
  noteRefundOfPacked(cloud, saleId);
  giveLateDebtBack(cloud, row);
  if (isBeyondSale(row)) {
    noteGivenBeyond(cloud, row.transaction_id);
    letChangeGoBack(cloud, row);
  }
  letRowsOfVoidCount(cloud, row);
}

/** Tills that have not heard of each other give one id to what each of them was paid at a door. */
function collectIdOf(authored: AuthoredOperation, id: string, saleId: string): string {
  const { cloud, worker } = authored;
  if (!isCollection(id, saleId)) return id;
  const { rows, freeId } = collectedUnder(cloud, id, worker.userId);
  const sale = cloud.db.get('sales', saleId);
  const isPaidFor = sale !== undefined && leftToPay(cloud, sale) <= ROUNDING_CENTS;
  const isMeant = (row: LedgerRow) => isStrangers(authored, row) || !isOtherMoney(authored, row, isPaidFor);
  return (rows.find((row) => isSameEntry(authored, row)) ?? rows.find(isMeant))?.id ?? freeId;
}

function entryIdOf(authored: AuthoredOperation): string {
  const [id, saleId] = [rowIdOf(authored), firstText(authored.payload.transaction_id)];
  if (!saleId) return id;
  // What the cloud books in the place of a sale's missing debts is no till's: theirs stand beside it.
  if (id === missingDebtIdForSale(saleId)) return seededUuid(`beside:${id}`);
  return PAYMENT_ENTRIES.includes(typeOf(authored)) ? collectIdOf(authored, id, saleId) : id;
}

export const credit_transactions: EntityHandler = {
  changedHands: true,

  right(authored) {
    const { payload } = authored;
    const id = entryIdOf(authored);
    const known = knownRow(authored, id);
    const type = known?.type ?? typeOf(authored);
    const clearing = clearingOf({ ...payload, type });
    const takesBack = (firstNumber(payload.amount_cents) ?? 0) > 0;
    if (clearing !== null && (known || !takesBack))
      return CLEARING_ENDS.includes(clearing) && clearing !== (known && clearingOf(known))
        ? CONFIRM_CHEQUES
        : TAKE_PAYMENTS;
    if (takesBack) {
      if (known) return CHARGE;
      return type === 'debit' ? rightToCharge(authored, id) : ['take payments back', ...GIVE_BACK];
    }
    if (type === 'payment' && isCausedBy(payload, 'sale_voided')) return rightToKeep(authored, id);
    if (PAYMENT_ENTRIES.includes(type)) return TAKE_PAYMENTS;
    if (known || isForMissingGoods(authored, id)) return ['credit missing goods', ...SALE_RIGHTS];
    return ['credit accounts', ...GIVE_BACK];
  },

  apply(authored) {
    const { cloud, payload } = authored;
    const id = entryIdOf(authored);
    const known = knownRow(authored, id);
    if (known) return repeatEntry(authored, known);
    const saleId = firstText(payload.transaction_id);
    // Or a cheque of any outlet's own would pay it.
    ownRow(authored, 'transactions', saleId);
    if (isForShortSupply(id, saleId) && !cloud.db.get('sales', saleId))
      throw waitFor('cod_short_supply_sale_missing', 'Waiting for the order to sync.');
    return typeOf(authored) === 'mobile_money' ? bookWalletPayment(authored, id) : addEntry(authored, id, saleId);
  },
};
