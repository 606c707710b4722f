// How a ticket reads, in the lists, the search and the files.
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { firstText } from '#lib/values.ts';
import { formatPaymentFollowUpMethodLabel } from '#services/sales/allocations/follow-up.ts';
import { refundMethodLabel } from '#services/sales/money-back/words.ts';
import { tenderOfSale, WALK_IN_RECEIPT_NAME } from '#services/sales/receipt-data.ts';
import { saleOriginFilterLabel, saleOriginLabel } from '#services/sales/sale-origin.ts';
import type { OrderReportRow } from './order-row.ts';
import { isReturnTicket } from './tickets.ts';

/**
 * With no name on the row the walk-in name stands in, so searchTextOf finds such tickets by that
 * name too.
 */
export const customerLabelOf = (row: OrderReportRow): string => firstText(row.customerName) ?? WALK_IN_RECEIPT_NAME;

export const referenceOf = (row: OrderReportRow): string => `#${orderNumber(row.id, row.paymentRef)}`;

/**
 * A return is worded by how the money went back. For a sale, tenderOfSale first works out the
 * tender from method, total and metadata, and only that is put into words.
 */
export function methodLabelOf(row: OrderReportRow): string {
  const { paymentMethod: payment_method, totalCents: total_cents, metadata } = row;
  // The same total goes in as total_cents for a return and as total_amount_cents for a sale, so
  // the two arguments cannot share one object.
  return isReturnTicket(row)
    ? refundMethodLabel({ payment_method, total_cents, metadata })
    : formatPaymentFollowUpMethodLabel(tenderOfSale({ payment_method, total_amount_cents: total_cents, metadata }));
}

/** The confirmed date, else the proposed one. */
export const deliveryDateOf = (row: OrderReportRow): string | null =>
  row.deliveryDateLocked ? row.expectedDeliveryAt : (row.proposedDeliveryAt ?? row.expectedDeliveryAt);

/**
 * The text is in lower case, so a search term must be too before it is compared. Empty parts are
 * dropped, which keeps the word "null" out of it. The date is written in the store's time zone, as
 * a reader would type it.
 */
export const searchTextOf = (row: OrderReportRow, timeZone: string): string =>
  [
    row.id,
    referenceOf(row),
    customerLabelOf(row),
    row.customerPhone,
    row.institutionName,
    row.departmentName,
    row.cashierName,
    row.displayStatusLabel,
    row.moneyStatusLabel,
    saleOriginLabel(row.origin),
    saleOriginFilterLabel(row.origin),
    row.sourceLabel,
    row.paymentMethod,
    methodLabelOf(row),
    row.paymentStatus,
    row.escrowStatus,
    row.payoutStatus,
    row.escrowHoldReason,
    row.escrowDisputeReason,
    formatStoreDateTime(row.orderDate, timeZone),
    ...row.items.map((item) => item.productName),
  ]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
