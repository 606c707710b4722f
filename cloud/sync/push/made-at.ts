// When a row was made decides by which rights it is judged. The device says so, and the cloud knows between which of its
// own times that must lie.

import { HOUR_MS, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { clockErrorOf, LONGEST_DELAY_MS, timeHere } from '../../core/device-clock.ts';
import { save } from '../../core/rows.ts';
import { isTableName, type Row, tableOf } from '../../core/tables.ts';
import { lastSyncOf, newsMsOf, noteUpload, ownSentUntilMs } from '../../devices/syncs.ts';
import type { Actor } from '../../members/access.ts';
import { signedInSinceMs } from '../../members/sign-ins.ts';
import {
  type AuthoredOperation,
  isChosen,
  namedOutletId,
  type Operation,
  queuedMsOf,
  recordIdIn,
  requestHash,
  sentIdOf,
  sentRowOf,
} from './operation.ts';

/** The records that the row makes or changes. That of a return is its sale too. */
function recordsOf({ db }: Cloud, operation: Operation) {
  const { entityType } = operation;
  const table = entityType === 'orders' ? 'sales' : entityType;
  if (!isTableName(table) || tableOf(table).primaryKey.length > 1) return [];
  const sent = sentRowOf(operation);
  const ids = [sentIdOf(operation, sent), table === 'transactions' && firstText(sent.payment_ref)];
  const kind = table === 'sales' ? 'transactions' : table;
  return ids.flatMap((id) =>
    id ? { clockId: `${kind}:${id}`, createdAt: firstText(asRecord(db.get(table, id)).created_at) } : [],
  );
}

/** A record keeps the time that its device gave it, however wrong. Call before it is made. */
export function noteClockError(cloud: Cloud, operation: Operation): void {
  const { clockAheadMs: ahead_ms, entityType } = operation;
  const isVisit = entityType === 'agent_visits';
  const [record] = isVisit || Math.abs(ahead_ms) > SECOND_MS ? recordsOf(cloud, operation) : [];
  const device_key = isVisit ? cloud.deviceKey : null;
  if (record && !record.createdAt) save(cloud, 'clock_errors', { id: record.clockId, ahead_ms, device_key });
}

/** Never later than it was: on a wrong day the record has the cloud's time. */
const madeHereMs = (cloud: Cloud, clockId?: string, createdAt?: string | null): number =>
  (parseTimeMs(createdAt) ?? 0) - Math.max(0, clockErrorOf(cloud, clockId));

/** No void is older than its sale, and no change older than the record that it changes. */
function recordMadeMs(cloud: Cloud, operation: Operation): number {
  const known = recordsOf(cloud, operation).find(({ createdAt }) => createdAt);
  return madeHereMs(cloud, known?.clockId, known?.createdAt);
}

/** By the cloud's clock. */
export const soldAtHere = (cloud: Cloud, saleId: string | null): string =>
  toIso(madeHereMs(cloud, `transactions:${saleId}`, cloud.db.get('transactions', saleId)?.created_at));

/** By the cloud's clock, or `at` if that is later. */
export const noEarlierThanSold = (cloud: Cloud, saleId: string | null, at: string): string =>
  [at, soldAtHere(cloud, saleId)].sort()[1] ?? at;

/** Sending a change again from Review makes it no newer, unless somebody has chosen it there over what is saved here. */
function claimedMsOf(operation: Operation): number {
  const madeMs = (parseTimeMs(operation.madeAt) ?? Infinity) - operation.clockAheadMs;
  return isChosen(operation) ? madeMs : Math.min(madeMs, queuedMsOf(operation));
}

/**
 * A clock that has lost its battery begins years back, and is put right as soon as there is a network: after the sales
 * were made, and before they are sent. They then say that they are older than the last answer which their device had
 * heard before. The newest of them counts as just made, and the others by how much earlier they were.
 */
export function withClockPutRight(cloud: Cloud, operations: Operation[]): Operation[] {
  const isTooOld = (operation: Operation) =>
    queuedMsOf(operation) < (parseTimeMs(operation.madeAfter) ?? 0) - LONGEST_DELAY_MS;
  const tooOld = new Set(operations.filter(isTooOld));
  if (tooOld.size === 0) return operations;
  const movedMs = cloud.now() - Math.max(...[...tooOld].map(queuedMsOf));
  return operations.map((operation) =>
    tooOld.has(operation) ? { ...operation, clockAheadMs: operation.clockAheadMs - movedMs } : operation,
  );
}

/** Customers and visits go ahead of older rows. */
const GO_FIRST = ['customers', 'agent_visits'];

/** By the device: whoever can read there what waits could try to send it from another one. */
const heldUpId = ({ deviceKey }: Cloud, { id, entityType, entityId }: Operation): string =>
  JSON.stringify([deviceKey, id, entityType, entityId]);

/** Earlier ones have no device. */
const heldUpRow = (cloud: Cloud, operation: Operation): Row<'held_up_rows'> | undefined =>
  cloud.db.get('held_up_rows', heldUpId(cloud, operation)) ??
  cloud.db.get('held_up_rows', [operation.id, operation.entityType, operation.entityId].join(':'));

const inTheirWords = (operation: Operation): string | null =>
  operation.queuedBy && `${operation.queuedBy} ${requestHash(operation)}`;

/** By whoever sends it. What somebody sells on a visit says nothing of where their phone is. */
function isSoldAtCounter(cloud: Cloud, operation: Operation): boolean {
  if (operation.entityType !== 'transactions') return false;
  const { cashier_id } = sentRowOf(operation);
  return (
    (cashier_id ?? cloud.userId) === cloud.userId && !cloud.db.get('transactions', recordIdIn(operation))?.visit_id
  );
}

/**
 * A device sends its rows in the order in which they were made. One that has to come again keeps its place. Each counts for
 * the outlet that it names: a till that is in touch with one would else pass for one that has heard no news of another.
 */
export function noteSent(cloud: Cloud, callerStoreId: string, operations: Operation[], results: JsonRecord[]): void {
  const newestMs = new Map([[callerStoreId, 0]]);
  const soldAt = new Set<string>();
  for (const [index, operation] of operations.entries()) {
    const storeId = namedOutletId(operation) ?? callerStoreId;
    const [id, isTaken] = [heldUpId(cloud, operation), results[index]?.success];
    const said = [operation.queuedBy, null].includes(cloud.userId) ? null : inTheirWords(operation);
    if (!isTaken && (operation.authorToken || said) && !heldUpRow(cloud, operation)) {
      const made_after_ms = lastSyncOf(cloud, storeId).madeAfterMs;
      save(cloud, 'held_up_rows', { id, made_after_ms, said, heard_ms: newsMsOf(cloud, storeId) });
    }
    if (!isTaken) continue;
    if (!soldAt.has(storeId) && isSoldAtCounter(cloud, operation)) soldAt.add(storeId);
    const madeMs = GO_FIRST.includes(operation.entityType) ? 0 : claimedMsOf(operation);
    newestMs.set(storeId, Math.max(newestMs.get(storeId) ?? 0, madeMs <= cloud.now() ? madeMs : 0));
  }
  for (const [storeId, ms] of newestMs) noteUpload(cloud, storeId, ms, soldAt.has(storeId));
}

/**
 * What its device had heard when a colleague who might not send it was there first, and it has waited for its author since. Nobody can
 * have that said of what they make later.
 */
export function heardMsOf(cloud: Cloud, { userId }: Actor, operation: Operation): number | null {
  const held = operation.queuedBy === userId ? heldUpRow(cloud, operation) : undefined;
  return held?.said && held.said === inTheirWords(operation) ? held.heard_ms : null;
}

/** What its device had heard as it first tried to send this. */
export const heardAtFirstMs = (cloud: Cloud, operation: Operation): number | undefined =>
  heldUpRow(cloud, operation)?.heard_ms;

/** Up to then its device had sent all that was made on it. */
export const madeSinceMsOf = (cloud: Cloud, operation: Operation, storeId: string): number =>
  heldUpRow(cloud, operation)?.made_after_ms ?? lastSyncOf(cloud, storeId).madeAfterMs;

/** Before then its author had not worked on the device yet, or had sent all that they had made there. */
export function madeAfter(cloud: Cloud, authored: AuthoredOperation): string {
  const [userId, storeId] = [authored.worker.userId, authored.actor.store.id];
  const sentMs = Math.min(madeSinceMsOf(cloud, authored, storeId), ownSentUntilMs(cloud, storeId, userId) ?? 0);
  return toIso(Math.max(sentMs, signedInSinceMs(cloud, cloud.deviceKey, userId, storeId)));
}

/** The latest of these times, and no earlier than the device can have kept to itself what its author did then. */
export function noEarlierThanSent(
  cloud: Cloud,
  authored: AuthoredOperation,
  storeId: string,
  ...times: string[]
): string {
  const ownMs = ownSentUntilMs(cloud, storeId, authored.worker.userId) ?? Infinity;
  const sinceMs = Math.min(madeSinceMsOf(cloud, authored, storeId), ownMs, cloud.now());
  return toIso(Math.max(sinceMs, ...times.map((time) => parseTimeMs(time) ?? 0)));
}

/** The earliest that it can be, where it is said to be older: than its sale, or than its device can have kept it to itself. */
export function correctedTime(authored: AuthoredOperation, saleId: string | null, created_at: unknown): string | null {
  const { cloud, actor, clockAheadMs } = authored;
  const hereAt = timeHere(cloud, created_at, clockAheadMs);
  const soldAt = cloud.db.get('transactions', saleId)?.created_at ?? hereAt;
  const earliest = noEarlierThanSent(cloud, authored, actor.store.id, soldAt);
  return Date.parse(hereAt) < Date.parse(earliest) - HOUR_MS ? earliest : null;
}

export function judgedMsOf(cloud: Cloud, operation: Operation, storeId: string): number {
  const sinceMs = madeSinceMsOf(cloud, operation, storeId);
  return Math.min(Math.max(claimedMsOf(operation), sinceMs, recordMadeMs(cloud, operation)), cloud.now());
}
