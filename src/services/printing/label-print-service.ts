// A batch of shelf labels: one job a product on a thermal printer, else all at once through the print dialog.
import { sleep } from '#lib/async.ts';
import { asRecords, clamp } from '#lib/values.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { prefersDigitalReceiptDelivery } from './capabilities.ts';
import { paperOf } from './escpos/paper.ts';
import { printLabelViaWindow } from './html/print-window.ts';
import { labelFormatter, type PriceLabel } from './label-formatter.ts';
import { nameAmong } from './printer-name.ts';
import { STORAGE_KEYS } from './settings.ts';
import { loadPrinterService } from './triggers.ts';
import type { PrintOptions, PrintResult } from './types.ts';

export interface LabelPrintOptions extends PrintOptions {
  /** The pause between two products. */
  productGapMs?: number;
}

export interface LabelPrintResult {
  success: boolean;
  mode: 'thermal' | 'browser';
  error?: string;
  printedCount?: number;
  results?: PrintResult[];
  queued?: boolean;
  needsPrinterSetup?: boolean;
}

/** Without `copies` one of each: then they are chosen in the dialog. */
export async function printLabelsByDialog(
  labels: readonly PriceLabel[],
  { copies = 1 }: LabelPrintOptions = {},
): Promise<LabelPrintResult> {
  const mode = 'browser';
  if (typeof window === 'undefined') return { success: false, mode, error: 'Browser print is only available on web' };
  // Each label's print-out is repeated here, so 3 labels with 2 copies put 6 on the page.
  const printed = labels.flatMap((label) => Array(copies).fill(labelFormatter.formatPriceLabel(label)));
  const page = labelFormatter.formatPriceLabelsHtml(printed);
  const opened = await printLabelViaWindow(page, labels.length === 1 ? 'Price label' : 'Price labels');
  if (!opened) return { success: false, mode, error: 'Please allow popups to print price labels' };
  // Products are counted and not copies: the 6 print-outs of 3 labels still give 3.
  return { success: true, mode, printedCount: labels.length };
}

/** The printers to choose from, and the one that was last chosen for labels; else the default one. */
export function labelPrinterChoice() {
  const printers = asRecords(durableStorage.getJson(STORAGE_KEYS.PRINTERS));
  // Ids become text because the remembered id is compared strictly and storage gives it back as
  // text.
  const options = printers.map((printer) => ({ id: String(printer.id), label: nameAmong(printers, printer) }));
  const last = durableStorage.getItem(STORAGE_KEYS.LABEL_PRINTER);
  const isThere = options.some(({ id }) => id === last);
  // A remembered printer that has left the list is passed over. The default id is handed on
  // without that check.
  return { options, printerId: isThere ? last : durableStorage.getItem(STORAGE_KEYS.DEFAULT_PRINTER) };
}

export async function printPriceLabels(
  labels: readonly PriceLabel[],
  { productGapMs = 400, ...options }: LabelPrintOptions = {},
): Promise<LabelPrintResult> {
  const mode = 'thermal';
  if (labels.length === 0) return { success: false, mode, error: 'No products selected' };
  // Only the labels go along, so the dialog starts from one of each whatever `copies` says.
  if (prefersDigitalReceiptDelivery()) return printLabelsByDialog(labels);

  const service = await loadPrinterService();
  service.initialize();
  const wantedId = options.printerId ?? labelPrinterChoice().printerId;
  // An id that the service does not know falls back on the default printer, so the printer used
  // may differ from the one asked for.
  const printer = service.getPrinters().find(({ id }) => id === wantedId) ?? service.getDefaultPrinter();
  // No `error` text comes with this result; a caller has to look at `needsPrinterSetup` to know
  // what to tell the user.
  if (!printer) return { success: false, mode, needsPrinterSetup: true };
  // Only an explicit choice is remembered, and by the id of the printer found, so an unknown id is
  // never stored.
  if (options.printerId) durableStorage.setItem(STORAGE_KEYS.LABEL_PRINTER, printer.id);

  // Missing, 0 and NaN become 1, 2.9 becomes 2 and 150 becomes 99.
  const copies = clamp(Math.floor(options.copies || 1), 1, 99);
  const queueIfOffline = options.queueIfOffline !== false;
  // The fixed values stand after the spread so that they win: labels are cut and the drawer stays
  // shut, whatever the caller passed.
  const job = { ...options, printerId: printer.id, copies, cutPaper: true, openCashDrawer: false, queueIfOffline };
  const results: PrintResult[] = [];
  for (const label of labels) {
    // The pause falls between jobs only: 5 labels at 400 ms wait 4 times, 1600 ms in all.
    if (results.length > 0) await sleep(productGapMs);
    const { escpos } = labelFormatter.formatPriceLabel(label, paperOf(printer), printer.profileId);
    const result = await service.print(escpos, job);
    results.push(result);
    // With queueing on, one failure does not hold up the labels after it. With it off the batch
    // ends here, and `results` may be shorter than `labels`.
    if (!result.success && !queueIfOffline) break;
  }
  // One failure makes the whole batch unsuccessful, and the first one supplies the message. If the
  // third of 5 fails with queueing on, `printedCount` is still 4.
  const failed = results.find((result) => !result.success);
  return {
    success: !failed,
    mode,
    error: failed && (failed.error ?? (queueIfOffline ? 'Some labels failed' : 'Print failed')),
    queued: results.some((result) => result.queued),
    printedCount: results.filter((result) => result.success).length,
    results,
  };
}
