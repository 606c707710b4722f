import { toIso } from '#lib/time.ts';
import { feeChange } from '#lib/trade/money/delivery-fees.ts';
import {
  DELIVERED,
  knownStage,
  orderStatusForStage,
  progressOf,
  storedStage,
} from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wasDeliveredOn } from '../field/awaited-visits.ts';
import { awaitDebtOfDelivered } from './account-debts.ts';
import { awaitPacked } from './delivered-in-vain.ts';
import { withCardTime } from './late-payments.ts';
import { awaitPaidAtDoor } from './paid-at-door.ts';
import { isCalledOff, isTakenHome, refreshSale, type Sale } from './sale-state.ts';
import { decideShortPick } from './short-pick.ts';
import { deliveryTimes, stageMetadata } from './stages.ts';
import { notePacked } from './taken-for-orders.ts';
import { mergeMetadata, openDetails, stageAfter } from './transactions.ts';

export const FULFIL = 'orders:fulfill';

const DELIVERY_FIELDS = ['shipping_cents', 'delivery_settlement', 'delivery_payment_status'];

const SALE_FIELDS = ['fulfillment_batch_id', 'fulfillment_visit_id', ...DELIVERY_FIELDS];

const EDITED_FIELDS = ['cashier_id', ...DELIVERY_FIELDS];

const PACKED = progressOf('packed');

const DATE_KEYS = {
  expected_delivery_at: 'expectedDeliveryAt',
  confirmed_delivery_at: 'confirmedDeliveryAt',
  delivered_at: 'deliveredAt',
};

function datesInBothStyles(sent: JsonRecord): JsonRecord {
  const known = Object.entries(DATE_KEYS).filter(([column]) => sent[column]);
  return Object.fromEntries(known.flatMap(([column, key]) => [column, key].map((name) => [name, sent[column]])));
}

/** The stage to which the order comes, unless it has moved on since. */
function stageWith(cloud: Cloud, sale: Sale, sent: JsonRecord) {
  const word = firstText(sent.fulfillment_status, sent.fulfillmentStatus);
  const sentStage = word && storedStage(word);
  const isOlder = progressOf(sentStage) >= 0 && progressOf(sentStage) < progressOf(sale.fulfillment_status);
  // An edit names only what was changed, so a fee or an assignee beside an older stage is news all the same.
  const hasOtherNews = sent.base_version !== undefined && Object.keys(pick(sent, EDITED_FIELDS)).length > 0;
  if ((isOlder && !hasOtherNews) || isCalledOff(sale))
    throw conflict('fulfillment_superseded: this order has moved on since.', 'fulfillment_superseded');
  // Only a cancellation of its own settles the money and the stock.
  const stands = sale.fulfillment_status;
  return { stage: sentStage === 'cancelled' ? stands : stageAfter(cloud, sale.id, stands, sentStage), isOlder };
}

/** What was handed over on a visit counts at that stop. An order of nobody in particular does only where it is handed over with that. */
function deliveryVisitOf(
  cloud: Cloud,
  sale: Sale,
  visitId: string | null,
  { stage, deliveredAt }: { stage: string | null; deliveredAt: unknown },
) {
  const wasDelivered = DELIVERED.includes(sale.fulfillment_status);
  if (wasDelivered && sale.fulfillment_visit_id) return sale.fulfillment_visit_id;
  const isHandedOver = DELIVERED.includes(stage) && (sale.customer_id !== null || !wasDelivered);
  return isHandedOver && wasDeliveredOn(cloud, visitId, sale, deliveredAt) ? visitId : undefined;
}

/** Call with the order as it was, and as it is now. */
export function followStage(cloud: Cloud, before: Sale, after: Sale, at: string): void {
  const [stands, stage] = [before.fulfillment_status, after.fulfillment_status];
  if (DELIVERED.includes(stage) && !DELIVERED.includes(stands)) {
    awaitDebtOfDelivered(cloud, after.id);
    awaitPaidAtDoor(cloud, after, at);
  }
  if (progressOf(stage) >= PACKED && progressOf(stands) < PACKED) {
    notePacked(cloud, after);
    awaitPacked(cloud, after, at);
  }
}

interface Moved extends Record<'details' | 'metadata' | 'delivered', JsonRecord> {
  stage: string | null;
  isOlder: boolean;
}

/** What was ordered online has a row of its own. */
function saveOrder(
  cloud: Cloud,
  { id, metadata: known }: Row<'orders'>,
  sent: JsonRecord,
  { stage, isOlder, details, metadata, delivered }: Moved,
): Row<'orders'> {
  const reached = knownStage(stage);
  const changes = {
    ...pick(sent, DELIVERY_FIELDS),
    ...pick(isFlagOn(metadata.deliveryDateLocked) ? metadata : details, ['expected_delivery_at']),
    ...pick(delivered, ['delivered_at']),
    id,
    status: reached && reached !== 'placed' ? orderStatusForStage(reached) : undefined,
    fulfillment_status: stage,
    metadata: sent.metadata
      ? { ...mergeMetadata(known, sent.metadata), ...delivered, ...(isOlder && stageMetadata(stage)) }
      : undefined,
  };
  return save(cloud, 'orders', changes, { above: firstNumber(sent.version) });
}

/** What a row leaves out, or says nothing of, stays as it is. */
const feeWith = (sale: Sale, sent: JsonRecord) => ({
  shipping_cents: firstNumber(sent.shipping_cents, sale.shipping_cents),
  delivery_payment_status: firstText(sent.delivery_payment_status, sale.delivery_payment_status),
});

/** No more comes in or goes back than whoever changes the fee says. Earlier tills say only whether it was collected. */
export function feeAfter(cloud: Cloud, sale: Sale, sent: JsonRecord, by = cloud.workerId) {
  const { fee_taken_cents, fee_paid_cents } = asRecord(sent.metadata);
  const cents = firstNumber(fee_taken_cents);
  const said =
    cents === null
      ? { most: sent.delivery_payment_status === 'collected' ? Infinity : 0 }
      : { least: Math.min(0, cents), most: Math.max(0, cents), inAllCents: firstNumber(fee_paid_cents) };
  const at = toIso(cloud.madeMsOf?.('delivery_payment_status') ?? cloud.now());
  const details = cloud.db.get('transactions', sale.id)?.metadata;
  return feeChange(details, sale, feeWith(sale, sent), { at, by }, said);
}

/** What was collected doesn't cover a fee that was raised, whichever came first. */
function withFeeLeft(sale: Sale, sent: JsonRecord, inAllCents: number | undefined): JsonRecord {
  const { shipping_cents, delivery_payment_status: status } = feeWith(sale, sent);
  const isLeft = status === 'collected' && inAllCents !== undefined && inAllCents < Number(shipping_cents);
  return isLeft ? { ...sent, delivery_payment_status: 'unpaid' } : sent;
}

/**
 * A stage, date, fee or assignment, written to the sale, its order and its transaction alike. The total stays: a
 * delivery fee is never part of it. `at` is when that happened. Tells whether anything changed.
 */
export function updateFulfillment(cloud: Cloud, sale: Sale, said: JsonRecord, at = cloud.nowIso()): boolean {
  const { id } = sale;
  const fee = feeAfter(cloud, sale, said);
  const sent = withFeeLeft(sale, said, fee?.inAllCents);
  const { stage, isOlder } = stageWith(cloud, sale, sent);
  const transaction = cloud.db.get('transactions', id);
  const order = cloud.db.get('orders', id);
  const details: JsonRecord = { ...openDetails(cloud, id, sent.metadata), ...datesInBothStyles(sent) };
  const delivered = deliveryTimes(cloud, {
    before: sale.fulfillment_status,
    stage,
    known: [transaction?.metadata, sale.source],
    sent: [details, sent.source],
    at,
    placedAt: sale.placed_at,
  });
  const merged = mergeMetadata(transaction?.metadata, details);
  const metadata: JsonRecord = {
    ...(transaction ? withCardTime(cloud, transaction, merged) : merged),
    ...delivered,
    ...stageMetadata(stage),
  };
  const dates = pick(metadata, Object.entries(DATE_KEYS).flat());
  const opened = openDetails(cloud, id, sent.source);
  const source = { ...asRecord(sale.source), ...opened, ...dates, ...delivered };
  const deliveredNow = { stage, deliveredAt: source.deliveredAt };
  const savedSale = save(
    cloud,
    'sales',
    {
      ...pick(sent, SALE_FIELDS),
      fulfillment_visit_id: deliveryVisitOf(cloud, sale, firstText(sent.fulfillment_visit_id), deliveredNow),
      id,
      cashier_id: isTakenHome(cloud, id) ? undefined : sent.cashier_id,
      fulfillment_status: stage,
      source,
    },
    { above: firstNumber(sent.version) },
  );
  const savedTransaction = save(cloud, 'transactions', {
    id,
    cashier_id: savedSale.cashier_id,
    metadata: { ...metadata, ...pick(fee ?? {}, ['feesTaken']) },
  });
  const savedOrder = order && saveOrder(cloud, order, sent, { stage, isOlder, details, metadata, delivered });
  if (details.shortPick) decideShortPick(cloud, sale, details.shortPick, at);
  refreshSale(cloud, id);
  followStage(cloud, sale, savedSale, at);
  return (
    savedSale.version !== sale.version ||
    savedTransaction.version !== transaction?.version ||
    savedOrder?.version !== order?.version
  );
}
