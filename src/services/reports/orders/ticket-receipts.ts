/*
 * Turns an order ticket into the sale shape that the receipt printer takes, and prints it.
 * `loadHistoryReceipt` adds what has been returned since, `deliveryReceiptOf` bills the goods
 * apart from the delivery fee, and both pass through `withoutMissing` to allow for goods that were
 * packed short. `printTicketReceipt` then picks the dialog, the printer or the setup prompt.
 */
import type { LocalDb } from '#db/types.ts';
// A past sale on paper once more, and the receipt that goes out with a delivery.
import { wholeCents } from '#lib/money.ts';
import { showInfo } from '#platform/alerts.ts';
import { showInfoToast, showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { asSupplied } from '#services/printing/as-supplied.ts';
import { prefersDigitalReceiptDelivery } from '#services/printing/capabilities.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { printSaleReceiptByDialog, sendSaleReceipt } from '#services/printing/sale-receipt.ts';
import { requestPrinterSetup } from '#services/printing/setup-prompt.ts';
import { hasPrinter } from '#services/printing/triggers.ts';
import { goodsTotalCents } from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { inBothStyles } from '#services/sales/fulfillment/orders/order-rows.ts';
import { isPartPaidMoneyLabel } from '#services/sales/part-paid.ts';
import { RETURNED_LABELS } from '#services/sales/records/money-status.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { isCancelledTicket, isReturnTicket, type OrderTicket } from './tickets.ts';

/**
 * A discount of 0 on the order also falls through to the one in the metadata.
 */
const discountOf = (row: OrderTicket): number =>
  row.couponDiscountCents || wholeCents(row.metadata?.coupon_discount_cents);

function receiptSaleOf(row: OrderTicket, returned: ReadonlyMap<string, number> = new Map()) {
  const { customerId, customerName, institutionName, departmentName } = row;
  const paid = row.buyerPaid ? 'completed' : 'pending';
  // The status goes by precedence: cancelled, then the returned label, and only then whether the
  // buyer has paid.
  const isReturned = RETURNED_LABELS.has(row.paymentStatus);
  // Each quantity is in the unit picked at the sale. A selected quantity of 0, which is also how a
  // missing one is read, gives way to the plain `quantity`.
  return {
    id: row.id,
    store_id: row.storeId,
    cashier_name: row.cashierName,
    customer_phone: row.customerPhone,
    transaction_date: row.createdAt,
    total_amount_cents: row.totalCents,
    tax_cents: row.taxCents,
    payment_method: row.paymentMethod ?? 'cash',
    payment_reference: isReturnTicket(row) ? null : row.paymentRef,
    status: isCancelledTicket(row) ? 'cancelled' : isReturned ? row.paymentStatus : paid,
    part_paid: isPartPaidMoneyLabel(row.moneyStatusLabel),
    fulfillment_status: row.fulfillmentStatus,
    items: row.items.map((item) => ({
      product_name: item.productName,
      quantity: item.selectedQuantity || item.quantity,
      base_quantity: item.baseQuantity,
      conversion_factor: item.conversionFactor,
      selected_uom_name: item.selectedUomName,
      selected_uom_abbreviation: item.selectedUomAbbreviation,
      unit_price_cents: item.unitPriceCents,
      subtotal_cents: item.subtotalCents,
      price_source: item.priceSource,
      public_unit_price_cents: item.publicUnitPriceCents,
      returned_quantity: returned.get(item.id) ?? 0,
    })),
    metadata: {
      ...row.metadata,
      coupon_discount_cents: discountOf(row),
      ...(customerName && { customerId, customerName }),
      institutionName,
      departmentName,
    },
  };
}

/**
 * Derived from the builder, so a field added there reaches the printing code's type by itself.
 */
export type TicketReceipt = ReturnType<typeof receiptSaleOf>;

/**
 * The missing quantities are matched by position, so `sale.items` must keep the order of
 * `order.items`, as `receiptSaleOf` does.
 */
const withoutMissing = (sale: TicketReceipt, order: OrderTicket) =>
  asSupplied(
    sale,
    order,
    order.items.map((item) => item.unavailableSelectedQuantity),
  );

/**
 * A return ticket has no returns of its own to look up. Without a sale the map is empty, and each
 * line prints with 0 returned.
 */
export async function loadHistoryReceipt(row: OrderTicket, db?: LocalDb): Promise<TicketReceipt> {
  const sale = isReturnTicket(row) ? null : await loadReturnableSale(row.storeId, row.id, db);
  const returned = new Map(sale?.items.map((item) => [item.id, item.returnedQuantity]));
  return withoutMissing(receiptSaleOf(row, returned), row);
}

export function deliveryReceiptOf(order: OrderTicket) {
  const { shippingCents, deliverySettlement, deliveryPaymentStatus } = order;
  // The goods total replaces the order's total before the shortage is applied, so `goods` below is
  // read from the adjusted sale and holds no delivery fee.
  const sale = withoutMissing({ ...receiptSaleOf(order), total_amount_cents: goodsTotalCents(order) }, order);
  const goods = sale.total_amount_cents;
  // The fee is added only where the store collects it: goods of 5000 and shipping of 300 make 5300
  // with 'store_collect', otherwise 5000. Keys set here win over those of the ticket's own
  // metadata.
  const metadata = {
    ...sale.metadata,
    ...inBothStyles({ shippingCents, deliverySettlement, deliveryPaymentStatus }),
    receiptType: 'Delivery Receipt',
    deliveryAddress: order.deliveryAddress,
    expectedDeliveryAt: order.expectedDeliveryAt,
    deliveryStatus: order.displayStatusLabel,
    goodsTotalCents: goods,
    customerPaysStoreCents: goods + (deliverySettlement === 'store_collect' ? Math.max(0, shippingCents) : 0),
  };
  return { ...sale, metadata };
}

/** With the drawer shut. Tells the user how it went, and never throws. */
export async function printTicketReceipt(sale: TicketReceipt): Promise<void> {
  // Serves twice: as the way out where digital receipts are preferred, and as the alternative
  // handed to the setup prompt.
  const byDialog = () => printSaleReceiptByDialog(sale, { again: true });
  try {
    // Awaited inside the `try`, so that a dialog that fails ends in the message below.
    if (prefersDigitalReceiptDelivery()) return void (await byDialog());
    // The prompt also gets this whole function, so a retry goes through all the checks again.
    if (!hasPrinter()) return requestPrinterSetup(() => printTicketReceipt(sale), byDialog);
    // Loaded on demand: someone without a printer does not need the connection code.
    const { ensurePrinterConnection } = await import('#services/printing/auto-connect.ts');
    if (!(await ensurePrinterConnection()))
      return void showWarningToast('No printer connected. Configure a printer before printing this receipt.');
    const result = await sendSaleReceipt(sale, { openCashDrawer: false, cutPaper: true, again: true });
    const { success, queued, standIn } = result;
    if (standIn) showPrintResultFeedback(result);
    else if (!success) showInfo('Print Failed', 'Could not print receipt. Check your printer connection.');
    else if (queued) showInfoToast('Receipt queued. It will print when the printer becomes available.');
    else showSuccessToast('Receipt opened for printing');
  } catch (error) {
    console.error('[OrderReportScreen] Failed to print history receipt', error);
    showInfo('Print failed', 'Unable to print the receipt. Please try again.');
  }
}
