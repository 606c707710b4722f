// What a person can do with a change that will not go through: send it again, take the cloud's, or drop it.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { deleteRow, getRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import { isTableName } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstNumber, isRecord, type JsonRecord } from '#lib/values.ts';
import { isCustomerMergedReview } from '#services/customers/upload-payloads.ts';
import { takeBackUnsentMovement } from '#services/inventory/unsent-stock.ts';
import { isEdit, LOCAL_BEFORE, toWire } from '#services/outbox/edit-payload.ts';
import { currentAuthor } from '#services/outbox/enqueue.ts';
import { queueRecordId, SALE_ENTITY_TYPES, saleMirrorEntityIds } from '#services/outbox/entity.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { keepHere } from '#services/outbox/kept-here.ts';
import { FRESH_START, markServerWins, NO_CLOCK, patchOutboxRows, withOutboxWrite } from '#services/outbox/marks.ts';
import { requeueWhatOvertook } from '#services/outbox/overtaking.ts';
import { healLocalPlaceholderIds } from '#services/outbox/placeholder-ids.ts';
import {
  countOutboxRows,
  getOutboxRow,
  hasOpenOutbox,
  hasPending,
  selectOutboxRows,
} from '#services/outbox/queries.ts';
import { isForbidden, isListingRefused, SQL_OPEN, SQL_QUEUE_ORDER, SQL_WAITING } from '#services/outbox/rules.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { isPartOfSale, SQL_SALE_ID } from '#services/outbox/whole-changes.ts';
import { ORDER_CANCEL_ENTITY_TYPE } from '#services/sales/cancellation/cancel-order.ts';
import { takeBackOrderChange } from '#services/sales/fulfillment/orders/order-rows.ts';
import { openApplyContext, writeServerRows } from '../apply/apply-change.ts';
import { findParkedRow } from '../apply/dead-letters.ts';
import { applierOf } from '../apply/tables/index.ts';
import { countBothPayments, isPaidTwice } from './paid-twice.ts';
import { isVoid, undoVoid } from './refused-void.ts';
import { findOtherVersion, serverSnapshotOf } from './review-list.ts';
import { isUndoneHere } from './sides.ts';

const mustFollow = (row: OutboxRow): boolean =>
  isUndoneHere({
    entityType: row.entity_type,
    operation: row.operation,
    localPayload: asRecord(row.payload),
    lastError: row.last_error,
  });

const PART_OF_SALE_MESSAGE = 'This belongs to a sale, so it can only be sent again.';
const SALE_NOT_ONLINE_MESSAGE = 'Online does not have this sale yet, so it can only be sent again.';

type ReviewedRow = OutboxRow & { sale_id: string | null };

/** Without those that were settled meanwhile: sending one again would undo the change that replaced it. */
const getOpenRows = (ids: readonly string[], db: LocalDb): Promise<ReviewedRow[]> =>
  db.all<ReviewedRow>(
    `SELECT *, ${SQL_SALE_ID} AS sale_id FROM sync_queue WHERE id IN ${SQL_LIST} AND ${SQL_OPEN} ORDER BY ${SQL_QUEUE_ORDER}`,
    [listOf(ids)],
  );

/** A customer edit keeps its base version: with a higher one the cloud would take its stale fields for new edits. */
function versionToKeep(row: OutboxRow, { version }: JsonRecord): unknown {
  return row.entity_type === 'customers' ? version : (firstNumber(row.last_server_version ?? version) ?? 0) + 1;
}

/** Of two confirmed delivery dates the cloud keeps the one that was chosen later. */
function withDateChosen({ metadata, source }: JsonRecord, deliveryDateUpdatedAt: string): JsonRecord {
  if (!asRecord(metadata).deliveryDateUpdatedAt) return {};
  const [chosen, repeated] = [metadata, source].map(
    (details) => isRecord(details) && { ...details, deliveryDateUpdatedAt },
  );
  return { metadata: chosen, ...(repeated && { source: repeated }) };
}

interface Again {
  /** Over what is saved online. Otherwise a change that somebody has made since stands. */
  isChosen?: boolean;
  author?: Partial<OutboxRow>;
}

async function sendAgain(row: OutboxRow, { isChosen, author }: Again, db: LocalDb): Promise<void> {
  const now = nowIso();
  const payload = asRecord(row.payload);
  const choice = isChosen && { strategy: 'merchant_keep_device', resolved_at: now };
  const kept = {
    ...payload,
    version: versionToKeep(row, payload),
    conflict_resolution: 'client_wins',
    conflict_hint: { ...asRecord(payload.conflict_hint), ...choice },
    ...(isChosen && withDateChosen(payload, now)),
  };
  const resend = { conflict_resolution: 'client_wins', server_timestamp: null, client_timestamp: now, ...author };
  await patchOutboxRows(
    row.id,
    { ...FRESH_START, ...resend, payload: JSON.stringify(kept), ...(isChosen && NO_CLOCK) },
    db,
  );
  await requeueWhatOvertook(row.id, db);
}

/** Whoever sends what its author may not do answers for it: the cloud judges it by what they may do. */
async function ownName(): Promise<Partial<OutboxRow>> {
  const { userId, token } = await currentAuthor();
  return { created_by_user_id: userId, outbox_author_token: token };
}

/** Sends the changes again, oldest first, but for those that are being sent. Returns how many rows still waited. */
export async function sendReviewedAgain(
  ids: readonly string[],
  { isChosen = false, inOwnName = false } = {},
): Promise<number> {
  const own = await ownName();
  return withOutboxWrite(async (db) => {
    await healLocalPlaceholderIds(db);
    const rows = (await getOpenRows(ids, db)).filter(
      (row) =>
        row.sync_status !== 'processing' &&
        (row.entity_type !== 'customers' || !isCustomerMergedReview(row.last_error)),
    );
    for (const row of rows) {
      const author = inOwnName || isForbidden(row.last_error) ? own : undefined;
      await sendAgain(row, { isChosen, author }, db);
    }
    requestSync(db);
    return rows.length;
  });
}

export const sendInOwnName = (id: string): Promise<number> =>
  sendReviewedAgain([id], { isChosen: true, inOwnName: true });

/** The payment that the cloud holds under the id of this one. */
const otherPaymentOf = (row: OutboxRow): JsonRecord | null => {
  const serverSnapshot = serverSnapshotOf(row);
  return isPaidTwice({ entityType: row.entity_type, serverSnapshot }) ? serverSnapshot : null;
};

/** Over what is saved online. */
export async function resolveReviewKeepDevice(id: string): Promise<void> {
  const row = await getOutboxRow(id);
  if (!row || row.sync_status === 'synced') throw new UserError('Review item not found');
  const other = otherPaymentOf(row);
  if (!other) await sendReviewedAgain([id], { isChosen: true });
  else {
    await withOutboxWrite((db) => countBothPayments(row, other, db));
    requestSync();
  }
}

/** Gives up a change of a sale. The sale itself is never given up: then the cloud would never hear of its money. */
async function giveUpSaleChange(row: OutboxRow, db: LocalDb): Promise<void> {
  const sale = await getRow('transactions', queueRecordId('transactions', row.entity_id), db);
  const entityIds = sale ? saleMirrorEntityIds(sale.id, sale.store_id) : [row.entity_id];
  const wasAccepted = `entity_type = 'transactions' AND entity_id IN ${SQL_LIST} AND server_timestamp IS NOT NULL`;
  const isOnline =
    serverSnapshotOf(row) !== null ||
    (sale !== null && (sale.synced === 1 || sale.upload_intent === 0)) ||
    (await countOutboxRows(wasAccepted, [listOf(entityIds)], db)) > 0;
  if (!isOnline && row.operation === 'create') throw new UserError(SALE_NOT_ONLINE_MESSAGE);
  await markServerWins(row.id, null, db);
  if (sale && isVoid(row.entity_type, asRecord(row.payload))) await undoVoid(sale, db);
  else await undoHere(row, db);
  if (isOnline && sale && !(await hasOpenOutbox(SALE_ENTITY_TYPES, entityIds, db))) {
    await db.run('UPDATE transactions SET synced = 1, upload_intent = 0 WHERE id = ?', [sale.id]);
  }
}

/**
 * The feed may have passed the cloud's copy long ago, so the one that came with the conflict is written now, else the
 * one that was parked behind the change. A replay would take that for older than what was typed here.
 */
async function adoptServerCopy(row: OutboxRow): Promise<void> {
  const { entity_type: table, entity_id: key } = row;
  if (table === 'inventory' || !isTableName(table)) return;
  await withDbTransaction(
    async (db) => {
      if (await hasPending(table, key, db)) return;
      const copy = (await findOtherVersion(row, db)) ?? (await findParkedRow(db, table, key));
      if (copy) await writeServerRows(db, table, [copy]);
    },
    { reason: 'review-keep-server' },
  );
}

const OF_PRODUCT = `entity_type IN ('product_uom_stacks', 'product_price_tiers') AND payload ->> '$.product_id' = ?`;

/**
 * Online never hears of a record whose create is given up, so its later edits would wait for ever. The units and volume
 * prices that were saved with a product fall with it.
 */
async function findWhatFollows({ operation, entity_type, entity_id }: OutboxRow, db: LocalDb): Promise<OutboxRow[]> {
  const edits = await selectOutboxRows(
    `entity_type = ? AND entity_id = ? AND ${SQL_WAITING}`,
    [entity_type, entity_id],
    db,
  );
  return [
    ...(operation === 'create' ? edits.filter((row) => isEdit(row.payload)) : []),
    ...(entity_type === 'products' ? await selectOutboxRows(`${OF_PRODUCT} AND ${SQL_WAITING}`, [entity_id], db) : []),
  ];
}

/** What can't stay on this device alone is undone here. What online has of it by now is written afterwards. */
async function undoHere(row: OutboxRow, db: LocalDb): Promise<void> {
  const { entity_type: table, entity_id: id, operation } = row;
  const change = asRecord(row.payload);
  if (!mustFollow(row) || !isTableName(table) || (await hasPending(table, id, db))) return;
  await withDbTransaction(
    async (db) => {
      const stored = await getRow(table, coerceRow(table, { ...change, ...(operation === 'create' && { id }) }), db);
      if (table === 'sales' || table === 'orders') await takeBackOrderChange(db, id, change);
      else if (stored && operation === 'create')
        await applierOf(table).remove([{ ...stored, deleted_at: nowIso() }], await openApplyContext(db));
      else if (stored && change[LOCAL_BEFORE])
        await writeServerRows(db, table, [{ ...toWire(table, stored), ...asRecord(change[LOCAL_BEFORE]) }]);
    },
    { db },
  );
}

/** Gives up what belongs to no sale, and what it did to the stock here. */
async function giveUp(row: OutboxRow, db: LocalDb): Promise<void> {
  const following = await findWhatFollows(row, db);
  await markServerWins(
    following.map(({ id }) => id),
    null,
    db,
  );
  if (row.entity_type === 'inventory') await takeBackUnsentMovement(row, db);
  await undoHere(row, db);
}

export async function resolveReviewKeepServer(id: string): Promise<void> {
  const row = await withOutboxWrite(async (db) => {
    const [row] = await getOpenRows([id], db);
    if (row && isPartOfSale(row.entity_type, row.sale_id) && !otherPaymentOf(row))
      throw new UserError(PART_OF_SALE_MESSAGE);
    if (row && SALE_ENTITY_TYPES.includes(row.entity_type)) await giveUpSaleChange(row, db);
    else if (row) {
      await markServerWins(id, null, db);
      await giveUp(row, db);
    }
    return row;
  });
  if (!row) return;
  if (row.entity_type === 'payment_allocations') {
    await attempt('[syncService] discard allocation after server wins failed', () =>
      outboxHooks.discardLocalPaymentAllocationForServerWins(row.entity_id),
    );
  }
  if (row.entity_type === ORDER_CANCEL_ENTITY_TYPE && mustFollow(row))
    await outboxHooks.undoRefusedCancellation(row.entity_id, row.last_error ?? '');
  await attempt('[syncService] Failed to take over the server copy', () => adoptServerCopy(row));
  requestSync();
}

/** Of these, this device can hold another version than online. Stock and sales follow the cloud. */
const canStayHere = (row: OutboxRow): boolean =>
  !SALE_ENTITY_TYPES.includes(row.entity_type) &&
  !['inventory', 'payment_allocations'].includes(row.entity_type) &&
  row.retry_policy_reason !== 'version_conflict' &&
  !isListingRefused(row) &&
  !mustFollow(row) &&
  (isEdit(row.payload) || row.operation === 'create');

async function leaveHere(row: OutboxRow, db: LocalDb): Promise<void> {
  for (const left of [row, ...(await findWhatFollows(row, db))]) {
    const online = (await findParkedRow(db, left.entity_type, left.entity_id)) ?? serverSnapshotOf(left);
    await keepHere(left, online, db);
  }
}

/** What this device shows stays, though online never hears of it. */
export async function stopSending(id: string): Promise<void> {
  const isLeft = await withOutboxWrite(async (db) => {
    const [row] = await getOpenRows([id], db);
    if (!row || row.sale_id || !canStayHere(row)) return false;
    await leaveHere(row, db);
    return true;
  });
  if (!isLeft) await resolveReviewKeepServer(id);
}

/** False for what must not be dropped: all that belongs to a sale, and rows that are being sent or already settled. */
export function discardOutboundUpload(id: string): Promise<boolean> {
  return withOutboxWrite(async (db) => {
    const [row] = await getOpenRows([id], db);
    if (!row || row.sync_status === 'processing' || row.sale_id) return false;
    if (canStayHere(row)) {
      await leaveHere(row, db);
      return true;
    }
    await giveUp(row, db);
    return deleteRow('sync_queue', id, db);
  });
}
