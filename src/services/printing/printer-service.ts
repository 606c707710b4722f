// The single entry point for all printing.

import { UserError } from '#lib/user-error.ts';
import { getDesktopHostApi, isDesktopHost } from '#platform/runtime.ts';
import { printerConnectionManager as connections } from './connections.ts';
import { printerDiscovery } from './discovery/discovery.ts';
import { paperOf } from './escpos/paper.ts';
import { buildCashDrawerKickPayload, getProfileById } from './escpos/profiles.ts';
import { formatTestReceipt, generateTestPayload } from './escpos/sample-pages.ts';
import { printerEvents } from './events.ts';
import { printToPDF } from './html/dialog.ts';
import { printReceiptViaWindow } from './html/print-window.ts';
import { assertPrinter } from './missing-printer.ts';
import {
  claimPrinter,
  holderChanged,
  holderGone,
  isHeldElsewhere,
  releasePrinter,
  serveOtherWindows,
} from './other-windows.ts';
import * as pairing from './pairing/pair.ts';
import { printQueue } from './print-queue.ts';
import { noteSlipPrinted, slipName, wasSlipPrinted } from './printed-slips.ts';
import {
  addPrinter,
  addPrinterManual,
  findPrinter,
  getDefaultPrinter,
  getPrinters,
  reloadPrinters,
  removePrinter,
  setDefaultPrinter,
  updatePrinter,
} from './printer-list.ts';
import { connectTo, disconnect, getStatus, hasCashDrawer, reach, sendCopies } from './reach.ts';
import { formatReceipt } from './receipt/formatter.ts';
import type { ReceiptData, ReceiptOptions } from './receipt/types.ts';
import { isStoodDown, printElsewhere, takeBackIfReady } from './stand-in.ts';
import { ensure } from './transports/link.ts';
import type { Printer, PrinterStatus, PrintOptions, PrintResult } from './types.ts';
import { isReachedForQueue, jobsOf, processQueue, queueOrFail, whyQueueWaits } from './waiting-jobs.ts';

/**
 * Whether the listeners below are in place. Since connect, print and workQueue each call
 * initialize, every such call would otherwise subscribe again, and one restored connection would
 * start several queue runs.
 */
let isWatching = false;

/**
 * Can be called repeatedly. The printer list is read again only when forced or while there is no
 * default printer, and the subscriptions are made once.
 */
function initialize(force = false): void {
  if (force || !getDefaultPrinter()) reloadPrinters();
  connections.startHealthMonitoring();
  if (isWatching) return;
  isWatching = true;
  printerEvents.on('connection_restored', ({ printerId = '' }) => {
    // Does nothing when the printer is being reached for the queue already. Otherwise a stood-down
    // printer goes through takeBackIfReady, and any other one starts a queue run.
    if (!isReachedForQueue(printerId)) void (isStoodDown(printerId) ? takeBackIfReady(printerId) : processQueue());
  });
  printerEvents.on('status_changed', ({ printerId = '' }) => {
    // The claim follows the connection: this window asks for the printer once its own link stands
    // and gives it up when the link is gone, so that another window can take over.
    if (connections.isConnected(printerId)) void claimPrinter(printerId);
    else releasePrinter(printerId);
  });
  serveOtherWindows({
    // Prints a job that another window has handed over. The printer is looked up afresh by id, and
    // reaching it with false means that no chooser opens here for a request made elsewhere.
    async print({ printerId, payload, options }, onCopy) {
      const printer = findPrinter(printerId);
      assertPrinter(printer);
      await reach(printer, false);
      return sendCopies(printer, payload, options, onCopy);
    },
    letGo: disconnect,
  });
  // When the window that held the default printer goes away, this one tries to reach it. Other
  // printers wait until they are needed, and no chooser is opened.
  holderGone.subscribe((printerId) => {
    const printer = getDefaultPrinter();
    if (printer?.id === printerId) void reach(printer, false);
  });
  for (const { id } of getPrinters()) void isHeldElsewhere(id);
  // Applies only where the desktop host offers power events. Links are dropped on suspend, while
  // every other power event is ignored.
  getDesktopHostApi()?.onPowerMonitorEvent?.((event) => event === 'suspend' && connections.dropHostLinks());
}

async function connect(printerId?: string): Promise<boolean> {
  initialize();
  return connectTo(printerId);
}

async function workQueue(): Promise<void> {
  initialize();
  await processQueue();
}

/** A job for one printer's paper, or how to write it for any. */
type Draft = string | ((printer: Printer) => string);

/** On the chosen printer; when that fails, on another one, if the job can be written anew for its paper; else into the queue. */
async function print(draft: Draft, options: PrintOptions = {}): Promise<PrintResult> {
  initialize();
  const printer = findPrinter(options.printerId);
  // Without a printer there is no paper to write for, so a draft that is a function cannot become
  // a payload and the call throws. A finished string can still be handed to the queue.
  if (!printer) {
    const failure = new UserError('No printer available');
    if (typeof draft !== 'string') throw failure;
    return queueOrFail(draft, options, failure);
  }
  const payload = typeof draft === 'string' ? draft : draft(printer);
  // What is still to be done, which shrinks as copies come out. With three copies, the first
  // success leaves copies at 2 and turns off drawer and beep. If the second copy then fails, the
  // other printer or the queue is asked for two copies and does not open the drawer again.
  let rest = { ...options, printerId: printer.id };
  let failure: unknown = new UserError('Cannot connect to printer');
  // Gives null instead of throwing, so that the steps below can go on to the next way of printing.
  // The last error stays in `failure` for queueOrFail. If the printer was merely not reached, the
  // message set above remains.
  async function printOn(own: Printer): Promise<PrintResult | null> {
    try {
      if (!(await reach(own, options.mayAsk))) return null;
      return await sendCopies(own, payload, rest, (copies) => {
        rest = { ...rest, copies, openCashDrawer: false, beep: false };
      });
    } catch (error) {
      failure = error;
      return null;
    }
  }
  // A stood-down printer is not tried first: the job goes elsewhere, and its own printer gets a
  // turn only if that brings nothing. A string draft fits one paper only, so it goes straight to
  // its own printer. Either way printOn runs at most once per call.
  const isOut = typeof draft !== 'string' && isStoodDown(printer.id);
  let result = isOut ? null : await printOn(printer);
  if (typeof draft !== 'string') result ??= await printElsewhere(draft, rest, failure);
  // By now it may be back.
  if (isOut) result ??= await printOn(printer);
  // The payload was written for the chosen printer, and `rest` carries that printer's id, so the
  // queued job still fits the paper it will meet.
  return result ?? queueOrFail(payload, rest, failure);
}

/** Without a printer, the receipt goes to the print dialog. */
async function printReceipt(receipt: ReceiptData, options: PrintOptions = {}): Promise<PrintResult> {
  const printer = findPrinter(options.printerId);
  if (!printer) {
    // The assertion gets a condition here, not a printer. With queueIfOffline set to false it
    // fails, and the dialog does not open.
    assertPrinter(options.queueIfOffline !== false);
    return printToPDF(receipt, options);
  }
  // The name ties together the record of printed slips and the jobs in the queue. A slip noted as
  // printed is marked as a copy. One that the caller calls a copy is still written as an original
  // while a job with its name waits, unless it was printed before.
  const name = slipName(receipt, options);
  // What still waits is nobody's copy.
  const isCopy = wasSlipPrinted(name) || (receipt.isCopy && jobsOf(name).length === 0);
  const slip = { ...receipt, isCopy };
  // Passed on as a function so that print can write the receipt anew for another printer. Profile
  // and scale come after the options in the spread, so the target's values win over the caller's.
  const write = (target: Printer) => {
    const { profileId, scaleFactor } = target;
    return formatReceipt(slip, paperOf(target), { ...options, profileId, scaleFactor }).escpos;
  };
  const result = await print(write, { ...options, printerId: printer.id, slip: name });
  // Must come before the clean-up below, which would otherwise remove the very job that was just
  // queued and note a slip as printed that is still waiting.
  if (result.queued) return result;
  // Whoever has got the slip by now needs none from the queue.
  for (const { id } of jobsOf(name)) printQueue.removeJob(id);
  noteSlipPrinted(name);
  return result;
}

async function printTestPage(printerId?: string): Promise<PrintResult> {
  const printer = findPrinter(printerId);
  assertPrinter(printer);
  const { id, name, profileId } = printer;
  const paperSize = paperOf(printer);
  // The page is a finished string, so print tries only this printer and never another one.
  const page = profileId ? generateTestPayload(profileId, paperSize) : formatTestReceipt(paperSize, name);
  return print(page, { printerId: id, queueIfOffline: false });
}

async function openCashDrawer(printerId?: string, options: Pick<PrintOptions, 'mayAsk'> = {}): Promise<PrintResult> {
  const printer = findPrinter(printerId);
  assertPrinter(printer);
  const kick = buildCashDrawerKickPayload(getProfileById(printer.profileId).commands);
  ensure(kick, 'This printer profile does not support a cash drawer');
  // The kick is a finished string too, so it can only go to the chosen printer. It is not to be
  // queued, as a drawer should not spring open at some later moment.
  return print(kick, { ...options, printerId: printer.id, queueIfOffline: false });
}

/**
 * The functions taken from printQueue, printerDiscovery and printerEvents are called here with
 * this object as `this`, so they must not rely on their own. Entries that follow the pairing
 * spread win over a pairing export of the same name, while those before it lose.
 */
export const enhancedPrinterService = {
  initialize,
  getPrinters,
  getDefaultPrinter,
  reloadPrinters,
  setDefaultPrinter,
  addPrinter,
  addPrinterManual,
  updatePrinter,
  removePrinter,
  ...pairing,
  startDiscovery: printerDiscovery.startDiscovery,
  stopDiscovery: printerDiscovery.stopDiscovery,
  testWiFiPrinter: printerDiscovery.testWiFiPrinter,

  /** Without an id, the default printer. */
  connect,
  disconnect,
  // Also true for a printer that another window holds, because getStatus counts it as online.
  isConnected: (printerId: string): boolean => getStatus(printerId).isOnline,
  getStatus,
  // A printer's status can change through its own link or through another window taking or leaving
  // it, so both sources are heard. The listener gets a freshly read status, and it is not called
  // on subscribing.
  onStatusChange(printerId: string, listener: (status: PrinterStatus) => void): () => void {
    const tell = (changedId?: string) => changedId === printerId && listener(getStatus(printerId));
    const subscriptions = [
      printerEvents.on('status_changed', (event) => tell(event.printerId)),
      holderChanged.subscribe(tell),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  },
  onEvent: printerEvents.onAll,

  print,
  printReceipt,
  printTestPage,
  hasCashDrawer,
  openCashDrawer,
  printHtmlFallback: printReceiptViaWindow,
  // Resolves to a marker for the kind of dialog used, not to a file path or the document itself.
  async generatePDF(receipt: ReceiptData, options?: ReceiptOptions): Promise<string> {
    await printToPDF(receipt, options);
    return isDesktopHost() ? 'desktop-host:print-dialog' : 'web:print-dialog';
  },

  processQueue: workQueue,
  /** Also what was given up. */
  async retryQueue(): Promise<void> {
    // Attempts go back to zero along with the status, so that a job given up earlier starts its
    // count anew. Jobs in any other state keep theirs.
    for (const { id, status } of printQueue.getAllJobs())
      if (status === 'failed') printQueue.updateJob(id, { status: 'pending', attempts: 0 });
    await workQueue();
  },
  getQueueStats: printQueue.getStats,
  whyQueueWaits,
  getAllJobs: printQueue.getAllJobs,
  cancelJob: printQueue.removeJob,
  clearQueue: printQueue.clear,
  async retryJob(jobId: string): Promise<boolean> {
    // False means that the job could not be updated, and then the queue is not run. True says that
    // the queue was worked, not that this job came out.
    if (!printQueue.updateJob(jobId, { status: 'pending', attempts: 0 })) return false;
    await workQueue();
    return true;
  },
};
