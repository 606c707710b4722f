// Gets to a printer, which another window may hold, and has it print.
import { sleep } from '#lib/async.ts';
import { nowMs } from '#lib/time.ts';
import { noteOf } from './advice.ts';
import { printerConnectionManager as connections } from './connections.ts';
import { applyPrintHardwareCommands, getProfileById } from './escpos/profiles.ts';
import { printerEvents } from './events.ts';
import { claimPrinter, isHeldElsewhere, isKnownElsewhere, printInHolder, takeFromOthers } from './other-windows.ts';
import { findPrinter, updatePrinter } from './printer-list.ts';
import { needsChooser, transportOf } from './transports/open-link.ts';
import type { Printer, PrinterStatus, PrintOptions, PrintResult } from './types.ts';

const COPY_PAUSE_MS = 500;

/**
 * A refused claim counts as success, since the printer can then be used through the window that
 * holds it. Only with the claim granted does this window open a link. An unknown printer gives
 * false.
 */
export async function connectTo(printerId?: string): Promise<boolean> {
  const printer = findPrinter(printerId);
  if (!printer) return false;
  return !(await claimPrinter(printer.id)) || (await connections.connect(printer)).success;
}

export async function disconnect(printerId: string): Promise<void> {
  const printer = findPrinter(printerId);
  if (!printer) return;
  await connections.disconnect(printer);
  await takeFromOthers(printerId);
}

/** A printer that another window holds prints for this one too. */
export function getStatus(printerId: string): PrinterStatus {
  // This window's own link comes first. If another window is known to hold the printer, it counts
  // as connected and the error of the local attempt is hidden.
  const own = connections.getStatus(printerId);
  if (own.isOnline || !isKnownElsewhere(printerId)) return own;
  return { ...own, status: 'connected', isOnline: true, errorMessage: undefined };
}

/**
 * Asks the other windows only when there is no link here. With mayAsk false, a printer that needs
 * a chooser is reported as not reached. Leaving mayAsk undefined permits asking.
 */
export async function reach(printer: Printer, mayAsk = true): Promise<boolean> {
  if (connections.isConnected(printer.id) || (await isHeldElsewhere(printer.id))) return true;
  return (mayAsk || !needsChooser(printer)) && connectTo(printer.id);
}

/** Only the first copy opens the drawer and beeps. `onCopy` learns how many are still to come. */
export async function sendCopies(
  printer: Printer,
  payload: string,
  options: PrintOptions,
  onCopy: (copiesLeft: number) => void,
): Promise<PrintResult> {
  const started = nowMs();
  const printerId = printer.id;
  if (await isHeldElsewhere(printerId)) {
    // The payload goes over untouched, because the holder runs sendCopies itself and adds the
    // drawer and beep commands there. Adding them here too would double them.
    const { copies, openCashDrawer, beep } = options;
    return printInHolder({ printerId, payload, options: { copies, openCashDrawer, beep } }, onCopy);
  }
  const jobId = `job_${started}`;
  // Missing, zero or negative numbers all give one copy.
  const copies = Math.max(1, options.copies ?? 1);
  const first = applyPrintHardwareCommands(payload, getProfileById(printer.profileId).commands, options);
  printerEvents.emitPrintStarted(printerId, jobId);
  try {
    for (let copy = 1; copy <= copies; copy++) {
      if (copy > 1) await sleep(COPY_PAUSE_MS);
      await connections.send(printer, copy === 1 ? first : payload, copies - copy);
      // Reported only after the copy was sent. For three copies the calls are 2, 1 and 0, so if
      // the second fails, the caller last heard 2 and knows what remains.
      onCopy(copies - copy);
    }
  } catch (error) {
    printerEvents.emitPrintFailed(printerId, jobId, noteOf(error, 'Print failed'));
    // Thrown on after the event, so that print can try another printer or the queue.
    throw error;
  }
  const duration = nowMs() - started;
  await updatePrinter(printerId, { lastPrintTime: nowMs() });
  printerEvents.emitPrintCompleted(printerId, jobId, duration);
  return { success: true, jobId, printerId, duration };
}

/** An office printer gets pages, not commands. */
export const hasCashDrawer = (printer: Printer): boolean =>
  Boolean(getProfileById(printer.profileId).commands.openDrawer) && transportOf(printer) !== 'desktop-host-system';
