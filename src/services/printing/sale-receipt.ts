// What a screen calls to print a sale. It stays light: the printer service loads with the first receipt.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { clearedDebtCents, refundsOf, returnedTaxCents } from '#lib/trade/money/refunds.ts';
import { buildTaxBreakdownSnapshot, shareTax } from '#lib/trade/money/tax.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, errorMessage, firstText, isFlagOn } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { withPrintWindow } from '#platform/print-document.ts';
import { canShareFile, shareFile } from '#platform/share.ts';
import { showErrorToast } from '#platform/toast.ts';
import { readSaleAccount } from '#services/sales/allocations/linked-ledger.ts';
import { resolveEvatReceiptView } from '#services/sales/fiscal/evat-view.ts';
import { owedSlips, oweSlip, settleSlip } from '#services/sales/fiscal/owed-slips.ts';
import {
  documentIdOf,
  isStampOnItsWay,
  loadReceiptFiscalOptions,
  noteStampPrinted,
  waitForNewStamp,
} from '#services/sales/fiscal/receipt-stamp.ts';
import { creditAppliedCentsFromMetadata } from '#services/sales/part-paid.ts';
import {
  buildReceiptAppInfo,
  buildReceiptCustomerInfo,
  buildReceiptStatus,
  buildReceiptType,
  type ReceiptSale,
  resolveReceiptPhone,
  tenderOfSale,
} from '#services/sales/receipt-data.ts';
import { prefersDigitalReceiptDelivery } from './capabilities.ts';
import { showPrintResultFeedback } from './feedback.ts';
import { isToClear, resolveCashChequeSplit } from './receipt/payment-labels.ts';
import type { ReceiptData, ReceiptItem, ReceiptOptions, ReceiptTransaction } from './receipt/types.ts';
import { requestPrinterSetup } from './setup-prompt.ts';
import { hasPrinter, loadPrinterService, openDrawerForCash } from './triggers.ts';
import type { PrintOptions, PrintResult } from './types.ts';

type PrintableSale = ReceiptTransaction & ReceiptSale & { store_id: string; items: readonly ReceiptItem[] };

/** The sale's own copy stays "pending"; the ledger knows what became of the money. */
async function withClearing(sale: PrintableSale, db?: LocalDb): Promise<PrintableSale> {
  if (!isToClear(sale)) return sale;
  const taken = (await readSaleAccount(sale.id, db)).rows.find((row) => clearingOf(row) !== null);
  if (!taken) return sale;
  return { ...sale, metadata: { ...asRecord(sale.metadata), cheque_details: taken.cheque_details } };
}

/**
 * What went back for goods that were missing: store credit first, then money. Without it the sums of the slip would not
 * come to its total.
 */
async function withRefundForMissing(sale: PrintableSale, db?: LocalDb): Promise<PrintableSale> {
  const details = asRecord(sale.metadata);
  const spentCents = isFlagOn(details.isPartial) ? 0 : creditAppliedCentsFromMetadata(details);
  const credit = spentCents > 0 && (await getRow('credit_transactions', codShortSupplyCreditIdForSale(sale.id), db));
  const refund = await getRow('transactions', shortRefundIdForSale(sale.id), db);
  const metadata = {
    ...details,
    ...(credit && { creditApplied: Math.max(0, spentCents - Math.abs(credit.amount_cents)) }),
    ...(refund && { refundForMissing: { type: 'return', refundedBy: refundsOf(refund) } }),
  };
  return { ...sale, metadata };
}

/** The row of a return holds what was paid out. The slip adds up to its goods, also to those that came off a debt. */
function withAllGoods(refund: PrintableSale): PrintableSale {
  const clearedCents = clearedDebtCents(refund);
  if (clearedCents === 0) return refund;
  const { total_amount_cents: total_cents, tax_cents, metadata } = refund;
  return {
    ...refund,
    total_amount_cents: total_cents - clearedCents,
    tax_cents: returnedTaxCents({ tax_cents: tax_cents ?? 0, metadata }),
    metadata: { ...asRecord(metadata), refundedBy: refundsOf({ ...refund, total_cents }) },
  };
}

/** A return belongs to a sale, and gives back its taxes in the shares that the customer was charged. */
async function withOriginal(given: PrintableSale, db?: LocalDb) {
  const sale = asRecord(given.metadata).type === 'return' ? withAllGoods(given) : given;
  const { type, originalTransactionId } = asRecord(sale.metadata);
  const originalId = type === 'return' && firstText(originalTransactionId);
  if (!originalId) return { sale };
  const [original, projected] = [await getRow('transactions', originalId, db), await getRow('sales', originalId, db)];
  const charged = asRecord(projected?.tax_breakdown ?? asRecord(original?.metadata).tax_breakdown).components;
  const givenBack = shareTax(charged, Math.abs(sale.tax_cents ?? 0)).map((tax) => ({ ...tax, cents: -tax.cents }));
  return {
    sale: { ...sale, tax_breakdown: buildTaxBreakdownSnapshot(givenBack) },
    originalNumber: orderNumber(originalId, original?.payment_ref),
  };
}

/** The slip of a cancelled sale must not pass for a proof of purchase. */
function titleOf(sale: PrintableSale): string {
  if (sale.status !== 'cancelled') return buildReceiptType(sale);
  return asRecord(sale.metadata).type === 'return' ? 'Cancelled Return' : 'Cancelled Sale';
}

export async function receiptOf(
  given: PrintableSale,
  db?: LocalDb,
): Promise<{ receipt: ReceiptData; timezone?: string | null }> {
  const { sale, originalNumber } = await withOriginal(given, db);
  const [{ generateStoreInfo }, store, settings] = await Promise.all([
    import('./receipt/formatter.ts'),
    getRow('stores', sale.store_id, db),
    getRow('store_settings', sale.store_id, db),
  ]);
  const printed = await withRefundForMissing(await withClearing(sale, db), db);
  const receipt = {
    store: generateStoreInfo({ name: 'Store', ...store, phone: await resolveReceiptPhone(store, db) }),
    transaction: { ...printed, status: buildReceiptStatus(printed) },
    items: sale.items,
    customer: buildReceiptCustomerInfo(sale),
    receiptType: titleOf(sale),
    originalNumber,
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
export async function previewSaleReceipt(sale: PrintableSale, db?: LocalDb): Promise<string> {
  const { formatReceipt } = await import('./receipt/formatter.ts');
  const { receipt, timezone } = await receiptOf(sale, db);
  const stamp = await loadReceiptFiscalOptions(documentOf(sale), { askCloud: false }, db);
  return formatReceipt(receipt, '80mm', { timezone, ...stamp }).plainText;
}

async function readSlip(sale: PrintableSale, askCloud: boolean) {
  const { receipt, timezone } = await receiptOf(sale);
  const stamp = await loadReceiptFiscalOptions(documentOf(sale), { askCloud });
  return { receipt, options: { timezone, ...stamp } };
}

type Slip = Awaited<ReturnType<typeof readSlip>>;

const awaitsStamp = ({ fiscal, evatEnabled = false, fiscalMode: outletMode }: PrintOptions): boolean =>
  resolveEvatReceiptView(fiscal, evatEnabled, { outletMode }).kind === 'pending';

/** The dialog's window hides the till, which then gives its database away. So the slip is read before the press. */
const readAhead = new WeakMap<PrintableSale, Promise<Slip | null>>();

type Print = (receipt: ReceiptData, options: PrintOptions) => Promise<PrintResult>;

interface SendOptions extends PrintOptions {
  /** The sale has a slip already: each prints by itself when it is made. An order may have left without one. */
  again?: boolean;
}

async function send(
  sale: PrintableSale,
  { again = false, ...options }: SendOptions,
  print: Print,
): Promise<PrintResult> {
  const slip = documentOf(sale);
  const early = await readAhead.get(sale);
  // One that prints by itself has waited for its stamp.
  const isReady = early && !awaitsStamp(early.options);
  const { receipt, options: ofSale } = isReady ? early : await readSlip(sale, options.mayAsk !== false);
  const printOptions = { ...ofSale, ...options };
  // What the customer has without its stamp is no invoice yet.
  const isCopy = again && receipt.receiptType === 'Sales Receipt' && !owedSlips().includes(documentIdOf(slip));
  const result = await print({ ...receipt, isCopy }, printOptions);
  if (!result.success) return result;
  const { fiscal } = printOptions;
  if (awaitsStamp(printOptions)) oweSlip(documentIdOf(slip));
  // The print queue keeps it until it is out.
  else if (result.queued) settleSlip(documentIdOf(slip));
  else if (fiscal && !result.viaDialog) void noteStampPrinted(fiscal);
  return result;
}

async function deliver(
  sale: PrintableSale,
  options: SendOptions,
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

/** Where the device shares no files, through the print dialog. */
const toShareSheet = async (receipt: ReceiptData, options: PrintOptions) => {
  const [{ formatReceipt }, { slipToPdf }] = await Promise.all([
    import('./receipt/formatter.ts'),
    import('./slip-pdf.ts'),
  ]);
  const pdf = slipToPdf(formatReceipt(receipt, '80mm', options).escpos);
  const { id, payment_reference } = receipt.transaction;
  const title = `${receipt.receiptType ?? 'Receipt'} ${orderNumber(id, payment_reference)}`;
  const file = new File([pdf], `${title}.pdf`, { type: 'application/pdf' });
  if (!canShareFile(file)) return toDialog(receipt, options);
  await shareFile(file, title);
  return { success: true, viaDialog: true };
};

const toPrinter = async (receipt: ReceiptData, options: PrintOptions) =>
  (await loadPrinterService()).printReceipt(receipt, options);

/** For a caller that has its own words for how it went. */
export const sendSaleReceipt = (sale: PrintableSale, options: SendOptions): Promise<PrintResult> =>
  send(sale, options, toPrinter);

/** Through the system's print dialog, which also saves and shares a PDF. */
export const printSaleReceiptByDialog = (sale: PrintableSale, options: SendOptions = {}): Promise<boolean> =>
  withPrintWindow(() => deliver(sale, options, toDialog));

async function waitForSlipsStamp(slip: ReturnType<typeof documentOf>): Promise<void> {
  // Should the page close meanwhile, the list of slips to reprint knows of it.
  oweSlip(documentIdOf(slip));
  await waitForNewStamp(slip);
}

/** As a PDF file, to whoever the phone can send it to. */
export const shareSaleReceipt = (sale: PrintableSale): Promise<boolean> => deliver(sale, {}, toShareSheet);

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
  if (prefersDigitalReceiptDelivery()) {
    if (!automatic) return byDialog();
    readAhead.set(
      sale,
      readSlip(sale, true).catch(() => null),
    );
    return false;
  }
  if (!hasPrinter()) {
    if (!automatic) requestPrinterSetup(() => printSaleReceipt(sale, { ...options, reprint }), byDialog);
    return false;
  }
  let openCashDrawer = tenderOfSale(sale) === 'cash' && !reprint;
  if (automatic) {
    const comesLater = await isStampOnItsWay(sale.store_id);
    // The change does not wait for the stamp, and cash that came with a cheque has to go somewhere too.
    if (openCashDrawer ? comesLater : resolveCashChequeSplit(sale)) {
      openCashDrawer = false;
      void openDrawerForCash();
    }
    if (comesLater) await waitForSlipsStamp(documentOf(sale));
  }
  const printOptions = { ...options, openCashDrawer, cutPaper: true, mayAsk: !automatic };
  return deliver(sale, printOptions, toPrinter, automatic ? showErrorToast : undefined);
}
