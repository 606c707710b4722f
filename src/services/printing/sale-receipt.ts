// What a screen calls to print a sale. It stays light: the printer service loads with the first receipt.
import { getRow } from '#db/rows.ts';
import { asRecord, errorMessage, firstText } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { showErrorToast } from '#platform/toast.ts';
import { readSaleAccount } from '#services/sales/allocations/linked-ledger.ts';
import { loadReceiptFiscalOptions, noteStampPrinted } from '#services/sales/fiscal/receipt-stamp.ts';
import {
  buildReceiptAppInfo,
  buildReceiptCustomerInfo,
  buildReceiptStatus,
  buildReceiptType,
  type ReceiptSale,
  resolveReceiptPhone,
} from '#services/sales/receipt-data.ts';
import { prefersDigitalReceiptDelivery } from './capabilities.ts';
import { showPrintResultFeedback } from './feedback.ts';
import { isChequeSale } from './receipt/payment-labels.ts';
import type { ReceiptData, ReceiptItem, ReceiptOptions, ReceiptTransaction } from './receipt/types.ts';
import { requestPrinterSetup } from './setup-prompt.ts';
import { hasPrinter, loadPrinterService } from './triggers.ts';
import type { PrintOptions, PrintResult } from './types.ts';

type PrintableSale = ReceiptTransaction & ReceiptSale & { store_id: string; items: readonly ReceiptItem[] };

/** The sale's own copy of its cheque stays "pending"; the ledger knows what became of it. */
async function withChequeStatus(sale: PrintableSale): Promise<PrintableSale> {
  if (!isChequeSale(sale)) return sale;
  const cheque = (await readSaleAccount(sale.id)).rows.find((row) => row.type === 'cheque');
  if (!cheque) return sale;
  return { ...sale, metadata: { ...asRecord(sale.metadata), cheque_details: cheque.cheque_details } };
}

export async function receiptOf(sale: PrintableSale): Promise<{ receipt: ReceiptData; timezone?: string | null }> {
  const [{ generateStoreInfo }, store, settings] = await Promise.all([
    import('./receipt/formatter.ts'),
    getRow('stores', sale.store_id),
    getRow('store_settings', sale.store_id),
  ]);
  const printed = await withChequeStatus(sale);
  const receipt = {
    store: generateStoreInfo({ name: 'Store', ...store, phone: await resolveReceiptPhone(store) }),
    transaction: { ...printed, status: buildReceiptStatus(printed) },
    items: sale.items,
    customer: buildReceiptCustomerInfo(sale),
    // The slip of a cancelled sale must not pass for a proof of purchase.
    receiptType: sale.status === 'cancelled' ? 'Cancelled Sale' : buildReceiptType(sale),
    app: buildReceiptAppInfo(),
  };
  return { receipt, timezone: settings?.timezone };
}

function documentOf({ id, store_id: storeId, metadata }: PrintableSale) {
  const { type, originalTransactionId } = asRecord(metadata);
  if (type !== 'return') return { storeId, saleId: id };
  return { storeId, saleId: firstText(originalTransactionId) ?? id, returnId: id };
}

/** The slip as text, with the stamp that the device holds. */
export async function previewSaleReceipt(sale: PrintableSale): Promise<string> {
  const { formatReceipt } = await import('./receipt/formatter.ts');
  const { receipt, timezone } = await receiptOf(sale);
  const stamp = await loadReceiptFiscalOptions(documentOf(sale), { askCloud: false });
  return formatReceipt(receipt, '80mm', { timezone, ...stamp }).plainText;
}

type Print = (receipt: ReceiptData, options: PrintOptions) => Promise<PrintResult>;

async function send(sale: PrintableSale, options: PrintOptions, print: Print): Promise<PrintResult> {
  const { receipt, timezone } = await receiptOf(sale);
  // A receipt that prints by itself follows its sale at once: there is no stamp to ask for yet.
  const stamp = await loadReceiptFiscalOptions(documentOf(sale), { askCloud: options.mayAsk !== false });
  const printOptions = { timezone, ...stamp, ...options };
  const result = await print(receipt, printOptions);
  if (result.success && !result.queued) void noteStampPrinted(printOptions.fiscal);
  return result;
}

async function deliver(
  sale: PrintableSale,
  options: PrintOptions,
  print: Print,
  complain = (message: string) => showInfo('Print Error', message),
): Promise<boolean> {
  try {
    const result = await send(sale, options, print);
    showPrintResultFeedback(result);
    return result.success;
  } catch (error) {
    console.error('[PrinterService] Print error:', error);
    complain(errorMessage(error, 'Failed to print receipt. Please try again.'));
    return false;
  }
}

const toDialog = async (receipt: ReceiptData, options: PrintOptions) =>
  (await import('./html/dialog.ts')).printToPDF(receipt, options);

const toPrinter = async (receipt: ReceiptData, options: PrintOptions) =>
  (await loadPrinterService()).printReceipt(receipt, options);

/** For a caller that has its own words for how it went. */
export const sendSaleReceipt = (sale: PrintableSale, options: PrintOptions): Promise<PrintResult> =>
  send(sale, options, toPrinter);

/** Through the system's print dialog, which also saves and shares a PDF. */
export const printSaleReceiptByDialog = (sale: PrintableSale, options: ReceiptOptions = {}): Promise<boolean> =>
  deliver(sale, options, toDialog);

interface SaleReceiptOptions extends ReceiptOptions {
  /** The drawer stays shut. */
  reprint?: boolean;
  /** Nobody asked for this receipt: it prints only where there is a printer, and puts no dialog in the way. */
  automatic?: boolean;
}

/**
 * On the default printer, after offering to set one up where there is none. A cash sale opens the drawer.
 * Tells the user how it went, and never throws.
 */
export async function printSaleReceipt(
  sale: PrintableSale,
  { reprint = false, automatic = false, ...options }: SaleReceiptOptions = {},
): Promise<boolean> {
  const byDialog = () => printSaleReceiptByDialog(sale, options);
  if (prefersDigitalReceiptDelivery()) return !automatic && byDialog();
  if (!hasPrinter()) {
    if (!automatic) requestPrinterSetup(() => printSaleReceipt(sale, { ...options, reprint }), byDialog);
    return false;
  }
  const openCashDrawer = sale.payment_method === 'cash' && !reprint;
  const printOptions = { ...options, openCashDrawer, cutPaper: true, mayAsk: !automatic };
  return deliver(sale, printOptions, toPrinter, automatic ? showErrorToast : undefined);
}
