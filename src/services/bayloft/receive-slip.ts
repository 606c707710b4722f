// The goods received slip.
import { escapeHtml } from '#lib/html.ts';
import { UserError } from '#lib/user-error.ts';
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { withPrintWindow } from '#platform/print-document.ts';
import { ESCPOS, LF } from '../printing/escpos/commands.ts';
import { paperOf } from '../printing/escpos/paper.ts';
import { printable } from '../printing/escpos/text.ts';
import { prepareStorePrinter } from '../printing/setup-prompt.ts';
import { hasPrinter, loadPrinterService } from '../printing/triggers.ts';
import type { Printer, PrintResult } from '../printing/types.ts';
import type { ReceiveReceipt } from './receive-receipt.ts';

interface SlipInput {
  receipt: Omit<ReceiveReceipt, 'id'>;
  storeName?: string | null;
  /** Characters to a line. */
  width?: number;
}

/**
 * The store and the title must stay the first two rows, because `buildReceiveStockEscpos` picks
 * them out by position. A receipt without lines simply has no supplier and place rows, and an
 * undefined grand total takes its rule away with it.
 */
export function buildReceiveStockPlain({ receipt, storeName, width = 32 }: SlipInput): string {
  function cut(text: string): string {
    // Measured after `printable`, since that may change the text. At a width of 32, a text of 40
    // characters keeps its first 31 and gets "…" as the 32nd, so a row never wraps.
    const line = printable(text).trim();
    return line.length <= width ? line : `${line.slice(0, Math.max(1, width - 1))}…`;
  }
  const [first] = receipt.lines;
  const rule = '-'.repeat(width);
  return [
    cut(storeName || 'Store'),
    'GOODS RECEIVED',
    cut(`Invoice: ${receipt.invoiceRef}`),
    cut(receipt.when),
    cut(`Received by: ${receipt.actor}`),
    ...(first?.supplierName ? [cut(`Supplier: ${first.supplierName}`)] : []),
    ...(first?.placeName ? [cut(`Into: ${first.placeName}`)] : []),
    rule,
    ...receipt.lines.flatMap((line) => [line.productName, line.qtyLabel, line.totalLabel ?? []].flat().map(cut)),
    ...(receipt.grandTotalLabel === undefined ? [] : [rule, cut(`Grand total ${receipt.grandTotalLabel}`)]),
  ].join(LF);
}

/**
 * Splits the plain slip again to style its head: the store is bold and double height, the title
 * bold at normal size, and the rest plain and left aligned. Each mode has to be switched off
 * before the next part, as the printer keeps it until told otherwise.
 */
export function buildReceiveStockEscpos(input: SlipInput): string {
  const [store, title, ...rest] = buildReceiveStockPlain(input).split(LF);
  return [
    ESCPOS.INIT + ESCPOS.ALIGN_CENTER + ESCPOS.BOLD_ON + ESCPOS.DOUBLE_HEIGHT + store,
    ESCPOS.NORMAL_SIZE + title,
    ESCPOS.BOLD_OFF + ESCPOS.ALIGN_LEFT + rest.join(LF),
    ESCPOS.FEED_LINES(4) + ESCPOS.CUT_PARTIAL,
  ].join(LF);
}

/** Without a printer it goes to the print dialog. */
export const printReceiveStockReceipt = (input: Omit<SlipInput, 'width'>): Promise<PrintResult> =>
  hasPrinter() ? print(input) : withPrintWindow(() => print(input));

/**
 * Resolves only with a successful result, since a failed job is thrown as a `UserError`. Callers
 * need to handle the rejection and not a `success` of false.
 */
async function print(input: Omit<SlipInput, 'width'>): Promise<PrintResult> {
  const { printer } = await prepareStorePrinter();
  const slipFor = (paper: PaperSize) => ({ ...input, width: PAPER_CONFIG[paper].charactersPerLine });
  if (!printer) {
    const { printReceiptViaWindow } = await import('../printing/html/print-window.ts');
    const style = 'font-family: ui-monospace, monospace; font-size: 13px; white-space: pre-wrap;';
    // Names and references are typed text, so they are escaped before they go into the markup. The
    // `pre-wrap` style keeps the line feeds of the plain slip as rows.
    const page = `<pre style="${style}">${escapeHtml(buildReceiveStockPlain(slipFor('80mm')))}</pre>`;
    await printReceiptViaWindow(page, 'Goods received');
    return { success: true, jobId: 'web:print-dialog', viaDialog: true };
  }
  const service = await loadPrinterService();
  // The width follows the printer that is passed in, so the rows are cut to the paper of the one
  // that prints.
  const write = (target: Printer) => buildReceiveStockEscpos(slipFor(paperOf(target)));
  const result = await service.print(write, { printerId: printer.id, cutPaper: true });
  if (!result.success) throw new UserError(result.error || 'Failed to print receipt');
  return result;
}
