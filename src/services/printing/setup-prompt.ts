// A print that finds no printer offers to set one up, and runs again afterwards. Light: any screen may import it.
import { usePrinterSetupPrompt } from '#state/printer-setup-store.ts';
import { isMissingPrinterError } from './missing-printer.ts';
import { loadPrinterService } from './triggers.ts';
import type { Printer } from './types.ts';

export const requestPrinterSetup = (retry?: () => unknown, byDialog?: () => unknown): void =>
  usePrinterSetupPrompt.getState().open(retry, byDialog);

export async function loadStorePrinter(): Promise<Printer | null> {
  const service = await loadPrinterService();
  service.initialize();
  return service.getDefaultPrinter();
}

export async function runPrintOrOfferSetup(
  print: () => unknown,
  onError: (error: unknown) => void,
  byDialog?: () => unknown,
): Promise<void> {
  try {
    await print();
  } catch (error) {
    if (isMissingPrinterError(error))
      requestPrinterSetup(() => runPrintOrOfferSetup(print, onError, byDialog), byDialog);
    else onError(error);
  }
}

/** The printer to print on, connected if it can be. Without one, callers use the print dialog. */
export async function prepareStorePrinter(): Promise<{ printer: Printer | null }> {
  const printer = await loadStorePrinter();
  if (printer) await (await import('./auto-connect.ts')).ensurePrinterConnection();
  return { printer };
}
