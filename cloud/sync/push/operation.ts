import { newSyncUuid } from '#lib/ids.ts';
import { isOutletsId } from '#lib/outlet-ids.ts';
import { errorThen, parseTimeMs } from '#lib/time.ts';
import { queuedWords } from '#lib/trade/people/queued-proof.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { MOST_CLOCK_MS } from '../../contract/words.ts';
import type { Cloud } from '../../core/cloud.ts';
import { requireText } from '../../core/input.ts';
import { invalid, Refusal } from '../../core/refusal.ts';
import { survivorId } from '../../core/rows.ts';
import { digest } from '../../core/signing.ts';
import type { Row, TableName } from '../../core/tables.ts';
import { type Actor, can } from '../../members/access.ts';
import type { Need } from '../../members/rights.ts';
import { readPayload } from './calls.ts';

export interface Operation {
  id: string;
  entityType: string;
  entityId: string;
  kind: string;
  payload: JsonRecord;
  madeAt: string | null;
  /** By the device's clock. Unlike `madeAt`, it stays when the change is sent again from Review. */
  queuedAt: string | null;
  /** By the cloud's clock: what its device had last heard of that when it made the change. */
  madeAfter: string | null;
  /** How often the device has had it refused. */
  retryCount: number;
  authorToken: unknown;
  /** As it came, which its proof may name. */
  sent: JsonRecord;
  /** Who made the change, as its device says. */
  queuedBy: string | null;
  /** By how much the clock of its device runs ahead; below 0 where it is behind. */
  clockAheadMs: number;
  /** What has been found out of it, for its right is asked before it is applied. */
  found: Map<string, unknown>;
}

/** An operation with the person by whose rights it is judged, at the outlet that it belongs to. */
export interface AuthoredOperation extends Operation {
  cloud: Cloud;
  actor: Actor;
  /** Who has made it. Where only the device says so, the actor has sent it, and it is judged by what the actor may do. */
  worker: Actor;
  /** The actor with what they may do today, where they have another job or other rights since. */
  today?: Actor;
}

/** Completes "This phone is not allowed to …", with what the author needs for it: any one of them will do. */
export type NeededRight = readonly [to: string, ...needs: Need[]];

export interface Conflict {
  server: JsonRecord;
  message: string;
}

/** Whoever sells, takes money or works on orders changes a sale's later state, and what hangs on it. */
export const SALE_RIGHTS = ['sales:create', 'payments:process', 'orders:fulfill', 'orders:update'] as const;

/** A new one. Whatever is said of it later needs another right. */
export const RECORD_SALES: NeededRight = ['record sales', 'sales:create'];

export const TAKE_PAYMENTS: NeededRight = ['record payments', 'payments:process'];

/** Ends for good what clears later, and with it the shares that it pays. */
export const CONFIRM_CHEQUES: NeededRight = ['clear or bounce cheques', OWNER_OR_MANAGER];

export const FULFIL: NeededRight = ['move orders on', 'orders:fulfill'];

export interface EntityHandler {
  /** What the screens that make such a row ask for. Null for what is its author's own. */
  right(authored: AuthoredOperation): NeededRight | null;
  /** The row is the whole business's, so it may be changed from another outlet than the one it names. */
  isShared?: boolean;
  /** Goods or money have changed hands: the row is kept, without its links to another business's records. */
  changedHands?: boolean;
  /** Looks at the state before the request. */
  conflict?(authored: AuthoredOperation): Conflict | null;
  /** Returns what the result tells beyond success. */
  apply(authored: AuthoredOperation): JsonRecord | undefined;
}

/** Read by itself: the reader of the whole shape takes far longer, for each row of a day's sales. */
function clockMsIn(said: unknown): number | null {
  const ms = firstNumber(said);
  return ms === null || Math.abs(ms) > MOST_CLOCK_MS ? null : Math.round(ms);
}

/** Of the years that are written with four digits. */
const LAST_TIME_MS = Date.parse('9999-12-31T23:59:59.999Z');

function timeIn(said: unknown): string | null {
  const time = firstText(said);
  return time !== null && Math.abs(Date.parse(time)) <= LAST_TIME_MS ? time : null;
}

function readOperation(sent: JsonRecord): Omit<Operation, 'found' | 'clockAheadMs'> {
  const id = firstText(sent.id);
  if (!id) throw invalid('operations', 'Every operation needs an id.');
  const entityType = firstText(sent.entity_type) ?? '';
  return {
    id,
    entityType,
    entityId: firstText(sent.entity_id) ?? '',
    kind: firstText(sent.operation) ?? 'update',
    payload: readPayload[entityType]?.(sent.payload) ?? {},
    madeAt: timeIn(sent.client_timestamp) ?? timeIn(sent.queued_at),
    queuedAt: timeIn(sent.queued_at),
    madeAfter: timeIn(sent.made_after),
    retryCount: firstNumber(sent.retry_count) ?? 0,
    authorToken: sent.outbox_author_token,
    sent,
    queuedBy: firstText(sent.queued_by_user_id),
  };
}

/** `clockAheadMs` is the error of the device's clock as it sends. It may have been set since a change was made. */
export function readOperations(sent: JsonRecord[], clockAheadMs = 0): Operation[] {
  return sent.map((each) => ({
    ...readOperation(each),
    clockAheadMs: errorThen(clockMsIn(each.clock_ahead_ms), clockAheadMs, clockMsIn(each.clock_set_ms) ?? 0),
    found: new Map(),
  }));
}

/** Else its device tells with each request anew how wrong it is, as after it was switched on without a network. */
export const isClockMeasured = ({ sent }: Operation): boolean => firstNumber(sent.clock_ahead_ms) !== null;

/** What was answered is kept under this. */
export const answerId = ({ id }: Pick<Operation, 'id'>): string => `operation:${id}`;

/** Somebody else may have used the id for something else. What came under it first stays, and the others stand beside it. */
const besideId = (id: string, end: string): string => `beside:${JSON.stringify(id)}${end}`;

export const newAnswerId = ({ id }: Pick<Operation, 'id'>, isUsed: boolean): string =>
  isUsed ? besideId(id, `:${newSyncUuid()}`) : answerId({ id });

const BESIDE = 'SELECT * FROM saved_answers WHERE id > ? AND id < ? ORDER BY rowid';

/** What was saved under the id of an upload, and `isMeant`. */
export function findAnswer(
  { db }: Cloud,
  id: string,
  isMeant: (saved: Row<'saved_answers'>) => boolean,
): Row<'saved_answers'> | undefined {
  const first = db.get('saved_answers', answerId({ id }));
  if (!first || isMeant(first)) return first;
  return db.all<Row<'saved_answers'>>(BESIDE, besideId(id, ':'), besideId(id, ';')).find(isMeant);
}

/** By what was sent, which nobody changes. It goes into the answer and into its proof. */
const knownHashes = new WeakMap<JsonRecord, string>();

export function requestHash({ entityType, entityId, kind, payload }: Operation): string {
  const known = knownHashes.get(payload) ?? digest(JSON.stringify([entityType, entityId, kind, payload]));
  knownHashes.set(payload, known);
  return known;
}

/** Of what its author has written, whatever a till adds to it later. */
export const wordsOf = ({ sent }: Operation): string => digest(queuedWords(sent));

/** A sale comes inside its upload, beside its lines. */
export const sentRowOf = ({ payload }: Operation): JsonRecord => asRecord(payload.transaction ?? payload);

/** By the row that was sent, or else by the upload. Null where neither names a record. */
export const sentIdOf = ({ entityId }: Pick<Operation, 'entityId'>, row: JsonRecord): string | null =>
  firstText(row.id, entityId.split(':').at(-1));

export function rowIdOf(operation: Operation): string {
  const id = sentIdOf(operation, operation.payload);
  if (!id) throw invalid('entity_id', 'This change names no record.');
  return id;
}

/** A movement may be known by its upload alone. */
export const recordIdIn = (operation: Operation): string | null => {
  const row = sentRowOf(operation);
  return operation.entityType === 'inventory'
    ? (firstText(row.adjustment_id) ?? operation.id)
    : sentIdOf(operation, row);
};

/** Null where the row is one of the sender's outlet. */
export function namedOutletId({
  payload,
  entityId,
  entityType,
}: Pick<Operation, 'payload' | 'entityId' | 'entityType'>): string | null {
  const { store_id, storeId, tenant_id, data, transaction } = payload;
  const beforeColon = entityId.includes(':') || entityType === 'store_settings' ? entityId.split(':')[0] : null;
  return firstText(store_id, storeId, tenant_id, asRecord(data).store_id, asRecord(transaction).store_id, beforeColon);
}

/** By this clock. */
export const queuedMsOf = ({ queuedAt, clockAheadMs }: Operation): number =>
  (parseTimeMs(queuedAt) ?? Infinity) - clockAheadMs;

export const isRemoval = ({ kind, payload }: Operation): boolean => kind === 'delete' || !!payload.deleted_at;

export const cameBackMerged = ({ payload }: Operation): boolean =>
  !!(payload.conflict_hint || payload.merged_from_conflict) || payload.conflict_resolution === 'client_wins';

/** Somebody has seen in Review what is saved here, and taken their own. */
export const isChosen = ({ payload }: Operation): boolean => !!asRecord(payload.conflict_hint).resolved_at;

/** By somebody, from Review. What a till has merged by itself names its own first version as well. */
export const isSentAgain = (operation: Operation): boolean => {
  const { conflict_resolution, conflict_hint } = operation.payload;
  return isChosen(operation) || (conflict_resolution === 'client_wins' && !asRecord(conflict_hint).client);
};

/** It names only what was changed, and the version that its author saw. Older tills send whole rows. */
export const isEdit = ({ payload }: Operation): boolean => firstNumber(payload.base_version) !== null;

/** One that comes back from a conflict carries the cloud's version, but still started from its first. */
export const sentVersionOf = ({ payload }: Operation): number | null =>
  firstNumber(payload.base_version, asRecord(asRecord(payload.conflict_hint).client ?? payload).version);

export const notAllowed = (what: string): Refusal =>
  new Refusal(403, `This phone is not allowed to ${what}.`, { code: 'PERMISSION_DENIED' });

export const mayDo = ({ actor }: AuthoredOperation, [, ...needs]: NeededRight): boolean =>
  needs.some((need) => can(actor, need));

/**
 * What a colleague did who signed in without a network waits until they sign in there with one. By the code alone, tills
 * of earlier builds would undo a return whose cash is gone, and send the rest only from Review.
 */
export function requireRight(authored: AuthoredOperation, needed: NeededRight | null): void {
  if (!needed || mayDo(authored, needed)) return;
  const refusal = notAllowed(needed[0]);
  if (mayDo({ ...authored, actor: authored.worker }, needed))
    Object.assign(refusal.details, { reason: 'store_session_mismatch', retriable: true });
  throw refusal;
}

/** The stored row of this id, if there is one. That of another outlet is out of reach, also before it has come. */
export function ownRow<T extends TableName>(
  { cloud, actor }: AuthoredOperation,
  table: T,
  id: string | null,
): Row<T> | undefined {
  const row = cloud.db.get(table, id);
  const isOwn = row ? (row as JsonRecord).store_id === actor.store.id : !id || isOutletsId(id, actor.store.id);
  if (!isOwn) throw notAllowed("change another outlet's records");
  return row;
}

export const waitFor = (reason: string, sentence: string): Refusal =>
  new Refusal(409, sentence, { reason, retriable: true });

/** That an upload names, by the id under which the cloud knows them now. */
export function customerIdOf(authored: AuthoredOperation): string {
  const id = survivorId(authored.cloud, 'customers', requireText(authored.payload, 'customer_id'));
  ownRow(authored, 'customers', id);
  return id;
}

export const isCustomerOf = (
  { cloud, payload }: AuthoredOperation,
  { customer_id }: { customer_id: string | null },
): boolean =>
  customer_id !== null &&
  survivorId(cloud, 'customers', customer_id) === survivorId(cloud, 'customers', firstText(payload.customer_id));
