// The device only marks an order cancelled. Its money and stock are given back by the cloud, and arrive with a sync.

import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { moneyBack, owedAfterwards } from '#lib/trade/money/money-back.ts';
import { CANCELLED, VOIDED } from '#lib/trade/orders/called-off.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { evaluateOrderCancelEligibility } from '../fulfillment/orders/cancel-eligibility.ts';
import {
  detailsOf,
  inBothStyles,
  ORDER_TABLES,
  type OrderRows,
  readOrderRows,
  stageOf,
  writeOrderChange,
} from '../fulfillment/orders/order-rows.ts';
import { readSaleMoney } from '../money-back/read-sale-money.ts';
import type { SalesRecord } from '../records/types.ts';
import { readOrderNumber } from '../transactions/stored-sale.ts';
import {
  type CancelMoney,
  type CancelResult,
  orderCancelRefusalMessage,
  validateCancelReason,
} from './cancel-words.ts';

export const ORDER_CANCEL_ENTITY_TYPE = 'order_cancellations';
export const ORDER_CANCEL_PAYLOAD_TYPE = 'order_cancel';

/**
 * The message is for the cashier; the code lets callers tell one refusal from another without
 * reading the sentence.
 */
export class OrderCancelError extends UserError {
  override name = 'OrderCancelError';
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

interface CancelInput {
  saleId: string;
  storeId: string;
  reason: string;
  /**
   * Decides the way the cancellation takes: a marketplace order is cancelled in the cloud at once,
   * any other is marked here and queued.
   */
  marketplace: boolean;
  /**
   * Given by the caller and not checked again. It stops a marketplace order up front and words the
   * result for the others.
   */
  online: boolean;
}

export const canShowCancelOrder = (offer: {
  canCancel: boolean;
  record?: SalesRecord | null;
  jobRole?: string | null;
}) => offer.canCancel && !!offer.record && evaluateOrderCancelEligibility(offer.record, offer).eligible;

const needsConnection = () => new OrderCancelError('Connect to cancel a marketplace order.', 'needs_connection');

/**
 * Null for a code without a sentence of its own, so that the caller can fall back on something
 * else.
 */
function refusalOf(code: unknown): OrderCancelError | null {
  const message = orderCancelRefusalMessage(code);
  return message ? new OrderCancelError(message, String(code)) : null;
}

/**
 * True when the cloud had cancelled the order before this call.
 */
async function cancelInCloud({ saleId, storeId, reason }: CancelInput): Promise<boolean> {
  try {
    const reply = await apiClient.post(apiPath`/orders/${saleId}/cancel`, { store_id: storeId, reason });
    return asRecord(reply).alreadyCancelled === true;
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    // A known code gives its own sentence. Failing that, an error with a status was an answer from
    // the cloud and is passed on, while one without a status is told as a missing connection.
    throw refusalOf(asRecord(error.payload).code) ?? (error.statusCode ? error : needsConnection());
  }
}

/**
 * Kept in the details as beforeCancel, from which undoRefusedCancellation puts the order back. The
 * sale's own stage goes before the one that stageOf finds.
 */
const stateOf = (rows: OrderRows) => ({
  lifecycle: rows.sale?.lifecycle_status,
  stage: rows.sale?.fulfillment_status ?? stageOf(rows),
  orderStatus: rows.order?.status,
});

/** True when it was cancelled before. */
async function cancelHere(db: LocalDb, { saleId, storeId, reason, marketplace }: CancelInput): Promise<boolean> {
  const rows = await readOrderRows(saleId, db);
  const lifecycle = rows.sale?.lifecycle_status;
  // For a marketplace order the cloud has already agreed by now, so the local state has no say and
  // the rows simply follow.
  if (!marketplace) {
    // A sync may have moved the order on while the reason was being typed.
    if (CANCELLED.includes(lifecycle)) return true;
    // This code and the one below must keep their entries in REFUSALS. Without one, refusalOf
    // gives null and the throw would carry no error.
    if (VOIDED.includes(lifecycle)) throw refusalOf('SALE_VOIDED');
    if (stageOf(rows) === 'delivered') throw refusalOf('DELIVERED_USE_RETURNS');
  }
  // One moment for the rows, the payload and the outbox entry, so that they agree.
  const at = nowIso();
  // The earlier state is kept for orders that go through the outbox, since the cloud may still
  // refuse those later. The upload is off because the cancellation travels as an entry of its own,
  // queued below.
  await writeOrderChange(db, rows, {
    at,
    details: {
      ...inBothStyles({ fulfillmentStatus: 'cancelled', cancelReason: reason, cancelledAt: at }),
      ...(!marketplace && { beforeCancel: stateOf(rows) }),
    },
    sale: { lifecycle_status: 'cancelled', fulfillment_status: 'cancelled' },
    order: { status: 'cancelled', fulfillment_status: 'cancelled' },
    upload: false,
  });
  if (!marketplace) {
    // Marks the sales row alone. The undo later copies the flag back from the transactions row.
    await db.run('UPDATE sales SET synced = 0 WHERE id = ?', [saleId]);
    const ids = { store_id: storeId, sale_id: saleId, saleId, order_id: saleId };
    // The idempotency key is made once and stored with the payload, so sending the same entry
    // again carries the same key.
    const payload = {
      type: ORDER_CANCEL_PAYLOAD_TYPE,
      ...ids,
      reason,
      cancelled_at: at,
      idempotency_key: newSyncUuid(),
    };
    const entry = { entityId: saleId, payload, clientTimestamp: at, assertPolicy: false };
    // Queued through the same db as the row changes, so the transaction saves the mark and its
    // outbox entry together. An order marked here without an entry would not reach the cloud.
    await enqueue({ ...entry, entityType: ORDER_CANCEL_ENTITY_TYPE, operation: 'create' }, db);
  }
  requestSync(db);
  return false;
}

export async function cancelUnpaidOrder(input: CancelInput): Promise<CancelResult> {
  // From here on the trimmed reason is used, in the rows as well as in what is sent.
  const checked = validateCancelReason(input.reason);
  if (!checked.ok) throw new OrderCancelError(checked.message, 'invalid_reason');
  await assertCanMutateOffline();
  const cancel = { ...input, reason: checked.reason };
  if (cancel.marketplace && !cancel.online) throw needsConnection();

  // The cloud goes first: if it refuses or cannot be reached, this throws and the rows here stay
  // untouched. Other orders skip the call and get false.
  const wasCancelledThere = cancel.marketplace && (await cancelInCloud(cancel));
  const wasCancelledHere = await withDbTransaction((db) => cancelHere(db, cancel), {
    changed: ORDER_TABLES,
    reason: 'order-cancel',
    label: 'fulfilment:cancelOrder',
  });
  // An order newly cancelled while offline is queued and waiting; one cancelled online is queued
  // and not waiting. A marketplace order, or one that was cancelled already, is neither.
  const queued = !cancel.marketplace && !wasCancelledHere;
  return {
    alreadyCancelled: wasCancelledThere || wasCancelledHere,
    queued,
    waitingForConnection: queued && !cancel.online,
  };
}

/** The order stands as it did before; what the cloud has made of it meanwhile follows with the next pull. */
export async function undoRefusedCancellation(saleId: string, code: string): Promise<void> {
  const undo = async (db: LocalDb) => {
    const rows = await readOrderRows(saleId, db);
    // If the order is no longer marked cancelled, its rows are left alone. The message below is
    // shown all the same.
    if (!CANCELLED.includes(rows.sale?.lifecycle_status)) return;
    // Where no earlier state was kept, the order goes back to placed, open and pending.
    const before = asRecord(detailsOf(rows).beforeCancel);
    const stage = firstText(before.stage) ?? 'placed';
    await writeOrderChange(db, rows, {
      at: nowIso(),
      details: {
        ...inBothStyles({ fulfillmentStatus: stage, cancelReason: null, cancelledAt: null }),
        beforeCancel: null,
      },
      sale: { lifecycle_status: firstText(before.lifecycle) ?? 'open', fulfillment_status: stage },
      order: { status: firstText(before.orderStatus) ?? 'pending', fulfillment_status: stage },
      upload: false,
    });
    // Takes back the mark that cancelHere set, by giving the sale the flag of its transactions
    // row.
    await db.run('UPDATE sales SET synced = (SELECT synced FROM transactions WHERE id = ?1) WHERE id = ?1', [saleId]);
  };
  await withDbTransaction(undo, { changed: ORDER_TABLES, reason: 'order-cancel', label: 'fulfilment:undoCancelOrder' });
  // Somebody may have told the customer that it is off.
  showInfo(`Order #${await readOrderNumber(saleId)} was not cancelled`, orderCancelRefusalMessage(code) ?? code);
}

/** Null when the cancellation gives nothing back. */
export async function loadOrderCancelMoneyPreview(saleId: string, db?: LocalDb): Promise<CancelMoney | null> {
  const money = await readSaleMoney(saleId, db);
  const back = moneyBack(money, 'cancel');
  const { owed, store_credit: storeCreditCents, cheque: chequeCents } = back;
  // What is owed counts when the order is on account. With 2000 owed and 3000 of store credit,
  // 5000 comes back on account, and 3000 otherwise.
  const owedClearedCents = money.isOnAccount ? owed : 0;
  const returnedCents = owedClearedCents + storeCreditCents;
  if (returnedCents === 0) return null;
  const account = { otherDebtCents: money.otherDebtCents, owesCents: owedAfterwards(money, back) };
  return { returnedCents, owedClearedCents, storeCreditCents, chequeCents, ...account };
}
