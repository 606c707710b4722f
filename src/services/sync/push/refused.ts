// What becomes of a row that the cloud did not save: it is tried again, waits, goes to a person, or is settled here.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { msSince, parseTimeMs } from '#lib/time.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { payloadStoreId, queueRecordId, saleMirrorEntityIds } from '#services/outbox/entity.ts';
import { keepForAuthor, lacksItsAuthor, STORE_SESSION_MISMATCH_PARK_MESSAGE } from '#services/outbox/frozen-work.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { markFailed, markServerWins, patchOutboxRows, withOutboxWrite } from '#services/outbox/marks.ts';
import { markAllocationParentMissing } from '#services/outbox/parent-wait.ts';
import { healLocalPlaceholderIds } from '#services/outbox/placeholder-ids.ts';
import { hasOpenOutbox } from '#services/outbox/queries.ts';
import { MAX_PUSH_ATTEMPTS } from '#services/outbox/rules.ts';
import { isServerFaultPushError, namesServerFaultCode } from '#services/outbox/server-fault.ts';
import type { OutboxRow, RetryReason } from '#services/outbox/types.ts';
import { orderCancelRefusalMessage } from '#services/sales/cancellation/cancel-words.ts';
import { noteOverpaid, noteRefusedOrder } from '#services/sales/fulfillment/orders/overtaken-orders.ts';
import { isTerminalReturnRejection, REFUND_DECLINED_MESSAGE, RETURN_CODES } from '#services/sales/returns/codes.ts';
import { STAGE_ALREADY_REACHED } from '../health/stopped-uploads.ts';
import { ALLOCATION_DECIDER_UNVERIFIED_REASON, markOrphanDecisionNeedsDecider } from '../review/orphan-payment.ts';
import { markOrderSent, SALE_CHANGES } from './accepted.ts';
import { classifyAllocationRefusal, closeRefusedAllocation } from './allocation-refusals.ts';
import type { Answered } from './types.ts';

export const COD_SHORT_SUPPLY_SALE_MISSING_REVIEW_MESSAGE =
  "Needs review: the delivery order this short-supply adjustment belongs to couldn't be found.";

const ALLOCATION_TYPES = ['payment_allocations', 'payment_balance_allocations', 'use_credit_allocations'];

/** Sending the same again can't help. */
const FINAL =
  /PERMISSION_DENIED|SKU_EXISTS|BARCODE_EXISTS|OFF_CATALOG_|origin_listing_skipped|not allowed|permission denied/i;

export interface Refusal {
  /** The row only waits its turn, or is settled: the push has not failed for it. */
  excused: boolean;
  error: string;
  /** A repair to run after the commit. The row stays parked until it has succeeded. */
  followUp?: () => Promise<unknown>;
}

const allocationVerdict = ({ row, result }: Answered) =>
  ALLOCATION_TYPES.includes(row.entity_type) ? classifyAllocationRefusal(result) : null;

interface Wait {
  message: string;
  parkMessage?: string;
}

const WAIT_FOR_SALE: Wait = { message: 'Waiting for the sale to sync' };

/** The cloud was set back, and lacks a record that another till has to send again. */
const WAIT_FOR_OTHER_TILL: Wait = { message: 'Waiting for another till to send again what the cloud has lost' };

function waitOf(answer: Answered): Wait | null {
  const { row, result } = answer;
  if (result.reason === 'record_lost') return WAIT_FOR_OTHER_TILL;
  if (result.reason === 'store_session_mismatch' && result.retriable === true) {
    const message = 'Waiting for this device to be signed in to that store';
    return { message, parkMessage: STORE_SESSION_MISMATCH_PARK_MESSAGE };
  }
  if (row.entity_type === 'credit_transactions' && result.reason === 'cod_short_supply_sale_missing') {
    return { message: 'Waiting for the order to sync', parkMessage: COD_SHORT_SUPPLY_SALE_MISSING_REVIEW_MESSAGE };
  }
  return allocationVerdict(answer) === 'retry' ? { message: 'Waiting for the payment to sync' } : null;
}

function isReturnRefusedForGood({ row, result }: Answered): boolean {
  if (row.entity_type !== 'transactions' || !isTerminalReturnRejection(result.code)) return false;
  return asRecord(asRecord(asRecord(row.payload).transaction).metadata).type === 'return';
}

/** A return that says so was undone here. It tells of cash that is gone, and waits for whoever may send it. */
const isCalledOff = ({ row }: Answered): boolean =>
  CALLED_OFF.includes(asRecord(asRecord(row.payload).transaction).payment_status);

function saleIdOf({ row }: Answered): string | null {
  const payload = asRecord(row.payload);
  const soldAs = asRecord(payload.transaction).payment_ref;
  const changedSale = SALE_CHANGES.includes(row.entity_type) && row.entity_id;
  return firstText(payload.sale_id, payload.transaction_id, payload.reference_id, soldAs, changedSale);
}

/** True while the sale or payment that the row belongs to is unsent itself. */
function isParentUnsent(answer: Answered, db: LocalDb): Promise<boolean> {
  const payload = asRecord(answer.row.payload);
  const saleId = saleIdOf(answer);
  const saleIds = saleId ? saleMirrorEntityIds(saleId, payloadStoreId(payload)) : [];
  return hasOpenOutbox(
    ['transactions', 'credit_transactions'],
    [...saleIds, firstText(payload.credit_transaction_id)],
    db,
  );
}

/**
 * The cloud has told of the sale itself, or has taken it, and lacks it: it was set back since. Nobody may have noticed yet,
 * as an event names no place in the feed that would show it.
 */
async function isSaleLost(answer: Answered, db: LocalDb): Promise<boolean> {
  const { row, result } = answer;
  if (result.reason !== 'sale_missing' || msSince(parseTimeMs(row.created_at)) > SENT_KEPT_FOR_MS) return false;
  const sale = await getRow('transactions', saleIdOf(answer) ?? '', db);
  return sale?.synced === 1 && sale.deleted_at === null;
}

/**
 * The cloud can't know a sale that is still in the outbox. What was done to it since must wait, and above all a return,
 * whose refund was paid out.
 */
async function saleWaitOf(answer: Answered, db: LocalDb): Promise<Wait | null> {
  const { code, retriable } = answer.result;
  const mayBeAhead = retriable === true || (code === 'SALE_NOT_FOUND' && isReturnRefusedForGood(answer));
  if (mayBeAhead && (await isParentUnsent(answer, db))) return WAIT_FOR_SALE;
  return (await isSaleLost(answer, db)) ? WAIT_FOR_OTHER_TILL : null;
}

/** The order that this device was paid for, packed or handed over, and that the cloud knows otherwise. */
function refusedOrderOf({ row, result }: Answered): string | null {
  const payload = asRecord(row.payload);
  if (result.code === 'ALLOCATION_ORDER_CANCELLED') return firstText(payload.sale_id);
  const stage = firstText(payload.fulfillment_status) ?? '';
  return isAtOrPast(stage, 'packed') ? queueRecordId(row.entity_type, row.entity_id) : null;
}

async function undoReturn(row: OutboxRow, code: string, error: string): Promise<void> {
  const returnId = queueRecordId(row.entity_type, row.entity_id);
  await outboxHooks.compensateRejectedReturn(returnId, code);
  await withOutboxWrite(async (db) => {
    await markServerWins(row.id, error, db);
    await db.run('UPDATE transactions SET upload_intent = 0, synced = 1 WHERE id = ?', [returnId]);
  });
}

/** A provider that failed is asked again as long as any row is. After that a person decides how the money goes back. */
const isRefundDeclined = ({ row, result: { code } }: Answered): boolean =>
  code === RETURN_CODES.PROVIDER_REFUND_UNSUPPORTED ||
  (code === RETURN_CODES.PROVIDER_REFUND_FAILED && row.push_attempts + 1 >= MAX_PUSH_ATTEMPTS);

const isCancellationRefused = ({ row, result }: Answered): boolean =>
  row.entity_type === 'order_cancellations' && orderCancelRefusalMessage(result.code) !== null;

async function undoCancellation(row: OutboxRow, code: string, error: string): Promise<void> {
  await outboxHooks.undoRefusedCancellation(row.entity_id, code);
  await markServerWins(row.id, error);
}

/** Until it is undone here, the row counts as being sent: a page that dies first sends it again, and hears the same. */
async function undo({ row, result }: Answered, error: string): Promise<void> {
  const undoIt = row.entity_type === 'order_cancellations' ? undoCancellation : undoReturn;
  const isUndone = await attempt('[backgroundSync] Failed to undo what was refused; left for review', async () => {
    await undoIt(row, String(result.code), error);
    return true;
  });
  if (!isUndone) await markFailed(row.id, error, { retryPolicyReason: 'non_retriable' });
}

const isServerFault = ({ result }: Answered) =>
  result.request_status === 500 || isServerFaultPushError(result) || namesServerFaultCode(result.error ?? '');

const isInvalidLocalId = ({ result }: Answered) => result.code === 'INVALID_LOCAL_ID' && result.retriable === true;

/** Null: an ordinary refusal, sent again until its attempts run out. */
function retryReasonOf(answer: Answered, words: string): RetryReason | null {
  if (isInvalidLocalId(answer)) return null;
  if (isRefundDeclined(answer)) return 'needs_review';
  if (answer.result.needs_review || ['review', 'auto_credit'].includes(allocationVerdict(answer) ?? ''))
    return 'needs_review';
  if (isServerFault(answer)) return 'server_fault';
  if (FINAL.test(words)) return 'non_retriable';
  if (/version.conflict/i.test(words)) return 'version_conflict';
  return /STORE_NOT_SELLING/i.test(words) ? 'store_not_selling' : null;
}

function followUpOf(answer: Answered): Refusal['followUp'] {
  const { row } = answer;
  if (isInvalidLocalId(answer)) {
    return () => attempt('[backgroundSync] Failed to heal local placeholder ids', () => healLocalPlaceholderIds());
  }
  return allocationVerdict(answer) === 'auto_credit' ? () => closeRefusedAllocation(row) : undefined;
}

export async function recordRefusal(answer: Answered, fallbackError: string, db: LocalDb): Promise<Refusal> {
  const refusedOrder = refusedOrderOf(answer);
  if (refusedOrder) noteRefusedOrder(refusedOrder);
  const { row, result } = answer;
  if (row.entity_type === 'payment_allocations' && result.code === 'ALLOCATION_OVER_ORDER') {
    const { sale_id, amount_cents } = asRecord(row.payload);
    noteOverpaid(String(sale_id), firstNumber(amount_cents) ?? 0);
  }
  const said = isRefundDeclined(answer) ? REFUND_DECLINED_MESSAGE : firstText(result.error);
  const error = said ?? (result.success ? 'Server did not save this change' : fallbackError);
  const words = [result.code, result.reason, error].join(' ');
  await patchOutboxRows(row.id, { retry_count: row.retry_count + 1 }, db);

  if (STAGE_ALREADY_REACHED.test(words)) {
    await markServerWins(row.id, error, db);
    await markOrderSent(answer, db);
    return { excused: true, error };
  }
  if (row.entity_type === 'payment_allocations' && result.reason === ALLOCATION_DECIDER_UNVERIFIED_REASON) {
    await markOrphanDecisionNeedsDecider(row.id, db);
    return { excused: false, error };
  }
  if (result.code === 'PERMISSION_DENIED' && lacksItsAuthor(row)) {
    await keepForAuthor(row.id, db);
    return { excused: false, error };
  }
  const mayWait = !isServerFault(answer) && !isInvalidLocalId(answer);
  const wait = mayWait && (waitOf(answer) ?? (await saleWaitOf(answer, db)));
  if (wait) {
    const parentIsUnsent = [WAIT_FOR_SALE, WAIT_FOR_OTHER_TILL].includes(wait) || (await isParentUnsent(answer, db));
    const options = { parkMessage: wait.parkMessage, parentIsUnsent };
    const outcome = await markAllocationParentMissing(row.id, firstText(result.error) ?? wait.message, options, db);
    return { excused: outcome === 'retry', error };
  }

  if ((isReturnRefusedForGood(answer) && !isCalledOff(answer)) || isCancellationRefused(answer)) {
    await patchOutboxRows(row.id, { push_attempts: row.push_attempts + 1 }, db);
    return { excused: false, error, followUp: () => undo(answer, error) };
  }

  const reason = retryReasonOf(answer, words);
  // Review shows the cloud's copy beside this device's, and can take it over.
  const forReview = reason === 'needs_review' && result.server_row;
  const hint = { strategy: 'needs_review', server: result.server_row, message: error };
  const payload = forReview ? JSON.stringify({ ...asRecord(row.payload), conflict_hint: hint }) : row.payload;
  await patchOutboxRows(row.id, { payload, push_attempts: row.push_attempts + 1, retry_policy_reason: reason }, db);
  await markFailed(row.id, error, { lastServerVersion: firstNumber(result.server_row?.version) }, db);
  return { excused: allocationVerdict(answer) === 'auto_credit', error, followUp: followUpOf(answer) };
}
