import { parseTimeMs, toIso } from '#lib/time.ts';
import { feesTaken } from '#lib/trade/money/delivery-fees.ts';
import { paidTwiceOf } from '#lib/trade/money/paid-twice.ts';
import { IN_CASH, normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import {
  COD_DELIVERY_OVERRIDE_METADATA_KEY,
  COD_UNPAID_DELIVERY_MESSAGE,
  canOverrideCodDelivery,
} from '#lib/trade/orders/unpaid-handover.ts';
import { PACKS_ALONE } from '#lib/trade/people/rights.ts';
import { asRecord, asRecords, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { isSameMoment, timeHere, withTimesHere } from '../../core/device-clock.ts';
import { omit, pick } from '../../core/input.ts';
import { recordIn } from '../../core/known-rows.ts';
import { conflict } from '../../core/refusal.ts';
import { save } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { wire } from '../../core/wire.ts';
import { membershipOf } from '../../members/access.ts';
import { leadersOf, uploadsOf } from '../../members/members.ts';
import { hasSignedInOn } from '../../members/sign-ins.ts';
import { tellOfChangedOrder, tellOfOthersCustomer } from '../../messages/taken-orders.ts';
import { owedAtHandover } from '../../sales/account-debts.ts';
import { cancelOrder, letVoidReplaceCancellation } from '../../sales/cancellation.ts';
import { SAID } from '../../sales/details.ts';
import { feeAfter, followStage, updateFulfillment } from '../../sales/fulfillment.ts';
import { expectedCash, isPaidBy, noteCardWord, withCardTime } from '../../sales/late-payments.ts';
import { ROUNDING_CENTS } from '../../sales/lines.ts';
import { tellOfLost } from '../../sales/lost-money.ts';
import { awaitReturned } from '../../sales/missing-goods.ts';
import { noteMissed } from '../../sales/order-packers.ts';
import { evenOutCalledOffStock, evenOutStock, noteEarlierVoid, wasChanged } from '../../sales/order-stock.ts';
import {
  closeGivenBack,
  closeGivenBackUnfound,
  closeReturnedUnheard,
  foundNothing,
  isMissingPaidTwice,
  isVoidPaidTwice,
  letRefundReplaceCancellation,
  noteMissingPaidTwice,
  noteVoidPaidTwice,
  settleSecondDecision,
} from '../../sales/paid-back-twice.ts';
import { closePaidTwice, notePaidTwice } from '../../sales/paid-twice.ts';
import { isDecidedTwice, isDecision, isWaiting } from '../../sales/provider-refunds.ts';
import { isExchange, isReturn, isVoided, returnedSaleId } from '../../sales/returns.ts';
import { cashAtTill, isCalledOff, isTakenHome, type Sale } from '../../sales/sale-state.ts';
import { isPickDecided, ORDERED_LATER } from '../../sales/short-pick.ts';
import {
  correctShortRefund,
  endRefundOfPacked,
  letOverpaidWait,
  noteRefundOfPacked,
  settleShortPick,
} from '../../sales/short-refund.ts';
import { STAGE_KEYS } from '../../sales/stages.ts';
import { isForLater, mergeMetadata, openDetails, saveTransaction } from '../../sales/transactions.ts';
import { awaitVoidOnAccount } from '../../sales/voided-account.ts';
import { isSampleSale, removeSampleSale } from '../../stores/sample-data.ts';
import { awaitReason, noteCardPayments } from './given-credit.ts';
import { noteUnseenRemoval, wasRemovedUnseen } from './late-edits.ts';
import { madeMsOf } from './later-changes.ts';
import { noEarlierThanSent } from './made-at.ts';
import { addSale, linesIn, withOwnCustomer } from './new-sale.ts';
import {
  type AuthoredOperation,
  type EntityHandler,
  FULFIL,
  isEdit,
  mayDo,
  type NeededRight,
  ownRow,
  RECORD_SALES,
  rowIdOf,
  SALE_RIGHTS,
  waitFor,
} from './operation.ts';
import { tellNamed, tellOfEarlierDay } from './who-reads.ts';

function saleOf(authored: AuthoredOperation): Sale {
  const sale = ownRow(
    authored,
    'sales',
    firstText(authored.payload.sale_id, authored.payload.saleId) ?? rowIdOf(authored),
  );
  if (!sale) throw waitFor('sale_missing', 'The sale of this change has not arrived yet.');
  return sale;
}

/** The only sale that is ever deleted is one of sample goods alone. */
function deleteSale(authored: AuthoredOperation, id: string): undefined {
  if (!authored.cloud.db.get('transactions', id)) noteUnseenRemoval(authored, id);
  else if (isSampleSale(authored.cloud, id)) removeSampleSale(authored.cloud, authored.actor, id);
  else throw conflict('A sale cannot be deleted. Void it instead.');
}

const EDIT_ORDER: NeededRight = ['change orders', 'orders:update'];
const VOID: NeededRight = ['void sales', 'sales:void'];
const DECIDE: NeededRight = ['resolve payment issues', 'payments:refund'];

/** The packer has paid back what waited here for somebody to do so, because no such refund had come. */
function paidWhatWaited({ worker }: AuthoredOperation, known: Row<'transactions'> | undefined, given: JsonRecord) {
  const { created_at: at, payment_method } = given;
  const isPackers = known && isShortRefund(known) && known.cashier_id === worker.userId;
  const hasPaid = isPackers && isWaiting(known) && at && IN_CASH.includes(payment_method);
  return hasPaid ? { decidedRefund: { at, way: 'cash' } } : {};
}

/** Somebody unknown may name themselves as they bring goods back, but not where an order is packed. */
const buyerOf = ({ cloud }: AuthoredOperation, saleId: string, refund: JsonRecord): unknown =>
  cloud.db.get('sales', saleId)?.customer_id ?? (isShortRefund(refund) ? null : refund.customer_id);

const isOfPacking = ({ cloud }: AuthoredOperation, refund: JsonRecord): boolean =>
  isShortRefund(refund) && !isTakenHome(cloud, firstText(refund.payment_ref));

/** Reports tell by them whether goods came back: none do with a refund for missing ones, and some with any other return. */
function withReturnedItems(authored: AuthoredOperation, refund: JsonRecord): JsonRecord {
  const { returnedItems, ...details } = asRecord(refund.metadata);
  if (isOfPacking(authored, refund)) return { ...refund, metadata: { ...details, returnedItems: [] } };
  return asRecords(returnedItems).length > 0 ? refund : { ...refund, metadata: details };
}

/**
 * What the upload says of a sale or a return, as far as its author may say it by now: how it was made stays as it came
 * first, and only who may void or refund gives money back.
 */
function readTransaction(authored: AuthoredOperation) {
  const given = asRecord(authored.payload.transaction);
  const id = firstText(given.id) ?? rowIdOf(authored);
  const known = ownRow(authored, 'transactions', id);
  const { paidTwice, ...details } = asRecord(given.metadata);
  const ofReturn = isReturn(known ?? given);
  const voids = isVoided(given) && mayDo(authored, VOID);
  // Whoever may not undo a sale sends it as others have left it.
  const standing = known && !voids && isVoided(given) && isVoided(known) ? known : undefined;
  const unsaid = [...(voids ? [] : ['void']), ...(mayDo(authored, DECIDE) ? [] : ['decidedRefund'])];
  const said = known ? SAID[ofReturn ? 'return' : 'sale'] : SAID[ofReturn ? 'newReturn' : 'newSale'];
  const metadata =
    given.metadata === undefined
      ? undefined
      : detailsHere(
          authored,
          { ...paidWhatWaited(authored, known, given), ...omit(pick(details, said), unsaid) },
          known?.metadata,
        );
  // A till sends nothing else with it, unless it sends the whole row.
  const onlyCloses = known !== undefined && paidTwice !== undefined && Object.keys(details).length === 0;
  const returnedId = ofReturn && !known ? returnedSaleId(given) : undefined;
  const sent: JsonRecord = {
    ...given,
    // Readers take the second before the first, and nobody charges two amounts.
    ...(given.total_cents != null && { total_amount_cents: given.total_cents }),
    ...(!known && { payment_method: normalizePaymentMethod(firstText(given.payment_method) ?? 'cash') }),
    // Whoever has bought the goods gets their money back, whatever the row says.
    ...(returnedId && { payment_ref: returnedId, customer_id: buyerOf(authored, returnedId, given) }),
    // Whoever takes goods back, or packs too few, pays from the shop's drawer.
    ...(ofReturn && { visit_id: null }),
    ...(standing && pick(standing, ['payment_status', 'outcome', 'updated_at'])),
    metadata,
  };
  return { id, sent: returnedId ? withReturnedItems(authored, { ...sent, id }) : sent, known, paidTwice, onlyCloses };
}

/** Who runs the outlet has let an order out unpaid, on this till. */
function isOverridden({ cloud, actor }: AuthoredOperation, details: JsonRecord): boolean {
  const { reason, decided_by } = asRecord(details[COD_DELIVERY_OVERRIDE_METADATA_KEY]);
  const decider = membershipOf(cloud, actor.store.id, firstText(decided_by) ?? '');
  const isHere = decider && hasSignedInOn(cloud, cloud.deviceKey, decider.user_id, actor.store.id);
  return Boolean(isHere && firstText(reason) && canOverrideCodDelivery(decider.role));
}

/** Nobody proves here who has let an order go. Whoever is said to have done so reads of it, if somebody else sends that. */
function tellOfOverride(authored: AuthoredOperation, before: Row<'transactions'> | undefined, id: string): void {
  const deciderOf = (row: Row<'transactions'> | undefined) =>
    firstText(asRecord(recordIn(row, 'metadata')[COD_DELIVERY_OVERRIDE_METADATA_KEY]).decided_by);
  const decider = deciderOf(authored.cloud.db.get('transactions', id));
  if (decider !== deciderOf(before)) tellNamed(authored, null, decider);
}

/** The payment may come behind it. */
function isUnpaidHandover(authored: AuthoredOperation, sale: Sale, stage: unknown, details: JsonRecord): boolean {
  const { cloud } = authored;
  const isHandover = DELIVERED.includes(firstText(stage)) && !DELIVERED.includes(sale.fulfillment_status);
  if (!isHandover || isCalledOff(sale)) return false;
  return owedAtHandover(cloud, sale, true) > 0 && !isOverridden(authored, details);
}

function assertPaidAtDoor(authored: AuthoredOperation, sale: Sale): void {
  const { fulfillment_status, metadata } = authored.payload;
  if (isUnpaidHandover(authored, sale, fulfillment_status, asRecord(metadata)))
    throw waitFor('payment_missing', COD_UNPAID_DELIVERY_MESSAGE);
}

/**
 * Call with a return that is saved. No till takes back a part of what is still to be paid: all of it would be asked for at
 * the door. The payment may come behind the return.
 */
function assertPaidBefore({ cloud }: AuthoredOperation, refund: JsonRecord): void {
  const order = cloud.db.get('sales', returnedSaleId(refund));
  if (order?.buyer_payment_status !== 'unpaid' || isCalledOff(order) || isExchange(refund)) return;
  if (isShortRefund(refund) && refundedCents(refund, IN_CASH) === 0) return;
  throw waitFor('payment_missing', 'Only what was paid for can be taken back.');
}

/** Who rang it up, and whose it is: an order is handed on by a change of its own. */
const WHOSE = ['cashier_id', 'assignedTo', 'assignedAt'];

/**
 * A till sends the whole sale with each new state, such as its payment. Of an order that others have worked on
 * meanwhile, only what the author may change counts.
 */
function ownPartOf(authored: AuthoredOperation, sent: JsonRecord, known: Row<'transactions'>): JsonRecord {
  const sale = authored.cloud.db.get('sales', known.id);
  const details = asRecord(sent.metadata);
  const isUnpaid =
    sale &&
    !isPaidBy(authored.cloud, known, sent) &&
    STAGE_KEYS.some((name) => isUnpaidHandover(authored, sale, details[name], details));
  const movesOn = mayDo(authored, FULFIL) && !isUnpaid;
  return { ...sent, metadata: omit(details, [...WHOSE, ...(movesOn ? [] : STAGE_KEYS)]) };
}

const DELIVERED_AT = ['deliveredAt', 'delivered_at'];

/** With the times at which money went back and goods were delivered by the cloud's clock. The same void may come again. */
function detailsHere(authored: AuthoredOperation, details: JsonRecord, known: unknown): JsonRecord {
  const { shortPick, ...others } = withTimesHere(authored, details, DELIVERED_AT);
  const timed = shortPick ? { ...others, shortPick: decisionHere(authored, shortPick) } : others;
  const given = ['void', 'decidedRefund'].filter((name) => asRecord(timed[name]).at);
  if (given.length === 0) return timed;
  const here = given.map((name) => {
    const [sent, { at }] = [asRecord(timed[name]), asRecord(asRecord(known)[name])];
    return [name, isSameMoment(authored, sent.at, at) ? { ...sent, at } : withTimesHere(authored, sent, ['at'])];
  });
  return { ...timed, ...Object.fromEntries(here) };
}

/** What was to be paid at the door counts on the day on which its till says that it was. */
function tellOfEarlierPayment(authored: AuthoredOperation, before: Row<'transactions'> | undefined, id: string): void {
  const paidAt = firstText(recordIn(authored.cloud.db.get('transactions', id), 'metadata').paidAt);
  if (paidAt && paidAt !== asRecord(before?.metadata).paidAt) tellOfEarlierDay(authored, paidAt);
}

/** A sale stays as it came first. Somebody may have sent it ahead of its till, for less than was paid there. */
function tellOfLesserFirst(
  { cloud, actor, kind }: AuthoredOperation,
  sent: JsonRecord,
  known: Row<'transactions'>,
): void {
  const by = uploadsOf(cloud, 'transactions', known.id)[0]?.sent_by ?? known.cashier_id;
  // Their till may have noted since how it was paid, but nobody else has.
  const isOthers = kind === 'create' && by !== actor.userId;
  // What was taken home, or paid as it was ordered, may have been sent ahead as an order.
  const isPaidFor = sent.payment_status === 'completed' || !isForLater(asRecord(sent.metadata));
  const isSale =
    (isTakenHome(cloud, known.id) || (isOthers && isPaidFor)) &&
    !isReturn(known) &&
    !isVoided(known) &&
    !isVoided(sent);
  const cashBefore = isOthers ? cashAtTill({ ...known, ...sent }) - expectedCash(cloud, known, sent) : 0;
  const cents = Math.max(cashBefore, Number(sent.total_cents ?? 0) - known.total_cents);
  if (!isSale || cents <= ROUNDING_CENTS) return;
  tellOfLost(
    cloud,
    { saleId: known.id, cents, by, saidBy: cloud.senderId ?? cloud.userId },
    leadersOf(cloud, known.store_id),
  );
}

/** Cash for an order that stands elsewhere than with it: on its customer's account, or as a case, to be given back. */
function paidBesides({ db }: Cloud, { id, customer_id }: Row<'transactions'>): JsonRecord[] {
  const cases = paidTwiceOf(db.get('transactions', id) ?? {}).filter(({ byCustomer }) => byCustomer);
  return [
    ...db.where('credit_transactions', { transaction_id: id, type: 'payment', deleted_at: null }),
    ...cases.map(({ at: created_at, cents, visit_id }) => {
      const payment = { type: 'payment', amount_cents: 0 - cents, customer_id, visit_id, created_at };
      return { id: `${id}:${created_at}`, ...payment };
    }),
  ];
}

function saveLaterState(authored: AuthoredOperation, sent: JsonRecord, known: Row<'transactions'>): void {
  const { cloud, actor, worker, payload } = authored;
  const before = cloud.db.get('sales', known.id);
  const paidBefore = new Set(paidBesides(cloud, known).map(({ id }) => id));
  tellOfLesserFirst(authored, sent, known);
  saveTransaction(cloud, actor.store, {
    transaction: { ...ownPartOf(authored, withOwnCustomer(authored, sent), known), id: known.id },
    lines: linesIn(authored, sent),
    idempotencyKey: firstText(payload.idempotency_key),
  });
  const payment = paidBesides(cloud, known).find(({ id }) => !paidBefore.has(id));
  if (payment) authored.found.set('payment', payment);
  const onAccount = cloud.db.get('credit_transactions', firstText(payment?.id));
  // Anything else is a case until its customer has it back.
  if (onAccount) tellOfOthersCustomer(cloud, onAccount);
  if (onAccount?.tender === 'card') awaitReason(authored, onAccount);
  const after = cloud.db.get('sales', known.id);
  if (!before || !after) return;
  followStage(cloud, before, after, changedAt(authored));
  tellOfChangedOrder(cloud, worker, before);
}

/** Goods are back with their void or return, and no earlier than its device can have kept that to itself. */
function followGoods(
  authored: AuthoredOperation,
  id: string,
  sent: JsonRecord,
  known: Row<'transactions'> | undefined,
): void {
  const { cloud, actor, clockAheadMs } = authored;
  // What stands here already is by the cloud's clock, whoever sends it again.
  const hereAt = timeHere(cloud, sent.updated_at, sent.updated_at === known?.updated_at ? 0 : clockAheadMs);
  const at = isVoided(sent) || isReturn(sent) ? noEarlierThanSent(cloud, authored, actor.store.id, hereAt) : hereAt;
  const wasPacked = Boolean(asRecord(sent.metadata).stockCapturedAt);
  if (!known && isReturn(sent)) awaitReturned(cloud, cloud.db.get('transactions', id), at);
  if (known && isVoided(known) && isVoided(sent)) noteEarlierVoid(cloud, id, { at, wasPacked });
  evenOutCalledOffStock(cloud, id, { at, wasPacked });
}

/**
 * Another till had paid this back already, so somebody has to look at what this one has paid. Ask before the sale follows
 * what was sent. Answers what is to be noted once it has.
 */
function secondPayout(
  authored: AuthoredOperation,
  sent: JsonRecord,
  known: Row<'transactions'>,
): (() => void) | undefined {
  const { cloud } = authored;
  if (isDecidedTwice(known, sent)) return () => settleSecondDecision(cloud, known, sent);
  if (isVoided(sent) && isVoidPaidTwice(cloud, known, sent.metadata))
    return () => noteVoidPaidTwice(cloud, known, sent.metadata);
  // Two tills packed the order short. The first refund stands, and the second till must learn that it paid another.
  const paidAt = [known.created_at, asRecord(asRecord(known.metadata).decidedRefund).at];
  const isOther =
    parseTimeMs(sent.created_at) !== null && !paidAt.some((at) => isSameMoment(authored, sent.created_at, at));
  if (!isShortRefund(known) || !isOther || isDecision(known, sent)) return undefined;
  return () => {
    const paidCents = cloud.db.get('transactions', known.payment_ref)?.total_cents ?? 0;
    const cents = Math.min(refundedCents(sent, IN_CASH), paidCents);
    notePaidTwice(cloud, known.id, { at: sent.created_at, cents, apart: true });
  };
}

const caseCount = (row: Row<'transactions'> | undefined): number => paidTwiceOf(row ?? {}).length;

export const transactions: EntityHandler = {
  changedHands: true,

  right(authored) {
    const { sent, known, onlyCloses } = readTransaction(authored);
    if (authored.kind === 'delete') return ['clear sample data', 'products:delete'];
    if (onlyCloses) return DECIDE;
    const isVoid = isVoided(sent);
    // Packing an order short refunds what is missing.
    if (isReturn(known ?? sent))
      return [
        'take goods back',
        'orders:refund',
        ...(isOfPacking(authored, known ?? sent) ? (['orders:fulfill'] as const) : []),
      ];
    if (isVoid && !(known && isVoided(known))) return VOID;
    return known ? ['change sales', ...SALE_RIGHTS] : RECORD_SALES;
  },

  apply(authored) {
    const { cloud, actor } = authored;
    const { id, sent, known, paidTwice, onlyCloses } = readTransaction(authored);
    if (authored.kind === 'delete') return deleteSale(authored, id);
    // The samples that it sold were cleared meanwhile.
    if (!known && isEdit(authored)) return undefined;
    if (known && paidTwice && mayDo(authored, DECIDE)) {
      closePaidTwice(cloud, known, paidTwice);
      endRefundOfPacked(cloud, known.id);
    }
    if (onlyCloses) return undefined;
    const settle = known && secondPayout(authored, sent, known);
    if (known) saveLaterState(authored, sent, known);
    else addSale(authored, id, sent);
    if (!known && isReturn(sent) && !isVoided(sent)) assertPaidBefore(authored, sent);
    if (known && sent.payment_status === 'completed') letOverpaidWait(cloud, id);
    tellOfEarlierPayment(authored, known, id);
    tellOfOverride(authored, known, id);
    letVoidReplaceCancellation(cloud, id);
    awaitVoidOnAccount(cloud, known, id);
    followGoods(authored, id, sent, known);
    if (isShortRefund(sent)) {
      const orderId = firstText(sent.payment_ref);
      noteMissed(cloud, orderId);
      correctShortRefund(cloud, orderId);
      noteRefundOfPacked(cloud, orderId);
    }
    // Until somebody has decided, no money has gone back.
    if (known && isShortRefund(known) && isDecision(known, sent)) noteRefundOfPacked(cloud, known.payment_ref);
    if (wasRemovedUnseen(authored, id) && isSampleSale(cloud, id)) removeSampleSale(cloud, actor, id);
    settle?.();
    if (known && asRecord(asRecord(sent.metadata).void).at) closeGivenBack(cloud, id, sent.metadata);
    if (!known && isReturn(sent) && isVoided(sent)) closeReturnedUnheard(cloud, returnedSaleId(sent));
    // Its till has taken cash that was not due.
    const isTold =
      sent.payment_status === 'completed' && caseCount(cloud.db.get('transactions', id)) > caseCount(known);
    // It may have changed since, or somebody has changed it in a backup of their till.
    const isOther = known && !isReturn(known) && Number(sent.total_cents ?? known.total_cents) !== known.total_cents;
    if (isOther) save(cloud, 'transactions', { id }, { above: firstNumber(sent.version), touch: true });
    return known && (isTold || settle || isOther) ? { server_row: wire(cloud.db, 'transactions', known) } : undefined;
  },
};

const STAGE_FIELDS = ['cashier_id', 'fulfillment_status', 'fulfillment_batch_id', 'fulfillment_visit_id'];
const DELIVERY_FIELDS = ['shipping_cents', 'delivery_settlement', 'delivery_payment_status', 'expected_delivery_at'];

/** Sales Reps see only their own orders. What is asked for the delivery of another one they lower by no more than they have taken. */
function lowersOthersFee({ cloud, actor, worker, payload }: AuthoredOperation, id: string): boolean {
  const sale = cloud.db.get('sales', id);
  if (!sale || sale.cashier_id === actor.userId) return false;
  const known = feesTaken(cloud.db.get('transactions', id)?.metadata);
  const takenCents = sumBy(known, ({ cents }) => cents);
  const after = {
    ...sale,
    ...pick(
      payload,
      DELIVERY_FIELDS.filter((field) => payload[field] != null),
    ),
  };
  const feeOf = ({ delivery_settlement, shipping_cents }: JsonRecord, inAllCents: number) =>
    Math.max(inAllCents, delivery_settlement === 'store_collect' ? Number(shipping_cents) : 0);
  const inAllCents = feeAfter(cloud, sale, payload, worker.userId)?.inAllCents ?? takenCents;
  const ownCents = sumBy(known, ({ by, cents }) => (by === worker.userId ? cents : 0));
  return feeOf(sale, takenCents) - feeOf(after, inAllCents) > Math.max(0, ownCents);
}

/** By what the row would change of the order. A payment only leaves a note on it. */
const rightToOrder =
  (table: 'sales' | 'orders') =>
  (authored: AuthoredOperation): NeededRight => {
    const stored: JsonRecord = ownRow(authored, table, rowIdOf(authored)) ?? {};
    const metadata = asRecord(authored.payload.metadata);
    const changes = (fields: string[]) =>
      fields.some((field) => authored.payload[field] != null && authored.payload[field] !== stored[field]);
    const changesFee = changes(DELIVERY_FIELDS) || Boolean(metadata.fee_taken_cents);
    if (changesFee && lowersOthersFee(authored, rowIdOf(authored)))
      return ["lower the delivery fee of a colleague's order", 'orders:read_all'];
    if (changes(STAGE_FIELDS) || metadata.shortPick) return FULFIL;
    if (changesFee || metadata.deliveryDateLocked) return EDIT_ORDER;
    return ['change orders', ...SALE_RIGHTS];
  };

const changedAt = (authored: AuthoredOperation): string => toIso(madeMsOf(authored, 'fulfillment_status'));

/** Sales Reps are paid less by what was missing, on the day on which somebody found that out. */
function decisionHere(authored: AuthoredOperation, shortPick: unknown): JsonRecord {
  const decision = asRecord(shortPick);
  const decidedAt = firstText(decision.decidedAt, changedAt(authored));
  return withTimesHere(authored, { ...decision, decidedAt }, ['decidedAt']);
}

/** The upload with the times of a delivery, and that by which its date is newer than another, by the cloud's clock. */
function withDateHere(authored: AuthoredOperation): JsonRecord {
  const { cloud, payload, clockAheadMs } = authored;
  const here = (details: unknown) => {
    if (!details) return details;
    const timed = withTimesHere(authored, asRecord(details), DELIVERED_AT);
    const { deliveryDateUpdatedAt: at, shortPick } = timed;
    return {
      ...timed,
      ...(at ? { deliveryDateUpdatedAt: timeHere(cloud, at, clockAheadMs) } : {}),
      ...(shortPick ? { shortPick: decisionHere(authored, shortPick) } : {}),
    };
  };
  const { metadata, source } = payload;
  return { ...withTimesHere(authored, payload, DELIVERED_AT), metadata: here(metadata), source: here(source) };
}

/** Whoever packs alone takes orders over, and gives none to anybody else: their customer's debt would go with it. */
function withOwnSeller({ worker }: AuthoredOperation, sent: JsonRecord): JsonRecord {
  const isOthers = sent.cashier_id !== worker.userId && PACKS_ALONE.includes(worker.member.role);
  return isOthers ? omit(sent, ['cashier_id']) : sent;
}

/**
 * A till says by `short_supply_goods_cents` whether anything was missing, as far as it knew the order. Nobody has missed what was added
 * unheard.
 */
function withOrderedLater({ cloud, payload }: AuthoredOperation, sale: Sale, sent: JsonRecord): JsonRecord {
  const details = asRecord(sent.metadata);
  const shortPick = asRecord(details.shortPick);
  if (!details.shortPick || !wasChanged(cloud, sale) || firstNumber(payload.short_supply_goods_cents)) return sent;
  const lines = asRecords(shortPick.lines).map((line) => ({ ...line, shortReason: ORDERED_LATER }));
  return { ...sent, metadata: { ...details, shortPick: { ...shortPick, lines } } };
}

/** A till that has heard of the first one sends that back. */
function isSecondDelivery(authored: AuthoredOperation, before: Row<'transactions'> | undefined): boolean {
  const { fulfillment_status, metadata } = authored.payload;
  const [said, known] = [asRecord(metadata).deliveredAt, recordIn(before, 'metadata').deliveredAt];
  return (
    DELIVERED.includes(firstText(fulfillment_status)) && Boolean(said && known) && !isSameMoment(authored, said, known)
  );
}

function changeOrder(authored: AuthoredOperation, sale: Sale): boolean {
  const before = authored.cloud.db.get('transactions', sale.id);
  const sent = withOwnSeller(authored, withOrderedLater(authored, sale, withDateHere(authored)));
  const isNews = updateFulfillment(authored.cloud, sale, sent, changedAt(authored));
  const visitId = firstText(sent.fulfillment_visit_id);
  tellOfChangedOrder(authored.cloud, authored.worker, sale, { visitId, isSecond: isSecondDelivery(authored, before) });
  tellOfOverride(authored, before, sale.id);
  return isNews;
}

/** Taken by a till that had not heard. Nobody may look for it in a drawer. */
function noteCardOfCalledOff(authored: AuthoredOperation, { id }: Sale, details: JsonRecord): void {
  const { cloud } = authored;
  const transaction = cloud.db.get('transactions', id);
  if (!transaction) return;
  const metadata = mergeMetadata(transaction.metadata, openDetails(cloud, id, details));
  save(cloud, 'transactions', { id, metadata: withCardTime(cloud, transaction, metadata) });
  noteCardPayments(authored, id);
}

/** An assignment comes twice, in the transaction and here, so one that changes nothing is no refusal. */
export const sales: EntityHandler = {
  changedHands: true,
  right: rightToOrder('sales'),

  apply(authored) {
    const { cloud, payload } = authored;
    const sale = saleOf(authored);
    assertPaidAtDoor(authored, sale);
    const wasDecided = isPickDecided(cloud, sale);
    const isNothing = foundNothing(cloud, sale, payload.metadata);
    const isPaidTwice = isNothing && isMissingPaidTwice(cloud, sale);
    if (isPaidTwice) noteMissingPaidTwice(cloud, sale, payload.metadata, payload.short_supply_goods_cents);
    if (isNothing) closeGivenBackUnfound(cloud, sale);
    const answer = isPaidTwice ? { server_row: wire(cloud.db, 'sales', sale) } : undefined;
    if (isNothing && isCalledOff(sale)) {
      const decision = decisionHere(authored, asRecord(payload.metadata).shortPick);
      letRefundReplaceCancellation(cloud, sale, decision, payload.short_supply_goods_cents);
      return answer;
    }
    const byCard = pick(asRecord(payload.metadata), ['card_paid_cents']);
    if (byCard.card_paid_cents) noteCardWord(cloud, sale.id, Number(byCard.card_paid_cents));
    if (byCard.card_paid_cents && isCalledOff(sale)) {
      noteCardOfCalledOff(authored, sale, byCard);
      return answer;
    }
    changeOrder(authored, sale);
    if (byCard.card_paid_cents) noteCardPayments(authored, sale.id);
    evenOutStock(cloud, sale.id);
    if (!wasDecided) settleShortPick(cloud, sale.id, payload.short_supply_goods_cents);
    noteRefundOfPacked(cloud, sale.id);
    return answer;
  },
};

export const orders: EntityHandler = {
  changedHands: true,
  right: rightToOrder('orders'),
  apply(authored) {
    const sale = saleOf(authored);
    assertPaidAtDoor(authored, sale);
    if (changeOrder(authored, sale)) return undefined;
    throw conflict('fulfillment_already_applied: this order is already at that stage.', 'fulfillment_already_applied');
  },
};

export const order_cancellations: EntityHandler = {
  right: () => ['cancel orders', 'orders:cancel'],
  apply(authored) {
    const { cloud, actor, worker, payload, clockAheadMs } = authored;
    const at = timeHere(cloud, payload.cancelled_at, clockAheadMs);
    const sale = saleOf(authored);
    const backAt = noEarlierThanSent(cloud, authored, actor.store.id, at);
    const reason = firstText(payload.reason) ?? 'Cancelled';
    const answer = cancelOrder(cloud, { ...actor, userId: worker.userId }, sale, { reason, at, backAt });
    tellOfChangedOrder(cloud, worker, sale);
    return answer;
  },
};
