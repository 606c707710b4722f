// What the rest of the app sets off. Printing loads only when there is something for it to do.
import { asRecords, errorMessage } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { showPrintResultFeedback } from './feedback.ts';
import { STORAGE_KEYS } from './settings.ts';

export const loadPrinterService = async () => (await import('./printer-service.ts')).enhancedPrinterService;

export const hasPrinter = (): boolean => asRecords(keyValueStorage.getJson(STORAGE_KEYS.PRINTERS)).length > 0;

/** On the default printer; tells the user how it went. */
export async function printTestPage(): Promise<void> {
  const result = await loadPrinterService()
    .then((service) => service.printTestPage())
    .catch((error) => ({ success: false, error: errorMessage(error) }));
  showPrintResultFeedback(result);
}

/** True when the default printer is connected afterwards. */
export async function forceReconnectPrinter(): Promise<boolean> {
  return hasPrinter() && (await loadPrinterService()).connect();
}

/** Prints the jobs that were waiting when the page was closed. */
export async function resumePrintQueue(): Promise<void> {
  if (keyValueStorage.getItem(STORAGE_KEYS.PRINT_QUEUE)) await (await loadPrinterService()).processQueue();
}
