// The single entry point for all printing.

import { getRow } from '#db/rows.ts';
import { sleep } from '#lib/async.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { getDesktopHostApi, isDesktopHost } from '#platform/runtime.ts';
import { isFiscalStamped } from '#services/sales/fiscal/evat-view.ts';
import { noteStampPrinted } from '#services/sales/fiscal/receipt-stamp.ts';
import { hasStopped, noteOf, whyItWaits } from './advice.ts';
import { printerConnectionManager as connections } from './connections.ts';
import { printerDiscovery } from './discovery/discovery.ts';
import { paperOf } from './escpos/paper.ts';
import { applyPrintHardwareCommands, buildCashDrawerKickPayload, getProfileById } from './escpos/profiles.ts';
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
  isKnownElsewhere,
  printInHolder,
  releasePrinter,
  serveOtherWindows,
  takeFromOthers,
} from './other-windows.ts';
import * as pairing from './pairing/pair.ts';
import { type PrintJob, printQueue } from './print-queue.ts';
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
import { nameAmong } from './printer-name.ts';
import { formatReceipt } from './receipt/formatter.ts';
import type { ReceiptData, ReceiptOptions } from './receipt/types.ts';
import { isMissingSystemPrinter } from './transports/desktop-links.ts';
import { ensure } from './transports/link.ts';
import { needsChooser, transportOf } from './transports/open-link.ts';
import type { Printer, PrinterStatus, PrintOptions, PrintResult } from './types.ts';

const TAG = '[PrinterService]';
const COPY_PAUSE_MS = 500;
const QUEUE_RETRY_MS = 30 * SECOND_MS;

let isWatching = false;
let printerOfQueue: string | undefined;
let queueRetry: ReturnType<typeof setTimeout> | undefined;

function initialize(force = false): void {
  if (force || !getDefaultPrinter()) reloadPrinters();
  connections.startHealthMonitoring();
  if (isWatching) return;
  isWatching = true;
  printerEvents.on('connection_restored', ({ printerId = '' }) => {
    if (printerId !== printerOfQueue) void (stoodDown.has(printerId) ? takeBackIfReady(printerId) : processQueue());
  });
  printerEvents.on('status_changed', ({ printerId = '' }) => {
    if (connections.isConnected(printerId)) void claimPrinter(printerId);
    else releasePrinter(printerId);
  });
  serveOtherWindows({
    async print({ printerId, payload, options }, onCopy) {
      const printer = findPrinter(printerId);
      assertPrinter(printer);
      await reach(printer, false);
      return sendCopies(printer, payload, options, onCopy);
    },
    letGo: disconnect,
  });
  holderGone.subscribe((printerId) => {
    const printer = getDefaultPrinter();
    if (printer?.id === printerId) void reach(printer, false);
  });
  for (const { id } of getPrinters()) void isHeldElsewhere(id);
  getDesktopHostApi()?.onPowerMonitorEvent?.((event) => event === 'suspend' && connections.dropHostLinks());
}

async function connect(printerId?: string): Promise<boolean> {
  initialize();
  const printer = findPrinter(printerId);
  if (!printer) return false;
  return !(await claimPrinter(printer.id)) || (await connections.connect(printer)).success;
}

async function disconnect(printerId: string): Promise<void> {
  const printer = findPrinter(printerId);
  if (!printer) return;
  await connections.disconnect(printer);
  await takeFromOthers(printerId);
}

/** A printer that another window holds prints for this one too. */
function getStatus(printerId: string): PrinterStatus {
  const own = connections.getStatus(printerId);
  if (own.isOnline || !isKnownElsewhere(printerId)) return own;
  return { ...own, status: 'connected', isOnline: true, errorMessage: undefined };
}

async function reach(printer: Printer, mayAsk = true): Promise<boolean> {
  if (connections.isConnected(printer.id) || (await isHeldElsewhere(printer.id))) return true;
  return (mayAsk || !needsChooser(printer)) && connect(printer.id);
}

/** Only the first copy opens the drawer and beeps. `onCopy` learns how many are still to come. */
async function sendCopies(
  printer: Printer,
  payload: string,
  options: PrintOptions,
  onCopy: (copiesLeft: number) => void,
): Promise<PrintResult> {
  const started = nowMs();
  const printerId = printer.id;
  if (await isHeldElsewhere(printerId)) {
    const { copies, openCashDrawer, beep } = options;
    return printInHolder({ printerId, payload, options: { copies, openCashDrawer, beep } }, onCopy);
  }
  const jobId = `job_${started}`;
  const copies = Math.max(1, options.copies ?? 1);
  const first = applyPrintHardwareCommands(payload, getProfileById(printer.profileId).commands, options);
  printerEvents.emitPrintStarted(printerId, jobId);
  try {
    for (let copy = 1; copy <= copies; copy++) {
      if (copy > 1) await sleep(COPY_PAUSE_MS);
      await connections.send(printer, copy === 1 ? first : payload, copies - copy);
      onCopy(copies - copy);
    }
  } catch (error) {
    printerEvents.emitPrintFailed(printerId, jobId, noteOf(error, 'Print failed'));
    throw error;
  }
  const duration = nowMs() - started;
  await updatePrinter(printerId, { lastPrintTime: nowMs() });
  printerEvents.emitPrintCompleted(printerId, jobId, duration);
  return { success: true, jobId, printerId, duration };
}

/** Connecting for the queue starts no new pass, or a printer that connects but can't print would loop for ever. */
async function reachForQueue(printer: Printer): Promise<boolean> {
  printerOfQueue = printer.id;
  const reached = await reach(printer, false);
  printerOfQueue = undefined;
  return reached;
}

/** A network printer is connected without paper too. Asked to print nothing, it says whether it could. */
async function whyItStopped(printer: Printer): Promise<string | null> {
  if (transportOf(printer) !== 'wifi') return null;
  try {
    if (await isHeldElsewhere(printer.id))
      await printInHolder({ printerId: printer.id, payload: '', options: {} }, () => {});
    else await connections.send(printer, '');
    return null;
  } catch (error) {
    if (!hasStopped(error)) throw error;
    return reportOf(error);
  }
}

/** Where the job's own printer is gone, the default one takes over, if it has the paper that the job was written for. */
function printerOf({ printerId, metadata: { paperSize } }: PrintJob): Printer | null {
  const successor = findPrinter();
  const fits = successor && (!paperSize || paperSize === paperOf(successor));
  return findPrinter(printerId) ?? (fits ? successor : null);
}

/** Or the list of slips to reprint would ask for it again. */
async function noteStampOf(stampId: string): Promise<void> {
  const event = await attempt(`${TAG} Could not mark the reprint:`, () => getRow('fiscal_events', stampId));
  if (event) await noteStampPrinted(event);
}

/** A late job never opens the drawer: by now nobody may be standing at it. */
async function executeJob(job: PrintJob): Promise<boolean> {
  const { id, payload, metadata } = job;
  const printer = printerOf(job);
  if (!printer || (await isMissingSystemPrinter(printer)) || !(await reachForQueue(printer))) return false;
  const stop = await whyItStopped(printer);
  if (stop) {
    if (stop !== job.error) printQueue.updateJob(id, { error: stop });
    return false;
  }
  await sendCopies(printer, payload, { copies: metadata.copies }, (copies) => {
    if (copies > 0) printQueue.updateJob(id, { metadata: { ...metadata, copies } });
  });
  if (metadata.slip) noteSlipPrinted(metadata.slip);
  if (metadata.stampId) void noteStampOf(metadata.stampId);
  return true;
}

/** A printer does not announce that it is back, so poll it for as long as jobs wait. */
function retryQueueLater(): void {
  clearTimeout(queueRetry);
  if (printQueue.getStats().pending > 0) queueRetry = setTimeout(processQueue, QUEUE_RETRY_MS);
}

async function processQueue(): Promise<void> {
  await attempt(`${TAG} Failed to work the print queue:`, () => printQueue.processQueue(executeJob));
  retryQueueLater();
}

async function queueOrFail(payload: string, options: PrintOptions, failure: unknown): Promise<PrintResult> {
  if (options.queueIfOffline === false) throw failure;
  const { printerId, priority, copies, openCashDrawer, cutPaper, slip } = options;
  const printer = printerId ? findPrinter(printerId) : null;
  const paperSize = printer ? paperOf(printer) : undefined;
  const stampId = isFiscalStamped(options.fiscal) ? options.fiscal?.id : undefined;
  const metadata = { copies, openCashDrawer, cutPaper, paperSize, slip, stampId };
  const earlier = jobsOf(slip);
  const problem = whyItWaits(failure);
  const error = problem && reportOf(failure);
  const job = await printQueue.addJob(payload, { printerId, priority, error, metadata });
  // However often it is asked for meanwhile, the slip comes out once.
  for (const { id } of earlier) printQueue.removeJob(id);
  retryQueueLater();
  const drawerStayedShut = openCashDrawer && printer !== null && hasCashDrawer(printer);
  return { success: true, queued: true, jobId: job.id, problem, drawerStayedShut };
}

/** While a printer is connected and prints nothing all the same. */
function whyQueueWaits(): string | undefined {
  const problem = printQueue.getAllJobs().flatMap(({ error }) => whyItWaits(error) ?? [])[0];
  return problem && `The printer ${problem}. Queued receipts print automatically after that.`;
}

const jobsOf = (slip?: string): PrintJob[] =>
  slip ? printQueue.getAllJobs().filter(({ metadata }) => metadata.slip === slip) : [];

/** A job for one printer's paper, or how to write it for any. */
type Draft = string | ((printer: Printer) => string);

/** Printers that failed while another one worked. Until they are back, receipts go straight to that one. */
const stoodDown = new Set<string>();

async function takeBackIfReady(printerId: string): Promise<void> {
  const printer = getPrinters().find(({ id }) => id === printerId);
  const isBack = async (known: Printer) => (await reachForQueue(known)) && (await whyItStopped(known)) === null;
  if (printer && !(await isBack(printer).catch(() => false))) return void watchForReturn(printerId);
  stoodDown.delete(printerId);
  await processQueue();
}

const watchForReturn = (printerId: string) => setTimeout(takeBackIfReady, QUEUE_RETRY_MS, printerId);

/** Another printer's drawer stays shut: the money is not in it. */
async function printElsewhere(
  write: (printer: Printer) => string,
  options: PrintOptions,
  failure: unknown,
): Promise<PrintResult | null> {
  const { printerId = '' } = options;
  // It may come back while this one prints.
  const isKnown = stoodDown.has(printerId);
  let rest = { ...options, openCashDrawer: false };
  for (const other of getPrinters()) {
    if (other.id === printerId || !other.enabled || !(await reach(other, false))) continue;
    console.warn(`${TAG} Trying fallback printer:`, other.name);
    const result = await attempt(`${TAG} The fallback printer failed:`, () =>
      sendCopies(other, write(other), rest, (copies) => {
        rest = { ...rest, copies, beep: false };
      }),
    );
    if (!result) continue;
    if (isKnown) return { ...result, drawerStayedShut: options.openCashDrawer };
    stoodDown.add(printerId);
    watchForReturn(printerId);
    const problem = whyItWaits(failure);
    return { ...result, standIn: nameAmong(getPrinters(), other), problem, drawerStayedShut: options.openCashDrawer };
  }
  stoodDown.delete(printerId);
  return null;
}

/** On the chosen printer; when that fails, on another one, if the job can be written anew for its paper; else into the queue. */
async function print(draft: Draft, options: PrintOptions = {}): Promise<PrintResult> {
  initialize();
  const printer = findPrinter(options.printerId);
  if (!printer) {
    const failure = new UserError('No printer available');
    if (typeof draft !== 'string') throw failure;
    return queueOrFail(draft, options, failure);
  }
  const payload = typeof draft === 'string' ? draft : draft(printer);
  let rest = { ...options, printerId: printer.id };
  let failure: unknown = new UserError('Cannot connect to printer');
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
  const isOut = typeof draft !== 'string' && stoodDown.has(printer.id);
  let result = isOut ? null : await printOn(printer);
  if (typeof draft !== 'string') result ??= await printElsewhere(draft, rest, failure);
  // By now it may be back.
  if (isOut) result ??= await printOn(printer);
  return result ?? queueOrFail(payload, rest, failure);
}

/** Without a printer, the receipt goes to the print dialog. */
async function printReceipt(receipt: ReceiptData, options: PrintOptions = {}): Promise<PrintResult> {
  const printer = findPrinter(options.printerId);
  if (!printer) {
    assertPrinter(options.queueIfOffline !== false);
    return printToPDF(receipt, options);
  }
  const name = slipName(receipt, options);
  // What still waits is nobody's copy.
  const isCopy = wasSlipPrinted(name) || (receipt.isCopy && jobsOf(name).length === 0);
  const slip = { ...receipt, isCopy };
  const write = (target: Printer) => {
    const { profileId, scaleFactor } = target;
    return formatReceipt(slip, paperOf(target), { ...options, profileId, scaleFactor }).escpos;
  };
  const result = await print(write, { ...options, printerId: printer.id, slip: name });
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
  const page = profileId ? generateTestPayload(profileId, paperSize) : formatTestReceipt(paperSize, name);
  return print(page, { printerId: id, queueIfOffline: false });
}

/** An office printer gets pages, not commands. */
const hasCashDrawer = (printer: Printer): boolean =>
  Boolean(getProfileById(printer.profileId).commands.openDrawer) && transportOf(printer) !== 'desktop-host-system';

async function openCashDrawer(printerId?: string, options: Pick<PrintOptions, 'mayAsk'> = {}): Promise<PrintResult> {
  const printer = findPrinter(printerId);
  assertPrinter(printer);
  const kick = buildCashDrawerKickPayload(getProfileById(printer.profileId).commands);
  ensure(kick, 'This printer profile does not support a cash drawer');
  return print(kick, { ...options, printerId: printer.id, queueIfOffline: false });
}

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
  isConnected: (printerId: string): boolean => getStatus(printerId).isOnline,
  getStatus,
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
  async generatePDF(receipt: ReceiptData, options?: ReceiptOptions): Promise<string> {
    await printToPDF(receipt, options);
    return isDesktopHost() ? 'desktop-host:print-dialog' : 'web:print-dialog';
  },

  processQueue,
  /** Also what was given up. */
  async retryQueue(): Promise<void> {
    for (const { id, status } of printQueue.getAllJobs())
      if (status === 'failed') printQueue.updateJob(id, { status: 'pending', attempts: 0 });
    await processQueue();
  },
  getQueueStats: printQueue.getStats,
  whyQueueWaits,
  getAllJobs: printQueue.getAllJobs,
  cancelJob: printQueue.removeJob,
  clearQueue: printQueue.clear,
  async retryJob(jobId: string): Promise<boolean> {
    if (!printQueue.updateJob(jobId, { status: 'pending', attempts: 0 })) return false;
    await processQueue();
    return true;
  },
};
