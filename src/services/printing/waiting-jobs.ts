// Prints later what no printer could take.
import { getRow } from '#db/rows.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { isFiscalStamped } from '#services/sales/fiscal/evat-view.ts';
import { noteStampPrinted } from '#services/sales/fiscal/receipt-stamp.ts';
import { hasStopped, whyItWaits } from './advice.ts';
import { printerConnectionManager as connections } from './connections.ts';
import { paperOf } from './escpos/paper.ts';
import { isHeldElsewhere, printInHolder } from './other-windows.ts';
import { type PrintJob, printQueue } from './print-queue.ts';
import { noteSlipPrinted } from './printed-slips.ts';
import { findPrinter } from './printer-list.ts';
import { hasCashDrawer, reach, sendCopies } from './reach.ts';
import { isMissingSystemPrinter } from './transports/desktop-links.ts';
import { transportOf } from './transports/open-link.ts';
import type { Printer, PrintOptions, PrintResult } from './types.ts';

const TAG = '[PrinterService]';
export const QUEUE_RETRY_MS = 30 * SECOND_MS;

let printerOfQueue: string | undefined;
let queueRetry: ReturnType<typeof setTimeout> | undefined;

export const isReachedForQueue = (printerId: string): boolean => printerId === printerOfQueue;

/** Connecting for the queue starts no new pass, or a printer that connects but can't print would loop for ever. */
export async function reachForQueue(printer: Printer): Promise<boolean> {
  printerOfQueue = printer.id;
  const reached = await reach(printer, false);
  printerOfQueue = undefined;
  return reached;
}

/** A network printer is connected without paper too. Asked to print nothing, it says whether it could. */
export async function whyItStopped(printer: Printer): Promise<string | null> {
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

export async function processQueue(): Promise<void> {
  await attempt(`${TAG} Failed to work the print queue:`, () => printQueue.processQueue(executeJob));
  retryQueueLater();
}

export async function queueOrFail(payload: string, options: PrintOptions, failure: unknown): Promise<PrintResult> {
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
export function whyQueueWaits(): string | undefined {
  const problem = printQueue.getAllJobs().flatMap(({ error }) => whyItWaits(error) ?? [])[0];
  return problem && `The printer ${problem}. Queued receipts print automatically after that.`;
}

export const jobsOf = (slip?: string): PrintJob[] =>
  slip ? printQueue.getAllJobs().filter(({ metadata }) => metadata.slip === slip) : [];
