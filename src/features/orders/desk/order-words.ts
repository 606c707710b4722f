/*
 * Turns the fields of a sales record into the words and icons that the desk shows for it, so that
 * its row, panel and dialogs name an order alike. The functions keep no state, and missing names
 * or batch codes fall back to something readable.
 */
import { METHOD_NAMES } from '#lib/trade/money/payment-methods.ts';
import { type FulfillmentStage, STAGE_ORDER } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { firstText } from '#lib/values.ts';
import { isOrderUndone } from '#services/sales/fulfillment/orders/order-desk.ts';
import { stageOfStatus } from '#services/sales/fulfillment/orders/order-rows.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { tenderOfSale } from '#services/sales/receipt-data.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import type { IconName } from '#ui/index.ts';

/**
 * The satisfies clause makes a stage without an icon a type error, so a new stage must get its
 * icon here.
 */
const ICONS = {
  placed: 'flash-outline',
  processing: 'sync-outline',
  packing: 'cube-outline',
  packed: 'archive-outline',
  shipped: 'bicycle-outline',
  delivered: 'checkmark-done-outline',
} as const satisfies Record<FulfillmentStage, IconName>;

/**
 * Follows STAGE_ORDER, not the order in which the icons are listed.
 */
export const STAGE_STEPS = STAGE_ORDER.map((key) => ({ key, label: fulfillmentStatusLabel(key), icon: ICONS[key] }));

/**
 * The record's fields are renamed to the snake case names that tenderOfSale takes. The entry for
 * on_account comes after the spread, so it wins over a name for it in METHOD_NAMES.
 */
export const tenderLabel = ({ paymentMethod, totalCents, metadata }: SalesRecord): string =>
  methodLabel(tenderOfSale({ payment_method: paymentMethod, total_amount_cents: totalCents, metadata }), {
    ...METHOD_NAMES,
    on_account: 'On Account',
  });

/** "Mobile Money and Cash" */
export const paidByLabel = (tenders: readonly string[]): string =>
  tenders.map((word) => methodLabel(word)).join(' and ');

/** Null for an order that was called off or came back whole, and where only a later version knows how to go on. */
export const displayStage = (order: SalesRecord) =>
  isOrderUndone(order) ? null : stageOfStatus(order.fulfillmentStatus);

export const customerTitle = (order: SalesRecord): string => firstText(order.customerName) ?? 'Walk-in Customer';

/**
 * A batch without a code shows the first eight characters of its id. Undefined when the order is
 * in no batch.
 */
export const batchLabel = (order: SalesRecord) => order.fulfillmentBatchCode ?? order.fulfillmentBatchId?.slice(0, 8);

/**
 * Here a nameless order becomes "Order" and its reference; the walk-in title would say nothing
 * about which order it is.
 */
export function formatOrderDetailTitle(order: Pick<SalesRecord, 'id' | 'customerName' | 'paymentRef'>): string {
  const [customer, reference] = [firstText(order.customerName), orderNumber(order.id, order.paymentRef)];
  return customer ? `${customer} · ${reference}` : `Order ${reference}`;
}
