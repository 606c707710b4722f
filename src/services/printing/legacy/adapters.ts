// The system's own printers, as far as this runtime reaches them.
import { attempt } from '#lib/attempt.ts';
import type { Bytes, RawPrinter, SystemPrinter } from '#platform/bridge/payloads.ts';
import { printDocument } from '#platform/print-document.ts';
import { getDesktopHostApi, isDesktopHost } from '#platform/runtime.ts';

/**
 * A runtime without raw printing answers with `supported` or `ok` set to false and a reason, so
 * callers must look at the answer and not wait for an exception.
 */
interface PrinterAdapter {
  id: string;
  printHtml(html: string, title?: string): Promise<boolean>;
  getSystemPrinters(): Promise<SystemPrinter[]>;
  getRawSystemPrinters(): Promise<{ supported: boolean; printers: RawPrinter[]; reason?: string; queueCount?: number }>;
  printRawEscPos(printerName: string, data: Bytes): Promise<{ ok: boolean; error?: string; code?: string }>;
}

const DEFAULT_TITLE = 'POS Receipt';

const noQueues = (reason: string) => ({ supported: false, printers: [], reason, queueCount: 0 });
const refused = (code: string) => ({ ok: false, error: code, code });

/**
 * Hands `answer` straight back, so that it can stand after `??` and leave a warning on the way.
 */
function lacking<T>(what: string, answer: T): T {
  console.warn(`[DesktopHostPrinterAdapter] The bridge has no ${what}`);
  return answer;
}

/**
 * The bridge is looked up at each call. When it or the wanted method is missing, the optional
 * chain gives undefined and the fallback after `??` applies. A call that rejects is not caught
 * here, so the rejection reaches the caller.
 */
const desktopAdapter: PrinterAdapter = {
  id: 'desktop-host-printer-adapter',
  printHtml: async (html, jobName = DEFAULT_TITLE) =>
    getDesktopHostApi()?.printHtml?.(html, { jobName }) ?? lacking('printHtml', false),
  getSystemPrinters: async () => getDesktopHostApi()?.getPrinters?.() ?? lacking('getPrinters', []),
  getRawSystemPrinters: async () => getDesktopHostApi()?.rawPrintList?.() ?? noQueues('raw_print_unavailable'),
  printRawEscPos: async (printerName, data) =>
    getDesktopHostApi()?.rawPrintWrite?.({ printerName, data }) ?? refused('raw_print_unavailable'),
};

const webAdapter: PrinterAdapter = {
  id: 'web-printer-adapter',
  // Whatever `printDocument` resolves to counts as true; a failed attempt comes out as false.
  printHtml: async (html, jobName = DEFAULT_TITLE) =>
    (await attempt('[WebPrinterAdapter] Print failed:', () => printDocument(html, { jobName }).then(() => true))) ??
    false,
  getSystemPrinters: async () => [],
  getRawSystemPrinters: async () => noQueues('not_desktop_host'),
  printRawEscPos: async () => refused('not_desktop_host'),
};

/**
 * Chosen anew at each call, so a caller that keeps the result, as the older printer service does,
 * stays with that adapter.
 */
export const getPrinterAdapter = (): PrinterAdapter => (isDesktopHost() ? desktopAdapter : webAdapter);
