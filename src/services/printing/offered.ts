// Offered to callers to come: the default printer's state, single labels, and slips that never go to a thermal printer.
import { getPrinterConnectionState } from './auto-connect.ts';
import { isSafariBrowser } from './capabilities.ts';
import { rasterImageSizeDots } from './escpos/qr-raster.ts';
import { printReceiptViaWindow } from './html/print-window.ts';
import type { PriceLabel } from './label-formatter.ts';
import { type LabelPrintOptions, printPriceLabels } from './label-print-service.ts';
import { enhancedPrinterService as service } from './printer-service.ts';
import { loadStorePrinter, requestPrinterSetup } from './setup-prompt.ts';
import type { Printer } from './types.ts';

export const printerAutoConnect = {
  getCurrentPrinter: (): Printer | null => getPrinterConnectionState().currentPrinter,
  isCurrentlyConnected: (): boolean =>
    getPrinterConnectionState().isConnected ||
    service.isConnected(getPrinterConnectionState().currentPrinter?.id ?? ''),
  needsUserGesture: (): boolean => getPrinterConnectionState().needsUserGesture,
};

export const getDigitalReceiptActions = () => ['share_pdf', isSafariBrowser() ? 'airprint' : 'browser_print'] as const;

/** Neither a browser nor the desktop host runs on such a handheld's printer. */
export const detectDevicePrinterCapability = async (): Promise<null> => null;

export const printPriceLabel = (label: PriceLabel, options?: LabelPrintOptions) => printPriceLabels([label], options);

export const labelPrintService = { printPriceLabels, printPriceLabel };

/** True when there is no printer and the set-up has opened. `retry` reports its own failures. */
export async function offerPrinterSetupIfMissing(retry?: () => unknown): Promise<boolean> {
  if (await loadStorePrinter()) return false;
  requestPrinterSetup(retry);
  return true;
}

export async function printElementById(id: string): Promise<boolean> {
  const element = document.getElementById(id);
  if (element) return printReceiptViaWindow(element.innerHTML, 'Print');
  console.error(`[WebPrint] Element with id '${id}' not found`);
  return false;
}

export const rasterImageWidthDots = (job: string, at: number): number => rasterImageSizeDots(job, at).width;

export { cleanupPrinterAutoConnect, getPrinterConnectionState } from './auto-connect.ts';
export { clearPrinterDiagEvents } from './diagnostics.ts';
export { generateReceiptHTML, testPrint } from './html/window-receipt.ts';
