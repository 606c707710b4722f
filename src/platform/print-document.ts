import { getDesktopHostApi } from './runtime.ts';

export class PrintWindowBlockedError extends Error {}

interface PrintOptions {
  /** The name in the system's print queue. */
  jobName: string;
  /** The message of the error when the browser blocks the window. */
  whenBlocked?: string;
  /** In a browser, shows the page in a small window and leaves the printing to the buttons that `wire` sets up. */
  preview?: { features: string; wire(popup: Window): void };
}

/**
 * Opens the system's print dialog for a whole HTML page, and throws when it cannot. Call it straight from a press:
 * after a long wait a browser blocks the window.
 */
export async function printDocument(page: string, options: PrintOptions): Promise<void> {
  const { jobName, whenBlocked = 'Please allow popups to print', preview } = options;
  const host = getDesktopHostApi();
  // The desktop host refuses new windows.
  if (host?.printHtml) {
    if (await host.printHtml(page, { jobName })) return;
    throw new Error('Desktop print dialog was cancelled or failed');
  }
  const popup = window.open('', '_blank', preview?.features);
  if (!popup) throw new PrintWindowBlockedError(whenBlocked);
  popup.document.write(page);
  popup.document.close();
  if (preview) return preview.wire(popup);
  popup.focus();
  popup.print();
}
