import { formatReceipt } from '../receipt/formatter.ts';
import type { ReceiptData, ReceiptOptions } from '../receipt/types.ts';
import type { PrintResult } from '../types.ts';
import { printReceiptViaWindow } from './print-window.ts';

/** A receipt without a thermal printer: the print dialog puts it on paper or into a PDF. */
export async function printToPDF(receipt: ReceiptData, options: ReceiptOptions = {}): Promise<PrintResult> {
  const { html } = formatReceipt(receipt, '80mm', options);
  return { success: await printReceiptViaWindow(html, receipt.receiptType || 'Receipt'), viaDialog: true };
}
