import { formatReceipt } from '../receipt/formatter.ts';
import type { ReceiptData, ReceiptOptions } from '../receipt/types.ts';
import type { PrintResult } from '../types.ts';
import { NEXT_PAGE, printReceiptViaWindow } from './print-window.ts';

interface PrintableSlip {
  receipt: ReceiptData;
  options: ReceiptOptions;
}

/** Slips without a thermal printer: the print dialog puts them on paper or into a PDF, each on a page of its own. */
export async function printSlipsByDialog(slips: readonly PrintableSlip[], title: string): Promise<PrintResult> {
  const pages = slips.map(({ receipt, options }) => formatReceipt(receipt, '80mm', options).html);
  return { success: await printReceiptViaWindow(pages.join(NEXT_PAGE), title), viaDialog: true };
}

export const printToPDF = (receipt: ReceiptData, options: ReceiptOptions = {}): Promise<PrintResult> =>
  printSlipsByDialog([{ receipt, options }], receipt.receiptType || 'Receipt');
