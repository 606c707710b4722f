/*
 * Prints the receipt of a stored order again and tells the user how it went. The sale is loaded
 * afresh, joined with what the order knows and with the quantities returned, and then reduced to
 * what was supplied. From there it goes to the print dialog where digital delivery is preferred,
 * else to the printer. A result that comes back and an error that is thrown take separate ways to
 * the user, through `tellResult` and `tellFailure`.
 */
import { reportOf } from '#lib/attempt.ts';
import { asRecord } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { showInfoToast, showSuccessToast } from '#platform/toast.ts';
import { isPartPaidMoneyLabel } from '#services/sales/part-paid.ts';
import type { SalesDetail } from '#services/sales/records/types.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { getTransaction } from '#services/sales/transactions/stored-sale.ts';
import { printerAdvice } from './advice.ts';
import { asSupplied } from './as-supplied.ts';
import { prefersDigitalReceiptDelivery } from './capabilities.ts';
import { showPrintResultFeedback } from './feedback.ts';
import { assertPrinter } from './missing-printer.ts';
import { printSaleReceiptByDialog, sendSaleReceipt } from './sale-receipt.ts';
import { runPrintOrOfferSetup } from './setup-prompt.ts';
import { hasPrinter } from './triggers.ts';
import type { PrintResult } from './types.ts';

/**
 * The first match wins, so the order counts: 'Cannot connect: timeout' is told as not connected
 * and not as a timeout. The patterns mind upper and lower case.
 */
const KNOWN_FAILURES: [message: RegExp, title: string, advice: string][] = [
  [/Bluetooth.*disabled|disabled.*Bluetooth/s, 'Bluetooth Disabled', 'Please enable Bluetooth and try again.'],
  [
    /not connected|Cannot connect/,
    'Printer Not Connected',
    'Could not connect to printer. Please ensure the printer is turned on and in range.',
  ],
  [
    /permission/,
    'Permission Required',
    'Bluetooth permission is required to print. Please grant permission in Settings.',
  ],
  [
    /timeout|timed out/,
    'Connection Timeout',
    'Printer connection timed out. Please ensure the printer is turned on and close to the device.',
  ],
  [/No printer/, 'Printer Required', 'Please set up a printer in Settings > Printers.'],
];

function tellFailure(error: unknown): void {
  console.error('[OrdersScreen] Print error:', error);
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(reportOf(error)));
  // Used only when no pattern fits. An empty answer leads on to the general text below.
  const message = printerAdvice(error, '');
  if (known) showInfo(known[1], known[2]);
  else if (message) showInfo('Print Error', `${message}\n\nPlease check your printer connection.`);
  else showInfo('Print Error', 'Failed to print receipt. Please try again.');
}

function tellResult(result: PrintResult): void {
  const { success, queued, standIn, problem } = result;
  if (standIn || problem) showPrintResultFeedback(result);
  else if (!success)
    showInfo('Print Failed', 'Could not print receipt. Please check your printer connection and try again.');
  else if (queued) showInfoToast('Receipt queued (printer offline)', { duration: 'long' });
  else showSuccessToast('Receipt printed successfully!');
}

/** The receipt of a stored sale as it stands now: without what was not supplied, and with what came back. */
export async function orderReceiptOf(order: SalesDetail) {
  // The sale is read from storage again, as the order passed in may not hold its present state.
  const sale = await getTransaction(order.id);
  if (!sale) return null;
  const returnable = await loadReturnableSale(order.storeId, order.id);
  // Without a returnable sale the map is empty, and each line gets an undefined returned quantity.
  const returned = new Map(returnable?.items.map((line) => [line.id, line.returnedQuantity]));
  // A return keeps the id of its sale there.
  const isReturn = asRecord(sale.metadata).type === 'return';
  // Fields named after the spread replace those of the stored sale. Within `metadata` it is the
  // other way round for the customer: a `customer_name` in the order's own metadata wins over
  // `order.customerName`.
  const receipt = {
    ...sale,
    transaction_date: sale.created_at,
    cashier_name: order.cashierName,
    customer_phone: order.customerPhone,
    total_amount_cents: sale.total_amount_cents ?? sale.total_cents,
    tax_breakdown: order.metadata?.tax_breakdown,
    payment_method: order.paymentMethod,
    payment_reference: isReturn ? null : sale.payment_ref,
    status: order.paymentStatus,
    part_paid: isPartPaidMoneyLabel(order.moneyStatusLabel),
    fulfillment_status: order.fulfillmentStatus,
    metadata: { customer_name: order.customerName, ...order.metadata },
    items: sale.items.map((line) => ({
      ...line,
      product_name: line.product_name ?? 'Item',
      returned_quantity: returned.get(line.id),
    })),
  };
  // Matched by line id, since the order's items need not stand in the sale's order. The amounts
  // are then listed in the order of the sale's lines, with 0 where nothing is missing: if only the
  // second of two lacks 2, that is [0, 2].
  const missing = new Map(order.items.map((item) => [item.id, item.unavailableSelectedQuantity]));
  return asSupplied(
    receipt,
    order,
    sale.items.map(({ id }) => missing.get(id) ?? 0),
  );
}

/** Once more on paper, with the drawer shut. Tells the user how it went. */
export async function reprintOrderReceipt(order: SalesDetail): Promise<void> {
  const receipt = await orderReceiptOf(order);
  if (!receipt) return showInfo('Error', 'No receipt data available for printing.');
  // Serves twice: as the direct way where digital delivery is preferred, and as the alternative
  // handed to the set-up prompt.
  const byDialog = () => printSaleReceiptByDialog(receipt, { again: true });
  if (prefersDigitalReceiptDelivery()) return void (await byDialog());
  // Must throw and not report a missing printer itself, since the error has to reach
  // `runPrintOrOfferSetup`, which gets this function to run.
  const print = async (): Promise<void> => {
    // The printer service would quietly fall back on the print dialog.
    assertPrinter(hasPrinter());
    // The drawer is kept shut because no money changes hands on a reprint; `again` marks it as
    // one.
    tellResult(await sendSaleReceipt(receipt, { openCashDrawer: false, cutPaper: true, again: true }));
  };
  await runPrintOrOfferSetup(print, tellFailure, byDialog);
}
