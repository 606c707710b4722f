// Entry points for the rest of the app. The printer service loads only when there is something to print.
import { attempt } from '#lib/attempt.ts';
import { asRecords, errorMessage } from '#lib/values.ts';
import { durableStorage, restoreDurableStorage } from '#platform/durable-storage.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { whyItWaits } from './advice.ts';
import { showPrintResultFeedback } from './feedback.ts';
import { STORAGE_KEYS } from './settings.ts';

export const loadPrinterService = async () => (await import('./printer-service.ts')).enhancedPrinterService;

export const hasPrinter = (): boolean => asRecords(durableStorage.getJson(STORAGE_KEYS.PRINTERS)).length > 0;

/** On the default printer; tells the user how it went. */
export async function printTestPage(): Promise<void> {
  const result = await loadPrinterService()
    .then((service) => service.printTestPage())
    .catch((error) => ({ success: false, error: errorMessage(error) }));
  showPrintResultFeedback(result);
}

/**
 * For cash that is taken or handed back without a receipt that would open the drawer. It does nothing where the default
 * printer has none.
 */
export async function openDrawerForCash(): Promise<void> {
  if (!hasPrinter()) return;
  try {
    const service = await loadPrinterService();
    const printer = service.getDefaultPrinter();
    if (printer && service.hasCashDrawer(printer)) await service.openCashDrawer(printer.id, { mayAsk: false });
  } catch (error) {
    console.warn('[PrinterService] The drawer stayed shut:', error);
    const cause = whyItWaits(error) ?? 'does not answer';
    showWarningToast(`The cash drawer did not open, because its printer ${cause}.`, { duration: 'long' });
  }
}

/** Prints what waited, and tells whoever asked how it went. */
export async function reconnectPrinterAndTell(): Promise<void> {
  const warn = (message: string) => showWarningToast(message, { duration: 'long' });
  if (!hasPrinter()) return warn('No printer is set up on this device.');
  try {
    if (!(await forceReconnectPrinter())) return warn('Could not connect. Check the printer is on, then try again.');
    const service = await loadPrinterService();
    await service.retryQueue();
    const problem = service.whyQueueWaits();
    if (problem) return warn(problem);
    showSuccessToast('Printer connected — printing queued receipts…');
  } catch (error) {
    console.warn('[PrinterService] Reconnect failed:', error);
    warn('Connection failed. Open Printer Settings for help.');
  }
}

/** True when the default printer is connected afterwards. */
export async function forceReconnectPrinter(): Promise<boolean> {
  return hasPrinter() && (await import('./auto-connect.ts')).forceReconnectPrinter();
}

/** Connects the default printer, and prints the jobs that were waiting when the page was closed. */
export async function resumePrinting(): Promise<void> {
  if (!hasPrinter()) return;
  const [service, autoConnect] = await Promise.all([loadPrinterService(), import('./auto-connect.ts')]);
  // After a power cut the page's own storage may still list jobs that are on paper.
  await attempt('[PrinterService] Could not restore the print queue:', restoreDurableStorage);
  autoConnect.initializePrinterAutoConnect();
  await service.processQueue();
}
