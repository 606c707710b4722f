// Another printer takes over from one that fails, until that one is back.
import { attempt } from '#lib/attempt.ts';
import { whyItWaits } from './advice.ts';
import { getPrinters } from './printer-list.ts';
import { nameAmong } from './printer-name.ts';
import { reach, sendCopies } from './reach.ts';
import type { Printer, PrintOptions, PrintResult } from './types.ts';
import { processQueue, QUEUE_RETRY_MS, reachForQueue, whyItStopped } from './waiting-jobs.ts';

const TAG = '[PrinterService]';

/** Printers that failed while another one worked. Until they are back, receipts go straight to that one. */
const stoodDown = new Set<string>();

export const isStoodDown = (printerId: string): boolean => stoodDown.has(printerId);

export async function takeBackIfReady(printerId: string): Promise<void> {
  const printer = getPrinters().find(({ id }) => id === printerId);
  const isBack = async (known: Printer) => (await reachForQueue(known)) && (await whyItStopped(known)) === null;
  if (printer && !(await isBack(printer).catch(() => false))) return void watchForReturn(printerId);
  stoodDown.delete(printerId);
  await processQueue();
}

const watchForReturn = (printerId: string) => setTimeout(takeBackIfReady, QUEUE_RETRY_MS, printerId);

/** Another printer's drawer stays shut: the money is not in it. */
export async function printElsewhere(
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
