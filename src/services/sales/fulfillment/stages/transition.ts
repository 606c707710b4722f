// The one writer of an order's stage.
import type { TableName } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { type FulfillmentStage, isAtOrPast, orderStatusForStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { UserError } from '#lib/user-error.ts';
import { isFlagOn, type JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import {
  type CodContext,
  CodDeliveryBlockedError,
  checkCodDelivery,
  codOverrideMetadataPatch,
} from '../delivery/cod-gate.ts';
import { echoColumns, type RemoteEcho } from '../orders/order-api.ts';
import {
  detailsOf,
  inBothStyles,
  isCalledOff,
  ORDER_TABLES,
  type OrderChange,
  type OrderRows,
  readOrderRows,
  stageOf,
  writeOrderChange,
} from '../orders/order-rows.ts';
import { refundMarketplaceShortage } from '../stock/short-pick.ts';
import { captureDeliverySaleStock, type StockSource } from '../stock/stock-capture.ts';
import { laterStageMessage } from './status-words.ts';

export interface TransitionRequest {
  saleId: string;
  storeId: string;
  actorId: string | null;
  stage: FulfillmentStage;
  /**
   * Takes the place of the order status that would otherwise follow from the stage.
   */
  orderStatus?: string;
  /**
   * Used only when the stage is 'delivered', where the time of writing stands in if it is missing.
   */
  deliveredAt?: string;
  expectedDeliveryAt?: string;
  /** "proposed" writes `expectedDeliveryAt`, unless the order's date is confirmed already. */
  deliveryDate?: { kind: 'unchanged' | 'proposed' };
  /** "none" when the cloud has the change already. */
  push: { kind: 'outbox' | 'none' };
  /**
   * The tables reported as changed, in place of `ORDER_TABLES`.
   */
  emit?: readonly TableName[];
  cod?: CodContext;
  metadataPatch?: JsonRecord | null;
  remoteEcho?: RemoteEcho;
  batch?: { id?: string; code?: string };
  fulfillmentVisitId?: string | null;
  stockSource?: StockSource;
}

/**
 * `stockCaptured` stands apart from `applied`: an order that is already packed can have its stock
 * captured without its stage moving.
 */
export type TransitionOutcome = { stockCaptured: boolean } & (
  | { applied: true; to: FulfillmentStage; enqueued: boolean }
  | { applied: false; stage: FulfillmentStage | null; enqueued: false }
);

/**
 * The flag may be stored in either spelling, and one of them is enough.
 */
export const isDeliveryDateLocked = (details: JsonRecord | null): boolean =>
  isFlagOn(details?.deliveryDateLocked) || isFlagOn(details?.delivery_date_locked);

/** Throws while money is owed; answers the record of a manager's override, if one lets the order through. */
async function passDeliveryGate(db: LocalDb, request: TransitionRequest, at: string): Promise<JsonRecord | null> {
  const { saleId, storeId, actorId, cod, metadataPatch } = request;
  const decision = await checkCodDelivery(saleId, cod, db);
  if (!decision.ok) throw new CodDeliveryBlockedError(decision);
  // The caller's patch already carries an override record, which `changeOf` writes with the rest,
  // so a second one is not made.
  if (metadataPatch?.[COD_DELIVERY_OVERRIDE_METADATA_KEY]) return null;
  return codOverrideMetadataPatch({ storeId, userId: actorId, role: cod?.role, decision, at });
}

/**
 * Works out the whole change without writing anything, so that `transition` can write the sale,
 * the order and the details in one go.
 */
function changeOf(rows: OrderRows, request: TransitionRequest, at: string, override: JsonRecord | null): OrderChange {
  const { stage, batch, remoteEcho } = request;
  const deliveredAt = stage === 'delivered' ? (request.deliveredAt ?? at) : undefined;
  // A proposed date must not replace one that is locked, so in that case both date fields stay
  // undefined.
  const proposes = request.deliveryDate?.kind === 'proposed' && !isDeliveryDateLocked(detailsOf(rows));
  const proposedAt = proposes ? request.expectedDeliveryAt : undefined;
  const fields = {
    fulfillmentStatus: stage,
    fulfillmentBatchId: batch?.id,
    fulfillmentBatchCode: batch?.code,
    deliveredAt,
    expectedDeliveryAt: proposedAt,
    proposedDeliveryAt: proposedAt,
  };
  // Later spreads win. The stage fields override whatever the patch says, and the order's stage
  // and status come after the echoed columns, so an echo can't set them back. 'packed' leaves the
  // sale 'open'; only 'delivered' makes it 'completed'.
  return {
    at,
    upload: request.push.kind === 'outbox',
    details: { ...request.metadataPatch, ...override, ...inBothStyles(fields) },
    sale: {
      fulfillment_status: stage,
      lifecycle_status: stage === 'delivered' ? 'completed' : 'open',
      fulfillment_batch_id: batch?.id,
      fulfillment_visit_id: request.fulfillmentVisitId ?? undefined,
    },
    order: {
      ...(remoteEcho && rows.order && echoColumns(remoteEcho, rows.order)),
      ...(deliveredAt && { delivered_at: deliveredAt }),
      ...(proposedAt && { expected_delivery_at: proposedAt }),
      fulfillment_status: stage,
      status: request.orderStatus ?? orderStatusForStage(stage),
    },
  };
}

/**
 * The order of the steps counts: refusals come first, then the payment gate, then stock, and the
 * stage is written last.
 */
async function transition(db: LocalDb, request: TransitionRequest): Promise<TransitionOutcome> {
  const { saleId, storeId, actorId, stage, push } = request;
  await assertCanMutateOffline(db);
  const before = await readOrderRows(saleId, db);
  // A missing sale and one of another store get the same answer.
  if ((before.sale ?? before.transaction)?.store_id !== storeId) throw new UserError('Sale not found');
  const current = stageOf(before);
  const unchanged = { applied: false, stage: current, enqueued: false, stockCaptured: false } as const;
  // A null stage is one that this version can't place. A change made here is refused with a
  // message, while news from the cloud falls through to the next check and is left unapplied.
  if (current === null && push.kind === 'outbox')
    throw new UserError(laterStageMessage(before.sale?.fulfillment_status));
  // Returns before any stock is touched, so a cancelled or undone sale takes no goods out.
  if (current === null || isCalledOff(before) || UNDONE.includes(before.sale?.lifecycle_status)) return unchanged;

  const at = nowIso();
  // Being at the stage already doesn't count as an advance: 'packed' to 'packed' and 'packed' to
  // 'packing' are both false, 'packed' to 'shipped' is true.
  const advances = !isAtOrPast(current, stage);
  // Asked before the stock capture, so a delivery that is blocked for money owed stops before any
  // goods are taken. An order that is already delivered is not asked again.
  const override = advances && stage === 'delivered' ? await passDeliveryGate(db, request, at) : null;
  // Also where the stage stays: the cloud's news of a packed batch can arrive before its answer does.
  const capture = { ...request.stockSource, saleId, storeId, cashierId: actorId };
  // Judged by the stage that is asked for, not the current one: a request for 'packing' captures
  // nothing, even on a packed order.
  const isPacked = isAtOrPast(stage, 'packed');
  const stockCaptured = isPacked && (await captureDeliverySaleStock(capture, db)).captured;
  // Only for a sale that has an order row and a short amount other than zero. Like the capture, it
  // also runs when the stage stays.
  if (isPacked && before.order && before.sale?.short_supply_goods_cents) await refundMarketplaceShortage(db, request);
  if (!advances) return { ...unchanged, stockCaptured };

  // Read again because the capture and the refund can have changed these rows. A change built on
  // `before` would start from old details.
  const rows = await readOrderRows(saleId, db);
  const change = changeOf(rows, request, at, override);
  await writeOrderChange(db, rows, change);
  return { applied: true, to: stage, enqueued: change.upload, stockCaptured };
}

/**
 * Moves an order forward, never back, and never one that was cancelled or stands where only a later version goes on. From
 * "packed" on its goods have left stock, whichever stages it skipped.
 */
export const writeSaleTransition = (request: TransitionRequest, db?: LocalDb): Promise<TransitionOutcome> =>
  withDbTransaction((db) => transition(db, request), {
    db,
    changed: request.emit ?? ORDER_TABLES,
    reason: 'sale-transition',
    label: `writeSaleTransition:${request.saleId}`,
  });
