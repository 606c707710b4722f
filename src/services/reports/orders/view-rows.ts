// Which tickets each view of the order report lists, and what it makes of them.
import { localDateKey, parseStoreInstant } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { type ListedStage, listedAs, stagesBefore } from '#lib/trade/orders/fulfillment-stage.ts';
import { suppliedLines } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { storeCollectableDeliveryCents } from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { aggregateLineItemsByProduct, productSalesGroupKey } from './product-sales.ts';
import type { OrderReportItem } from './stored-rows.ts';
import type { TicketSum } from './ticket-sums.ts';
import { deliveryDateOf, referenceOf } from './ticket-words.ts';
import { isCancelledTicket, isReturnTicket, type OrderReport, type OrderTicket } from './tickets.ts';

export const isStandingSale = (row: Partial<Pick<OrderTicket, 'displayStatusKey' | 'metadata'>>): boolean =>
  !isCancelledTicket(row) && !isReturnTicket(row);

export function isWithin(row: OrderTicket, { startDate, endDate }: OrderReport['range']): boolean {
  const [at, start, end] = [row.orderDate, startDate, endDate].map((time) => parseStoreInstant(time));
  return !at || (at >= (start ?? at) && at <= (end ?? at));
}

/** Less the returns among them. A cancelled ticket is listed, but counts for nothing. */
export const ticketsValueCents = (rows: readonly Pick<TicketSum, 'displayStatusKey' | 'valueCents'>[]): number =>
  sumBy(rows, (row) => (isCancelledTicket(row) ? 0 : row.valueCents));

export const feeToCollectCents = (row: OrderTicket): number =>
  storeCollectableDeliveryCents({
    settlement: row.deliverySettlement,
    paymentStatus: row.deliveryPaymentStatus,
    shippingCents: isStandingSale(row) ? row.shippingCents - row.feeTakenCents : 0,
  });

/** What may be collected for an order: for its goods, and once these are paid the fee for bringing them. */
export const outstandingCents = (row: OrderTicket): number =>
  isStandingSale(row) ? row.dueCents || feeToCollectCents(row) : 0;

export const isOwing = (row: OrderTicket): boolean => !row.isOutsideBook && outstandingCents(row) > 0;

export const isDelivery = (row: OrderTicket): boolean => isStandingSale(row) && row.displayStatusKey !== 'others';

const TO_PICK: readonly ListedStage[] = ['approved', ...listedAs(stagesBefore('packed'))];

export const isToPick = (row: OrderTicket): boolean => isDelivery(row) && TO_PICK.includes(row.displayStatusKey);

/** The earliest day first, and orders without one last. */
export const deliveryDays = (rows: readonly OrderTicket[], timeZone: string): [day: string, rows: OrderTicket[]][] =>
  [...Map.groupBy(rows, (row) => localDateKey(deliveryDateOf(row), timeZone))].sort(([a], [b]) => (a < b ? -1 : 1));

export type SoldLine = OrderReportItem & { order: OrderTicket };

function toSoldLine(item: OrderReportItem, order: OrderTicket): SoldLine {
  const { soldQuantity: quantity, soldCents: subtotalCents, conversionFactor } = item;
  const line = { ...item, order, subtotalCents };
  if (quantity === item.quantity) return line;
  return { ...line, quantity, selectedQuantity: quantity, baseQuantity: quantity * conversionFactor };
}

/** As they were supplied. A line of which nothing was is left out. */
export const soldLines = (rows: readonly OrderTicket[]): SoldLine[] =>
  rows.flatMap((order) => order.items.filter((item) => item.soldQuantity !== 0).map((item) => toSoldLine(item, order)));

export const quantityOfLines = (lines: readonly { quantity: number }[]): number =>
  roundQuantity(sumBy(lines, (line) => line.quantity));

/** As it goes to the customer: once missing goods are refunded, the sale itself counts in full again. */
export function asDelivered(ticket: OrderTicket): OrderTicket {
  const items = suppliedLines(ticket.items).map((item) => ({
    ...item,
    soldQuantity: item.quantity,
    soldCents: item.subtotalCents,
  }));
  const valueCents = ticket.totalCents - (ticket.shortSupplyGoodsCents ?? 0);
  return { ...ticket, items, itemCount: items.length, quantityTotal: quantityOfLines(items), valueCents };
}

export function pickRows(lines: readonly SoldLine[]) {
  const linesOf = Map.groupBy(lines, productSalesGroupKey);
  return aggregateLineItemsByProduct(lines)
    .map((product) => {
      const orders = linesOf.get(product.key)?.map((line) => line.order) ?? [];
      const institutions = new Set(orders.flatMap((order) => order.institutionName ?? []));
      return { ...product, references: [...new Set(orders.map(referenceOf))], institutions: [...institutions] };
    })
    .sort((a, b) => b.quantity - a.quantity);
}

export type PickRow = ReturnType<typeof pickRows>[number];
