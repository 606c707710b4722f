/*
 * Turns stored sales into the flat tickets of the counter. The loader reads a batch of sales, puts
 * the undelivered ones first, cuts the list, and then gathers for each sale its lines, its open
 * amount and how it was paid. The conversion settles the money status first, because the tender,
 * the amount paid and the trail all follow from it. It works only on the records it is handed,
 * apart from the clock, which the age label reads.
 */
import type { LocalDb } from '#db/types.ts';
// An order as the counter shows it: one flat record that needs no further reads.

import { calendarDaysAgo, formatStoreDay, formatStoreTime } from '#lib/calendar/index.ts';
import { phoneText } from '#lib/phone.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { MINUTE_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { exactUnitCents } from '#lib/trade/money/product-prices.ts';
import { DELIVERED, isAtOrPast, isBetween, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { dotted, firstNumber, firstText } from '#lib/values.ts';
import { readOpenOrders } from '../../allocations/open-orders.ts';
import { readPaidBy } from '../../money-back/paid-by.ts';
import type { OrderQueueScope } from '../../order-queue-scope.ts';
import { moneyLabelOf, suppliedCents } from '../../records/linked-money.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SaleItemRecord, SalesRecord } from '../../records/types.ts';

export const TENDER_LABELS = { cash: 'Cash', momo: 'Mobile money', card: 'Card', account: 'On account' };

export type CounterTender = keyof typeof TENDER_LABELS;

export interface CounterTicket {
  id: string;
  ref: string;
  /** What the screens call it, as all others do. */
  number: string;
  customerName: string;
  customerDetail: string | null;
  channelLabel: string;
  handover: 'counter' | 'delivery';
  payWhen: 'now' | 'on_delivery';
  placedLabel: string;
  dueLabel: string | null;
  items: { id: string; name: string; qty: number; uom: string; unitPriceCents: number; short?: boolean }[];
  totalCents: number;
  deliveryFeeCents: number;
  fulfillmentStatus: string;
  moneyStatus: 'unpaid' | 'part_paid' | 'paid' | 'escrow' | 'refunded';
  amountPaidCents: number;
  tenderMethod: CounterTender | null;
  onHold: boolean;
  shortNote: string | null;
  trail: { id: string; label: string; detail: string | null; at: string }[];
}

/**
 * Stored payment methods on the left, the counter's tenders on the right. A method that is missing
 * here, such as "cod", gives a ticket without a tender.
 */
const TENDERS = new Map<string, CounterTender>([
  ['cash', 'cash'],
  ['mobile_money', 'momo'],
  ['card', 'card'],
  ['on_account', 'account'],
]);
/**
 * More than the 12 tickets shown by default, so that open orders further down can still move ahead
 * of delivered ones before the list is cut.
 */
const QUEUE_READ_LIMIT = 40;

const isDelivered = (order: { fulfillmentStatus: string | null }): boolean =>
  DELIVERED.includes(order.fulfillmentStatus);

/**
 * A refund closes a ticket at any stage. A delivered one stays open while money is still owed on
 * it, but money in escrow is enough to close it.
 */
export const isTicketClosed = (ticket: CounterTicket): boolean =>
  ticket.moneyStatus === 'refunded' || (isDelivered(ticket) && !['unpaid', 'part_paid'].includes(ticket.moneyStatus));

/**
 * The order of the checks matters: a refund outranks escrow, and escrow outranks paid, so money
 * that is still held is not shown as received.
 */
function moneyStatusOf(sale: SalesRecord, order: OpenOrder): CounterTicket['moneyStatus'] {
  const { storeFundsState: funds } = sale;
  if (sale.paymentStatus === 'refunded') return 'refunded';
  if (funds === 'held_in_escrow' || funds === 'awaiting_buyer_confirmation') return 'escrow';
  // That the buyer has paid is enough only for a sale at the till. On other channels the store
  // must have the funds, or nothing may be left open.
  const isPaid = sale.storeFundsReceived || funds === 'paid_out' || (sale.buyerPaid && sale.saleChannel === 'pos');
  const open = openCents(order);
  if (isPaid || open === 0) return 'paid';
  // With 10,000 supplied, 4,000 open is part paid and 10,000 open is unpaid. Nothing open has
  // returned as paid above.
  return open < suppliedCents(sale) ? 'part_paid' : 'unpaid';
}

function linesOf(sale: SalesRecord, items: readonly SaleItemRecord[]): CounterTicket['items'] {
  // Without lines, one summary line stands in for them. Its price is rounded: 3 items for 1000
  // come to 333 each, so quantity times price may miss the total by a little.
  if (items.length === 0) {
    const qty = sale.itemCount > 0 ? sale.itemCount : 1;
    const unitPriceCents = Math.round(sale.totalCents / qty);
    return [{ id: `${sale.id}-summary`, name: `${qty} item(s) on this order`, qty, uom: 'Unit', unitPriceCents }];
  }
  return items.map((item, index) => {
    const missing = item.unavailableSelectedQuantity;
    // The unit and the price are those of the selling unit.
    const ordered = item.selectedQuantity || item.quantity || 1;
    // The quantity is what can be handed over: 5 ordered with 2 missing shows 3 and marks the line
    // as short. The price is worked out on the 5 ordered, not on the 3.
    return {
      id: item.id || `line-${index}`,
      name: item.productName || 'Item',
      qty: roundQuantity(ordered - missing),
      uom: soldUnit(item) ?? 'Unit',
      unitPriceCents: exactUnitCents(item.unitPriceCents || 0, ordered, item.subtotalCents),
      short: missing > 0,
    };
  });
}

function ageLabel(at: string): string {
  const placed = parseTimeMs(at);
  if (placed === null) return 'Earlier';
  // Rounded to the nearest minute, so 89 seconds are still "Just now" and 90 seconds are "2 min
  // ago". A time ahead of this device's clock gives a negative number and also reads "Just now".
  const minutes = Math.round((nowMs() - placed) / MINUTE_MS);
  // Rounded as well: 90 minutes read "2 hr ago", and 1,420 minutes read "24 hr ago".
  const hours = Math.round(minutes / 60);
  if (minutes < 2) return 'Just now';
  if (minutes < 60) return `${minutes} min ago`;
  if (minutes < 24 * 60) return `${hours} hr ago`;
  const days = calendarDaysAgo(at);
  return days === 1 ? 'Yesterday' : `${days} days ago`;
}

/**
 * Rebuilt from the present state of the sale, not read from a log. An unpaid, part-paid or
 * refunded order gets no payment entry.
 */
function trailOf(
  sale: SalesRecord,
  money: CounterTicket['moneyStatus'],
  paidBy: string | null,
  dueLabel: string | null,
) {
  const stage = parseStage(sale.fulfillmentStatus);
  const trail: CounterTicket['trail'] = [];
  // Only the placing and the delivery pass a time; the other steps show a dash. The key makes the
  // id, and "paid" can serve two labels because an order has only one money status.
  const add = (key: string, label: string, detail: string | null, at: string | null = null) =>
    trail.push({ id: `${sale.id}-${key}`, label, detail, at: formatStoreTime(at) || '—' });

  add('placed', 'Order placed', sale.saleChannelLabel, sale.createdAt);
  if (isAtOrPast(stage, 'packing')) add('ready', 'Items ready', 'Picked and packed');
  if (money === 'escrow') add('paid', 'Paid into escrow', paidBy);
  if (money === 'paid') add('paid', 'Payment recorded', paidBy);
  if (isBetween(stage, 'shipped', 'delivered')) add('shipped', 'Out for delivery', dueLabel);
  if (isDelivered(sale)) add('delivered', 'Delivered', 'Ticket closed', sale.deliveredAt);
  return trail;
}

/**
 * Only the first payment method counts. An empty list becomes an empty text, which matches no
 * tender.
 */
export function toCounterTicket(
  sale: SalesRecord,
  items: readonly SaleItemRecord[],
  order: OpenOrder,
  [paidBy = '']: readonly string[] = [sale.paymentMethod],
): CounterTicket {
  const moneyStatus = moneyStatusOf(sale, order);
  // Escrow counts as paid here: the buyer has parted with the money, so the ticket shows its
  // tender and the full amount.
  const isPaid = moneyStatus === 'paid' || moneyStatus === 'escrow';
  const tenderMethod = (isPaid && TENDERS.get(paidBy)) || null;
  const paidByWords = tenderMethod ? TENDER_LABELS[tenderMethod] : moneyLabelOf(sale, order, suppliedCents(sale));
  const due = formatStoreDay(sale.expectedDeliveryAt);
  const dueLabel = due ? `Due ${due}` : null;
  // The fee may stand under any of three keys. The first that is not zero wins below, so a
  // shipping_cents of 0 does not hide a delivery_fee_cents of 2500.
  const fees = ['shipping_cents', 'delivery_fee_cents', 'deliveryFeeCents'].map((key) =>
    firstNumber(sale.metadata?.[key]),
  );
  return {
    id: sale.id,
    ref: sale.id.replaceAll('-', '').slice(0, 5).toUpperCase(),
    number: `#${orderNumber(sale.id, sale.paymentRef)}`,
    customerName: firstText(sale.customerName) ?? WALK_IN_CUSTOMER_NAME,
    customerDetail: dotted(sale.institutionName, phoneText(sale.customerPhone)) || null,
    channelLabel: sale.saleChannelLabel,
    handover: sale.expectedDeliveryAt ? 'delivery' : 'counter',
    payWhen: sale.paymentMethod === 'cod' ? 'on_delivery' : 'now',
    placedLabel: ageLabel(sale.createdAt),
    dueLabel,
    items: linesOf(sale, items),
    totalCents: suppliedCents(sale),
    deliveryFeeCents: fees.find(Boolean) ?? 0,
    fulfillmentStatus: sale.fulfillmentStatus || 'placed',
    moneyStatus,
    amountPaidCents: isPaid ? suppliedCents(sale) : 0,
    tenderMethod,
    onHold: false,
    shortNote: null,
    trail: trailOf(sale, moneyStatus, paidByWords, dueLabel),
  };
}

export async function loadLiveCounterTickets(storeId: string, limit = 12, scope: OrderQueueScope = {}, db?: LocalDb) {
  const query = { storeId, ...scope, fulfilmentQueueOnly: true, excludeCancelled: true, limit: QUEUE_READ_LIMIT };
  // The sort is stable: within the open and the delivered orders, the sequence in which they were
  // read remains.
  const sales = (await salesService.getSalesRecords(query, db)).sort(
    (a, b) => Number(isDelivered(a)) - Number(isDelivered(b)),
  );
  // Cut only after sorting, and before the reads for each sale, so that no details are loaded for
  // orders that are not shown.
  const shown = sales.slice(0, limit);
  const openOf = await readOpenOrders(
    shown.map(({ id }) => id),
    db,
  );
  return Promise.all(
    shown.map(async (sale) => {
      // Lines that can't be read cost a ticket only its details: it falls back to the summary
      // line. A failure in the other reads fails the whole list.
      const detail = await salesService.getSaleDetail(storeId, sale.id, db).catch((error) => {
        console.warn('[counter] Could not read the lines of', sale.id, error);
        return null;
      });
      const order = openOf(sale.id);
      return toCounterTicket(sale, detail?.items ?? [], order, await readPaidBy(sale, order, db));
    }),
  );
}
