import { parseTimeMs } from '#lib/time.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud, Replaced } from '../../core/cloud.ts';
import { omit } from '../../core/input.ts';
import { Refusal } from '../../core/refusal.ts';
import { presentIdOf, save, survivorId } from '../../core/rows.ts';
import { isTableName, type Row } from '../../core/tables.ts';
import { awaitVisit, isOnRecord, mayNameVisit } from '../../field/awaited-visits.ts';
import { bringBackVisits } from '../../field/visits.ts';
import { type Actor, can } from '../../members/access.ts';
import { joinSenders } from '../../members/members.ts';
import { tellOfWorkAfterwards } from '../../messages/earlier-pay.ts';
import { isReturn } from '../../sales/returns.ts';
import { noteLatePacker } from '../../sales/taken-for-orders.ts';
import { assertOwnRecords, withoutForeignLinks } from '../../stores/own-records.ts';
import { mayLackRecords } from '../feed.ts';
import * as allocations from './allocations.ts';
import { actorFor, authorProof, isProvenAlone, provenAuthorId } from './authors.ts';
import * as catalog from './catalog.ts';
import * as customers from './customers.ts';
import { isDecision } from './everyday-work.ts';
import * as field from './field.ts';
import { findLateFields, noteNewestEdit } from './late-edits.ts';
import {
  type Clash,
  findClashes,
  findOvertaken,
  findRemoved,
  madeMsOf,
  noteSameAgain,
  settleClashes,
  withoutLostFields,
} from './later-changes.ts';
import * as ledger from './ledger.ts';
import { heardMsOf, noteClockError } from './made-at.ts';
import { requireRecord, withLatestWording } from './merging.ts';
import { lookBehindSheet } from './open-sheets.ts';
import {
  type AuthoredOperation,
  answerId,
  type EntityHandler,
  findAnswer,
  isClockMeasured,
  isEdit,
  isSentAgain,
  mayDo,
  type NeededRight,
  namedOutletId,
  newAnswerId,
  type Operation,
  recordIdIn,
  requestHash,
  requireRight,
  rowIdOf,
  sentRowOf,
  wordsOf,
} from './operation.ts';
import * as sales from './sales.ts';
import { datedAhead, findSentAhead, isAtSameTime, tellOfSentAhead } from './sent-ahead.ts';
import * as settings from './settings.ts';
import * as stock from './stock.ts';
import { tellAuthor, tellOfDeliveredInVain, tellOfLateWork, tellOfOtherWords, writerOf } from './who-reads.ts';

/** Each file exports its handlers under the names of their entity types. */
const HANDLERS = new Map<string, EntityHandler>(
  Object.entries({ ...allocations, ...catalog, ...customers, ...field, ...ledger, ...sales, ...settings, ...stock }),
);

export const handlerOf = (entityType: string): EntityHandler | undefined => HANDLERS.get(entityType);

export const PUSHED_TYPES = [...HANDLERS.keys()];

const isLocalId = (id: unknown): boolean => typeof id === 'string' && /(^|:)local-\d+-[0-9a-f]+$/i.test(id);

const wordedMsOf = ({ payload, clockAheadMs }: Operation): number | null => {
  const wordedMs = parseTimeMs(payload.updated_at);
  return wordedMs === null ? null : wordedMs - clockAheadMs;
};

/** The row may name another than its upload does. */
const recordIdOf = (operation: Operation, authorId: string): string =>
  [authorId, operation.entityType, operation.entityId, recordIdIn(operation)].join(':');

/**
 * What its author has sent before under the same id. Whoever works on a till can read the ids of what waits there, and send
 * something else under them, also in its author's name: what that author then sends themselves is no repeat of it.
 */
function savedTry(cloud: Cloud, caller: Actor, operation: Operation): Row<'saved_answers'> | undefined {
  // Most are new.
  if (!cloud.db.get('saved_answers', answerId(operation))) return undefined;
  const same = findAnswer(
    cloud,
    operation.id,
    (saved) => !saved.record_id || saved.request_hash === requestHash(operation),
  );
  if (same) return same;
  const { actor } = actorFor(cloud, caller, operation, handlerOf(operation.entityType)?.isShared);
  const isOfColleague = ({ sent_by }: Row<'saved_answers'>) =>
    actor.userId === caller.userId && ![caller.userId, null].includes(sent_by);
  return findAnswer(
    cloud,
    operation.id,
    (saved) => saved.record_id === recordIdOf(operation, actor.userId) && !isOfColleague(saved),
  );
}

function firstAnswer(cloud: Cloud, caller: Actor, operation: Operation): Row<'saved_answers'> | undefined {
  const saved = savedTry(cloud, caller, operation);
  if (!saved) return undefined;
  // An earlier try that was held up on the way says nothing new, although the device has reworded it since. Neither does
  // an earlier wording, which a device has after it lost its last writes. No till rewords a colleague's work.
  const isByAuthor = saved.sent_by === null || saved.record_id?.startsWith(`${saved.sent_by}:`);
  const isEarlier =
    operation.retryCount < saved.retry_count || (wordedMsOf(operation) ?? Infinity) < (saved.worded_ms ?? 0);
  const isRepeat = saved.request_hash === requestHash(operation) || (isByAuthor && isEarlier);
  return isRepeat ? saved : undefined;
}

/** Whose customer it is, and whose goods a movement moves, the handler asks: without those the row may say nothing. */
const JUDGED = ['customer_id', 'product_id'];

function isOnVisit({ cloud, actor, worker, entityType }: AuthoredOperation, row: JsonRecord): boolean {
  const [id, visitId] = [firstText(row.id), firstText(row.visit_id)];
  if (!visitId) return true;
  if (!mayNameVisit(cloud, actor, visitId, worker)) return false;
  const isHere = cloud.db.get('agent_visits', visitId) !== undefined;
  const is_payment = entityType === 'credit_transactions';
  if (!isHere && id && !isOnRecord(cloud, id))
    awaitVisit(cloud, { id, visit_id: visitId, user_id: worker.userId, is_payment });
  return isHere;
}

function withOwnLinks(authored: AuthoredOperation): AuthoredOperation {
  const { cloud, actor, worker } = authored;
  const own = (row: JsonRecord, judged?: string[]) => {
    const deliveredOn = firstText(row.fulfillment_visit_id);
    const others = [
      ...(isOnVisit(authored, row) ? [] : ['visit_id']),
      ...(!deliveredOn || mayNameVisit(cloud, actor, deliveredOn, worker) ? [] : ['fulfillment_visit_id']),
    ];
    return withoutForeignLinks(cloud, actor.store, others.length > 0 ? omit(row, others) : row, judged);
  };
  const { payload } = authored;
  const { transaction } = payload;
  const lines = payload.items ?? asRecord(transaction).items;
  return {
    ...authored,
    payload: {
      ...own(payload, JUDGED),
      ...(transaction !== undefined && { transaction: own(asRecord(transaction), JUDGED) }),
      ...(lines !== undefined && { items: asRecords(lines).map((line) => own(line)) }),
    },
  };
}

/** Who is handed an order that was theirs already, as far as their till knows, stands in its details alone. */
function withAssignee({ entityType, payload }: Operation): JsonRecord {
  const cashier_id = entityType === 'sales' && firstText(asRecord(payload.metadata).assignedTo);
  return cashier_id ? { cashier_id, ...payload } : payload;
}

const CHANGED_LATER = ['transactions', 'sales', 'credit_transactions'] as const;

/**
 * What a till changes may have another id since, of which that till has not heard: a record of another kind needs the first
 * one.
 */
function withPresentId(cloud: Cloud, operation: Operation): Operation {
  const table = CHANGED_LATER.find((name) => name === operation.entityType);
  const [sent, id] = [sentRowOf(operation), recordIdIn(operation)];
  const presentId = table && id && operation.kind !== 'create' && presentIdOf(cloud, table, id);
  if (!presentId) return operation;
  const isMeant = (row: JsonRecord | undefined) =>
    row && !row.deleted_at && (isEdit(operation) || (isReturn(row) === isReturn(sent) && row.type === sent.type));
  if (isMeant(cloud.db.get(table, id)) || !isMeant(cloud.db.get(table, presentId))) return operation;
  const named = operation.payload.transaction ? { transaction: { ...sent, id: presentId } } : { id: presentId };
  const entityId = operation.entityId.replace(id, presentId);
  return { ...operation, entityId, payload: { ...operation.payload, ...named } };
}

interface Prepared {
  handler: EntityHandler;
  authored: AuthoredOperation;
  needed: NeededRight | null;
  clashes: Clash[];
  /** With what was removed, or set later. */
  lost: Replaced[];
  /** Its author could not do this any more. */
  isOfPastJob: boolean;
  /** See `cloud.heardMs`. */
  heardMs: number | null;
}

/**
 * Whoever sends what its author may not do answers for it. Earlier tills send it again from Review with its author's token
 * all the same.
 */
function judge(
  cloud: Cloud,
  caller: Actor,
  operation: Operation,
  handler: EntityHandler,
): { authored: AuthoredOperation; needed: NeededRight | null } {
  const author = actorFor(cloud, caller, operation, handler.isShared);
  const authored: AuthoredOperation = { ...operation, payload: withAssignee(operation), cloud, ...author };
  const needed = handler.right(authored);
  const asOwn = () =>
    judge(cloud, caller, { ...operation, authorToken: null, queuedBy: null, found: new Map() }, handler);
  if (needed && !mayDo(authored, needed) && operation.authorToken && isSentAgain(operation)) return asOwn();
  requireRight(authored, needed);
  // Nobody is said to have done what they may not.
  return needed && !mayDo({ ...authored, actor: authored.worker }, needed) ? asOwn() : { authored, needed };
}

function prepare(cloud: Cloud, caller: Actor, sent: Operation): Prepared {
  const operation = withPresentId(cloud, sent);
  const handler = handlerOf(operation.entityType);
  if (!handler)
    throw new Refusal(400, `The cloud keeps no "${operation.entityType}".`, { code: 'UNKNOWN_ENTITY_TYPE' });
  const { entityId, payload } = operation;
  if (isLocalId(entityId) || Object.keys(payload).some((name) => /(^|_)id$/.test(name) && isLocalId(payload[name]))) {
    throw new Refusal(400, 'This change still has a temporary id.', { code: 'INVALID_LOCAL_ID', retriable: true });
  }
  const { authored, needed } = judge(cloud, caller, operation, handler);
  const { today } = authored;
  const mayStill = (actor: Actor) =>
    (!needed || mayDo({ ...authored, actor }, needed)) && (!isDecision(authored) || can(actor, RUNS_OUTLET));
  const isOfPastJob = authored.actor.member.status !== 'active' || (today !== undefined && !mayStill(today));
  if (!handler.changedHands) assertOwnRecords(cloud, authored.actor.store, payload);
  const latest = savedTry(cloud, caller, operation) ? withLatestWording(authored) : authored;
  // Whoever may add a record may not be allowed to change it.
  const asked = latest === authored ? null : handler.right(latest);
  const worded = asked && !mayDo(latest, asked) ? authored : latest;
  const linked = handler.changedHands ? withOwnLinks(authored) : worded;
  const late = findLateFields(linked);
  const inOrder = { ...linked, payload: omit(linked.payload, Object.keys(late)) };
  const clashes = findClashes(inOrder);
  const lost = [...findOvertaken(linked, late), ...(handler.changedHands ? [] : findRemoved(inOrder))];
  const heardMs = heardMsOf(cloud, caller, sent);
  return { handler, authored: withoutLostFields(inOrder, clashes), needed, clashes, lost, isOfPastJob, heardMs };
}

/**
 * Of an order that has moved on nothing may be left to change. Whoever has lost something by that is told all the same, and
 * it counts that somebody else has packed it too.
 */
function applyWhatIsLeft({ handler, authored, clashes }: Prepared): JsonRecord | undefined {
  const isLatePacker = authored.entityType === 'sales' && noteLatePacker(authored.cloud, authored.payload);
  try {
    return handler.apply(authored);
  } catch (error) {
    const isNothingNew = error instanceof Refusal && /^fulfillment_/.test(String(error.details.code));
    if (!isNothingNew || !(isLatePacker || clashes.some(({ isSentLater }) => !isSentLater))) throw error;
    tellOfDeliveredInVain(authored);
    return undefined;
  }
}

const rowsOf = ({ payload }: Operation): JsonRecord[] => [payload, asRecord(payload.transaction)];

/** Whatever it changes was changed by its author, at the time that it names. */
function applyAsMade(prepared: Prepared): JsonRecord | undefined {
  const { authored, clashes, lost } = prepared;
  const { cloud, actor, worker } = authored;
  const caller = cloud.userId;
  cloud.userId = actor.userId;
  cloud.saidWorkerId = worker.userId;
  cloud.senderId = caller === worker.userId ? null : caller;
  cloud.madeMsOf = (field) => madeMsOf(authored, field);
  cloud.heardMs = prepared.heardMs;
  try {
    noteSameAgain(authored);
    for (const row of rowsOf(authored)) tellOfWorkAfterwards(cloud, worker, row);
    const answer = applyWhatIsLeft(prepared);
    settleClashes(authored, clashes, lost);
    return answer;
  } finally {
    cloud.userId = caller;
    cloud.saidWorkerId = null;
    cloud.senderId = null;
    cloud.madeMsOf = null;
    cloud.heardMs = null;
  }
}

export function conflictOf(cloud: Cloud, caller: Actor, operation: Operation): JsonRecord[] {
  if (!handlerOf(operation.entityType)?.conflict) return [];
  try {
    if (firstAnswer(cloud, caller, operation)) return [];
    const { handler, authored } = prepare(cloud, caller, operation);
    const conflict = handler.conflict?.(authored);
    return conflict
      ? [{ id: operation.id, ...conflict, client: operation.payload, server_version: conflict.server.version }]
      : [];
  } catch (error) {
    // It is refused again in its turn, with a result of its own.
    if (error instanceof Refusal) return [];
    throw error;
  }
}

/** What another till has sent, and will send again: whatever was done to it since waits for that. */
const isLost = ({ code, reason }: JsonRecord): boolean =>
  code === 'SALE_NOT_FOUND' || String(reason).endsWith('_missing');

function failure(cloud: Cloud, error: unknown): JsonRecord {
  if (error instanceof Refusal) {
    return isLost(error.body) && mayLackRecords(cloud)
      ? { error: error.body.error, reason: 'record_lost', retriable: true }
      : error.body;
  }
  console.error('[cloud] An operation failed:', error);
  // By this number devices know a fault of the cloud itself, and keep trying.
  return { error: 'The cloud could not save this change (40001).', retriable: true };
}

/**
 * A device that has waited for the answer may have downloaded the outlet meanwhile. It kept what the cloud might still
 * have had to hear of, so a removal of it comes once more.
 */
function repeatRemoval(cloud: Cloud, operation: Operation): void {
  const { entityType: table, kind } = operation;
  const row =
    kind === 'create' && isTableName(table) && cloud.db.get(table, survivorId(cloud, table, rowIdOf(operation)));
  if (row && 'deleted_at' in row && row.deleted_at) cloud.noteChange({ table, operation: 'delete', row });
}

/** Only a saved one is remembered. */
function saveOperation(cloud: Cloud, caller: Actor, operation: Operation): JsonRecord {
  const { id } = operation;
  const prepared = prepare(cloud, caller, operation);
  const { authored, needed } = prepared;
  requireRecord(authored);
  noteClockError(cloud, operation);
  const asJudged = { ...operation, authorToken: authored.authorToken };
  const author_proof = authorProof(cloud, caller, asJudged);
  const isProven = isProvenAlone(cloud, caller, asJudged);
  // Its device has only reworded what it sends again, unless somebody else says it for the author.
  const isUsed = cloud.db.get('saved_answers', answerId(operation)) !== undefined;
  const tried = isUsed ? savedTry(cloud, caller, operation) : undefined;
  const isOwnTry = authored.actor.userId === caller.userId && tried !== undefined;
  const ahead = findSentAhead(authored, { hash: requestHash(operation), isOwnTry });
  cloud.toldOf.clear();
  cloud.edited = [];
  const senders = joinSenders(writerOf(authored, caller).userId, caller.userId);
  const done = cloud.asSentBy(senders, () => applyAsMade(prepared));
  const answer = { id, success: true, server_timestamp: cloud.nowIso(), author_proof, ...done };
  for (const row of rowsOf(authored)) bringBackVisits(cloud, row);
  noteNewestEdit(authored, caller.userId);
  if (ahead) tellOfSentAhead(authored, ahead);
  if (prepared.isOfPastJob) tellOfLateWork(authored);
  else tellAuthor(authored, caller, needed);
  save(cloud, 'saved_answers', {
    id: tried && [caller.userId, null].includes(tried.sent_by) ? tried.id : newAnswerId(operation, isUsed),
    request_hash: requestHash(operation),
    record_id: recordIdOf(operation, authored.actor.userId),
    // Goods may have moved beside what stands under their id, or not at all: then nothing was said of what comes under it.
    row_id: operation.entityType === 'inventory' ? firstText(authored.found.get('movedId')) : recordIdIn(operation),
    sent_by: caller.userId,
    device_key: cloud.deviceKey,
    is_proven: isProven,
    words: isProven ? wordsOf(operation) : null,
    retry_count: operation.retryCount,
    worded_ms: wordedMsOf(operation),
    clock_ahead_ms: Math.round(operation.clockAheadMs),
    clock_measured: isClockMeasured(operation),
    // One that comes reworded is as old as before.
    made_after: firstText(authored.found.get('madeAfter')) ?? undefined,
    was_sent_by_then: authored.found.get('wasSentByThen') ? 1 : undefined,
    answer,
  });
  return answer;
}

/** Whoever works on a till can read what waits there, and send it as their own before it is sent as its author's. */
function tellIfTaken(cloud: Cloud, caller: Actor, operation: Operation, saved: Row<'saved_answers'>): void {
  const { clockAheadMs, queuedBy } = operation;
  const userId = provenAuthorId(cloud, caller, operation) ?? queuedBy ?? caller.userId;
  if (!saved.record_id) return;
  const isTheirs = saved.record_id.startsWith(`${userId}:`);
  const store = cloud.db.get('stores', namedOutletId(operation)) ?? caller.store;
  const actor = { ...caller, userId, store };
  const authored = { ...operation, cloud, actor, worker: actor };
  const isOther = saved.request_hash !== requestHash(operation);
  if (isOther && operation.entityType === 'inventory') tellOfOtherWords(authored, saved.row_id);
  const isOwnTry = isTheirs && saved.sent_by === userId;
  const isReworded = isOwnTry && isOther;
  if (isTheirs && !isOwnTry) lookBehindSheet(authored, saved.row_id);
  if (isTheirs && !isReworded && isAtSameTime(authored, saved)) return;
  const ahead = isTheirs && !isReworded ? datedAhead(authored, saved.sent_by) : findSentAhead(authored, { isOwnTry });
  if (!ahead) return;
  tellOfSentAhead(authored, ahead);
  save(cloud, 'saved_answers', {
    id: saved.id,
    record_id: recordIdOf(operation, userId),
    clock_ahead_ms: Math.round(clockAheadMs),
  });
}

function answerAgain(cloud: Cloud, caller: Actor, operation: Operation): JsonRecord | undefined {
  const saved = firstAnswer(cloud, caller, operation);
  if (!saved) return undefined;
  tellIfTaken(cloud, caller, operation, saved);
  return JSON.parse(saved.answer);
}

/** Nobody else can say that something waits for them at their till. */
function noteUnderReview(cloud: Cloud, caller: Actor, operation: Operation): void {
  const { actor, worker } = actorFor(cloud, caller, operation, handlerOf(operation.entityType)?.isShared);
  const order = cloud.db.get('sale_tenders', firstText(operation.payload.transaction_id));
  if (order && actor.userId === worker.userId)
    save(cloud, 'sale_tenders', { id: order.id, reviewed_by: worker.userId });
}

/** Saves or refuses one operation by itself. */
export function applyOperation(cloud: Cloud, caller: Actor, operation: Operation): JsonRecord {
  try {
    const answer = answerAgain(cloud, caller, operation) ?? cloud.write(() => saveOperation(cloud, caller, operation));
    repeatRemoval(cloud, operation);
    return answer;
  } catch (error) {
    if (error instanceof Refusal && error.details.code === 'LEDGER_ID_TAKEN') noteUnderReview(cloud, caller, operation);
    return { id: operation.id, success: false, ...failure(cloud, error) };
  }
}

/**
 * Nearly always each of them can be saved, and SQLite takes long to be ready to take back one by itself. Null, with
 * nothing saved, where one can't be.
 */
export function applyTogether(cloud: Cloud, caller: Actor, operations: Operation[]): JsonRecord[] | null {
  try {
    return cloud.write(() =>
      operations.map((operation) => {
        cloud.logChanges();
        const answer = answerAgain(cloud, caller, operation) ?? saveOperation(cloud, caller, operation);
        cloud.logChanges();
        repeatRemoval(cloud, operation);
        return answer;
      }),
    );
  } catch {
    // Whatever it was comes again, and is told then.
    for (const { found } of operations) found.clear();
    return null;
  }
}
