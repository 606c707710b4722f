import { UserError } from '#lib/user-error.ts';
import { getDesktopHostApi } from './runtime.ts';

export class PrintWindowBlockedError extends UserError {}

interface PrintOptions {
  /** The name in the system's print queue. */
  jobName: string;
  /** The message of the error when the browser blocks the window. */
  whenBlocked?: string;
  /** In a browser, shows the page in a small window and leaves the printing to the buttons that `wire` sets up. */
  preview?: { features: string; wire(popup: Window): void };
}

/** Of a browser's window for a receipt. */
export const RECEIPT_FEATURES = 'width=300,height=600';

let windowOfPress: Window | null = null;

/**
 * Browsers open a window only in the press itself, so this takes one at once, before `work` reads or loads anything.
 * What `work` prints by the dialog goes into it. Left empty, it closes.
 */
export async function withPrintWindow<T>(work: () => Promise<T>): Promise<T> {
  if (windowOfPress || getDesktopHostApi()) return work();
  const popup = window.open('', '_blank', RECEIPT_FEATURES);
  popup?.document.write('<title>Receipt</title><p style="font: 16px system-ui; text-align: center">One moment…</p>');
  popup?.document.close();
  windowOfPress = popup;
  try {
    return await work();
  } finally {
    if (popup && windowOfPress === popup) {
      windowOfPress = null;
      popup.close();
    }
  }
}

function takeWindow(features?: string): Window | null {
  const popup = windowOfPress;
  windowOfPress = null;
  return popup && !popup.closed ? popup : window.open('', '_blank', features);
}

/**
 * Opens the system's print dialog for a whole HTML page, and throws when it cannot. Call it straight from a press,
 * or inside `withPrintWindow`: after a wait a browser blocks the window.
 */
export async function printDocument(page: string, options: PrintOptions): Promise<void> {
  const { jobName, whenBlocked = 'Please allow popups to print', preview } = options;
  const host = getDesktopHostApi();
  // The desktop host refuses new windows.
  if (host?.printHtml) {
    if (await host.printHtml(page, { jobName })) return;
    throw new UserError('Desktop print dialog was cancelled or failed');
  }
  const popup = takeWindow(preview?.features);
  if (!popup) throw new PrintWindowBlockedError(whenBlocked);
  popup.document.write(page);
  popup.document.close();
  if (preview) return preview.wire(popup);
  popup.focus();
  popup.print();
}
