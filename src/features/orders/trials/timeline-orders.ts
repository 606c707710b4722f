// The orders of the timeline trial. Only finishing a live one reaches the books, and that moves no money.
import { formatStoreTime } from '#lib/calendar/index.ts';
import { HANDED_OVER, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { sumBy } from '#lib/values.ts';
import { markOrderDelivered } from '#services/sales/fulfillment/delivery/delivery.ts';
import type { SalesDetail } from '#services/sales/records/types.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { replaced } from './trial-parts.tsx';

interface TimelineItem {
  id: string;
  name: string;
  sku: string;
  quantity: number;
  unitPriceCents: number;
  inHand: boolean;
}

/**
 * exceptionType is kept apart from paymentStatus: a short order can be paid, and clearing an
 * exception does not mean that money came in. totalCents is stored, so code that changes
 * quantities must recompute it.
 */
export interface TimelineOrder {
  id: string;
  number: string;
  customerName: string;
  customerPhone: string;
  timeAgo: string;
  channel: string;
  totalCents: number;
  items: TimelineItem[];
  paymentStatus: 'paid' | 'failed' | 'unpaid';
  paymentMethod: string;
  isDelivered: boolean;
  exceptionType: 'payment_failed' | 'short_stock' | null;
  exceptionMessage?: string;
  isLiveStoreData: boolean;
}

export const MOMO = 'Mobile Money (MTN)';
const TENDERS: Record<string, string> = {
  mobile_money: MOMO,
  cod: 'Cash on Delivery',
  card: 'Card',
  on_account: 'On account',
};
/**
 * More than a label: finishOrder compares the channel with this text to tell the delivery service
 * whether a live order is a counter sale.
 */
const COUNTER = 'POS Walk-up';

/**
 * Rounds per line, so a fractional quantity still gives whole cents: 1.5 × 333 = 499.5 becomes
 * 500.
 */
const totalOf = (items: TimelineItem[]) => sumBy(items, (item) => Math.round(item.quantity * item.unitPriceCents));

export const stepItemsInHand = ({ items }: TimelineOrder): boolean => items.every((item) => item.inHand);

const item = (name: string, sku: string, quantity: number, unitPriceCents: number, inHand = false) => ({
  id: sku,
  name,
  sku,
  quantity,
  unitPriceCents,
  inHand,
});

/**
 * The overrides are spread last and so beat the defaults. The number is pasted into several
 * strings: 2 gives the id demo-700102 and the time 09:25, which works for a single digit.
 */
const demo = (
  number: number,
  customerName: string,
  items: TimelineItem[],
  rest: Partial<TimelineOrder>,
): TimelineOrder => ({
  id: `demo-70010${number}`,
  number: `ORD-70010${number}`,
  customerName,
  customerPhone: `024 555 030${number}`,
  timeAgo: `09:${number}5`,
  channel: 'Marketplace',
  totalCents: totalOf(items),
  items,
  paymentStatus: 'paid',
  paymentMethod: MOMO,
  isDelivered: false,
  exceptionType: null,
  isLiveStoreData: false,
  ...rest,
});

export const DEMO_ORDERS = [
  demo(1, 'Nana Adjei', [item('Rice 5 kg', 'RICE-5', 1, 9500), item('Sardines', 'SARD-1', 4, 1100)], {}),
  demo(2, 'Gifty Ampofo', [item('Cooking oil 1 L', 'OIL-1', 3, 4200), item('Sugar 1 kg', 'SUG-1', 1, 1800, true)], {
    channel: 'WhatsApp',
    exceptionType: 'short_stock',
    exceptionMessage: 'Only 2 bottles of oil are on the shelf.',
  }),
  demo(3, 'Issah Fuseini', [item('Tinned milk', 'MILK-1', 6, 900, true)], {
    channel: COUNTER,
    paymentStatus: 'failed',
    exceptionType: 'payment_failed',
    exceptionMessage: 'The prompt was not approved in time.',
  }),
];

export function toTimelineOrder(sale: SalesDetail): TimelineOrder {
  const isDelivered = HANDED_OVER.includes(sale.fulfillmentStatus);
  // One flag covers the whole sale: its lines start ticked when it is handed over, shipped or in
  // processing.
  const inHand = isDelivered || ['shipped', 'processing'].includes(parseStage(sale.fulfillmentStatus));
  // Any one of the three signs is enough to count as paid, and it outranks a failed status.
  const isPaid = sale.buyerPaid || sale.storeFundsReceived || sale.paymentStatus === 'completed';
  const hasFailed = !isPaid && sale.paymentStatus === 'failed';
  // A count of 0 or none becomes 1, which keeps the unit price below from dividing by zero.
  const count = sale.itemCount || 1;
  const items = sale.items.map(({ id, productName, productId, quantity, unitPriceCents }) => ({
    ...item(
      productName ?? 'Store Item',
      productId?.slice(0, 8).toUpperCase() ?? 'SKU-STORE',
      quantity,
      unitPriceCents,
      inHand,
    ),
    id,
  }));
  // A sale without lines gets one summary line. With a total of 1000 and a count of 3 its unit
  // price is 333, yet totalCents keeps the recorded 1000 instead of the 999 the line would give.
  return {
    id: sale.id,
    number: orderNumber(sale.id, sale.paymentRef),
    customerName: sale.customerName ?? 'Walk-in Customer',
    customerPhone: sale.customerPhone ?? 'N/A',
    timeAgo: formatStoreTime(sale.createdAt) || 'Recently',
    channel: sale.saleChannel.startsWith('marketplace') ? 'Marketplace' : COUNTER,
    totalCents: sale.totalCents,
    items:
      items.length > 0
        ? items
        : [item(`${count}x Store Items`, 'STORE-ITEM', count, Math.round(sale.totalCents / count), inHand)],
    paymentStatus: isPaid ? 'paid' : hasFailed ? 'failed' : 'unpaid',
    paymentMethod: TENDERS[sale.paymentMethod] ?? 'Cash',
    isDelivered,
    exceptionType: hasFailed ? 'payment_failed' : null,
    exceptionMessage: hasFailed ? 'Payment process incomplete.' : undefined,
    isLiveStoreData: true,
  };
}

export const flipInHand = (order: TimelineOrder, line: TimelineItem): TimelineOrder => ({
  ...order,
  items: replaced(order.items, { ...line, inHand: !line.inHand }),
});

export const oneLess = ({ quantity }: TimelineItem): number => Math.max(1, quantity - 1);

/**
 * Takes one unit off, but not below 1, ticks the line and totals again: oil at 3 × 4200 beside
 * sugar at 1800 goes from 14400 to 10200 cents.
 */
export function adjustShortLine(order: TimelineOrder, line: TimelineItem): TimelineOrder {
  const items = replaced(order.items, { ...line, quantity: oneLess(line), inHand: true });
  // An order holds one exception at a time, so clearing the shortage is the moment to bring a
  // failed payment back into view.
  const exceptionType = order.paymentStatus === 'failed' ? 'payment_failed' : null;
  return { ...order, items, totalCents: totalOf(items), exceptionType, exceptionMessage: undefined };
}

/**
 * Marks the order paid with no record of money, which is why PaymentStep calls it for demo orders
 * only.
 */
export const applyTender = (order: TimelineOrder, paymentMethod: string): TimelineOrder => ({
  ...order,
  paymentMethod,
  paymentStatus: 'paid',
  exceptionType: null,
});

/** Returns the finished order, or why it was not delivered. What a live order owes, it still owes afterwards. */
export async function finishOrder(order: TimelineOrder, viewer: OrderViewer): Promise<TimelineOrder | string> {
  if (order.isLiveStoreData) {
    // Without a role, so that unpaid cash on delivery can't be overridden from here.
    const step = { ...viewer, role: null, actorId: viewer.userId, saleId: order.id, isPos: order.channel === COUNTER };
    // The service is awaited before anything is marked here: a blocked result returns its message,
    // and a thrown error is left to the caller.
    const result = await markOrderDelivered(step);
    if (result.status === 'blocked') return result.message;
  }
  // Only an unpaid demo order turns paid. A failed one stays failed, and a live one keeps the
  // status it had.
  const paymentStatus = order.paymentStatus === 'unpaid' && !order.isLiveStoreData ? 'paid' : order.paymentStatus;
  const items = order.items.map((line) => ({ ...line, inHand: true }));
  return { ...order, isDelivered: true, exceptionType: null, paymentStatus, items };
}
