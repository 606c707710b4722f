/*
 * Saves a batch of operations from a device and answers with their results, the place reached in
 * the feed and the server's time. `push` checks the request, corrects the operations' times and
 * hands them to `saveUpload`, which runs inside one `cloud.write`. There conflicts are sought
 * before anything is applied, refused operations lead to notes, messages or rows sent back, and
 * the bookings and gathered messages follow, as they build on what was just saved. Results belong
 * to operations by position, so neither list may be reordered or filtered on the way.
 */
import { asRecord, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { noteWorkplace } from '../../auth/sessions.ts';
import { tellOfCheapPacks } from '../../catalog/cheap-packs.ts';
import { joinNamesake } from '../../catalog/shelf-labels.ts';
import { tellOfShortPrices } from '../../catalog/short-prices.ts';
import { tellOfComeTooLate } from '../../catalog/withdrawn-goods.ts';
import { ADDRESSED_TABLES, type AddressedTable } from '../../core/audiences.ts';
import type { Cloud } from '../../core/cloud.ts';
import { clockAheadOf } from '../../core/device-clock.ts';
import { CLOUD_FAULT, invalid, RecordedRefusal, Refusal } from '../../core/refusal.ts';
import { hasColumn } from '../../core/tables.ts';
import { noteGivenBeyond } from '../../customers/ledger.ts';
import { seeDevice } from '../../devices/admission.ts';
import { type Actor, noAccess } from '../../members/access.ts';
import type { WorkCall } from '../../members/entries.ts';
import { tellOfUnnamedPlaces } from '../../members/new-places.ts';
import { EARLIER_DAYS } from '../../messages/earlier-days.ts';
import { tellOfWorkByDay } from '../../messages/earlier-work.ts';
import { tellGathered } from '../../messages/gathered.ts';
import { keepLosses } from '../../messages/read-losses.ts';
import { keepMonths, lookAtMonths, tellOfReadMonths } from '../../messages/read-months.ts';
import { tellOfNotBrought } from '../../messages/taken-orders.ts';
import { tellOfCheapTerms } from '../../partners/cheap-terms.ts';
import { bookMissingDebts } from '../../sales/account-debts.ts';
import { tellOfPackedAsItWas } from '../../sales/delivered-in-vain.ts';
import { tellOfEnteredFinds, tellOfExplainedLosses } from '../../sales/found-losses.ts';
import { noteSoldAtBriefPrices, noteSoldBefore, tellApprover } from '../../sales/low-prices.ts';
import { bookMissingGoods } from '../../sales/missing-goods.ts';
import { tellOfOwedTooMuch } from '../../sales/owed-too-much.ts';
import { tellOfUnpaidAtDoor } from '../../sales/paid-at-door.ts';
import { noteRefundOfPacked } from '../../sales/short-refund.ts';
import { tellOfSoldLosses } from '../../sales/sold-losses.ts';
import { tellOfNotHandedOver, tellOfTakenForOrders } from '../../sales/taken-for-orders.ts';
import { tellOfUnknownGoods } from '../../sales/unknown-goods.ts';
import { tellOfUnpaidGoods } from '../../sales/unpaid-goods.ts';
import { bookMissingOfVoids } from '../../sales/voided-account.ts';
import { tellOfOtherRecord } from '../../stock/other-record.ts';
import { tellOfUncounted } from '../../stock/uncounted.ts';
import { assertKnowsPlace, noteSetBack, placeAt, sendRows } from '../feed.ts';
import { readPlace } from '../pull.ts';
import { applyOperation, applyTogether, conflictOf, handlerOf } from './apply.ts';
import { actorFor, noteUnproven } from './authors.ts';
import { tellOfGivenCredit } from './given-credit.ts';
import { lookAhead } from './look-ahead.ts';
import { noteSent, withClockPutRight } from './made-at.ts';
import { isRemoval, namedOutletId, type Operation, readOperations, sentIdOf } from './operation.ts';
import { findSentAhead, tellOfSentAhead } from './sent-ahead.ts';
import {
  noteKeptOut,
  noteNoLongerWaiting,
  noteWaiting,
  tellOfKeptOut,
  tellOfRefusedWork,
  tellOfWaiting,
} from './unsaved-work.ts';
import { tellOfDeliveredInVain } from './who-reads.ts';

const OF_PRODUCT = [
  'product_uom_stacks',
  'product_price_tiers',
  'store_products',
  'store_product_sell_options',
  'inventory',
  'inventory_balances',
] as const;

/** What somebody may not change comes down to their device once more: it goes back to that. */
function sendStanding({ cloud, actor, caller }: WorkCall, operation: Operation): void {
  const { entityType: table, entityId, payload } = operation;
  const store = cloud.db.get('stores', namedOutletId(operation)) ?? actor.store;
  const send = (tables: readonly AddressedTable[], column: string, id: string | null) => {
    for (const name of id ? tables : []) sendRows(cloud, { store, deviceId: caller.deviceId }, name, { column, id });
  };
  const id = sentIdOf(operation, payload);
  // Looked up by product, not by row: `product_id` from the payload, or else the second part of
  // the entity id, so `adum:rice` gives `rice`. A refused price of one unit thus asks for the
  // product's rows in that table, not for that row alone.
  if (table === 'store_products' || table === 'store_product_sell_options')
    send([table], 'product_id', firstText(payload.product_id, entityId.split(':')[1]));
  else if (table === 'transactions') send(['transactions', 'sales'], 'id', id);
  else {
    const own = ADDRESSED_TABLES.filter((name) => name === table && hasColumn(name, 'id'));
    send(own, 'id', id);
  }
  if (table === 'products' && isRemoval(operation)) send(OF_PRODUCT, 'product_id', id);
}

/** Of what a sale says here its payments may have been refused. */
function checkGivenBeyond(cloud: Cloud, operations: Operation[]): void {
  for (const { payload, entityId } of operations) {
    const { id, metadata } = asRecord(payload.transaction);
    const { debtCleared, creditDeposit } = asRecord(metadata);
    // A flag of 0 or a missing one skips the sale. The id comes from the transaction, then the
    // payload, then the last part of the entity id: `a:b` gives `b`, and an id without a colon is
    // used whole.
    if (debtCleared || creditDeposit) noteGivenBeyond(cloud, firstText(id, payload.id, entityId.split(':').at(-1)));
  }
}

/** What tills have left out by now. Call last, as the same request may bring a debt and its payment. */
function bookMissing(cloud: Cloud, operations: Operation[]): void {
  checkGivenBeyond(cloud, operations);
  const paidByCredit = operations.filter(({ entityType }) => entityType === 'use_credit_allocations');
  const paidIds = new Set(paidByCredit.map(({ payload }) => String(payload.sale_id)));
  cloud.each(bookMissingDebts(cloud, paidIds), (id) => noteRefundOfPacked(cloud, id));
  bookMissingOfVoids(cloud);
  bookMissingGoods(cloud);
}

/**
 * Runs after `bookMissing`, so that what was booked there is already in place. `tellGathered` gets
 * its functions by key, and some keys share one, such as `earlier_work` and `lowered_pay`. A key
 * written out here wins over the same key in `EARLIER_DAYS`, because the spread comes first.
 */
function tellWhatIsDue(cloud: Cloud): void {
  tellOfTakenForOrders(cloud);
  noteSoldAtBriefPrices(cloud);
  tellOfShortPrices(cloud);
  tellGathered(cloud, {
    ...EARLIER_DAYS,
    earlier_work: tellOfWorkByDay,
    lowered_pay: tellOfWorkByDay,
    unpaid_goods: tellOfUnpaidGoods,
    paid_at_door: tellOfUnpaidAtDoor,
    agreed_prices: tellApprover,
    sold_before: noteSoldBefore,
    unknown_goods: tellOfUnknownGoods,
    given_credit: tellOfGivenCredit,
    owed_too_much: tellOfOwedTooMuch,
    delivered_in_vain: tellOfPackedAsItWas,
    not_handed_over: tellOfNotHandedOver,
    not_brought: tellOfNotBrought,
    explained_losses: tellOfExplainedLosses,
    explained_finds: tellOfEnteredFinds,
    sold_losses: tellOfSoldLosses,
    other_record: tellOfOtherRecord,
    read_months: tellOfReadMonths,
    withdrawn_goods: tellOfComeTooLate,
    cheap_terms: tellOfCheapTerms,
    cheap_packs: tellOfCheapPacks,
    van_uncounted: tellOfUncounted,
    aside_uncounted: tellOfUncounted,
    unnamed_places: tellOfUnnamedPlaces,
    kept_out: tellOfKeptOut,
    waits_on_till: tellOfWaiting,
  });
}

/** A till has gone to another outlet of the business with what somebody did at its first one. */
function noteWaitingElsewhere(cloud: Cloud, caller: Actor, operation: Operation): void {
  const store = cloud.db.get('stores', namedOutletId(operation));
  // An outlet that is not found leaves `worker` empty, and nothing is noted. Otherwise the work
  // counts as that of whoever queued it, or of the sender if nobody is recorded.
  const worker = store && { ...caller, store, userId: operation.queuedBy ?? caller.userId };
  // The outlet's id comes with the operation, so one that belongs to another merchant must not get
  // a note.
  if (worker && store.merchant_id === caller.store.merchant_id)
    noteWaiting({ ...operation, cloud, actor: worker, worker });
}

export function push(call: WorkCall): JsonRecord {
  const { cloud, body } = call;
  // `call.actor` goes by the name `caller` here, while `call.caller` is another object, which
  // carries the device id. Mind which of the two a function takes.
  const caller = call.actor;
  const device = asRecord(body.device);
  seeDevice(cloud, caller, call.caller.deviceId, device);
  // One entry that is not a record refuses the whole request. An empty list passes, and for an
  // active member it still sets off the bookings and messages and brings a new place in the feed.
  if (!Array.isArray(body.operations) || !body.operations.every(isRecord)) {
    throw invalid('operations', 'The request holds no list of operations.');
  }
  // What was done to records that the device has yet to send again would be refused, some of it for good.
  assertKnowsPlace(cloud, readPlace(asRecord(body.feed)));
  noteSetBack(cloud);
  const sent = readOperations(body.operations, clockAheadOf(cloud, device, call.arrivedMs));
  const operations = withClockPutRight(cloud, sent);
  const outletIds = new Set(operations.map(namedOutletId));
  for (const id of outletIds) if (id) noteWorkplace(cloud, call.caller, id);
  try {
    return cloud.write(() => saveUpload(call, operations));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    // The device sends them one by one then, and maybe newer ones first.
    noteSent(cloud, caller.store.id, operations, []);
    console.error('[cloud] An upload failed:', error);
    throw new RecordedRefusal(500, CLOUD_FAULT);
  }
}

function saveUpload(call: WorkCall, operations: Operation[]): JsonRecord {
  const { cloud, actor: caller } = call;
  lookAhead(cloud, caller.store.id, operations);
  // Every operation is checked before any is applied: with one conflict among ten, none of the ten
  // is applied and the answer lists that one.
  const conflicts = operations.flatMap((operation) => conflictOf(cloud, caller, operation));
  if (conflicts.length > 0) throw new Refusal(409, 'conflict', { conflicts });
  // Both have to run before the operations are applied, while the outlet's records still stand as
  // they were. `lookAtMonths` follows once the batch is saved.
  keepLosses(cloud, caller.store);
  keepMonths(cloud, caller.store);
  // When `applyTogether` gives null or undefined, the operations are applied one by one in the
  // order sent.
  const results =
    applyTogether(cloud, caller, operations) ?? operations.map((operation) => applyOperation(cloud, caller, operation));
  const { status } = caller.member;
  // One success is enough for a member who is not active to get the normal answer. With none, an
  // empty batch included, the whole request is refused and none of the steps below run.
  if (status !== 'active' && !results.some(({ success }) => success)) throw noAccess(status);
  noteSent(cloud, caller.store.id, operations, results);
  operations.forEach((operation, index) => {
    const handler = handlerOf(operation.entityType);
    // A missing result counts as a refusal for good, since `success` and `retriable` are then both
    // undefined.
    const { success, retriable, code, reason } = results[index] ?? {};
    const isDenied = code === 'PERMISSION_DENIED';
    // Stands before the return below, as a mismatch that may be retried would otherwise go
    // unnoted.
    if (!isDenied && reason === 'store_session_mismatch') noteWaitingElsewhere(cloud, caller, operation);
    // Past this line come refusals for good, and denials even if they may be retried. Other
    // failures that may be retried end here.
    if (!handler || success || (retriable && !isDenied)) return;
    const authored = { ...operation, cloud, ...actorFor(cloud, caller, operation, handler.isShared) };
    noteKeptOut(authored, isDenied);
    if (isDenied && retriable) noteWaiting(authored);
    if (!retriable) noteNoLongerWaiting(authored, caller.userId);
    const isUsed = code === 'LEDGER_ID_TAKEN';
    if (!isDenied && !isUsed && code !== 'fulfillment_superseded') return;
    if (isDenied) {
      sendStanding(call, operation);
      if (!operation.authorToken) noteUnproven(cloud, operation.id, caller.userId);
    }
    // Searched for on the first attempt only, and what is found replaces the usual message.
    // Without it a denial is told as refused work and a superseded fulfillment as a delivery in
    // vain, while a taken ledger id, say with a `retryCount` of 1, leads to no message.
    const ahead = (isDenied || isUsed) && operation.retryCount === 0 ? findSentAhead(authored) : undefined;
    if (ahead) tellOfSentAhead(authored, ahead);
    else if (isDenied) tellOfRefusedWork(authored);
    else if (!isUsed) tellOfDeliveredInVain(authored);
  });
  bookMissing(cloud, operations);
  tellWhatIsDue(cloud);
  lookAtMonths(cloud, caller.store);
  // The same request may have renamed the label or removed it.
  operations.forEach(({ entityType, entityId, payload }, index) => {
    if (entityType === 'product_categories' && results[index]?.success)
      joinNamesake(cloud, firstText(payload.id, entityId));
  });
  // Has to come before the log's head is read, or the place returned would lie before this
  // request's own changes.
  cloud.logChanges();
  return { results, feed: placeAt(cloud, cloud.log.head), server_time: cloud.nowIso() };
}
